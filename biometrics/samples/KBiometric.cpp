#include "biometrics/samples/KBiometric.h"

#include <algorithm>

#include "biometrics/samples/KBiometricAttributes.h"
#include "core/services/system/KPath.h"
#include "media/image/KImageReader.h"

namespace {

using Status = KBiometricStatus;

struct StatusError {
  Status status;
  KInt32 code;
  const KWChar* message = nullptr;  // NULL: the code speaks for itself
};
constexpr StatusError statusErrors[] = {
    {Status::SourceMissing, keArgument, u"Source missing"},
    {Status::SourceNotFound, keArgument, u"Source not found"},
    {Status::IncompatibleSource, keArgument, u"Incompatible source"},
    {Status::InvalidOperations, keArgument, u"Invalid operations"},
    {Status::InvalidId, keArgument, u"Invalid id"},
    {Status::InvalidQuery, keArgument, u"Invalid query"},
    {Status::InvalidPropertyValue, keArgument, u"Invalid property value"},
    {Status::InvalidFieldValue, keArgument, u"Invalid field value"},
    {Status::InvalidSampleResolution, keArgument, u"Invalid sample resolution"},
    {Status::OperationNotSupported, keNotSupported},
    {Status::SourceError, keIO, u"Source error"},
    {Status::CaptureError, keIO, u"Capture error"},
    {Status::CommunicationError, keIO, u"Communication error"},
    {Status::InternalError, keFailed},
};

// What readers answer to data that are damaged, unusual or too much.
constexpr KInt32 dataErrors[] = {keFormat,         keEndOfStream, keNotSupported,
                                 keNotImplemented, keOverflow,    keExternal};

KResult ReadSource(const KBiometric& sample, const KSampleSource& source, Status* pStatus,
                   HKObject* phContent) {
  if (sample.sampleBuffer) {
    K_TRY(source.readBuffer(sample.sampleBuffer, phContent));
  } else {
    *pStatus = Status::SourceMissing;
    if (KStringViewW(sample.fileName).empty()) return 0;
    KBoolean exists;
    K_TRY(KFileExists(sample.fileName, &exists));
    *pStatus = Status::SourceNotFound;
    if (!exists) return 0;
    K_TRY(source.readFile(sample.fileName, phContent));
  }
  *pStatus = *phContent ? Status::Ok : Status::IncompatibleSource;
  return 0;
}

// The status of a source that can't be read, and the error that says why.
KResult Explain(KResult failure, const KSampleSource& source, Status* pStatus, HKError* phError) {
  KRef<KError> reason, error;
  K_TRY(KErrorGetForCode(failure, reason.Out()));
  const bool isOfData =
      source.tellsOfData && std::ranges::find(dataErrors, failure.code) != std::end(dataErrors);
  *pStatus = isOfData ? Status::IncompatibleSource : Status::SourceError;
  if (isOfData) {
    K_TRY(KBiometricStatusCreateError(*pStatus, error.Out()));
    error->innerErrors.push_back(reason);
  }
  *phError = isOfData ? error.Detach() : reason.Detach();
  return 0;
}

KResult ReadImage(HKImageReader hReader, HKObject* phContent) {
  HKImage hImage = nullptr;
  if (hReader) K_TRY(KImageReaderRead(hReader, 0, nullptr, &hImage));
  *phContent = hImage;
  return 0;
}

KResult ReadImageBuffer(HKBuffer hBuffer, HKObject* phContent) {
  KRef<KImageReader> reader;
  K_TRY(KImageFormatCreateReaderFromBuffer(nullptr, hBuffer, 0, reader.Out()));
  return ReadImage(reader, phContent);
}

KResult ReadImageFile(const KText& fileName, HKObject* phContent) {
  KRef<KImageReader> reader;
  K_TRY(KImageFormatCreateReaderFromFile(nullptr, fileName, 0, reader.Out()));
  return ReadImage(reader, phContent);
}

KResult AddSamples(HKBiometric hBiometric, KListOf<KRef<KBiometric>>* pSamples) {
  K_TRY(pSamples->Add(KRef<KBiometric>(hBiometric)));
  KListOf<KRef<KBiometricAttributes>> objects;
  K_TRY(KBiometricCopyObjects(hBiometric, &objects));
  for (const KRef<KBiometricAttributes>& object : objects)
    if (const KRef<KBiometric> child = object->child.Get()) K_TRY(AddSamples(child, pSamples));
  return 0;
}

constexpr KMember properties[] = {
    KPropertyOf<KBiometricGetBiometricType>(u"BiometricType"),
    KPropertyOf<KBiometricGetCaptureOptions, KBiometricSetCaptureOptions>(u"CaptureOptions"),
    KPropertyOf<KBiometricGetStatus, KBiometricSetStatus>(u"Status"),
    KPropertyOf<KBiometricGetHasMoreSamples, KBiometricSetHasMoreSamples>(u"HasMoreSamples"),
    KPropertyOf<KBiometricGetSessionId, KBiometricSetSessionId>(u"SessionId")
        .Range(-1, K_INT_MAX)
        .Default(-1),
    KPropertyOf<KBiometricGetParentObject>(u"ParentObject"),
    KPropertyOf<KBiometricGetFileName, KBiometricSetFileName>(u"FileName"),
    KPropertyOf<KBiometricGetSampleBuffer, KBiometricSetSampleBuffer>(u"SampleBuffer"),
    KPropertyOf<KBiometricGetError>(u"Error"),
    KFieldOf<&KBiometric::isGeneralizationResult>(u"IsGeneralizationResult"),
    KFieldOf<&KBiometric::isUpdating>(u"IsUpdating"),
};

}  // namespace

K_OBJECT_TYPE(KBiometric, KObject, .properties = properties, .ownerTypeOf = KSubjectTypeOf)

KResult KBiometric::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

KResult KBiometric::ClearDerivedData() {
  KResult result = KBiometricClearObjects(this);
  KKeepFirst(result, internalObject.Release());
  KKeepFirst(result, KBiometricSetStatus(this, Status::None));
  return result;
}

KResult KBiometric::DropContent() { return KErrorReportW(keNotImplemented); }

KResult KBiometricGetBiometricType(HKBiometric hBiometric, KBiometricType* pValue) {
  K_GET(hBiometric, biometricType, pValue);
}
KResult KBiometricGetCaptureOptions(HKBiometric hBiometric, KBiometricCaptureOptions* pValue) {
  K_GET(hBiometric, captureOptions, pValue);
}
KResult KBiometricGetStatus(HKBiometric hBiometric, KBiometricStatus* pValue) {
  K_GET(hBiometric, status, pValue);
}
KResult KBiometricGetHasMoreSamples(HKBiometric hBiometric, KBoolean* pValue) {
  K_GET(hBiometric, hasMoreSamples, pValue);
}
KResult KBiometricGetSessionId(HKBiometric hBiometric, KInt32* pValue) {
  K_GET(hBiometric, sessionId, pValue);
}
KResult KBiometricGetFileName(HKBiometric hBiometric, HKString* phValue) {
  K_GET(hBiometric, fileName, phValue);
}
KResult KBiometricGetSampleBuffer(HKBiometric hBiometric, HKBuffer* phValue) {
  K_GET(hBiometric, sampleBuffer, phValue);
}
KResult KBiometricGetInternalFlag(HKBiometric hBiometric, KBoolean* pValue) {
  K_GET(hBiometric, isGeneralizationResult, pValue);
}

KResult KBiometricGetParentObject(HKBiometric hBiometric, HKBiometricAttributes* phValue) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(phValue);
  *phValue = static_cast<HKBiometricAttributes>(hBiometric->parentObject.Get().Detach());
  return 0;
}

KResult KBiometricSetCaptureOptions(HKBiometric hBiometric, KBiometricCaptureOptions value) {
  K_NOT_NULL(hBiometric);
  K_VALID_ENUM(value);
  return KSet(hBiometric, hBiometric->captureOptions, value, u"CaptureOptions");
}

KResult KBiometricSetStatus(HKBiometric hBiometric, KBiometricStatus value) {
  K_NOT_NULL(hBiometric);
  K_VALID(KBiometricStatusIsValid(value), value);
  if (value != hBiometric->status) hBiometric->error.Exchange(nullptr);
  return KSet(hBiometric, hBiometric->status, value, u"Status");
}

KResult KBiometricSetHasMoreSamples(HKBiometric hBiometric, KBoolean value) {
  K_NOT_NULL(hBiometric);
  return KSet(hBiometric, hBiometric->hasMoreSamples, value, u"HasMoreSamples");
}

KResult KBiometricSetSessionId(HKBiometric hBiometric, KInt32 value) {
  K_NOT_NULL(hBiometric);
  K_ARGUMENT(value >= -1, value, keArgumentOutOfRange, "is less than minus one");
  return KSet(hBiometric, hBiometric->sessionId, value, u"SessionId");
}

KResult KBiometricSetFileName(HKBiometric hBiometric, const KText& value) {
  K_NOT_NULL(hBiometric);
  return KSet(hBiometric, hBiometric->fileName, value, u"FileName");
}

KResult KBiometricSetSampleBuffer(HKBiometric hBiometric, HKBuffer hValue) {
  K_NOT_NULL(hBiometric);
  return KSet(hBiometric, hBiometric->sampleBuffer, KRef<KBuffer>(hValue), u"SampleBuffer");
}

KResult KBiometricSetInternalFlag(HKBiometric hBiometric, KBoolean value) {
  K_NOT_NULL(hBiometric);
  hBiometric->isGeneralizationResult = value;
  return 0;
}

KResult KBiometricGetError(HKBiometric hBiometric, HKError* phError) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(phError);
  KRef<KError> error = hBiometric->error.Get();
  if (!error) {
    K_TRY(KBiometricStatusCreateError(hBiometric->status, error.Out()));
    hBiometric->error.Exchange(error);
  }
  *phError = error.Detach();
  return 0;
}

KResult KBiometricStatusCreateError(KBiometricStatus status, HKError* phError) {
  K_NOT_NULL(phError);
  *phError = nullptr;
  for (const StatusError& row : statusErrors)
    if (row.status == status)
      return KErrorCreate(row.code, row.message, nullptr, 0, nullptr, nullptr, 0, phError);
  return 0;
}

KResult KBiometricSetOwner(HKBiometric hBiometric, HKSubject hOwner) {
  K_NOT_NULL(hBiometric);
  KRef<KObject> current;  // released after the lock: it may be the last reference
  KResult isChanged;
  {
    const KMonitorGuard guard(hBiometric->lock);
    current = hBiometric->owner.Get();
    if (hOwner && current && current != hOwner)
      return KErrorReportW(keInvalidOperation, u"KBiometric is already owned by another object");
    isChanged = hBiometric->owner.Set(hOwner);
  }
  return isChanged > 0 ? KObjectOnOwnerChanged(hBiometric) : isChanged;
}

KResult KBiometricUpdateIsGeneralizationResult(HKBiometric hBiometric, KBoolean* pValue) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(pValue);
  KRef<KObject> source;  // the sample that this one is a part of
  if (const KRef<KObject> parent = hBiometric->parentObject.Get())
    K_TRY(KObjectGetOwner(parent, source.Out()));
  *pValue =
      hBiometric->sessionId == -1 && source && static_cast<HKBiometric>(HKObject(source))->sessionId != -1;
  return KBiometricSetInternalFlag(hBiometric, *pValue);
}

KResult KBiometricReadSource(HKBiometric hBiometric, const KSampleSource& source, KBiometricStatus* pStatus,
                             HKObject* phContent) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(phContent);
  Status status = Status::None;
  KRef<KObject> content;
  KRef<KError> error;
  if (const KResult result = ReadSource(*hBiometric, source, &status, content.Out()); result < 0)
    K_TRY(Explain(result, source, &status, error.Out()));
  hBiometric->error.Exchange(error);
  K_TRY(KSet(hBiometric, hBiometric->status, status, u"Status"));
  if (pStatus) *pStatus = status;
  *phContent = content.Detach();
  return 0;
}

KResult KBiometricCreateSampleImage(HKBiometric hBiometric, KBiometricStatus* pStatus, HKImage* phImage) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(phImage);
  HKObject hImage;
  K_TRY(KBiometricReadSource(hBiometric, {ReadImageBuffer, ReadImageFile, true}, pStatus, &hImage));
  *phImage = static_cast<HKImage>(hImage);
  return 0;
}

KResult KBiometricGetSamples(HKBiometric hBiometric, HKBiometric** parhValues, KInt32* pValueCount) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(parhValues);
  K_NOT_NULL(pValueCount);
  KListOf<KRef<KBiometric>> samples;
  K_TRY(AddSamples(hBiometric, &samples));
  return KObjectsToArray(samples.Span(), parhValues, pValueCount);
}

KResult KBiometricAddObject(HKBiometric hBiometric, HKBiometricAttributes hAttributes) {
  K_NOT_NULL(hBiometric);
  K_NOT_NULL(hAttributes);
  if (const KRef<KBiometric> child = hAttributes->child.Get())
    K_TRY(KBiometricCheckHoldsNot(child, hBiometric));
  KInt32 index;
  KResult isNewOwner;
  {
    const KMonitorGuard guard(hBiometric->lock);
    index = hBiometric->objects.count;
    K_TRY(hBiometric->objects.Reserve(index + 1));
    isNewOwner = hAttributes->owner.Set(hBiometric);
    K_TRY(isNewOwner);
    K_TRY(hBiometric->objects.Add(KRef<KBiometricAttributes>(hAttributes)));
  }
  KResult result = isNewOwner > 0 ? KObjectOnOwnerChanged(hAttributes) : KResult(0);
  KKeepFirst(result, KObjectRaiseItemAdded(hBiometric, index, &hAttributes, &hBiometric->objectsChanged));
  return result;
}

KResult KBiometricClearObjects(HKBiometric hBiometric) {
  K_NOT_NULL(hBiometric);
  KListOf<KRef<KBiometricAttributes>> removed;
  {
    const KMonitorGuard guard(hBiometric->lock);
    removed = std::move(hBiometric->objects);
  }
  if (removed.count == 0) return 0;
  KResult result = 0;
  for (const KRef<KBiometricAttributes>& object : removed) {
    KKeepFirst(result, KBiometricAttributesRemoveChild(object, true));
    if (object->owner.Unset(hBiometric)) KKeepFirst(result, KObjectOnOwnerChanged(object));
  }
  KKeepFirst(result, KObjectRaiseReset(hBiometric, &hBiometric->objectsChanged));
  return result;
}

KResult KBiometricCopyObjects(HKBiometric hBiometric, KListOf<KRef<KBiometricAttributes>>* pObjects) {
  const KMonitorGuard guard(hBiometric->lock);
  return pObjects->CopyFrom(hBiometric->objects);
}

KResult KBiometricCheckHoldsNot(HKBiometric hBiometric, HKObject hOther) {
  bool isHeld = hBiometric == hOther;
  KListOf<KRef<KBiometricAttributes>> objects;
  K_TRY(KBiometricCopyObjects(hBiometric, &objects));
  for (const KRef<KBiometricAttributes>& object : objects) {
    isHeld |= object == hOther;
    if (const KRef<KBiometric> child = object->child.Get()) K_TRY(KBiometricCheckHoldsNot(child, hOther));
  }
  return isHeld ? KErrorReportW(keInvalidOperation, u"KBiometric can not be a part of itself") : KResult(0);
}
