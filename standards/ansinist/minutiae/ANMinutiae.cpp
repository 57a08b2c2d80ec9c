#include "standards/ansinist/minutiae/ANMinutiae.h"

#include <algorithm>
#include <unordered_set>

#include "core/base/KFormat.h"
#include "standards/ansinist/minutiae/ANType9Record.h"
#include "standards/ansinist/records/ANCheck.h"

namespace {

using Neighbor = BdifFPMinutiaNeighbor;
constexpr KInt32 ownItems = 4;  // number, place, quality, type; the neighbours stand behind them
constexpr KInt32 noSlot = 255, noRidgeCount = 15;  // in texts of limited records
constexpr KUInt8 notGiven = 255;
constexpr KNamedValue types[] = {{u"A", 1}, {u"B", 2}, {u"C", 3}, {u"D", 0}};

// ---- One minutia ----

bool HasAngle(const ANFPMinutia& value) {
  return value.theta < (value.type == BdifFPMinutiaType::Other ? 1 : 360);
}
bool IsQuality(KUInt8 value) { return value <= 63; }

KResult RefuseValue() { return KErrorReportW(keArgument, u"Value pValue points to is invalid", u"pValue"); }
KResult RefuseTooMany() {
  return KErrorReportW(keInvalidOperation, u"Type-9 record already contains 254 minutiae");
}
KResult CheckMinutia(const ANFPMinutia* pValue, const ANMinutiaeForm& form) {
  K_NOT_NULL(pValue);
  const ANMinutiaLimits limits = ANMinutiaLimitsOf(form.isPalm);
  const bool isValid = pValue->x <= limits.x && pValue->y <= limits.y && HasAngle(*pValue) &&
                       (IsQuality(pValue->quality) || pValue->quality == notGiven) &&
                       KEnumIsValid(pValue->type);
  return isValid ? KResult(0) : RefuseValue();
}

// Two coordinates of one length, then three digits of the angle. Their own length tells where they end: some
// writers give fingers the digits of palms.
bool ReadPlace(HKString hText, ANFPMinutia* pValue) {
  const std::string_view text = KStringViewA(hText);
  if (text.size() < 11 || text.size() % 2 == 0) return false;
  const KSizeType width = (text.size() - 3) / 2;
  return ANReadNumber(text.substr(0, width), &pValue->x) &&
         ANReadNumber(text.substr(width, width), &pValue->y) &&
         ANReadNumber(text.substr(2 * width), &pValue->theta);
}
KResult WritePlace(const ANFPMinutia& value, const ANMinutiaeForm& form, HKString* phText) {
  return KStringFormatW(phText, form.isPalm ? u"{UI:D5}{UI:D5}{US:D3}" : u"{UI:D4}{UI:D4}{US:D3}", value.x,
                        value.y, value.theta);
}

ANFPMinutia ReadMinutia(const ANTexts& texts) {
  ANFPMinutia value;
  if (texts.count > 1) (void)ReadPlace(texts[1], &value);
  if (texts.count > 2) (void)ANReadNumber(KStringViewA(texts[2]), &value.quality);
  if (texts.count > 3) (void)ANCode<types>::Read(texts[3], value.type);
  return value;
}
// The items behind the number, without neighbours.
KResult WriteMinutia(const ANFPMinutia& value, const ANMinutiaeForm& form, ANTexts* pTexts) {
  const bool hasQuality = value.quality != notGiven, hasType = value.type != BdifFPMinutiaType::Unspecified;
  K_TRY(pTexts->SetCount(1));
  K_TRY(pTexts->SetCount(form.hasRidgeCounts || hasType ? ownItems : hasQuality ? 3 : 2));
  K_TRY(WritePlace(value, form, (*pTexts)[1].Out()));
  if (hasQuality) K_TRY(ANNumber::Write(value.quality, (*pTexts)[2].Out()));
  return hasType ? ANCode<types>::Write(value.type, (*pTexts)[3].Out()) : KResult(0);
}

KInt32 NumberOf(const ANSubField& subField) {  // -1: it has none
  KInt32 number = -1;
  (void)ANReadNumber(KStringViewA(subField.items[0]), &number);
  return number;
}

// ---- One neighbour: "12,3" ----

struct NeighborText {
  KInt32 number = 0;  // of a minutia; 0, in limited records also 255: there is none
  KUInt8 ridgeCount = 0;

  bool Read(HKString hText) {
    const std::string_view text = KStringViewA(hText);
    const KSizeType comma = text.find(',');
    return comma != text.npos && ANReadNumber(text.substr(0, comma), &number) && number >= 0 &&
           ANReadNumber(text.substr(comma + 1), &ridgeCount);
  }
  KResult Write(HKString* phText) const { return KStringFormatW(phText, u"{I},{BT}", number, ridgeCount); }
  bool IsNone(const ANMinutiaeForm& form) const {
    return number == 0 || (form.isLimited && number == noSlot);
  }
};

Neighbor ReadNeighbor(HKString hText, const ANMinutiaeForm& form) {
  NeighborText text;
  Neighbor value;
  if (!text.Read(hText) || text.IsNone(form)) return value;
  value.index = text.number - 1;
  if (!form.isLimited || text.ridgeCount != noRidgeCount) value.ridgeCount = text.ridgeCount;
  return value;
}
KResult WriteNeighbor(const Neighbor& value, const ANMinutiaeForm& form, HKString* phText) {
  NeighborText text{value.index + 1, value.ridgeCount};
  if (form.isLimited && value.index < 0) text.number = noSlot;
  if (form.isLimited && value.ridgeCount == notGiven) text.ridgeCount = noRidgeCount;
  return text.Write(phText);
}
KResult FillSlots(const ANMinutiaeForm& form, ANTexts* pTexts) {
  while (form.HasSlots() && pTexts->count < ownItems + anNeighborSlotCount) {
    K_TRY(pTexts->Add({}));
    K_TRY(WriteNeighbor({}, form, pTexts->end()[-1].Out()));
  }
  return 0;
}

// ---- All minutiae ----

class Minutiae {
 public:
  explicit Minutiae(HANType9Record h) : hRecord(h) {}

  KResult Get(KInt32 index, ANFPMinutia* pValue);
  KResult GetAll(ANFPMinutia** parValues, KInt32* pValueCount);
  KResult Set(KInt32 index, const ANFPMinutia* pValue);
  KResult Insert(KInt32 index, const ANFPMinutia* pValue);
  KResult RemoveAt(KInt32 index);
  KResult Clear();

  KResult Open();
  KInt32 Find(KInt32 index) const;

  HANType9Record hRecord;
  HANField hField = nullptr;
  KInt32 count = 0;

 private:
  KResult ChangeCount(KInt32 newCount, ANTextChanges* pChanges) const;
  KResult MakeRoom(KInt32 index, ANTextChanges* pChanges) const;
  KResult CloseGap(KInt32 index, KInt32 place, ANTextChanges* pChanges) const;
};

KResult Minutiae::Open() {
  K_TRY(ANRecordCheckStandard(hRecord));
  hField = hRecord->Find(anMinutiaeField);
  count = hField ? hField->subFields.count : 0;
  return 0;
}
// The place of a minutia's subfield. Where the numbers are damaged, it is that of the minutia.
KInt32 Minutiae::Find(KInt32 index) const {
  const auto& subFields = hField->subFields;
  const auto isWanted = [=](const KRef<ANSubField>& subField) { return NumberOf(*subField) == index + 1; };
  if (isWanted(subFields[index])) return index;
  const auto found = std::ranges::find_if(subFields, isWanted);
  return found == subFields.end() ? index : KInt32(found - subFields.begin());
}

KResult Minutiae::Get(KInt32 index, ANFPMinutia* pValue) {
  K_TRY(Open());
  K_INDEX(index, count);
  K_NOT_NULL(pValue);
  *pValue = ReadMinutia(hField->subFields[Find(index)]->items);
  return 0;
}
KResult Minutiae::GetAll(ANFPMinutia** parValues, KInt32* pValueCount) {
  K_TRY(Open());
  std::vector<KInt32> places(KSizeType(count), -1);  // looked up together: the numbers may have any order
  for (KInt32 i = count; i-- > 0;) {
    const KInt32 number = NumberOf(*hField->subFields[i]);
    if (number >= 1 && number <= count) places[KSizeType(number - 1)] = i;
  }
  KListOf<ANFPMinutia> values;
  K_TRY(values.Reserve(count));
  for (KInt32 i = 0; i < count; i++) {
    const KInt32 place = places[KSizeType(i)];
    K_TRY(values.Add(ReadMinutia(hField->subFields[place < 0 ? i : place]->items)));
  }
  return KCollectionToArray(values, parValues, pValueCount);
}
KResult Minutiae::Set(KInt32 index, const ANFPMinutia* pValue) {
  K_TRY(Open());
  K_INDEX(index, count);
  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  K_TRY(CheckMinutia(pValue, form));
  const HANSubField hSubField = hField->subFields[Find(index)];
  ANTexts texts;
  K_TRY(texts.Add(hSubField->items[0]));
  K_TRY(WriteMinutia(*pValue, form, &texts));
  for (KInt32 i = ownItems; i < hSubField->items.count; i++) K_TRY(texts.Add(hSubField->items[i]));
  return ANSubFieldExchangeItems(hSubField, texts);
}

KResult Minutiae::ChangeCount(KInt32 newCount, ANTextChanges* pChanges) const {
  const HANField hCount = hRecord->Find(anMinutiaCountField);
  ANTexts texts;
  if (!hCount) return 0;
  K_TRY(texts.SetCount(1));
  K_TRY(ANNumber::Write(newCount, texts[0].Out()));
  pChanges->Add(hCount->subFields[0], std::move(texts));
  return 0;
}

// Texts of a subfield in which `rename` gave other minutiae new numbers; 0 lets a neighbour go.
KResult Renumber(const ANSubField& subField, const ANMinutiaeForm& form, auto rename, ANTexts* pTexts) {
  const KInt32 number = NumberOf(subField);
  K_TRY(pTexts->CopyFrom(subField.items));
  if (number > 0 && rename(number) != number) K_TRY(ANNumber::Write(rename(number), (*pTexts)[0].Out()));
  for (KInt32 i = pTexts->count; i-- > ownItems;) {
    NeighborText neighbor;
    if (!neighbor.Read((*pTexts)[i]) || neighbor.IsNone(form)) continue;
    const KInt32 newNumber = rename(neighbor.number);
    if (newNumber == neighbor.number) continue;
    neighbor.number = newNumber;
    if (newNumber > 0)
      K_TRY(neighbor.Write((*pTexts)[i].Out()));
    else if (form.isLimited)
      K_TRY(WriteNeighbor({}, form, (*pTexts)[i].Out()));
    else
      K_TRY(pTexts->RemoveAt(i));
  }
  return 0;
}
KResult Minutiae::MakeRoom(KInt32 index, ANTextChanges* pChanges) const {
  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  for (KInt32 i = 0; index < count && i < count; i++) {
    ANTexts texts;
    K_TRY(Renumber(
        *hField->subFields[i], form,
        [=, this](KInt32 number) { return number + (number > index && number <= count); }, &texts));
    pChanges->Add(hField->subFields[i], std::move(texts));
  }
  return ChangeCount(count + 1, pChanges);
}
KResult Minutiae::CloseGap(KInt32 index, KInt32 place, ANTextChanges* pChanges) const {
  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  const auto rename = [=](KInt32 number) { return number == index + 1 ? 0 : number - (number > index + 1); };
  for (KInt32 i = 0; i < count; i++) {
    if (i == place) continue;
    ANTexts texts;
    K_TRY(Renumber(*hField->subFields[i], form, rename, &texts));
    pChanges->Add(hField->subFields[i], std::move(texts));
  }
  return ChangeCount(count - 1, pChanges);
}

KResult Minutiae::Insert(KInt32 index, const ANFPMinutia* pValue) {
  K_TRY(Open());
  K_INDEX(index, count + 1);
  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  if (count == 0 && !hRecord->Find(anMinutiaCountField))
    return KErrorReportW(keNotSupported, u"Can not add minutia to a vendor-format Type-9 record");
  if (form.isLimited && count >= anMaxLimitedMinutiae) return RefuseTooMany();
  K_TRY(CheckMinutia(pValue, form));

  KRef<ANSubField> subField;
  K_TRY(KCreate(subField.Out()));
  K_TRY(subField->items.SetCount(1));
  K_TRY(ANNumber::Write(index + 1, subField->items[0].Out()));
  K_TRY(WriteMinutia(*pValue, form, &subField->items));
  K_TRY(FillSlots(form, &subField->items));
  const KInt32 place = index < count ? Find(index) : count;
  ANTextChanges changes;
  K_TRY(MakeRoom(index, &changes));
  return changes.With([&] { return ANRecordJoinSubField(hRecord, anMinutiaeField, place, subField); });
}
KResult Minutiae::RemoveAt(KInt32 index) {
  K_TRY(Open());
  K_INDEX(index, count);
  const KInt32 place = Find(index);
  ANTextChanges changes;
  K_TRY(CloseGap(index, place, &changes));
  return changes.With([&] { return ANRecordRemoveSubField(hRecord, anMinutiaeField, place); });
}
KResult Minutiae::Clear() {
  K_TRY(Open());
  if (count == 0) return 0;
  ANTextChanges changes;
  K_TRY(ChangeCount(0, &changes));
  return changes.With([&] { return ANRecordRemoveFieldByNumber(hRecord, anMinutiaeField); });
}

// ---- The neighbours of one ----

class Neighbors {
 public:
  Neighbors(HANType9Record h, KInt32 index) : minutiae(h), minutiaIndex(index) {}

  KResult Get(KInt32 index, Neighbor* pValue);
  KResult GetAll(Neighbor** parValues, KInt32* pValueCount);
  KResult Set(KInt32 index, const Neighbor* pValue);
  KResult Insert(KInt32 index, const Neighbor* pValue);
  KResult RemoveAt(KInt32 index);
  KResult Clear();

  KResult Open();
  KInt32 count = 0;

 private:
  KResult Check(const Neighbor* pValue) const;

  Minutiae minutiae;
  KInt32 minutiaIndex;
  HANSubField hSubField = nullptr;
  ANMinutiaeForm form;
};

KResult Neighbors::Open() {
  K_TRY(minutiae.Open());
  K_INDEX(minutiaIndex, minutiae.count);
  hSubField = minutiae.hField->subFields[minutiae.Find(minutiaIndex)];
  form = minutiae.hRecord->MinutiaeForm();
  count = std::max(hSubField->items.count - ownItems, 0);
  return 0;
}
KResult Neighbors::Check(const Neighbor* pValue) const {
  K_NOT_NULL(pValue);
  const bool isValid =
      pValue->index < 0 ? form.isLimited && *pValue == Neighbor{} : pValue->index < minutiae.count;
  return isValid ? KResult(0) : RefuseValue();
}

KResult Neighbors::Get(KInt32 index, Neighbor* pValue) {
  K_TRY(Open());
  K_INDEX(index, count);
  K_NOT_NULL(pValue);
  *pValue = ReadNeighbor(hSubField->items[ownItems + index], form);
  return 0;
}
KResult Neighbors::GetAll(Neighbor** parValues, KInt32* pValueCount) {
  K_TRY(Open());
  KListOf<Neighbor> values;
  K_TRY(values.Reserve(count));
  for (KInt32 i = 0; i < count; i++) K_TRY(values.Add(ReadNeighbor(hSubField->items[ownItems + i], form)));
  return KCollectionToArray(values, parValues, pValueCount);
}
KResult Neighbors::Set(KInt32 index, const Neighbor* pValue) {
  K_TRY(Open());
  K_INDEX(index, count);
  K_TRY(Check(pValue));
  KRef<KString> text;
  K_TRY(WriteNeighbor(*pValue, form, text.Out()));
  return ANSubFieldSetItemCore(hSubField, ownItems + index, text);
}
KResult Neighbors::Insert(KInt32 index, const Neighbor* pValue) {
  K_TRY(Open());
  K_INDEX(index, count + 1);
  if (count == 0 && !form.hasRidgeCounts)
    return KErrorReportW(keInvalidOperation,
                         u"Can not add minutia neighbor to a Type-9 record without ridge count data");
  K_TRY(Check(pValue));
  KRef<KString> text;
  ANTexts texts;
  K_TRY(WriteNeighbor(*pValue, form, text.Out()));
  K_TRY(texts.CopyFrom(hSubField->items));
  K_TRY(texts.SetCount(std::max(texts.count, ownItems)));  // a damaged subfield lacks some
  K_TRY(texts.Insert(ownItems + index, text));
  return ANSubFieldExchangeItems(hSubField, texts);
}
KResult Neighbors::RemoveAt(KInt32 index) {
  K_TRY(Open());
  K_INDEX(index, count);
  return ANSubFieldRemoveItemRangeCore(hSubField, ownItems + index, 1);
}
KResult Neighbors::Clear() {
  K_TRY(Open());
  return count > 0 ? ANSubFieldRemoveItemRangeCore(hSubField, ownItems, count) : KResult(0);
}

// ---- What is wrong with them ----

struct MinutiaCheck {
  const ANCheck& check;
  ANMinutiaeForm form;
  KInt32 minutiaCount;  // that the record tells
  KInt32 index;         // of the subfield
  HANSubField hSubField;

  KResult Report(const KWChar* fault) const;
  KResult Mend() const;
  bool HasLength(HKString hPlace) const;
  KResult CheckPlace(ANFPMinutia* pMinutia) const;
  const KWChar* FaultOfNeighbor(HKString hText) const;
  KResult Run() const;
};

KResult MinutiaCheck::Report(const KWChar* fault) const {
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), u"Subfield of MRC field has {S} in Type-9 record", fault));
  return check.Report(anMinutiaeField, index, message);
}
// Quality and type may have been left out before neighbours, and coordinates may have more digits.
KResult MinutiaCheck::Mend() const {
  ANTexts texts;
  K_TRY(texts.CopyFrom(hSubField->items));
  if (form.HasSlots() && texts.count == ownItems + anNeighborSlotCount - 2) K_TRY(texts.Insert(2, {}));
  if (form.HasSlots() && texts.count == ownItems + anNeighborSlotCount - 1) K_TRY(texts.Insert(3, {}));
  ANFPMinutia minutia;
  const ANMinutiaLimits limits = ANMinutiaLimitsOf(form.isPalm);
  if (texts.count > 1 && HasLength(texts[1]) && ReadPlace(texts[1], &minutia) && minutia.x <= limits.x &&
      minutia.y <= limits.y)
    K_TRY(WritePlace(minutia, form, texts[1].Out()));
  return ANSubFieldExchangeItems(hSubField, texts);
}
bool MinutiaCheck::HasLength(HKString hPlace) const {
  const KSizeType length = KStringViewA(hPlace).size(), own = form.isPalm ? 13 : 11;
  return length == own || (length > own && check.IsMending());
}
KResult MinutiaCheck::CheckPlace(ANFPMinutia* pMinutia) const {
  const ANMinutiaLimits limits = ANMinutiaLimitsOf(form.isPalm);
  const HKString hPlace = hSubField->items[1];
  if (!HasLength(hPlace) || !ReadPlace(hPlace, pMinutia)) return Report(u"invalid XYT format");
  if (pMinutia->x > limits.x) K_TRY(Report(u"invalid x value"));
  return pMinutia->y > limits.y ? Report(u"invalid y value") : KResult(0);
}
const KWChar* MinutiaCheck::FaultOfNeighbor(HKString hText) const {
  const KWChar* const badFormat = u"an invalid ridge count data format";
  NeighborText text;
  if (!text.Read(hText)) return badFormat;
  const bool canBeEmpty = form.isLimited && check.IsMending();
  if (text.number == 0 && canBeEmpty) return nullptr;
  if (form.isLimited && text.number == noSlot) return text.ridgeCount == noRidgeCount ? nullptr : badFormat;
  if (form.isLimited ? text.ridgeCount > noRidgeCount : text.ridgeCount == notGiven) return badFormat;
  return text.number >= 1 && text.number <= minutiaCount ? nullptr : u"invalid ridge count data index value";
}
KResult MinutiaCheck::Run() const {
  if (check.IsMending()) K_TRY(Mend());
  const ANTexts& texts = hSubField->items;
  const bool isWhole = form.HasSlots() ? texts.count == ownItems + anNeighborSlotCount
                                       : texts.count >= 2 && (form.hasRidgeCounts || texts.count <= ownItems);
  if (!isWhole) return Report(u"an invalid format");
  ANFPMinutia minutia;
  K_TRY(CheckPlace(&minutia));
  if (texts.count > 2 && !KStringIsNullOrEmpty(texts[2])) {
    if (!ANReadNumber(KStringViewA(texts[2]), &minutia.quality))
      K_TRY(Report(u"invalid quality format"));
    else if (!IsQuality(minutia.quality))
      K_TRY(Report(u"invalid quality value"));
  }
  if (texts.count > 3 && !KStringIsNullOrEmpty(texts[3]) && !ANCode<types>::Read(texts[3], minutia.type))
    K_TRY(Report(u"invalid type value"));
  if (!HasAngle(minutia)) K_TRY(Report(u"invalid theta value"));
  for (KInt32 i = ownItems; i < texts.count; i++)
    if (const KWChar* const fault = FaultOfNeighbor(texts[i])) K_TRY(Report(fault));
  return 0;
}

constexpr KMember fields[] = {
    KFieldOf<&ANFPMinutia::x>(u"X"),         KFieldOf<&ANFPMinutia::y>(u"Y"),
    KFieldOf<&ANFPMinutia::theta>(u"Theta"), KFieldOf<&ANFPMinutia::quality>(u"Quality"),
    KFieldOf<&ANFPMinutia::type>(u"Type"),
};

}  // namespace

K_STRUCT_TYPE(ANFPMinutia, .fields = fields)

K_ITEMS(ANType9Record, hRecord, Minutia, Minutiae, ANFPMinutia, const ANFPMinutia*, Ex, Minutiae(hRecord),
        value)
K_ITEMS(ANType9Record, hRecord, MinutiaNeighbor, MinutiaNeighbors, Neighbor, const Neighbor*, Ex,
        Neighbors(hRecord, ownerIndex), value, KInt32 ownerIndex)

KResult ANTextChanges::Exchange() {
  for (KSizeType i = 0; i < changes.size(); i++) {
    const KResult result = ANSubFieldExchangeItems(changes[i].hSubField, changes[i].texts);
    if (result >= 0) continue;
    while (i-- > 0) (void)ANSubFieldExchangeItems(changes[i].hSubField, changes[i].texts);
    return result;
  }
  return 0;
}

KResult ANMinutiaeReform(HANType9Record hRecord, const ANMinutiaeForm& newForm, ANTextChanges* pChanges) {
  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  Minutiae minutiae(hRecord);
  K_TRY(minutiae.Open());
  if (newForm.isLimited && minutiae.count > anMaxLimitedMinutiae) return RefuseTooMany();
  for (KInt32 i = 0; i < minutiae.count; i++) {
    const HANSubField hSubField = minutiae.hField->subFields[i];
    const ANFPMinutia minutia = ReadMinutia(hSubField->items);
    ANTexts texts;
    K_TRY(CheckMinutia(&minutia, newForm));
    K_TRY(texts.Add(hSubField->items[0]));
    K_TRY(WriteMinutia(minutia, newForm, &texts));
    const bool hasNeighbors = form.hasRidgeCounts && newForm.hasRidgeCounts;
    for (KInt32 j = ownItems; hasNeighbors && j < hSubField->items.count; j++) {
      const Neighbor neighbor = ReadNeighbor(hSubField->items[j], form);
      if (neighbor.index < 0) continue;
      K_TRY(texts.Add({}));
      K_TRY(WriteNeighbor(neighbor, newForm, texts.end()[-1].Out()));
    }
    K_TRY(FillSlots(newForm, &texts));
    if (newForm.HasSlots() && texts.count > ownItems + anNeighborSlotCount) return RefuseValue();
    pChanges->Add(hSubField, std::move(texts));
  }
  return 0;
}

KResult ANMinutiaeCheck(const ANCheck& check, HANType9Record hRecord) {
  const HANField hField = hRecord->Find(anMinutiaeField), hCount = hRecord->Find(anMinutiaCountField);
  const auto report = [&check](KInt32 index, const KWChar* message) {
    return check.Report(anMinutiaeField, index, message);
  };
  KInt32 minutiaCount = 0;
  if (hCount) (void)ANReadNumber(KStringViewA(hCount->Items()[0]), &minutiaCount);
  if (!hField)
    return minutiaCount <= 0
               ? KResult(0)
               : check.Report(anMinutiaeField, -1, u"Mandatory MRC field not found in Type-9 record",
                              bctConsistency);
  if (!hCount) K_TRY(report(-1, u"MRC field without minutiae in Type-9 record"));
  if (hCount && minutiaCount == 0)
    K_TRY(report(-1, u"MRC field when number of minutia is zero in Type-9 record"));
  if (hField->subFields.count != minutiaCount)
    K_TRY(report(-1,
                 u"MRC field has not the same number of subfields as defined in MIN field in Type-9 "
                 u"record"));

  const ANMinutiaeForm form = hRecord->MinutiaeForm();
  std::unordered_set<KInt32> seen;
  std::vector<KInt32> numbers;
  for (KInt32 i = 0; i < hField->subFields.count; i++) {
    const HANSubField hSubField = hField->subFields[i];
    const KInt32 number = NumberOf(*hSubField);
    if (number == -1)
      K_TRY(report(i, u"Subfield of MRC field has invalid index format in Type-9 record"));
    else if (number < 1 || number > minutiaCount)
      K_TRY(report(i, u"Subfield of MRC field has invalid index value in Type-9 record"));
    else if (!seen.insert(number).second)
      K_TRY(report(i, u"Subfield of MRC field has duplicate index value in Type-9 record"));
    numbers.push_back(number);
    K_TRY((MinutiaCheck{check, form, minutiaCount, i, hSubField}.Run()));
  }
  std::ranges::sort(numbers);
  for (KSizeType i = 0; i < numbers.size(); i++)
    if (numbers[i] != KInt32(i) + 1)
      K_TRY(report(-1, u"MRC field contains non-incrementing from one minutia indexes in Type-9 record"));
  return 0;
}
