// Records as the elements of the XML encoding. Tables of plain rows tell how they match: an element of a row
// is a subfield of its field, and elements within hold the items:
//
//   constexpr ANXmlItem missingItems[] = {{"biom:FingerPositionCode", 0}, {"biom:FingerMissingCode", 1}};
//   constexpr ANXmlItems missing{missingItems, 2};
//   constexpr ANXmlRow imageRows[] = {{"biom:ImageCommentText", 20},
//                                     {"biom:FingerprintImageFingerMissing", 18, &missing}};
//   constexpr ANXmlRow rows[] = {ANXmlHolder("biom:FingerImpressionImage", imageRows)};
//
// The same rows read and write. They stand in the order that documents keep. A row only counts for records
// that have its field, so many types share rows.

#pragma once

#include <string>
#include <vector>

#include "standards/ansinist/records/ANRecord.h"
#include "standards/xml/KXml.h"

// The record is a new one that is still being updated. Namespaces are for the caller to declare; what was
// written before a failure stays.
KResult ANRecordReadXml(HANRecord hRecord, KXmlElement element, KUInt32 flags);
KResult ANRecordWriteXml(HANRecord hRecord, KXmlElement parent);

using ANXmlTexts = std::vector<std::string>;

struct ANXmlForm {  // how XML says a text
  // What is wrong with it, or NULL. The first {S} of the message is the element, the second the record's.
  const KWChar* (*read)(std::string& text);
  bool (*write)(std::string& text);  // whether it can be said so
  bool isKept = false;               // what is wrong leaves an empty text behind
};

struct ANXmlItem {
  const KAChar* element;         // "a/b" stands within "a"; "": the text is that of the field's own element
  KInt32 place = 0;              // of two for one place, the first is written that can say the text
  const KAChar* type = nullptr;  // of the element within that holds the text: "nc:IdentificationID"
  const ANXmlForm* form = nullptr;
  const KWChar* misplaced = nullptr;  // what is said before the field is there, or of another in its place
  bool isList = false;                // "A|B" is two elements of the type
};
struct ANXmlItems {
  std::span<const ANXmlItem> items;
  KInt32 count = 1;               // of a subfield's items
  KInt32 leastCount = count;      // some may be missing at the end
  const KAChar* group = nullptr;  // the element of more items behind them, any number of times, ...
  std::span<const ANXmlItem> groupItems = {};  // ... which may stand for themselves
  void (*write)(ANXmlTexts& texts) = nullptr;  // makes of the items what the elements hold
  void (*read)(ANXmlTexts& texts) = nullptr;   // and back
};
inline constexpr ANXmlItem anXmlTextItems[] = {{""}};
inline constexpr ANXmlItems anXmlText{anXmlTextItems};

struct ANXmlRow;
struct ANXmlRows {
  const ANXmlRow* first = nullptr;
  KSizeType count = 0;

  constexpr ANXmlRows() = default;
  template <KSizeType size>
  constexpr ANXmlRows(const ANXmlRow (&rows)[size]) : first(rows), count(size) {}
  const ANXmlRow* begin() const { return first; }
  inline const ANXmlRow* end() const;
};

inline constexpr KInt32 anOwnFields = -1;  // the users': all that stands in the element. "*" is any element
inline constexpr KInt32 anIgnored = -2;

struct ANXmlRow {
  const KAChar* element;  // NULL: what is inside, or the elements of the items, stand in its place
  KInt32 field = 0;       // the data's are bytes in Base64, unless the row has items
  const ANXmlItems* items = nullptr;  // NULL: the element holds the only one
  ANXmlRows inside = {};              // other rows; the field is that of `faultOf`, then
  KVersion since = an50, until = an52;
  bool (*isFor)(const ANRecord& record) = nullptr;             // when writing
  const KWChar* (*faultOf)(const ANRecord& record) = nullptr;  // once the element was read
  KInt32 firstSubField = 0, lastSubField = K_INT_MAX;
  KInt32 restField = 0;             // takes the items behind the last one, in a subfield with the same index
  bool isRepeated = false;          // what is inside comes once for each subfield
  const KWChar* refusal = nullptr;  // why a record can't be written that gets here

  const ANXmlItems& Items() const { return items ? *items : anXmlText; }
  bool IsHolder() const { return inside.count > 0; }
  bool IsData() const { return field == anDataField && !items; }
  bool IsFieldOf(const ANRecord& record) const {
    const ANRecordType& type = *record.recordType;
    return IsHolder() || refusal || field < 0 || (field > 0 && type.IsStandardField(record.version, field));
  }
};
const ANXmlRow* ANXmlRows::end() const { return first + count; }

struct ANXmlTable {  // of a record type
  ANXmlRows rows;
  KInt32 errorCode = keFormat;  // of what is wrong with a document
  const KWChar* unknownField = u"Not supported field to serialize in ascii-binary record";
  bool needsElements = false;  // for they are all that it has
};

constexpr ANXmlRow ANXmlHolder(const KAChar* element, ANXmlRows inside,
                               bool (*isFor)(const ANRecord&) = nullptr) {
  return {.element = element, .inside = inside, .isFor = isFor};
}
constexpr ANXmlRow ANXmlShared(ANXmlRows rows) { return ANXmlHolder(nullptr, rows); }  // in place of them all
