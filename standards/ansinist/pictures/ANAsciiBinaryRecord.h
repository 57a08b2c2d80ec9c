// What all tagged records with binary data have: where the data come from, since when, and what belongs to
// them. The layouts stand in the field tables of these types, each at the number that it has there; where a
// type or version lacks a field, its table says so.

#pragma once

#include "standards/ansinist/pictures/ANGeographicLocation.h"
#include "standards/ansinist/records/ANAnnotation.h"
#include "standards/ansinist/records/ANValues.h"

struct ANSubjectCondition {
  KUInt8 subjectStatus = 0;      // 1: alive, 2: dead
  KUInt8 subjectBodyStatus = 0;  // of the dead only, as the next: 1: whole, 2: in parts
  KUInt8 subjectBodyClass = 0;
  bool operator==(const ANSubjectCondition&) const = default;
};
struct ANSourceContextRepresentation {  // another record that this one belongs to, and which part of it
  KUInt32 referenceNumber = 0;
  KUInt32 referenceSegmentPosition = 0;  // 0: all
  bool operator==(const ANSourceContextRepresentation&) const = default;
};
K_DECLARE_TYPE(ANSubjectCondition);
K_DECLARE_TYPE(ANSourceContextRepresentation);

extern const ANLayout anSourceAgency, anCaptureDate, anCaptureMoment, anSubjectCondition,
    anCaptureOrganizationName, anDeviceUniqueIdentifier, anSourceAgencyName, anExternalFileReference,
    anAssociatedContexts, anDataHash, anSourceRepresentations;

// The last rows of many tables: 902 to 998, with an external file since 5.2.
extern const ANFieldInfo anCommonFields[9];

struct ANAsciiBinaryRecord : ANRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  KResult CanChangeVersion(KVersion newVersion) override;
  KResult ChangeVersion(KVersion oldVersion) override;
  virtual KResult CheckData(const ANCheck& check);  // whether they are there when they must be

  bool HasData() const { return data && data->size > 0; }
};
using HANAsciiBinaryRecord = ANAsciiBinaryRecord*;
K_DECLARE_TYPE(ANAsciiBinaryRecord);

K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, SourceAgency);
K_DECLARE_AN_VALUE(ANAsciiBinaryRecord, Date, KDateTime);  // of capture; without a time of day
K_DECLARE_AN_OPTIONAL(ANAsciiBinaryRecord, SubjectCondition, ANSubjectCondition);
K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, CaptureOrganizationName);
K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, DeviceUniqueIdentifier);
K_DECLARE_AN_OPTIONAL(ANAsciiBinaryRecord, MakeModelSerialNumber, ANMakeModelSerialNumber);
KResult ANAsciiBinaryRecordGetMake(HANAsciiBinaryRecord hRecord, HKString* phValue);
KResult ANAsciiBinaryRecordGetModel(HANAsciiBinaryRecord hRecord, HKString* phValue);
KResult ANAsciiBinaryRecordGetSerialNumber(HANAsciiBinaryRecord hRecord, HKString* phValue);
K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, SourceAgencyName);
K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, ExternalFileReference);
K_DECLARE_AN_TEXT(ANAsciiBinaryRecord, DataHash);
K_DECLARE_AN_OPTIONAL(ANAsciiBinaryRecord, GeographicLocation, ANGeographicLocation);

K_DECLARE_AN_COLLECTION(ANAsciiBinaryRecord, Annotation, Annotations, ANAnnotation);
K_DECLARE_AN_COLLECTION(ANAsciiBinaryRecord, AssociatedContext, AssociatedContexts,
                        ANSourceContextRepresentation);
K_DECLARE_AN_COLLECTION(ANAsciiBinaryRecord, SourceRepresentation, SourceRepresentations,
                        ANSourceContextRepresentation);
K_DECLARE_AN_CAPACITY(ANAsciiBinaryRecord, Annotation);
K_DECLARE_AN_CAPACITY(ANAsciiBinaryRecord, AssociatedContext);
K_DECLARE_AN_CAPACITY(ANAsciiBinaryRecord, SourceRepresentation);
