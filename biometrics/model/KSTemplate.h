// The records of the phrases that a person has spoken.

#pragma once

#include "biometrics/model/KRecordTemplate.h"
#include "biometrics/model/KSRecordStorage.h"

K_DECLARE_RECORD_TEMPLATE(KSTemplate, KSRecord, ksModality);
