#include "standards/iso/cards/SCardTypes.h"

#include "core/services/plugins/KDynamicBindings.h"

K_ENUM_TYPE(SCardBiometricType)
K_ENUM_TYPE(SCardBiometricSubtype, .enumAlternativeOf = SCardBiometricSubtype_AlternativeTypeOf)
K_ENUM_TYPE(SCardBiometricSubtype_Alternative, .upperName = u"SCardBiometricSubtype")
K_ENUM_TYPE(SCardAuthenticationType)
K_ENUM_TYPE(SCardChallengeQualifier)
K_ENUM_TYPE(SCardFmrGrade)
K_ENUM_TYPE(ApduClassSecureMessaging, .upperName = u"APDU_Classs_Secure_Messaging")
K_SCARD_CODE_TYPE(ApduClass, KUInt8, .upperName = u"APDU_Class")
K_SCARD_CODE_TYPE(ApduInstruction, KUInt8, .upperName = u"APDU_Instruction")
K_SCARD_CODE_TYPE(ApduStatus, KUInt16, .upperName = u"APDU_Status")

KSmartCardsService kSmartCardsService;
static KDynamicBindings* bindings;

static KResult BindService() {
  constexpr KDynamicSymbol symbols[] = {
      {u"g_rgSCardT0Pci", true}, {u"g_rgSCardT1Pci", true}, {u"g_rgSCardRawPci", true},
      {u"SCardTransmit", true},  {u"SCardControl", true},   {u"SCardGetAttrib", true},
      {u"SCardSetAttrib", true}, {u"SCardStatus", true},
  };
  static_assert(sizeof kSmartCardsService == std::size(symbols) * sizeof(void*));
  KRef<KDynamicBindings> created;
  KBoolean isLoaded;
  K_TRY(KDynamicBindingsCreate(created.Out()));
  K_TRY(KDynamicBindingsBindOptionalW(created, u"libpcsclite.so.1", nullptr, symbols, std::size(symbols),
                                      &kSmartCardsService, &isLoaded));
  bindings = created.Detach();
  return 0;
}
static KResult ReleaseService() {
  kSmartCardsService = {};
  return bindings ? KRelease(std::exchange(bindings, nullptr)) : KResult(0);
}

K_STATIC_TYPE(KSmartCardsCommands, .initialize = BindService, .finalize = ReleaseService)
K_STATIC_TYPE(KSmartCardsDataElements)
K_STATIC_TYPE(KSmartCardsBiometry)
