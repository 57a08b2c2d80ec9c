#include "standards/ansinist/minutiae/ANOwnFeatures.h"

#include <algorithm>

#include "core/object/KError.h"
#include "standards/ansinist/minutiae/ANOtherFeatureSets.h"
#include "standards/ansinist/records/ANCheck.h"
#include "standards/iso/minutiae/FmrOwnFields.h"

namespace {

constexpr std::string_view owner = "Zovilant", contact = "Zovilant support";
constexpr KInt32 firstField = 180, lastField = firstField + fofLast - fofFirst;
constexpr KInt32 FieldOf(KUInt16 own) { return firstField + own - fofFirst; }
constexpr bool IsPlainNumber(KUInt16 own) { return own >= fofFingerQuality && own <= fofSubRecordQuality; }

constexpr KWChar badFormat[] = u"Invalid Drovane data format";
constexpr FmrOwnFieldTexts text{badFormat, badFormat, badFormat};
constexpr FmrOwnFieldsTexts texts = {text, text, text, text, text, text, text, text, text};

std::string_view ItemOf(const ANRecord& record, KInt32 field, KInt32 index) {
  const HANField hField = record.Find(field);
  return hField && index < hField->Items().count ? KStringViewA(hField->Items()[index]) : std::string_view();
}

bool ReadBytes(std::string_view digits, bool isPlainNumber, std::vector<KUInt8>* pBytes) {
  const KSizeType width = isPlainNumber ? digits.size() : 3;
  if (digits.size() % std::max<KSizeType>(width, 1) != 0) return false;
  for (KSizeType i = 0; i < digits.size(); i += width) {
    KUInt8 byte;
    if (!ANReadNumber(digits.substr(i, width), &byte)) return false;
    pBytes->push_back(byte);
  }
  return true;
}
std::string WriteBytes(std::span<const KUInt8> bytes, bool isPlainNumber) {
  std::string text;
  for (const KUInt8 byte : bytes) {
    const std::string digits = std::to_string(byte);
    if (!isPlainNumber) text.append(3 - digits.size(), '0');
    text += digits;
  }
  return text;
}

bool ReadField(HANField hField, FmrOwnField own, FmrFingerView& view) {
  std::vector<KUInt8> bytes;
  if (hField->subFields.count != 1 || hField->Items().count != 1 ||
      !ReadBytes(KStringViewA(hField->Items()[0]), IsPlainNumber(own), &bytes))
    return false;
  BdifReader io(bytes.data(), bytes.size(), 0);
  return FmrReadOwnField(io, view, own, texts) >= 0 && io.Rest() == 0;
}

KResult AddTexts(ANNewFields* pFields, KInt32 field, std::initializer_list<std::string_view> items) {
  ANTexts texts;
  for (const std::string_view item : items) {
    K_TRY(texts.Add({}));
    K_TRY(KStringCreate(std::string(item), texts.end()[-1].Out()));
  }
  return pFields->Add(field, texts);
}

bool IsOwner(std::string_view name) {  // in small or capital letters
  const auto toSmall = [](KAChar c) { return c | 0x20; };
  return std::ranges::equal(name, owner, {}, toSmall, toSmall);
}

}  // namespace

bool ANHasOwnFeatures(const ANRecord& record, KUInt16* pProductType) {
  constexpr KUInt16 productTypes[] = {0x0000, 0x0100, 0x0101, 0x0102, 0x0103, 0x0104,
                                      0x0105, 0x0106, 0x0107, 0x0200, 0x0201};
  const std::string_view name = ItemOf(record, anAlgorithmField, 0);
  KUInt32 productId = 0;
  if (ItemOf(record, anOwnerField, 0) != owner || name.size() != 7 || !ANReadNumber(name, &productId) ||
      BdifFormatIdGetOwner(productId) != DROVANE_CBEFF_OWNER || ItemOf(record, anContactField, 0) != contact)
    return false;
  *pProductType = BdifFormatIdGetType(productId);
  return std::ranges::find(productTypes, *pProductType) != std::end(productTypes);
}

KResult ANOwnFeaturesRead(const ANRecord& record, const ANCheck* pCheck, FmrFingerView& view) {
  for (KUInt16 own = fofFirst; own <= fofLast; own++) {
    const HANField hField = record.Find(FieldOf(own));
    if (hField && !ReadField(hField, FmrOwnField(own), view) && pCheck)
      K_TRY(pCheck->Report(-1, -1, badFormat, bctValue, keArgumentFormat));
  }
  return 0;
}

KResult ANOwnFeaturesWrite(const ANRecord& record, const FmrFingerView* pView, KUInt32 productId,
                           ANNewFields* pFields) {
  const auto isThere = [pView](KUInt16 own) {
    return pView && FmrHasOwnField(pView->minutiae, pView->drovane, FmrOwnField(own));
  };
  bool hasAny = false;
  for (KUInt16 own = fofFirst; own <= fofLast; own++) hasAny |= isThere(own);
  const bool isOurs = IsOwner(ItemOf(record, anOwnerField, 0));
  if (!isOurs && record.Find(anOwnerField))
    return !hasAny ? KResult(0)
                   : KErrorReportW(keInvalidOperation,
                                   u"'Other feature set' block has already defined vendor owner in a Type-9 "
                                   u"record. Use flag AN_TYPE_9_RECORD_M1_SKIP_DROVANE_FIELDS or clear "
                                   u"vendor defined data in a Type-9 record");
  if (!isOurs && !hasAny) return 0;
  pFields->Drop(anOwnerField, anContactField);
  pFields->Drop(firstField, lastField);
  if (!hasAny) return 0;
  K_TRY(AddTexts(pFields, anOwnerField, {owner}));
  K_TRY(AddTexts(pFields, anAlgorithmField, {std::to_string(productId), ""}));
  K_TRY(AddTexts(pFields, anContactField, {contact}));
  for (KUInt16 own = fofFirst; own <= fofLast; own++) {
    if (!isThere(own)) continue;
    BdifWriter io;
    K_TRY(FmrWriteOwnField(io, pView->minutiae, pView->drovane, FmrOwnField(own)));
    std::vector<KUInt8> bytes(io.size);
    io = {bytes.data()};
    K_TRY(FmrWriteOwnField(io, pView->minutiae, pView->drovane, FmrOwnField(own)));
    K_TRY(AddTexts(pFields, FieldOf(own), {WriteBytes(bytes, IsPlainNumber(own))}));
  }
  return 0;
}
