#include "standards/ansinist/pictures/ANFImageBinaryRecord.h"

#include <algorithm>

#include "core/services/lists/KCollection.h"
#include "media/formats/KResolution.h"
#include "media/image/KImages.h"
#include "standards/ansinist/pictures/ANImageData.h"
#include "standards/ansinist/records/ANFrictionRidge.h"
#include "standards/ansinist/records/ANType1Record.h"
#include "standards/iso/common/BdifImageCoding.h"

namespace {

constexpr KInt32 positionsOffset = 1, maxPositionCount = 6;
constexpr KUInt8 noPosition = 255;
constexpr KUInt32 usualResolution = 19690;  // 500 pixels per inch

struct Range {
  KUInt32 low, high;
  bool Holds(KUInt32 value) const { return value >= low && value <= high; }
};
constexpr Range lowResolution{9740, 10340};
Range HighResolution(KVersion version) { return version > an40 ? Range{19300, 20080} : Range{19490, 20670}; }

// What is wrong with the resolution of a picture, or NULL.
const KWChar* FaultOfResolution(const ANFImageBinaryRecord& record, KUInt32 resolution) {
  if (record.IsLowResolution())
    return lowResolution.Holds(resolution)
               ? nullptr
               : u"Specified hImage resolution is out of permitted low - resolution image transmittion range "
                 u"for a fingerprint image binary record";
  return HighResolution(record.version).Holds(resolution)
             ? nullptr
             : u"Specified hImage resolution is out of permitted high-resolution image transmittion range "
               u"for "
               u"a fingerprint image binary record";
}

KResult GetResolutions(HANRecord hRecord, KUInt32* pNative, KUInt32* pTransmitting) {
  KRef<ANRecord> first;
  K_TRY(ANRecordGetType1Record(hRecord, first.Out()));
  const HANType1Record hFirst = static_cast<HANType1Record>(&*first);
  K_TRY(ANType1RecordGetNativeScanningResolution(hFirst, pNative));
  return ANType1RecordGetNominalTransmittingResolution(hFirst, pTransmitting);
}

KResult CheckImageResolution(const ANFImageBinaryRecord& record, const KImage& image) {
  if (image.resolutionIsAspectRatio)
    return KErrorReportW(keArgument, u"Specified hImage has resolution specified as aspect ratio");
  if (KDouble(image.horzResolution) * 100 / 2.54 >= K_UINT_MAX) return KErrorReportW(keOverflow);
  const KUInt32 resolution = KPixelsPerMeter(image.horzResolution);
  if (resolution == 0) return KErrorReportW(keArgument, u"Specified hImage resolution is zero");
  const KWChar* const fault = FaultOfResolution(record, resolution);
  return fault ? KErrorReportW(keArgument, fault) : KResult(0);
}

bool IsPosition(const ANFImageBinaryRecord& record, KInt32 value) {
  return value >= 0 && value <= (record.version <= an40 ? 14 : 15);
}

#define COMMON_FIELDS                                                                       \
  {3, an20, u"IMP", u"Impression type", true}, {4, an20, u"FGP", u"Finger position", true}, \
      {5, an20, u"ISR", u"Image scanning resolution", true},                                \
      {6, an20, u"HLL", u"Horizontal line length", true}, {                                 \
    7, an20, u"VLL", u"Vertical line length", true                                          \
  }
constexpr ANFieldInfo grayscaleFields[] = {COMMON_FIELDS,
                                           {8, an20, u"GCA", u"Grayscale compression algorithm", true}};
constexpr ANFieldInfo binaryFields[] = {COMMON_FIELDS,
                                        {8, an20, u"BCA", u"Binary compression algorithm", true}};

constexpr KMember properties[] = {
    KPropertyOf<ANFImageBinaryRecordGetImpressionType, ANFImageBinaryRecordSetImpressionType>(
        u"ImpressionType")};
constexpr KCollectionMember collections[] = {
    K_AN_PLAIN_COLLECTION_OF(ANFImageBinaryRecord, Position, Positions, KFPosition)};
constexpr KMethod constructors[] = {KMethodOf<ANRecordCreate>(u"ANRecordCreate")};

}  // namespace

constexpr ANFieldTable anGrayscaleImageFields{grayscaleFields}, anBinaryImageFields{binaryFields};

K_OBJECT_TYPE(ANFImageBinaryRecord, ANImageBinaryRecord, .constructors = constructors,
              .properties = properties, .collections = collections)

bool ANFImageBinaryRecord::IsGrayscale() const { return recordType->table == &anGrayscaleImageFields; }

// ---- The head ----

const ANHeadLayout& ANFImageBinaryRecord::Layout() const {
  static constexpr ANHeadValue values[] = {{impField, 0, 1},
                                           {isrField, positionsOffset + maxPositionCount, 1},
                                           {hllField, 8, 2},
                                           {vllField, 10, 2},
                                           {compressionField, 12, 1}};
  static constexpr ANHeadLayout layout{13, values,
                                       u"Fingerprint image binary record length is less than minimal value"};
  return layout;
}
KResult ANFImageBinaryRecord::Init() {
  K_TRY(ANImageBinaryRecord::Init());
  std::fill_n(&head[positionsOffset], maxPositionCount, noPosition);
  return 0;
}
KResult ANFImageBinaryRecord::MakeFields() {
  K_TRY(ANImageBinaryRecord::MakeFields());
  return PutField(fgpField, Positions());
}
KResult ANFImageBinaryRecord::TakeFields() {
  K_TRY(ANImageBinaryRecord::TakeFields());
  const HANField hField = Find(fgpField);
  for (KInt32 i = 0; hField && i < std::min(hField->subFields.count, maxPositionCount); i++)
    (void)ANReadNumber(KStringViewA(hField->subFields[i]->items[0]), &head[positionsOffset + i]);
  return 0;
}
KResult ANFImageBinaryRecord::Mend() {
  return !IsGrayscale() && Value(compressionField) == 0 ? MendLineLength() : KResult(0);
}

std::span<const KUInt8> ANFImageBinaryRecord::Positions() const {
  KSizeType count = maxPositionCount;
  while (count > 0 && head[positionsOffset + KInt32(count) - 1] == noPosition) count--;
  return {&head[positionsOffset], count};
}
KResult ANFImageBinaryRecord::ReplacePositions(KInt32 index, KInt32 oldCount,
                                               std::span<const KUInt8> values) {
  const std::span<const KUInt8> present = Positions();
  KUInt8 positions[maxPositionCount];
  KUInt8* end = std::ranges::copy(present.first(KSizeType(index)), positions).out;
  end = std::ranges::copy(values, end).out;
  end = std::ranges::copy(present.subspan(KSizeType(index + oldCount)), end).out;
  K_TRY(PutField(fgpField, {positions, end}));
  std::fill(end, std::end(positions), noPosition);
  std::ranges::copy(positions, &head[positionsOffset]);
  return 0;
}

ANImageCompressionAlgorithm ANFImageBinaryRecord::Compression() const {
  const KInt32 code = Value(compressionField);
  return code <= (version >= an40 ? 6 : 0) ? ANImageCompressionAlgorithm(code)
                                           : ANImageCompressionAlgorithm::Vendor;
}
ANBinaryImageCompressionAlgorithm ANFImageBinaryRecord::BinaryCompression() const {
  const KInt32 code = Value(compressionField);
  return code <= 1 ? ANBinaryImageCompressionAlgorithm(code) : ANBinaryImageCompressionAlgorithm::Vendor;
}

KResult ANFImageBinaryRecord::SetCompression(KInt32 algorithm) {
  const KInt32 last = !IsGrayscale() ? 1 : version < an40 ? 0 : version == an40 ? 6 : 3;
  K_ARGUMENT(algorithm >= 0 && algorithm <= last, algorithm, keArgumentEnum, "is an invalid enum value");
  return SetValue(compressionField, algorithm);
}

// ---- Versions ----

KResult ANFImageBinaryRecord::CanChangeVersion(KVersion newVersion) {
  if (!ANFBinaryImpressionTypeIsValidInVersion(Value(impField), newVersion))
    return KErrorReportW(keInvalidOperation,
                         u"Can not change version of the fingerprint image binary record because IMP field "
                         u"value is not valid in the specified version");
  return newVersion >= SinceOfCompression()
             ? KResult(0)
             : KErrorReportW(keInvalidOperation,
                             u"Can not change version of the fingerprint image binary record because CGA "
                             u"field value is not valid in the specified version");
}
KVersion ANFImageBinaryRecord::GetMinimalVersion() const {
  return std::max({ANImageBinaryRecord::GetMinimalVersion(), SinceOfCompression(),
                   ANFBinaryImpressionTypeGetMinimalVersion(Value(impField), version)});
}
KVersion ANFImageBinaryRecord::SinceOfCompression() const {
  const bool isOwn = !IsGrayscale() && BinaryCompression() == ANBinaryImageCompressionAlgorithm::Vendor;
  return isOwn ? an40 : an20;
}

// ---- Checks ----

KResult ANFImageBinaryRecord::CheckConsistency(const ANCheck& check) {
  if (!ANFBinaryImpressionTypeIsValidInVersion(Value(impField), version))
    K_TRY(check.Report(impField, -1, u"IMP field has invalid value in a fingerprint image binary record"));
  const auto positions = Positions();
  for (KSizeType i = 0; i < positions.size(); i++)
    if (!IsPosition(*this, positions[i]))
      K_TRY(check.Report(fgpField, KInt32(i),
                         u"FGP field has invalid value in a fingerprint image binary record"));
  if (positions.empty() && Find(fgpField))  // else it is told as any field that is missing
    K_TRY(check.Report(fgpField, -1, u"No FGP field in fingerprint image binary record", bctValue,
                       keInvalidOperation));
  K_TRY(CheckCompression(check));
  K_TRY(ANImageBinaryRecord::CheckConsistency(check));
  return CheckResolutions(check);
}

KResult ANFImageBinaryRecord::CheckCompression(const ANCheck& check) const {
  const bool isValid =
      IsGrayscale() ? version < an50 || Value(compressionField) <= 3 : version >= SinceOfCompression();
  return isValid ? KResult(0)
                 : check.Report(compressionField, -1,
                                u"BCA field has invalid value in a fingerprint image binary record", bctValue,
                                keArgumentFormat);
}

KResult ANFImageBinaryRecord::CheckResolutions(const ANCheck& check) {
  constexpr KInt32 nsrField = 11, ntrField = 12;
  constexpr Range allHigh{19300, 99990}, high40{19490, 999990}, high50{19300, 38570};
  const auto report = [&check](KInt32 fieldNumber, KInt32 level, const KWChar* message) {
    return check.Report(fieldNumber, -1, message, level, keArgument);
  };
  KUInt32 nsr, ntr, resolution;
  K_TRY(GetResolutions(this, &nsr, &ntr));
  K_TRY(GetImageResolution(&resolution));
  if (const KWChar* const fault = FaultOfResolution(*this, resolution))
    K_TRY(report(-1, bctConsistency, fault));
  const Range& scanned = version == an40 ? high40 : version == an50 ? high50 : allHigh;
  if (IsGrayscale() && !IsLowResolution() && !scanned.Holds(nsr))
    K_TRY(report(nsrField, bctValue,
                 u"Specified hImage scanning resolution out of permitted high-resolution image transmittion "
                 u"range for a fingerprint image binary record"));
  if (IsLowResolution() && ntr != 0 && !lowResolution.Holds(ntr))
    K_TRY(report(ntrField, bctValue, u"ANType1Record's NTR is NOT compatible for recod Type-3 or Type-5"));
  if (!IsLowResolution() && !HighResolution(version).Holds(ntr))
    K_TRY(report(ntrField, bctValue, u"ANType1Record's NTR is NOT compatible for recod Type-4 or Type-6"));
  if (version > an40 || ntr == 0) return 0;
  const KUInt32 expected = Value(isrField) ? nsr : usualResolution;
  const KUInt32 full = IsLowResolution() ? ntr * 2 : ntr, tolerance = IsLowResolution() ? 10 : 0;
  const auto isExpected = [expected](KUInt32 value) { return value / 10 * 10 == expected; };
  return isExpected(full - tolerance) || isExpected(full + tolerance)
             ? KResult(0)
             : report(ntrField, bctConsistency,
                      u"ANType1Record's NTR does not correspond to ANImageBinaryRecord's ISR and "
                      u"ANType1Record's NSR");
}

KResult ANFImageBinaryRecord::CheckData(const ANCheck& check) {
  return HasImageData() ? KResult(0)
                        : check.Report(anDataField, -1,
                                       u"DAT field DOES NOT contain image data in a ANFImageBinary record",
                                       bctValue, keArgumentFormat);
}

// ---- The picture ----

KResult ANFImageBinaryRecord::GetScanResolution(KUInt32* pValue) {
  KUInt32 native = usualResolution, transmitting;
  if (Value(isrField)) K_TRY(GetResolutions(this, &native, &transmitting));
  *pValue = IsLowResolution() ? native / 2 : native;
  return 0;
}
KResult ANFImageBinaryRecord::GetImageResolution(KUInt32* pValue) {
  KUInt32 native;
  return version > an40 ? GetResolutions(this, &native, pValue) : GetScanResolution(pValue);
}

KResult ANFImageBinaryRecord::ToImage(KUInt32 imageFlags, HKImage* phImage) {
  KUInt32 perMeter;
  K_TRY(GetImageResolution(&perMeter));
  const KSingle resolution = KPixelsPerInch(perMeter);
  const KUInt32 width = KUInt32(HorzLineLength()), height = KUInt32(VertLineLength());
  if (!IsGrayscale()) {
    if (BinaryCompression() == ANBinaryImageCompressionAlgorithm::Vendor)
      return KErrorReportW(keNotSupported, u"BCA is vendor-defined");
    return ANRecordDataToBinaryImage(this, width, height, resolution, resolution, false, BinaryCompression(),
                                     imageFlags, phImage);
  }
  ANImageCompressionAlgorithm compression = Compression();
  if (compression == ANImageCompressionAlgorithm::Vendor) {
    KBoolean isWsq;
    K_TRY(ANRecordDataIsWsq(this, &isWsq));
    if (Value(compressionField) != 1 || !isWsq)
      return KErrorReportW(keNotSupported, u"GCA is vendor-defined");
    compression = ANImageCompressionAlgorithm::WSQ_20;
  }
  return ANRecordDataToImage(this, width, height, resolution, resolution, false, compression, 8,
                             ANImageColorSpace::Gray, imageFlags, phImage);
}

KResult ANFImageBinaryRecord::SetImage(HKImage hImage) {
  KRef<KImage> upright, image;
  K_TRY(BdifImageGetUpright(hImage, upright.Out()));
  K_TRY(CheckImageResolution(*this, *upright));
  K_VALID(IsLineLength(KInt32(upright->width)) && IsLineLength(KInt32(upright->height)), hImage);
  K_TRY(KImagesConvert(upright, IsGrayscale() ? kpfGrayscale8U : kpfGrayscale1U, nullptr, nullptr,
                       image.Out()));
  K_TRY(IsGrayscale() ? ANRecordSetImageData(this, anFingerprintImage, image, Compression())
                      : ANBinaryImageToRecordData(this, image, BinaryCompression()));
  K_TRY(AddField(compressionField));
  return SetLineLengths(image);
}

// ---- Its values ----

KResult ANFImageBinaryRecordGetImpressionType(HANFImageBinaryRecord hRecord, KFImpressionType* pValue) {
  return ANBinaryRecordGetValue(hRecord, ANFImageBinaryRecord::impField, pValue);
}
KResult ANFImageBinaryRecordSetImpressionType(HANFImageBinaryRecord hRecord, KFImpressionType value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_ARGUMENT(ANFBinaryImpressionTypeIsValidInVersion(KInt32(value), hRecord->version), value, keArgumentEnum,
             "is an invalid enum value");
  return hRecord->SetValue(ANFImageBinaryRecord::impField, KInt32(value));
}

static KResult CheckPosition(HANFImageBinaryRecord hRecord, KFPosition value) {
  K_ARGUMENT(IsPosition(*hRecord, KInt32(value)), value, keArgumentEnum, "is an invalid enum value");
  return 0;
}
KResult ANFImageBinaryRecordGetPositionCount(HANFImageBinaryRecord hRecord, KInt32* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_NOT_NULL(pValue);
  *pValue = KInt32(hRecord->Positions().size());
  return 0;
}
KResult ANFImageBinaryRecordGetPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition* pValue) {
  K_TRY(ANRecordCheckStandard(hRecord));
  const auto positions = hRecord->Positions();
  K_INDEX(index, KInt32(positions.size()));
  K_NOT_NULL(pValue);
  *pValue = KFPosition(positions[KSizeType(index)]);
  return 0;
}
KResult ANFImageBinaryRecordGetPositions(HANFImageBinaryRecord hRecord, KFPosition** parValues,
                                         KInt32* pValueCount) {
  K_TRY(ANRecordCheckStandard(hRecord));
  KListOf<KFPosition> positions;
  for (const KUInt8 code : hRecord->Positions()) K_TRY(positions.Add(KFPosition(code)));
  return KCollectionToArray(positions, parValues, pValueCount);
}
KResult ANFImageBinaryRecordSetPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_INDEX(index, KInt32(hRecord->Positions().size()));
  K_TRY(CheckPosition(hRecord, value));
  return hRecord->ReplacePositions(index, 1, {{KUInt8(value)}});
}
KResult ANFImageBinaryRecordInsertPosition(HANFImageBinaryRecord hRecord, KInt32 index, KFPosition value) {
  K_TRY(ANRecordCheckStandard(hRecord));
  const KInt32 count = KInt32(hRecord->Positions().size());
  K_NOT_NEGATIVE(index);
  K_IN_RANGE(index, 0, count);
  K_TRY(CheckPosition(hRecord, value));
  if (count == maxPositionCount)
    return KErrorReportW(
        keInvalidOperation,
        u"Fingerprint image binary record already contains maximal allowed number of positions");
  return hRecord->ReplacePositions(index, 0, {{KUInt8(value)}});
}
KResult ANFImageBinaryRecordAddPositionEx(HANFImageBinaryRecord hRecord, KFPosition value, KInt32* pIndex) {
  KInt32 index;
  K_TRY(ANFImageBinaryRecordGetPositionCount(hRecord, &index));
  K_TRY(ANFImageBinaryRecordInsertPosition(hRecord, index, value));
  if (pIndex) *pIndex = index;
  return 0;
}
KResult ANFImageBinaryRecordRemovePositionAt(HANFImageBinaryRecord hRecord, KInt32 index) {
  K_TRY(ANRecordCheckStandard(hRecord));
  K_INDEX(index, KInt32(hRecord->Positions().size()));
  return hRecord->ReplacePositions(index, 1, {});
}
KResult ANFImageBinaryRecordClearPositions(HANFImageBinaryRecord hRecord) {
  K_TRY(ANRecordCheckStandard(hRecord));
  return hRecord->ReplacePositions(0, KInt32(hRecord->Positions().size()), {});
}

#define FINGER_RECORD(Name, Algorithm, GetCompression)                                                    \
  static constexpr KMember Name##Properties[] = {                                                         \
      KPropertyOf<Name##GetCompressionAlgorithm>(u"CompressionAlgorithm"),                                \
      KPropertyOf<Name##GetVendorCompressionAlgorithm>(u"VendorCompressionAlgorithm")};                   \
  K_OBJECT_TYPE(Name, ANFImageBinaryRecord, .constructors = constructors, .properties = Name##Properties) \
  KResult Name##GetCompressionAlgorithm(H##Name hRecord, Algorithm* pValue) {                             \
    K_TRY(ANRecordCheckStandard(hRecord));                                                                \
    K_NOT_NULL(pValue);                                                                                   \
    *pValue = hRecord->GetCompression();                                                                  \
    return 0;                                                                                             \
  }                                                                                                       \
  KResult Name##GetVendorCompressionAlgorithm(H##Name hRecord, KUInt8* pValue) {                          \
    K_TRY(ANRecordCheckStandard(hRecord));                                                                \
    K_NOT_NULL(pValue);                                                                                   \
    const bool isVendor = hRecord->GetCompression() == Algorithm::Vendor;                                 \
    *pValue = isVendor ? KUInt8(hRecord->Value(ANFImageBinaryRecord::compressionField)) : KUInt8(0);      \
    return 0;                                                                                             \
  }
FINGER_RECORD(ANType3Record, ANImageCompressionAlgorithm, Compression)
FINGER_RECORD(ANType4Record, ANImageCompressionAlgorithm, Compression)
FINGER_RECORD(ANType5Record, ANBinaryImageCompressionAlgorithm, BinaryCompression)
FINGER_RECORD(ANType6Record, ANBinaryImageCompressionAlgorithm, BinaryCompression)
