// What comes of a stream in the end.

#pragma once

#include "biometrics/faces/enrolment/KLStream.h"

KResult KleFinishStream(KLStream* pStream);

// Gender, age and ethnicity of the base frame become those on which all frames agree.
KResult KleAggregateStreamAttributes(KLStream* pStream);
