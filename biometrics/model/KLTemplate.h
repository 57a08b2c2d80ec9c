// The records of a face.

#pragma once

#include "biometrics/model/KLRecordStorage.h"
#include "biometrics/model/KRecordTemplate.h"

K_DECLARE_RECORD_TEMPLATE(KLTemplate, KLRecord, klModality);

// The same records with feature vectors of that size alone, in 4 bits a value.
KResult KLTemplateConvertSize(HKLTemplate hSrcTemplate, KTemplateSize value, HKLTemplate* phDstTemplate);
