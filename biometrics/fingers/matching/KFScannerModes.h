// The scanner models that extraction and matching are tuned for.

#pragma once

#include "core/base/KEnum.h"

inline constexpr KNamedValue kfScannerModes[] = {
    {u"General", 0},
    {u"DigitalPersona U.are.U", 100},
    {u"BiometriKa FX2000", 200},
    {u"BiometriKa FX3000", 201},
    {u"Keytronic SecureDesktop", 300},
    {u"Identix TouchView", 400},
    {u"Identix DFR2090", 401},
    {u"PreciseBiometrics 100CS", 500},
    {u"Upek TouchChip", 600},
    {u"IdenticatorTechnology DF90", 700},
    {u"Authentec AF-S2", 800},
    {u"Authentec AES4000", 810},
    {u"Authentec AES2501B", 811},
    {u"Atmel FingerChip", 900},
    {u"BMF BLP100", 1000},
    {u"Secugen Hamster", 1100},
    {u"Ethentica", 1200},
    {u"CrossMatch Verifier 300", 1300},
    {u"Nitgen Fingkey Hamster", 1400},
    {u"Testech Bio-i", 1500},
    {u"Digent Izzix", 1600},
    {u"Startek FM200", 1700},
    {u"Fujitsu MBF200", 1800},
    {u"Futronic FS80", 1900},
    {u"LighTuning LTT-C500", 2000},
    {u"Tacoma CMOS", 2100},
};
