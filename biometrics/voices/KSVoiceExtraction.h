// What an engine does with a voice sample: the phrase is looked for in its sound, and becomes its template.

#pragma once

#include "biometrics/samples/KVoice.h"
#include "biometrics/voices/KSParams.h"

// The sample gets one object for the phrase that it is meant to have, and the status of the extraction.
// `extractTextIndependentFeatures` asks for networks that know people whatever they say, which don't come
// with the SDK: turn it off, or give it some. Without a sound it is read from the sample's buffer or file;
// the sample's status says why there is none.
KResult KSExtractVoice(HKVoice hVoice, const KSParamsExtract* pParamsExtract,
                       const KSParamsStream* pParamsStream);
