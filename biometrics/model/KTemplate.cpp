#include "biometrics/model/KTemplate.h"

#include <algorithm>

#include "biometrics/model/KFBytes.h"
#include "core/object/KError.h"
#include "core/services/streams/KObjectSaving.h"

namespace {

using Bytes = std::span<const KUInt8>;
using Text = std::u16string;

constexpr KSizeType identifierSize = 3;

using enum KTemplate::Part;
using Part = KTemplate::Part;

struct PartKind {
  KAChar identifier[identifierSize + 1];
  const KWChar *name, *pointer, *size;  // of its template and the parameters
  const KModality& modality;
};
constexpr PartKind kinds[PartCount] = {
    {"KFT", u"finger KFTemplate", u"pFingersTemplate", u"fingersTemplateSize", kfModality},
    {"KLT", u"KLTemplate", u"pFacesTemplate", u"facesTemplateSize", klModality},
    {"KET", u"KETemplate", u"pIrisesTemplate", u"irisesTemplateSize", keModality},
    {"KPT", u"palm KFTemplate", u"pPalmsTemplate", u"palmsTemplateSize", kfModality},
    {"KST", u"KSTemplate", u"pVoicesTemplate", u"voicesTemplateSize", ksModality},
};

struct StoredParts {
  const void* data[PartCount] = {};
  KSizeType sizes[PartCount] = {};

  void Set(Part part, Bytes bytes) {
    data[part] = bytes.data();
    sizes[part] = bytes.size();
  }
};

Part PartOf(const KUInt8* pIdentifier) {
  for (KInt32 i = 0; i < PartCount; i++)
    if (std::memcmp(kinds[i].identifier, pIdentifier, identifierSize) == 0) return Part(i);
  return NoPart;
}

KSizeType SizeOfPart(const KUInt8* pPart) { return KFBytesAt<KUInt32>(pPart + 4); }

KResult CalculateSize(const KSizeType (&sizes)[PartCount], KSizeType* pSize) {
  for (KInt32 i = 0; i < PartCount; i++)
    if (sizes[i] != 0 && sizes[i] < KStoredTemplate::minHeaderSize)
      return KErrorReportN(keArgument, Text(kinds[i].size) + u" is less than minimal possible value",
                           kinds[i].size);
  K_NOT_NULL(pSize);
  KSizeType size = KStoredTemplate::minHeaderSize;
  for (const KSizeType partSize : sizes) K_TRY(KStoredTemplateAddSize(0, partSize, &size));
  *pSize = size;
  return 0;
}

KResult CheckPart(KInt32 part, const void* pPart, KSizeType size) {
  const PartKind& kind = kinds[part];
  const KUInt8* const p = static_cast<const KUInt8*>(pPart);
  if (size > 0 && PartOf(p) != part)
    return KErrorReportN(keArgument, Text(kind.pointer) + u" does not specify a " + kind.name, kind.pointer);
  if (size == 0 || SizeOfPart(p) != size)
    return KErrorReportN(
        keArgument, Text(kind.size) + u" value is not equal to " + kind.name + u" stored size", kind.size);
  return 0;
}

KResult Pack(const StoredParts& parts, void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  for (KInt32 i = 0; i < PartCount; i++)
    if (!parts.data[i] && parts.sizes[i] != 0)
      return KErrorReportN(keArgumentNull, Text(kinds[i].pointer) + u" is NULL", kinds[i].pointer);
  if (bufferSize != 0) K_NOT_NULL(pBuffer);
  K_NOT_NULL(pSize);
  KSizeType size;
  K_TRY(CalculateSize(parts.sizes, &size));
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  const KInt32 count = PartCount - KInt32(std::ranges::count(parts.data, nullptr));
  KUInt8* at = KStoredTemplateWriteHeader("KT", size, count, pBuffer);
  for (KInt32 i = 0; i < PartCount; i++) {
    if (!parts.data[i]) continue;
    K_TRY(CheckPart(i, parts.data[i], parts.sizes[i]));
    at = KStoredTemplateWritePart(parts.data[i], parts.sizes[i], at);
  }
  *pSize = size;
  return 0;
}

KResult FindParts(Bytes rest, KInt32 count, StoredParts* pParts) {
  for (KInt32 i = 0; i < count; i++) {
    if (rest.size() < KStoredTemplate::minHeaderSize)
      return KErrorReportW(keFormat, u"Invalid stored KTemplate size: no space for sub template header");
    const KSizeType size = SizeOfPart(rest.data());
    if (size > rest.size())
      return KErrorReportW(keFormat, u"Invalid stored KTemplate size: no space for sub template");
    if (const Part part = PartOf(rest.data()); part != NoPart) {
      if (pParts->data[part])
        return KErrorReportN(keFormat, Text(u"More than one ") + kinds[part].name + u" in a KTemplate");
      pParts->Set(part, rest.first(size));
    }
    rest = rest.subspan(size);
  }
  return rest.empty() ? KResult(0) : KErrorReportW(keFormat, u"KTemplate size is greater than expected");
}

// The template of one modality, or one of its records, stands for a template with that part.
KResult ParsePart(Bytes data, KStoredTemplate* pTemplate, StoredParts* pParts) {
  KUInt8 identifier[] = {data[0], data[1], data[2]};
  if (identifier[2] == 'R' && identifier[1] != 'P') identifier[2] = 'T';
  const Part part = PartOf(identifier);
  if (part == NoPart) return KErrorReportW(keFormat, u"Invalid KTemplate format identifier");
  KStoredTemplate stored;
  K_TRY(KRecordTemplateParse(kinds[part].modality, data.data(), data.size(), &stored));
  pTemplate->size = stored.size;
  pParts->Set(stored.isPalm ? Palms : part, data);
  return 0;
}

KResult Parse(const void* pBuffer, KSizeType bufferSize, bool findsParts, KStoredTemplate* pTemplate,
              StoredParts* pParts) {
  K_NOT_NULL(pBuffer);
  if (bufferSize < identifierSize) return KErrorReportW(keEndOfStream);
  const Bytes data(static_cast<const KUInt8*>(pBuffer), bufferSize);
  if (std::memcmp(data.data(), "KT", identifierSize) != 0) return ParsePart(data, pTemplate, pParts);
  K_TRY(KStoredTemplateReadHeader(0, data, pTemplate));
  if (!findsParts) return 0;
  return FindParts(data.first(pTemplate->size).subspan(pTemplate->headerSize), pTemplate->partCount, pParts);
}

KResult SetFingerprints(HKTemplate hTemplate, Part part, HKFTemplate hValue, const KWChar* name) {
  K_NOT_NULL(hTemplate);
  if (hValue && hValue->isPalm != (part == Palms))
    return KErrorReportW(keArgument,
                         hValue->isPalm ? u"Can not set palm KFTemplate as fingers to the KTemplate"
                                        : u"Can not set finger KFTemplate as palms to the KTemplate",
                         u"hValue");
  return KSet(hTemplate, hTemplate->parts[part], KRef<KObject>(hValue), name);
}

KResult SetPart(HKTemplate hTemplate, Part part, HKObject hValue, const KWChar* name) {
  K_NOT_NULL(hTemplate);
  return KSet(hTemplate, hTemplate->parts[part], KRef<KObject>(hValue), name);
}

template <class T>
KResult GetPart(HKTemplate hTemplate, Part part, T** phValue) {
  K_NOT_NULL(hTemplate);
  K_NOT_NULL(phValue);
  *phValue = static_cast<T*>(KRef(hTemplate->parts[part]).Detach());
  return 0;
}

constexpr KMember properties[] = {
    KPropertyOf<KTemplateGetFingers, KTemplateSetFingers>(u"Fingers"),
    KPropertyOf<KTemplateGetFaces, KTemplateSetFaces>(u"Faces"),
    KPropertyOf<KTemplateGetIrises, KTemplateSetIrises>(u"Irises"),
    KPropertyOf<KTemplateGetPalms, KTemplateSetPalms>(u"Palms"),
    KPropertyOf<KTemplateGetVoices, KTemplateSetVoices>(u"Voices"),
};

}  // namespace

K_OBJECT_TYPE(KTemplate, KObject, .properties = properties)

KResult KTemplate::Clone(HKObject* phClone) {
  KRef<KTemplate> clone;
  K_TRY(KCreate(clone.Out()));
  for (KInt32 i = 0; i < PartCount; i++)
    if (parts[i]) K_TRY(KObjectClone(parts[i], clone->parts[i].Out()));
  *phClone = clone.Detach();
  return 0;
}

KResult KTemplate::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  KSizeType sizes[PartCount] = {};
  for (KInt32 i = 0; i < PartCount; i++)
    if (parts[i]) K_TRY(KObjectGetSize(parts[i], saveFlags, &sizes[i]));
  return CalculateSize(sizes, pSize);
}

KResult KTemplate::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) {
  KSizeType size;
  K_TRY(GetSize(saveFlags, &size));
  K_ARGUMENT(bufferSize >= size, bufferSize, keArgument, "is insufficient");
  StoredParts saved;
  K_TRY(KStoredTemplateSaveParts(parts, saveFlags, pBuffer, bufferSize, saved.data, saved.sizes));
  return Pack(saved, pBuffer, bufferSize, pSize);
}

KResult KTemplateCreateEx(KUInt32, HKTemplate* phTemplate) {
  K_NOT_NULL(phTemplate);
  return KCreate(phTemplate);
}

KResult KTemplateCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                                  HKTemplate* phTemplate) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(phTemplate);
  KStoredTemplate stored;
  StoredParts parts;
  K_TRY(Parse(pBuffer, bufferSize, true, &stored, &parts));
  KRef<KTemplate> created;
  K_TRY(KCreate(created.Out()));
  for (KInt32 i = 0; i < PartCount; i++) {
    if (!parts.data[i]) continue;
    KRef<KRecordTemplate> part;
    K_TRY(KRecordTemplateCreateFromMemory(kinds[i].modality, parts.data[i], parts.sizes[i], flags, nullptr,
                                          part.Out()));
    created->parts[i] = std::move(part);
  }
  if (pSize) *pSize = stored.size;
  *phTemplate = created.Detach();
  return 0;
}

KResult KTemplateCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, KSizeType* pSize, HKTemplate* phTemplate) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hBuffer);
  return KTemplateCreateFromMemory(hBuffer->ptr, hBuffer->size, flags, pSize, phTemplate);
}

KResult KTemplateGetFingers(HKTemplate hTemplate, HKFTemplate* phValue) {
  return GetPart(hTemplate, Fingers, phValue);
}
KResult KTemplateSetFingers(HKTemplate hTemplate, HKFTemplate hValue) {
  return SetFingerprints(hTemplate, Fingers, hValue, u"Fingers");
}
KResult KTemplateGetFaces(HKTemplate hTemplate, HKLTemplate* phValue) {
  return GetPart(hTemplate, Faces, phValue);
}
KResult KTemplateSetFaces(HKTemplate hTemplate, HKLTemplate hValue) {
  return SetPart(hTemplate, Faces, hValue, u"Faces");
}
KResult KTemplateGetIrises(HKTemplate hTemplate, HKETemplate* phValue) {
  return GetPart(hTemplate, Irises, phValue);
}
KResult KTemplateSetIrises(HKTemplate hTemplate, HKETemplate hValue) {
  return SetPart(hTemplate, Irises, hValue, u"Irises");
}
KResult KTemplateGetPalms(HKTemplate hTemplate, HKFTemplate* phValue) {
  return GetPart(hTemplate, Palms, phValue);
}
KResult KTemplateSetPalms(HKTemplate hTemplate, HKFTemplate hValue) {
  return SetFingerprints(hTemplate, Palms, hValue, u"Palms");
}
KResult KTemplateGetVoices(HKTemplate hTemplate, HKSTemplate* phValue) {
  return GetPart(hTemplate, Voices, phValue);
}
KResult KTemplateSetVoices(HKTemplate hTemplate, HKSTemplate hValue) {
  return SetPart(hTemplate, Voices, hValue, u"Voices");
}

KResult KTemplateCalculateSize(KSizeType fingersTemplateSize, KSizeType facesTemplateSize,
                               KSizeType irisesTemplateSize, KSizeType palmsTemplateSize,
                               KSizeType voicesTemplateSize, KSizeType* pSize) {
  return CalculateSize(
      {fingersTemplateSize, facesTemplateSize, irisesTemplateSize, palmsTemplateSize, voicesTemplateSize},
      pSize);
}

KResult KTemplatePack(const void* pFingersTemplate, KSizeType fingersTemplateSize, const void* pFacesTemplate,
                      KSizeType facesTemplateSize, const void* pIrisesTemplate, KSizeType irisesTemplateSize,
                      const void* pPalmsTemplate, KSizeType palmsTemplateSize, const void* pVoicesTemplate,
                      KSizeType voicesTemplateSize, void* pBuffer, KSizeType bufferSize, KSizeType* pSize) {
  return Pack(
      {{pFingersTemplate, pFacesTemplate, pIrisesTemplate, pPalmsTemplate, pVoicesTemplate},
       {fingersTemplateSize, facesTemplateSize, irisesTemplateSize, palmsTemplateSize, voicesTemplateSize}},
      pBuffer, bufferSize, pSize);
}

KResult KTemplateParseBuffer(const void* pBuffer, KSizeType bufferSize, KUInt16* pVersion, KSizeType* pSize,
                             KSizeType* pHeaderSize, const void** pFingers, KSizeType* pFingersSize,
                             const void** pFaces, KSizeType* pFacesSize, const void** pIrises,
                             KSizeType* pIrisesSize, const void** pPalms, KSizeType* pPalmsSize,
                             const void** pVoices, KSizeType* pVoicesSize) {
  const void** const data[PartCount] = {pFingers, pFaces, pIrises, pPalms, pVoices};
  KSizeType* const sizes[PartCount] = {pFingersSize, pFacesSize, pIrisesSize, pPalmsSize, pVoicesSize};
  KStoredTemplate stored;
  StoredParts parts;
  const auto tell = [&] {
    stored.Tell(pVersion, pSize, pHeaderSize);
    for (KInt32 i = 0; i < PartCount; i++) {
      if (data[i]) *data[i] = parts.data[i];
      if (sizes[i]) *sizes[i] = parts.sizes[i];
    }
  };
  tell();  // nothing, should it fail
  const auto isAsked = [](auto* p) { return p != nullptr; };
  const bool findsParts = std::ranges::any_of(data, isAsked) || std::ranges::any_of(sizes, isAsked);
  K_TRY(Parse(pBuffer, bufferSize, findsParts, &stored, &parts));
  tell();
  return 0;
}
