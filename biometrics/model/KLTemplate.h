// The records of a face.

#pragma once

#include "biometrics/model/KLRecordStorage.h"
#include "biometrics/model/KRecordTemplate.h"

K_DECLARE_RECORD_TEMPLATE(KLTemplate, KLRecord, klModality);
