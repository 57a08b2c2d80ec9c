// A person, as far as samples know them: who owns them.

#pragma once

#include "biometrics/samples/KBiometric.h"

struct KSubject final : KObject {
  KRef<KString> id;
  KMonitor lock = KMonitorReady;  // of the samples
  KListOf<KRef<KBiometric>> biometrics;
};
using HKSubject = KSubject*;
K_DECLARE_TYPE(KSubject);

KResult KSubjectCreate(HKSubject* phSubject);
KResult KSubjectGetId(HKSubject hSubject, HKString* phId);
KResult KSubjectSetId(HKSubject hSubject, const KText& value);
KResult KSubjectAddBiometric(HKSubject hSubject, HKBiometric hBiometric);  // refused while another one has it
KResult KSubjectRemoveBiometric(HKSubject hSubject, HKBiometric hBiometric);
