/*
 * Holds the comment as a list of pairs in which item 0 is the signature line and its value the
 * number of items, itself included. Init puts that line in; the functions that add or remove work
 * on the items after it and then call UpdateCount, so the count stays right. Reading empties the
 * list first and takes the signature line from the text instead. Save writes the list as it
 * stands, one pair to a line.
 */
#include "media/formats/NistCom.h"

#include <algorithm>

#include "core/base/KCharacters.h"
#include "core/base/KIntegerText.h"
#include "core/services/lists/KCollection.h"
#include "core/services/streams/KMemoryStream.h"
#include "core/services/text/KStreamReader.h"
#include "core/services/text/KStreamWriter.h"

static constexpr const KWChar* signature = u"NIST_COM";

// ---- Items ----

static KResult CheckText(HKString hText, const KWChar* nonAsciiMessage, const KWChar* whiteSpaceMessage) {
  // Save puts a space between key and value and ReadLines splits at white space, so a space inside
  // either would move words when the text is read back.
  for (const KWChar ch : KStringViewW(hText)) {
    if (!KWCharIsAscii(ch)) return KErrorReportW(keArgumentFormat, nonAsciiMessage);
    if (KWCharIsWhiteSpace(ch)) return KErrorReportW(keArgumentFormat, whiteSpaceMessage);
  }
  return 0;
}

static KResult CheckItem(HKString hKey, HKString hValue) {
  // A line that begins with a space would give its value as the key when read back, so an empty
  // key is refused.
  if (KStringIsNullOrEmpty(hKey)) return KErrorReportW(keArgument, u"Key is empty");
  K_TRY(CheckText(hKey, u"Non-ASCII char in Key", u"Key contains whitespace"));
  return CheckText(hValue, u"Non-ASCII char in Value", u"Value contains whitespace");
}

static KResult UpdateCount(HNistCom hNistCom) {
  // Item 0 must exist here. After one item is added to a new comment, its value goes from "1" to
  // "2".
  return KInt32ToStringN(hNistCom->items.count, nullptr, hNistCom->items[0].value.Out());
}

static KResult MakeItem(HKString hKey, HKString hValue, KNameStringPair* pItem) {
  KNameStringPair item;
  // The pair is built apart and moved to its place at the end, so a failure leaves the old item as
  // it was.
  K_TRY(KNameStringPairInit(hKey, hValue, &item));
  if (!item.value) K_TRY(KStringGetEmpty(item.value.Out()));  // NULL means that there is no item
  *pItem = std::move(item);
  return 0;
}

static KResult Append(HNistCom hNistCom, const KText& key, const KText& value) {
  KNameStringPair item;
  K_TRY(MakeItem(key, value, &item));
  return hNistCom->items.Add(item);
}

// The comparison is exact, upper and lower case included, and stops at the first match. Without
// one the result is -1.
static KInt32 IndexOf(HNistCom hNistCom, HKString hKey) {
  const auto item = std::find_if(hNistCom->items.begin(), hNistCom->items.end(), [&](const auto& candidate) {
    return KStringViewW(candidate.key) == KStringViewW(hKey);
  });
  return item == hNistCom->items.end() ? -1 : KInt32(item - hNistCom->items.begin());
}

// For whoever knows the items only as a collection.
static KResult SetItem(HNistCom hNistCom, KInt32 index, const KNameStringPair* pValue) {
  K_NOT_NULL(pValue);
  // Index 0 is out of range because its value is the count. Replacing another item leaves the
  // count as it is, so nothing is updated here.
  K_IN_RANGE(index, 1, hNistCom->items.count - 1);
  K_TRY(CheckItem(pValue->key, pValue->value));
  return MakeItem(pValue->key, pValue->value, &hNistCom->items[index]);
}
static KResult InsertItem(HNistCom hNistCom, KInt32 index, const KNameStringPair* pValue) {
  // The one index allowed is the end: an insertion is the same as adding.
  K_IN_RANGE(index, hNistCom->items.count, hNistCom->items.count);
  return NistComAddItem(hNistCom, pValue);
}

static constexpr KCollectionMember collections[] = {
    KCollectionOf<NistComGetItemCount, NistComGetItem, nullptr, nullptr, SetItem, InsertItem,
                  NistComRemoveItemAt, NistComClearItems>(u"Items")};

K_OBJECT_TYPE(NistCom, KObject, .upperName = u"NIST_Com", .collections = collections)

KResult NistCom::Init() { return Append(this, signature, u"1"); }

KResult NistCom::Clone(HKObject* phClone) {
  KRef<NistCom> clone;
  K_TRY(KCreate(clone.Out()));
  K_TRY(clone->items.CopyFrom(items));
  *phClone = clone.Detach();
  return 0;
}

KResult NistComCreate(HNistCom* phNistCom) { return KCreate(phNistCom); }

KResult NistComGetItemCount(HNistCom hNistCom, KInt32* pValue) { K_GET(hNistCom, items.count, pValue); }

KResult NistComGetItem(HNistCom hNistCom, KInt32 index, KNameStringPair* pValue) {
  K_NOT_NULL(hNistCom);
  return KCollectionGet(hNistCom->items, index, pValue);
}

KResult NistComGetItemKey(HNistCom hNistCom, KInt32 index, HKString* phValue) {
  K_NOT_NULL(hNistCom);
  K_INDEX(index, hNistCom->items.count);
  K_GET(hNistCom, items[index].key, phValue);
}

KResult NistComGetItemValue(HNistCom hNistCom, KInt32 index, HKString* phValue) {
  K_NOT_NULL(hNistCom);
  K_INDEX(index, hNistCom->items.count);
  K_GET(hNistCom, items[index].value, phValue);
}

KResult NistComAddItem(HNistCom hNistCom, const KNameStringPair* pValue) {
  K_NOT_NULL(hNistCom);
  K_NOT_NULL(pValue);
  return NistComAddValueN(hNistCom, pValue->key, pValue->value);
}

KResult NistComRemoveItemAt(HNistCom hNistCom, KInt32 index) {
  K_NOT_NULL(hNistCom);
  // The signature line can't be removed, and a comment that has nothing else refuses every index.
  K_IN_RANGE(index, 1, hNistCom->items.count - 1);
  K_TRY(hNistCom->items.RemoveAt(index));
  return UpdateCount(hNistCom);
}

KResult NistComClearItems(HNistCom hNistCom) {
  K_NOT_NULL(hNistCom);
  // With the signature line alone this removes 0 items, which leaves the count at 1.
  K_TRY(KListRemoveRange(&hNistCom->items, 1, hNistCom->items.count - 1));
  return UpdateCount(hNistCom);
}

KResult NistComGetValueN(HNistCom hNistCom, const KText& key, HKString* phValue) {
  K_NOT_NULL(hNistCom);
  K_NOT_NULL(phValue);
  const KInt32 index = IndexOf(hNistCom, key);
  // A missing key is no error but gives NULL, while an item without a value gives an empty string.
  // That is how callers tell them apart.
  if (index >= 0) return NistComGetItemValue(hNistCom, index, phValue);
  *phValue = nullptr;
  return 0;
}

KResult NistComSetValueN(HNistCom hNistCom, const KText& key, const KText& value) {
  K_NOT_NULL(hNistCom);
  const KInt32 index = IndexOf(hNistCom, key);
  if (index <= 0) return NistComAddValueN(hNistCom, key, value);  // the first line keeps its count
  K_TRY(CheckItem(key, value));
  return MakeItem(key, value, &hNistCom->items[index]);
}

KResult NistComAddValueN(HNistCom hNistCom, const KText& key, const KText& value) {
  K_NOT_NULL(hNistCom);
  // The check comes before the list is touched, so a refused pair changes neither items nor count.
  K_TRY(CheckItem(key, value));
  K_TRY(Append(hNistCom, key, value));
  return UpdateCount(hNistCom);
}

// ---- Text ----

KResult NistCom::Save(HKStream hStream, KUInt32) {
  KRef<KStreamWriter> writer;
  K_TRY(KStreamWriterCreateWithEncoding(hStream, KEncoding::Ascii, writer.Out()));
  // An empty value leaves a space at the end of its line, which TakeWord reads back as an empty
  // value.
  for (const KNameStringPair& item : items)
    K_TRY(KTextWriterWriteFormat(writer, u"{NS} {NS}\n", item.key, item.value));
  return KTextWriterFlush(writer);
}

// Cuts the first word off the line: from "PPI 500" it returns "PPI" and leaves " 500", and the
// next call returns "500". When no word is left, both results are empty. The views point into the
// caller's text, which must outlive them.
static std::u16string_view TakeWord(std::u16string_view& line) {
  const auto start = std::find_if_not(line.begin(), line.end(), KWCharIsWhiteSpace);
  const auto end = std::find_if(start, line.end(), KWCharIsWhiteSpace);
  line = {end, line.end()};
  return {start, end};
}

static KResult ReadLines(HKStreamReader hReader, HNistCom hNistCom) {
  // The line that Init made has to go, since the text brings its own. From here on, an empty list
  // means that the signature is still to come.
  K_TRY(hNistCom->items.Clear());
  KInt32 count = 0;
  for (;;) {
    KRef<KString> text;
    K_TRY(KTextReaderReadLine(hReader, text.Out()));
    if (!text) break;
    std::u16string_view line = KStringViewW(text);
    // An empty line is skipped, but one of nothing but white space ends the reading below, since
    // it gives no key.
    if (line.empty()) continue;
    // The key is taken first, then the value from what it left of the line. Further words are
    // ignored.
    const std::u16string key(TakeWord(line)), value(TakeWord(line));
    if (key.empty()) break;
    if (hNistCom->items.count == 0) {
      KBoolean isNumber;
      if (key != signature) return KErrorReportW(keFormat, u"Invalid NIST_COM signature");
      // The number is kept apart to be compared with the lines that really came. The item itself
      // takes the text as it was written.
      K_TRY(KInt32TryParseN(value, nullptr, &count, &isNumber));
      if (!isNumber) return KErrorReportW(keFormat, u"NIST_COM signature has invalid number of items");
    }
    K_TRY(Append(hNistCom, key, value));
  }
  if (hNistCom->items.count == 0) return KErrorReportW(keFormat, u"Invalid NIST_COM signature");
  if (hNistCom->items.count == count) return 0;
  KBoolean isAtEnd;
  K_TRY(KStreamReaderGetEndOfStream(hReader, &isAtEnd));
  // A wrong count is forgiven when the text was read to its end: 4 lines under "NIST_COM 9" give a
  // comment whose count is 4. If a blank line ended the reading with more text behind it, the
  // result is an error.
  return isAtEnd ? UpdateCount(hNistCom) : KErrorReportW(keEndOfStream);
}

KResult NistComCreateFromStream(HKStream hStream, KUInt32, HNistCom* phNistCom) {
  K_NOT_NULL(phNistCom);
  KRef<KStreamReader> reader;
  K_TRY(KStreamReaderCreateWithEncoding(hStream, KEncoding::Ascii, false, reader.Out()));
  KRef<NistCom> nistCom;
  K_TRY(NistComCreate(nistCom.Out()));
  // The caller's handle is set after this succeeds, so a failed reading hands out no half-filled
  // comment.
  K_TRY(ReadLines(reader, nistCom));
  *phNistCom = nistCom.Detach();
  return 0;
}

KResult NistComCreateFromMemory(HKBuffer hBuffer, KUInt32 flags, KSizeType* pSize, HNistCom* phNistCom) {
  KRef<KMemoryStream> stream;
  K_TRY(KMemoryStreamCreateFromBuffer(hBuffer, KFileAccess::Read, false, stream.Out()));
  const KResult result = NistComCreateFromStream(stream, flags, phNistCom);
  // Set even when the reading failed: how far the stream had got by then.
  if (pSize) *pSize = KSizeType(stream->position);
  return result;
}
