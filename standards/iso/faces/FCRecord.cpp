#include "standards/iso/faces/FCRecord.h"

#include "core/object/KType.h"

static KResult In30(const BdifEdition& edition) {
  if (edition.version == fcr30) return 0;
  return KErrorReportW(keNotSupported, u"Current field is supported only in FCRecord version 3.0.");
}

FC_RECORD_FIELDS(K_GETTER, FCRecord, hRecord)
K_VIEWS(FCRecord, hRecord, FaceImage, FaceImages, FcrFaceImage)

static constexpr KMember properties[] = {FC_RECORD_FIELDS(K_GETTER_ROW, FCRecord, hRecord)};
static constexpr KCollectionMember collections[] = {K_VIEWS_OF(FCRecord, FaceImage, FaceImages)};
static constexpr KMethod constructors[] = {KMethodOf<FCRecordCreate>(u"FCRecordCreate")};
K_OBJECT_TYPE(FCRecord, KObject, .constructors = constructors, .properties = properties,
              .collections = collections)

KResult FCRecordSetTemporalSemantics(HFCRecord hRecord, BdifFaceTemporalSemantics value,
                                     KUInt16 valueInMilliseconds) {
  K_NOT_NULL(hRecord);
  K_TRY(In30(hRecord->edition));
  if (value == BdifFaceTemporalSemantics::NumberOfMilliseconds) {
    K_IN_RANGE(valueInMilliseconds, 4, 0xFFFE);
  } else {
    K_ARGUMENT(valueInMilliseconds == 0, valueInMilliseconds, keArgument, "is not zero");
    K_ARGUMENT(KEnumIsValid(value), value, keArgumentOutOfRange, "is out of range");
  }
  K_TRY(KSet(hRecord, hRecord->temporalSemanticsInMilliseconds, valueInMilliseconds,
             u"TemporalSemanticsInMilliseconds"));
  return KSet(hRecord, hRecord->temporalSemantics, value, u"TemporalSemantics");
}

const BdifViewRules& FCRecord::ViewRules() const {
  static constexpr BdifLimit limits[] = {
      {BdifLimit::Views, 65535, u"FCRecord already contains FCR_MAX_FACE_IMAGE_COUNT face images"}};
  static constexpr BdifViewRules rules{FCR_NO_POINT_BOUNDS_CHECK, u"FcrFaceImage already has an owner",
                                       limits};
  return rules;
}

// ---- Making records ----

KResult FCRecordCreate(BdifStandard standard, KVersion version, KUInt32 flags, HFCRecord* phRecord) {
  K_NOT_NULL(phRecord);
  K_TRY(FcrCheckEdition(standard, version));
  KRef<FCRecord> record;
  K_TRY(KCreate(record.Out()));
  record->edition = {standard, version};
  record->flags |= flags & FCR_NO_POINT_BOUNDS_CHECK;
  if (version == fcr30) record->temporalSemantics = BdifFaceTemporalSemantics::RelationshipUnspecified;
  *phRecord = record.Detach();
  return 0;
}

KResult FCRecordAddFaceImage(HFCRecord hRecord, KUInt32 flags, HFcrFaceImage* phFaceImage) {
  K_NOT_NULL(hRecord);
  K_NOT_NULL(phFaceImage);
  KRef<FcrFaceImage> face;
  K_TRY(FcrFaceImageCreate(hRecord->edition.standard, hRecord->edition.version, flags, face.Out()));
  K_TRY(hRecord->Attach(face));
  *phFaceImage = face.Detach();
  return 0;
}
