/*
 * Keeps an IHead header as image info, gives its fields as properties and describes the format to
 * the library. Getters and setters are templates over pointers to header members, so the table of
 * properties names a member instead of a function for each getter. IHeadReader fills the header
 * straight from the file, while FillFromImage prepares it from an image. Callers can set the texts
 * and the place in the parent image.
 */
#include "media/formats/ihead/IHeadInfo.h"

#include "core/object/KType.h"
#include "media/formats/ihead/IHeadReader.h"
#include "media/formats/ihead/IHeadWriter.h"

template <auto field>
static KResult Get(HIHeadInfo hInfo, typename member::Out<member::ValueOf<field>>::Type* pValue) {
  K_GET(hInfo, header.*field, pValue);
}
// Here set stays null for a field that has a getter alone.
template <auto field, auto set = nullptr>
static constexpr KMember FieldOf(const KWChar* name) {
  return KPropertyOf<Get<field>, set>(name);
}

static constexpr KMember properties[] = {
    FieldOf<&IHeadHeader::headerSize>(u"HeaderSize"),
    FieldOf<&IHeadHeader::id, IHeadInfoSetId>(u"Id"),
    FieldOf<&IHeadHeader::dateCreated, IHeadInfoSetDateCreated>(u"DateCreated"),
    FieldOf<&IHeadHeader::depth>(u"Depth"),
    FieldOf<&IHeadHeader::density>(u"Density"),
    FieldOf<&IHeadHeader::compression>(u"Compression"),
    FieldOf<&IHeadHeader::compressedDataLength>(u"CompressedDataLength"),
    FieldOf<&IHeadHeader::alignment>(u"Alignment"),
    FieldOf<&IHeadHeader::unitSize>(u"UnitSize"),
    FieldOf<&IHeadHeader::isReverseBitOrder>(u"IsReverseBitOrder"),
    FieldOf<&IHeadHeader::byteOrder>(u"ByteOrder"),
    FieldOf<&IHeadHeader::pixelOffset>(u"PixelOffset"),
    FieldOf<&IHeadHeader::whitePixel>(u"WhitePixel"),
    FieldOf<&IHeadHeader::isSigned>(u"IsSigned"),
    FieldOf<&IHeadHeader::isColumnMajor>(u"IsColumnMajor"),
    FieldOf<&IHeadHeader::isBottomToTop>(u"IsBottomToTop"),
    FieldOf<&IHeadHeader::isRightToLeft>(u"IsRightToLeft"),
    FieldOf<&IHeadHeader::parent, IHeadInfoSetParent>(u"Parent"),
    FieldOf<&IHeadHeader::parentX, IHeadInfoSetParentX>(u"ParentX"),
    FieldOf<&IHeadHeader::parentY, IHeadInfoSetParentY>(u"ParentY"),
};

K_OBJECT_TYPE(IHeadInfo, KImageInfo, .upperName = u"I|Head_Info", .properties = properties)

KResult KImageFormatCreateIHead(HKImageFormat* phImageFormat) {
  // This is the first place of the file as Writer fills it for a header size of 288: 3 digits and
  // 5 zeros. The length 8 is given because the zeros belong to the signature.
  static constexpr KImageSignature signatures[] = {{.bytes = {"288\0\0\0\0\0", 8}}};
  return KImageFormatCreate(
      {
          .infoTypeOf = IHeadInfoTypeOf,
          .readerTypeOf = IHeadReaderTypeOf,
          .writerTypeOf = IHeadWriterTypeOf,
          .name = u"NIST IHead",
          .defaultFileExtension = u"pct",
          .defaultInternetMediaType = u"application/octet-stream",
          .fileFilter = u"*.pct",
          .signatures = signatures,
      },
      phImageFormat);
}

template <auto field, class V>
static KResult Set(HIHeadInfo hInfo, const V& value, const KWChar* name) {
  // Must come before the field is reached through hInfo. A text of 80 characters or a number above
  // 9999999 would still fail later, in IHeadHeader::Write.
  K_NOT_NULL(hInfo);
  return KSet(hInfo, hInfo->header.*field, value, name);
}
KResult IHeadInfoSetId(HIHeadInfo hInfo, const KText& value) {
  return Set<&IHeadHeader::id>(hInfo, value, u"Id");
}
KResult IHeadInfoSetDateCreated(HIHeadInfo hInfo, const KText& value) {
  return Set<&IHeadHeader::dateCreated>(hInfo, value, u"DateCreated");
}
KResult IHeadInfoSetParent(HIHeadInfo hInfo, const KText& value) {
  return Set<&IHeadHeader::parent>(hInfo, value, u"Parent");
}
KResult IHeadInfoSetParentX(HIHeadInfo hInfo, KUInt32 value) {
  return Set<&IHeadHeader::parentX>(hInfo, value, u"ParentX");
}
KResult IHeadInfoSetParentY(HIHeadInfo hInfo, KUInt32 value) {
  return Set<&IHeadHeader::parentY>(hInfo, value, u"ParentY");
}

KResult IHeadInfo::Clone(HKObject* phClone) {
  K_TRY(KImageInfo::Clone(phClone));
  // The cast needs the base to have made an IHeadInfo. Assigning the whole header also takes along
  // fields that are added to it later.
  static_cast<HIHeadInfo>(*phClone)->header = header;
  return 0;
}

KResult IHeadCheckImage(HKImage hImage) {
  if (KPixelFormatGetPixelType(hImage->pixelFormat) == KPixelType::Undefined)
    return KErrorReportW(keNotSupported, u"IHead format does not support images with undefined pixel type");
  // Writer::Number has room for 7 digits, so a width of 10000000 would fail there.
  if (hImage->width > IHeadHeader::maxNumber || hImage->height > IHeadHeader::maxNumber)
    return KErrorReportW(keNotSupported,
                         u"IHead format does not support images with dimensions greater than 9999999");
  return 0;
}

KResult IHeadInfo::FillFromImage(HKImage hImage, KUInt32 flags) {
  K_TRY(KImageInfo::FillFromImage(hImage, flags));
  K_TRY(IHeadCheckImage(hImage));
  // The depth starts at 0, which GetPixelFormat refuses. Both fields are set after the checks, so
  // a refused image leaves the header as it was.
  header.depth = 8;
  header.whitePixel = 255;
  return 0;
}
