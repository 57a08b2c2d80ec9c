// The records of a person's eyes.

#pragma once

#include "biometrics/model/KERecordStorage.h"
#include "biometrics/model/KRecordTemplate.h"

K_DECLARE_RECORD_TEMPLATE(KETemplate, KERecord, keModality);
