// Pictures of faces as passports, identity cards and other systems hold them: ISO/IEC 19794-5 in two editions
// and ANSI INCITS 385.
//
//   K_TRY(FCRecordCreateFromMemory(pBuffer, size, BDIF_LENIENT_READ, BdifStandard::Iso, NULL, record.Out()));
//   K_TRY(FCRecordGetFaceImage(record, 0, face.Out()));
//   K_TRY(FcrFaceImageToKImage(face, 0, image.Out()));  // FcrImages.h

#pragma once

#include "standards/iso/faces/FcrFaceImage.h"

inline constexpr KUInt32 FCR_FIRST_FACE_IMAGE_ONLY = bdifFirstGroupOnly;  // beside the flags of a face

struct FCRecord final : BdifRecord {
  // How the faces belong together. The interval is given for "NumberOfMilliseconds" only.
  BdifFaceTemporalSemantics temporalSemantics = BdifFaceTemporalSemantics::OneRepresentationIsPresent;
  KUInt16 temporalSemanticsInMilliseconds = 0;
  KBoolean certificationFlag = false;  // no edition defines certificates

  const BdifViewRules& ViewRules() const override;
  KResult Write(BdifWriter& io) const override;
  KResult Clone(HKObject* phClone) override;
};
using HFCRecord = FCRecord*;
K_DECLARE_TYPE(FCRecord);

KResult FCRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HFCRecord* phRecord);
KResult FCRecordCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags,
                                 BdifStandard standard, KSizeType* pSize, HFCRecord* phRecord);
KResult FCRecordCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, BdifStandard standard, KSizeType* pSize,
                                 HFCRecord* phRecord);

#define FC_RECORD_FIELDS(GETTER, ...)                                                        \
  GETTER(__VA_ARGS__, Standard, BdifStandard, edition.standard, BdifInAllEditions)           \
  GETTER(__VA_ARGS__, Version, KVersion, edition.version, BdifInAllEditions)                 \
  GETTER(__VA_ARGS__, CertificationFlag, KBoolean, certificationFlag, In30)                  \
  GETTER(__VA_ARGS__, TemporalSemantics, BdifFaceTemporalSemantics, temporalSemantics, In30) \
  GETTER(__VA_ARGS__, TemporalSemanticsInMilliseconds, KUInt16, temporalSemanticsInMilliseconds, In30)
FC_RECORD_FIELDS(K_DECLARE_GETTER, FCRecord, hRecord)
KResult FCRecordSetTemporalSemantics(HFCRecord hRecord, BdifFaceTemporalSemantics value,
                                     KUInt16 valueInMilliseconds);

KResult FCRecordAddFaceImage(HFCRecord hRecord, KUInt32 flags, HFcrFaceImage* phFaceImage);
K_DECLARE_VIEWS(FCRecord, hRecord, FaceImage, FaceImages, FcrFaceImage);
