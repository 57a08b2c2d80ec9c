#include "standards/ansinist/pictures/ANType8Record.h"

#include <algorithm>

#include "core/services/lists/KCollection.h"
#include "media/formats/KResolution.h"
#include "media/image/KImages.h"
#include "standards/ansinist/pictures/ANImageData.h"
#include "standards/ansinist/records/ANValues.h"
#include "standards/iso/common/BdifImageCoding.h"

namespace {

constexpr ANItem vectorItems[] = {ANItemOf<ANNumber, &ANPenVector::x>(),
                                  ANItemOf<ANNumber, &ANPenVector::y>(),
                                  ANItemOf<ANNumber, &ANPenVector::pressure>()};
constexpr ANLayout vectorLayout{.items = vectorItems, .value = &KValueOperationsOf<ANPenVector>};

constexpr ANFieldInfo fields[] = {{3, an20, u"SIG", u"Signature type", true},
                                  {4, an20, u"SRT", u"Signature representation type", true},
                                  {5, an20, u"ISR", u"Image scanning resolution", true},
                                  {6, an20, u"HLL", u"Horizontal line length", true},
                                  {7, an20, u"VLL", u"Vertical line length", true}};

constexpr KMember properties[] = {
    KPropertyOf<ANType8RecordGetSignatureType, ANType8RecordSetSignatureType>(u"SignatureType"),
    KPropertyOf<ANType8RecordGetSignatureRepresentationType, ANType8RecordSetSignatureRepresentationType>(
        u"SignatureRepresentationType")};
constexpr KCollectionMember collections[] = {K_AN_COLLECTION_OF(ANType8Record, PenVector, PenVectors)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

void Store(const ANPenVector& vector, KUInt8* to) {
  const KUInt8 bytes[] = {KUInt8(vector.x >> 8), KUInt8(vector.x), KUInt8(vector.y >> 8), KUInt8(vector.y),
                          vector.pressure};
  std::ranges::copy(bytes, to);
}

}  // namespace

constexpr ANFieldTable anSignatureFields{fields};

K_ENUM_TYPE(ANSignatureType)
K_ENUM_TYPE(ANSignatureRepresentationType)
K_OBJECT_TYPE(ANType8Record, ANImageBinaryRecord, .constructors = constructors, .properties = properties,
              .collections = collections)

// ---- The head ----

const ANHeadLayout& ANType8Record::Layout() const {
  static constexpr ANHeadValue values[] = {
      {sigField, 0, 1}, {srtField, 1, 1}, {isrField, 2, 1}, {hllField, 3, 2}, {vllField, 5, 2}};
  static constexpr ANHeadLayout layout{
      7, values, u"Type-8 record length is less than minimal value in the ANSI/NIST file"};
  return layout;
}
KSizeType ANType8Record::GetHeadSize(std::span<const KUInt8> bytes) const {
  const KSizeType size = KSizeType(Layout().size);
  const bool hasVectors = bytes[1] == KUInt8(ANSignatureRepresentationType::VectorData);
  return hasVectors ? size + (bytes.size() - size) / vectorSize * vectorSize : size;
}
KResult ANType8Record::Mend() {
  return Value(srtField) == KInt32(ANSignatureRepresentationType::ScannedUncompressed) ? MendLineLength()
                                                                                       : KResult(0);
}

// ---- Vectors: subfields of the data's field mirror them ----

ANPenVector ANType8Record::Vector(KInt32 index) const {
  const KUInt8* const from = &head[OffsetOf(index)];
  return {KUInt16(from[0] << 8 | from[1]), KUInt16(from[2] << 8 | from[3]), from[4]};
}
KResult ANType8Record::GetVectors(KListOf<ANPenVector>* pVectors) const {
  K_TRY(pVectors->Reserve(VectorCount()));
  for (KInt32 i = 0; i < VectorCount(); i++) K_TRY(pVectors->Add(Vector(i)));
  return 0;
}
KResult ANType8Record::SetVector(KInt32 index, const ANPenVector& vector) {
  K_TRY(vectorLayout.Rewrite(&vector, Find(anDataField)->subFields[index]));
  Store(vector, &head[OffsetOf(index)]);
  return 0;
}

// The first vector takes the subfield that the field has anyway.
KResult ANType8Record::MirrorVector(KInt32 index, const ANPenVector& vector) {
  if (!Find(anDataField)) K_TRY(ANRecordAddField(this, anDataField, nullptr));
  const HANField hField = Find(anDataField);
  if (hField->subFields.count == 1 && hField->Items().count == 1)
    return vectorLayout.Rewrite(&vector, hField->subFields[0]);
  KRef<ANSubField> subField;
  K_TRY(ANSubFieldCreate(nullptr, subField.Out()));
  K_TRY(vectorLayout.Rewrite(&vector, subField));
  return ANFieldInsertSubFieldCore(hField, index, subField);
}
KResult ANType8Record::MakeFields() {
  K_TRY(ANImageBinaryRecord::MakeFields());
  for (KInt32 i = 0; i < VectorCount(); i++) K_TRY(MirrorVector(i, Vector(i)));
  return 0;
}
KResult ANType8Record::TakeFields() {
  K_TRY(ANImageBinaryRecord::TakeFields());
  const HANField hField = Find(anDataField);
  for (KInt32 i = 0; hField && i < hField->subFields.count; i++) {
    ANPenVector vector;
    KUInt8 bytes[vectorSize];
    vectorLayout.Read(hField->subFields[i]->items, &vector);
    Store(vector, bytes);
    K_TRY(KListInsertValues(&head, head.count, bytes, vectorSize));
  }
  return 0;
}

KResult ANType8Record::InsertVector(KInt32 index, const ANPenVector& vector) {
  if (size + vectorSize > K_INT_MAX) return KErrorReportW(keOverflow);
  KUInt8 bytes[vectorSize];
  Store(vector, bytes);
  K_TRY(KListEnsureFree(&head, vectorSize));
  K_TRY(MirrorVector(index, vector));
  K_TRY(KListInsertValues(&head, OffsetOf(index), bytes, vectorSize));
  return Resize(vectorSize);
}
KResult ANType8Record::RemoveVectors(KInt32 index, KInt32 count) {
  if (count == 0) return 0;
  const HANField hField = Find(anDataField);
  if (count < VectorCount()) {
    K_TRY(ANFieldRemoveSubFieldRangeInternal(hField, index, count));
  } else {
    ANTexts none;
    K_TRY(none.Add({}));
    if (count > 1) K_TRY(ANFieldRemoveSubFieldRangeInternal(hField, 1, count - 1));
    K_TRY(ANSubFieldExchangeItems(hField->subFields[0], none));
  }
  K_TRY(KListRemoveRange(&head, OffsetOf(index), count * vectorSize));
  return Resize(-count * vectorSize);
}

// ---- Checks ----

KResult ANType8Record::CanSetData() const {
  return IsVectorData() ? KErrorReportW(keInvalidOperation, u"Can not set data to vector Type-8 record")
                        : KResult(0);
}

KResult ANType8Record::CheckConsistency(const ANCheck& check) {
  struct Rule {
    KInt32 fieldNumber, maxValue;
    const KWChar* message;
  };
  constexpr Rule rules[] = {
      {sigField, 1, u"SIG field has invalid value in Type-8 record in the ANSI/NIST file"},
      {srtField, 2, u"SRT field has invalid value in Type-8 record in the ANSI/NIST file"}};
  constexpr Rule vectorRules[] = {
      {isrField, 0, u"ISR field has invalid value in a Type-8 record in the ANSI/NIST file"},
      {hllField, 0, u"HLL field value is not zero in a vector data Type-8 record in the ANSI/NIST file"},
      {vllField, 0, u"VLL field value is not zero in a vector data Type-8 record in the ANSI/NIST file"}};
  const auto hold = [&](std::span<const Rule> all) {
    for (const auto& [fieldNumber, maxValue, message] : all)
      if (Value(fieldNumber) > maxValue) K_TRY(check.Report(fieldNumber, -1, message));
    return KResult(0);
  };
  K_TRY(hold(rules));
  if (IsVectorData()) K_TRY(hold(vectorRules));
  return ANImageBinaryRecord::CheckConsistency(check);
}

KResult ANType8Record::CheckData(const ANCheck& check) {
  const KInt32 count = VectorCount();
  const auto report = [&check](const KWChar* message, KInt32 level = bctValue, KInt32 errorCode = keFormat) {
    return check.Report(anDataField, -1, message, level, errorCode);
  };
  if (!IsVectorData()) {
    if (count > 0)
      return report(u"Type-8 record has pen vectors when SRT field value is set as scanned image",
                    bctConsistency, keInvalidOperation);
    return HasImageData() ? KResult(0)
                          : report(
                                u"Type-8 record DATA field does NOT contain image data when SRT field "
                                u"value is set as scanned image",
                                bctConsistency, keInvalidOperation);
  }
  if (KBufferBytes(data).size() >= KSizeType(vectorSize))
    K_TRY(
        report(u"DAT field contains image data in a vector data Type-8 record", bctValue, keArgumentFormat));
  else if (HasImageData())
    K_TRY(
        report(u"DATA field contains non-whole number of vectors in a vector data Type-8 record in the "
               u"ANSI/NIST file"));
  if (count == 0)
    return report(u"DATA field contains no vectors in a vector data Type-8 record in the ANSI/NIST file");
  if (Vector(count - 1).pressure != anEndOfVectors)
    K_TRY(
        report(u"DATA field contains no end-of-list vector at the end of the list in a vector data Type-8 "
               u"record in the ANSI/NIST file"));
  for (KInt32 i = 0; i < count - 1; i++)
    if (Vector(i).pressure == anEndOfVectors)
      return report(
          u"DATA field contains end-of-list vector in the middle of the list in a vector data "
          u"Type-8 record in the ANSI/NIST file");
  return 0;
}

// ---- The picture ----

KResult ANType8Record::GetScanResolution(KUInt32* pValue) {
  *pValue = 0;
  return 0;
}
KResult ANType8Record::GetImageResolution(KUInt32* pValue) {
  *pValue = Value(isrField) == 0 ? 19690 : 0;
  return 0;
}

KResult ANType8Record::ToImage(KUInt32 imageFlags, HKImage* phImage) {
  if (IsVectorData()) {
    KListOf<ANPenVector> vectors;
    K_TRY(GetVectors(&vectors));
    return SignatureDrawingDraw(vectors.begin(), vectors.count, phImage);
  }
  KUInt32 perMeter;
  K_TRY(GetImageResolution(&perMeter));
  const KSingle resolution = KPixelsPerInch(perMeter);
  return ANRecordDataToBinaryImage(this, KUInt32(HorzLineLength()), KUInt32(VertLineLength()), resolution,
                                   resolution, false, Compression(), imageFlags, phImage);
}
KResult ANType8Record::SetImage(HKImage hImage) {
  KRef<KImage> upright, image;
  K_TRY(BdifImageGetUpright(hImage, upright.Out()));
  K_VALID(IsLineLength(KInt32(upright->width)) && IsLineLength(KInt32(upright->height)), hImage);
  K_TRY(KImagesConvert(upright, kpfGrayscale1U, nullptr, nullptr, image.Out()));
  K_TRY(ANBinaryImageToRecordData(this, image, Compression()));
  return SetLineLengths(image);
}
ANBinaryImageCompressionAlgorithm ANType8Record::Compression() const {
  return Value(srtField) == KInt32(ANSignatureRepresentationType::ScannedCompressed)
             ? ANBinaryImageCompressionAlgorithm::Facsimile
             : ANBinaryImageCompressionAlgorithm::None;
}

// ---- Its values ----

KResult ANType8RecordGetSignatureType(HANType8Record hRecord, ANSignatureType* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANType8Record::sigField, pValue);
}
KResult ANType8RecordSetSignatureType(HANType8Record hRecord, ANSignatureType value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_VALID_ENUM(value);
  return hRecord->SetValue(ANType8Record::sigField, KInt32(value));
}
KResult ANType8RecordGetSignatureRepresentationType(HANType8Record hRecord,
                                                    ANSignatureRepresentationType* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANType8Record::srtField, pValue);
}
KResult ANType8RecordSetSignatureRepresentationType(HANType8Record hRecord,
                                                    ANSignatureRepresentationType value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_VALID_ENUM(value);
  K_TRY(hRecord->SetValue(ANType8Record::srtField, KInt32(value)));
  if (!hRecord->IsVectorData()) return 0;  // a picture brings its size
  K_TRY(hRecord->AddField(ANType8Record::hllField));
  return hRecord->AddField(ANType8Record::vllField);
}

KResult ANType8RecordGetPenVectorCount(HANType8Record hRecord, KInt32* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(pValue);
  *pValue = hRecord->VectorCount();
  return 0;
}
KResult ANType8RecordGetPenVector(HANType8Record hRecord, KInt32 index, ANPenVector* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_INDEX(index, hRecord->VectorCount());
  K_NOT_NULL(pValue);
  *pValue = hRecord->Vector(index);
  return 0;
}
KResult ANType8RecordGetPenVectors(HANType8Record hRecord, ANPenVector** parValues, KInt32* pValueCount) {
  K_TRY(ANRecordCheckStandard(hRecord));
  KListOf<ANPenVector> vectors;
  K_TRY(hRecord->GetVectors(&vectors));
  return KCollectionToArray(vectors, parValues, pValueCount);
}
KResult ANType8RecordSetPenVector(HANType8Record hRecord, KInt32 index, const ANPenVector* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_INDEX(index, hRecord->VectorCount());
  K_NOT_NULL(pValue);
  return hRecord->SetVector(index, *pValue);
}
KResult ANType8RecordInsertPenVector(HANType8Record hRecord, KInt32 index, const ANPenVector* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  const KInt32 count = hRecord->VectorCount();
  K_NOT_NEGATIVE(index);
  K_IN_RANGE(index, 0, count);
  if (count == 0 && !hRecord->IsVectorData())
    return KErrorReportW(keInvalidOperation, u"Type-8 record has non-vector representation");
  K_NOT_NULL(pValue);
  return hRecord->InsertVector(index, *pValue);
}
KResult ANType8RecordAddPenVectorEx(HANType8Record hRecord, const ANPenVector* pValue, KInt32* pIndex) {
  KInt32 index;
  K_TRY(ANType8RecordGetPenVectorCount(hRecord, &index));
  K_TRY(ANType8RecordInsertPenVector(hRecord, index, pValue));
  if (pIndex) *pIndex = index;
  return 0;
}
KResult ANType8RecordRemovePenVectorAt(HANType8Record hRecord, KInt32 index) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_INDEX(index, hRecord->VectorCount());
  return hRecord->RemoveVectors(index, 1);
}
KResult ANType8RecordClearPenVectors(HANType8Record hRecord) {
  K_TRY(ANRecordCheckStandard(hRecord));
  return hRecord->RemoveVectors(0, hRecord->VectorCount());
}
