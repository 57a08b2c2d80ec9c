#include "standards/iso/cards/BerTlv.h"

#include "core/base/KFormat.h"
#include "core/services/lists/KCollection.h"

namespace {

constexpr KUInt64 maxSize = 0xFFFFFFFF;

KInt32 LengthSizeOf(KUInt64 length) {  // with the byte that tells how many follow
  return length <= 0x7F ? 1 : length <= 0xFF ? 2 : length <= 0xFFFF ? 3 : length <= 0xFFFFFF ? 4 : 5;
}

// ---- Reading ----

KResult ReadLength(BdifReader& io, KSizeType* pLength, KInt32* pLengthSize) {
  constexpr KInt32 maxCount = 4;
  KUInt8 first;
  K_TRY(io(first));
  const KInt32 count = first < 0x80 ? 0 : first & 0x7F;
  K_TRY(io.Require(first < 0x80 || (count >= 1 && count <= maxCount), u"BER-TLV length is invalid"));
  K_TRY(io.Need(KUInt64(count)));
  *pLength = count ? KSizeType(io.Take(count)) : first;
  *pLengthSize = count + 1;
  return 0;
}

constexpr KInt32 maxObjectCount = 100'000;  // files have few; each takes 200 bytes, of two in a file

KResult Read(BdifReader& io, BerTlvReading& reading, HBerTlv* phBerTlv) {
  BerTag tag;
  KSizeType tagSize, length;
  KInt32 lengthSize;
  KRef<BerTlv> read;
  K_TRY(io.Require(reading.level < bdifMaxLevels, u"BER-TLV data objects are nested too deep"));
  K_TRY(io.Require(reading.objectCount++ < maxObjectCount, u"There are too many BER-TLV data objects"));
  const KResult tagResult = BerTagReadFromMemory(io.at, io.Rest(), &tagSize, &tag);
  io.at += std::min(tagSize, io.Rest());
  K_TRY(tagResult);
  K_TRY(ReadLength(io, &length, &lengthSize));
  K_TRY(io.Need(length));
  K_TRY(BerTlvCreate(tag, io.flags, read.Out()));
  K_TRY(read->Resize(0, lengthSize));  // to be written as it was
  BdifReader value(io.at, length, io.flags);
  reading.level++;
  const KResult result = read->ReadValue(value, reading);
  reading.level--;
  io.at = value.at;
  K_TRY(result);
  *phBerTlv = read.Detach();
  return 0;
}

// ---- Numbers ----

template <class T>
KResult GetNumber(HPrimitiveBerTlv hBerTlv, T* pValue, const KWChar* otherLength) {
  K_NOT_NULL(hBerTlv);
  K_NOT_NULL(pValue);
  if (hBerTlv->length != sizeof(T)) return KErrorReportW(keFormat, otherLength);
  return BdifReader(hBerTlv->value->ptr, hBerTlv->length, 0)(*pValue);
}

KResult SetNumber(HPrimitiveBerTlv hBerTlv, KUInt32 value, KInt32 size) {
  KUInt8 bytes[sizeof value];
  BdifWriter{bytes}.Put(value, size);
  return PrimitiveBerTlvSetValueBytes(hBerTlv, bytes, KSizeType(size), true);
}

constexpr bool FitsInto(KInt32 value, KInt32 size) {  // as a signed number
  const KInt64 limit = KInt64(1) << (8 * size - 1);
  return value >= -limit && value < limit;
}

constexpr KMember properties[] = {
    KPropertyOf<BerTlvGetTag>(u"Tag"),
    KPropertyOf<BerTlvGetLength>(u"Length"),
    KPropertyOf<BerTlvGetMinLengthSize, BerTlvSetMinLengthSize>(u"MinLengthSize"),
};
constexpr KMember primitiveProperties[] = {KPropertyOf<PrimitiveBerTlvGetValue>(u"Value")};
constexpr KCollectionMember collections[] = {
    KCollectionOf<ConstructedBerTlvGetDataObjectCount, ConstructedBerTlvGetDataObjectEx,
                  ConstructedBerTlvGetDataObjectCapacity, ConstructedBerTlvSetDataObjectCapacity,
                  KCollectionPut<ConstructedBerTlvSetDataObject, ConstructedBerTlv, HBerTlv>,
                  KCollectionPut<ConstructedBerTlvInsertDataObject, ConstructedBerTlv, HBerTlv>,
                  ConstructedBerTlvRemoveDataObjectAt, ConstructedBerTlvClearDataObjects>(u"DataObjects"),
};
constexpr KMethod constructors[] = {KMethodOf<BerTlvCreate>(u"BerTlvCreate")};

}  // namespace

K_OBJECT_TYPE(BerTlv, KObject, .upperName = u"BER_TLV", .properties = properties,
              .ownerTypeOf = ConstructedBerTlvTypeOf)
K_OBJECT_TYPE(PrimitiveBerTlv, BerTlv, .upperName = u"Primitive_BER_TLV", .constructors = constructors,
              .properties = primitiveProperties)
K_OBJECT_TYPE(ConstructedBerTlv, BerTlv, .upperName = u"Constructed_BER_TLV", .constructors = constructors,
              .collections = collections)

KResult BerTlvCreate(BerTag tag, KUInt32 flags, HBerTlv* phBerTlv) {
  K_VALID(BerTagIsValid(tag, flags & BER_TLV_ALLOW_TAG_FF), tag);
  K_NOT_NULL(phBerTlv);
  KRef<BerTlv> created;
  if (BerTagIsConstructed(tag))
    K_TRY(KCreateAs(ConstructedBerTlvTypeOf, created.Out()));
  else
    K_TRY(KCreateAs(PrimitiveBerTlvTypeOf, created.Out()));
  created->flags |= flags & BER_TLV_ALLOW_TAG_FF;
  created->tag = tag;
  K_TRY(created->Resize(0, 1));
  *phBerTlv = created.Detach();
  return 0;
}

KResult BerTlvCreateFromMemory(const void* pBuffer, KSizeType bufferSize, KUInt32 flags, KSizeType* pSize,
                               HBerTlv* phBerTlv) {
  K_NOT_NULL(pBuffer);
  K_NOT_NULL(phBerTlv);
  BdifReader io(pBuffer, bufferSize, flags);
  BerTlvReading reading;
  const KResult result = Read(io, reading, phBerTlv);
  if (pSize) *pSize = bufferSize - io.Rest();
  return result;
}

KResult BerTlvCreateFromBuffer(HKBuffer hBuffer, KUInt32 flags, KSizeType* pSize, HBerTlv* phBerTlv) {
  if (pSize) *pSize = 0;
  K_NOT_NULL(hBuffer);
  return BerTlvCreateFromMemory(hBuffer->ptr, hBuffer->size, flags, pSize, phBerTlv);
}

KResult BerTlvGetTag(HBerTlv hBerTlv, BerTag* pValue) { K_GET(hBerTlv, tag, pValue); }
KResult BerTlvGetLength(HBerTlv hBerTlv, KSizeType* pValue) { K_GET(hBerTlv, length, pValue); }
KResult BerTlvGetMinLengthSize(HBerTlv hBerTlv, KInt32* pValue) { K_GET(hBerTlv, minLengthSize, pValue); }
KResult BerTlvSetMinLengthSize(HBerTlv hBerTlv, KInt32 value) {
  K_NOT_NULL(hBerTlv);
  K_IN_RANGE(value, 1, 5);
  return hBerTlv->Resize(hBerTlv->length, value);
}

KResult BerTlv::Resize(KUInt64 newLength, KInt32 newMinLengthSize) {
  const KUInt64 newSize =
      newLength + KUInt64(BerTagGetSize(tag) + std::max(newMinLengthSize, LengthSizeOf(newLength)));
  if (newSize > maxSize) return KErrorReportW(keOverflow);
  if (newSize != size)
    if (const KRef<KObject> holder = owner.Get()) {
      auto& above = static_cast<ConstructedBerTlv&>(*holder);
      K_TRY(above.Resize(above.length - size + newSize, above.minLengthSize));
    }
  length = KSizeType(newLength);
  minLengthSize = newMinLengthSize;
  size = KSizeType(newSize);
  return 0;
}

KResult BerTlv::Write(BdifWriter& io) const {
  const KInt32 tagSize = BerTagGetSize(tag), count = std::max(minLengthSize, LengthSizeOf(length)) - 1;
  io.Put(KUInt32(tag.value), tagSize);
  if (count > 0) io.Put(KUInt64(0x80 + count), 1);
  io.Put(length, std::max(count, 1));
  return WriteValue(io);
}

KResult BerTlv::Clone(HKObject* phClone) {
  KRef<BerTlv> clone;
  K_TRY(BerTlvCreate(tag, flags, clone.Out()));
  K_TRY(clone->Resize(0, minLengthSize));
  K_TRY(clone->CopyValue(*this));
  *phClone = clone.Detach();
  return 0;
}

KResult BerTlv::GetOwner(HKObject* phOwner) {
  *phOwner = owner.Get().Detach();
  return 0;
}

// ---- Primitive objects ----

KResult PrimitiveBerTlv::Init() {
  K_TRY(BerTlv::Init());
  return KBufferGetEmpty(value.Out());
}

KResult PrimitiveBerTlv::ReadValue(BdifReader& io, BerTlvReading&) {
  const KUInt8* const pValue = io.at;
  io.at = io.end;
  return PrimitiveBerTlvSetValueBytes(this, pValue, KSizeType(io.end - pValue), true);
}
KResult PrimitiveBerTlv::WriteValue(BdifWriter& io) const { return io.Data(length, value); }
KResult PrimitiveBerTlv::CopyValue(const BerTlv& source) {
  KRef<KBuffer> copy;
  K_TRY(BdifClone<KBuffer>(static_cast<const PrimitiveBerTlv&>(source).value, &copy));
  return PrimitiveBerTlvSetValue(this, copy);
}

KResult PrimitiveBerTlvGetValue(HPrimitiveBerTlv hBerTlv, HKBuffer* phValue) {
  K_GET(hBerTlv, value, phValue);
}
KResult PrimitiveBerTlvSetValue(HPrimitiveBerTlv hBerTlv, HKBuffer hValue) {
  K_NOT_NULL(hBerTlv);
  K_NOT_NULL(hValue);
  K_TRY(hBerTlv->Resize(hValue->size, hBerTlv->minLengthSize));
  hBerTlv->value = hValue;
  return 0;
}
KResult PrimitiveBerTlvSetValueBytes(HPrimitiveBerTlv hBerTlv, const void* pValue, KSizeType valueLength,
                                     KBoolean copy) {
  K_NOT_NULL(hBerTlv);
  KRef<KBuffer> value;
  if (valueLength == 0) {
    K_TRY(KBufferGetEmpty(value.Out()));
    return PrimitiveBerTlvSetValue(hBerTlv, value);
  }
  K_NOT_NULL(pValue);
  if (copy)
    K_TRY(BdifReader(pValue, valueLength, 0).Data(valueLength, value));
  else
    K_TRY(KBufferCreateFromPtr(const_cast<void*>(pValue), valueLength, KMemoryType::None, value.Out()));
  return PrimitiveBerTlvSetValue(hBerTlv, value);
}

KResult PrimitiveBerTlvGetValueAsUInt8(HPrimitiveBerTlv hBerTlv, KUInt8* pValue) {
  return GetNumber(hBerTlv, pValue, u"PrimitiveBerTlv length is not equal to KUInt8 size");
}
KResult PrimitiveBerTlvGetValueAsUInt16(HPrimitiveBerTlv hBerTlv, KUInt16* pValue) {
  return GetNumber(hBerTlv, pValue, u"PrimitiveBerTlv length is not equal to KUInt16 size");
}
KResult PrimitiveBerTlvGetValueAsUInt32(HPrimitiveBerTlv hBerTlv, KUInt32* pValue) {
  return GetNumber(hBerTlv, pValue, u"PrimitiveBerTlv length is not equal to KUInt32 size");
}
KResult PrimitiveBerTlvGetValueAsInt32(HPrimitiveBerTlv hBerTlv, KInt32* pValue) {
  K_NOT_NULL(hBerTlv);
  K_NOT_NULL(pValue);
  const KInt32 size = KInt32(std::min<KSizeType>(hBerTlv->length, 5));
  if (size < 1 || size > 4)
    return KErrorReportW(keFormat, u"PrimitiveBerTlv length is zero or greater than four");
  const KUInt32 bytes = KUInt32(BdifReader(hBerTlv->value->ptr, hBerTlv->length, 0).Take(size));
  const KInt32 unused = 32 - 8 * size, value = KInt32(bytes << unused) >> unused;
  if (size > 1 && FitsInto(value, size - 1)) {
    KRef<KString> message;
    K_TRY(KStringFormatW(message.Out(), u"Invalid BER-TLV {I}-byte integer sequence", size));
    return KErrorReportN(keFormat, message);
  }
  *pValue = value;
  return 0;
}

KResult PrimitiveBerTlvSetValueAsUInt8(HPrimitiveBerTlv hBerTlv, KUInt8 value) {
  return SetNumber(hBerTlv, value, sizeof value);
}
KResult PrimitiveBerTlvSetValueAsUInt16(HPrimitiveBerTlv hBerTlv, KUInt16 value) {
  return SetNumber(hBerTlv, value, sizeof value);
}
KResult PrimitiveBerTlvSetValueAsUInt32(HPrimitiveBerTlv hBerTlv, KUInt32 value) {
  return SetNumber(hBerTlv, value, sizeof value);
}
KResult PrimitiveBerTlvSetValueAsInt32(HPrimitiveBerTlv hBerTlv, KInt32 value) {
  KInt32 size = 1;
  while (!FitsInto(value, size)) size++;
  return SetNumber(hBerTlv, KUInt32(value), size);
}

// ---- Constructed objects ----

KResult ConstructedBerTlv::Close() {
  KResult result = dataObjects.Leave(0, dataObjects.count);
  KKeepFirst(result, BerTlv::Close());
  return result;
}

KResult ConstructedBerTlv::ReadValue(BdifReader& io, BerTlvReading& reading) {
  while (io.Rest() > 0) {
    KRef<BerTlv> child;
    K_TRY(Read(io, reading, child.Out()));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(this, child));
  }
  return 0;
}
KResult ConstructedBerTlv::WriteValue(BdifWriter& io) const {
  for (const KRef<BerTlv>& child : dataObjects) K_TRY(child->Write(io));
  return 0;
}
KResult ConstructedBerTlv::CopyValue(const BerTlv& source) {
  for (const KRef<BerTlv>& child : static_cast<const ConstructedBerTlv&>(source).dataObjects) {
    KRef<BerTlv> copy;
    K_TRY(BdifClone<BerTlv>(child, &copy));
    K_TRY(ConstructedBerTlvAddDataObjectEx2(this, copy));
  }
  return 0;
}

KResult ConstructedBerTlvGetDataObjectCount(HConstructedBerTlv hBerTlv, KInt32* pValue) {
  K_NOT_NULL(hBerTlv);
  return KListGetCount(&hBerTlv->dataObjects, pValue);
}
KResult ConstructedBerTlvGetDataObjectEx(HConstructedBerTlv hBerTlv, KInt32 index, HBerTlv* phValue) {
  K_NOT_NULL(hBerTlv);
  return KCollectionGetObject(hBerTlv->dataObjects, index, phValue);
}
KResult ConstructedBerTlvGetDataObjectCapacity(HConstructedBerTlv hBerTlv, KInt32* pValue) {
  K_NOT_NULL(hBerTlv);
  return KListGetCapacity(&hBerTlv->dataObjects, pValue);
}
KResult ConstructedBerTlvSetDataObjectCapacity(HConstructedBerTlv hBerTlv, KInt32 value) {
  K_NOT_NULL(hBerTlv);
  return KListSetCapacity(&hBerTlv->dataObjects, value);
}

static KResult Prepare(HConstructedBerTlv hBerTlv, HBerTlv hValue) {
  K_NOT_NULL(hValue);
  if (hValue->owner.Get())
    return KErrorReportW(keArgument, u"The specified hValue is already owned", u"hValue");
  return hBerTlv->dataObjects.Prepare(hBerTlv, hValue);
}

KResult ConstructedBerTlvSetDataObject(HConstructedBerTlv hBerTlv, KInt32 index, HBerTlv hValue) {
  K_NOT_NULL(hBerTlv);
  BdifChildren<BerTlv>& dataObjects = hBerTlv->dataObjects;
  K_INDEX(index, dataObjects.count);
  if (dataObjects[index] == hValue) return 0;
  K_TRY(Prepare(hBerTlv, hValue));
  K_TRY(hBerTlv->Resize(hBerTlv->length - dataObjects[index]->size + hValue->size, hBerTlv->minLengthSize));
  K_TRY(dataObjects.Leave(index, 1));
  return dataObjects.Join(hBerTlv, index, hValue);
}

KResult ConstructedBerTlvInsertDataObject(HConstructedBerTlv hBerTlv, KInt32 index, HBerTlv hValue) {
  K_NOT_NULL(hBerTlv);
  K_TRY(Prepare(hBerTlv, hValue));
  K_IN_RANGE(index, 0, hBerTlv->dataObjects.count);
  K_TRY(hBerTlv->Resize(KUInt64(hBerTlv->length) + hValue->size, hBerTlv->minLengthSize));
  return hBerTlv->dataObjects.Join(hBerTlv, index, hValue);
}

KResult ConstructedBerTlvAddDataObjectEx2(HConstructedBerTlv hBerTlv, HBerTlv hValue, KInt32* pIndex) {
  K_NOT_NULL(hBerTlv);
  const KInt32 index = hBerTlv->dataObjects.count;
  K_TRY(ConstructedBerTlvInsertDataObject(hBerTlv, index, hValue));
  if (pIndex) *pIndex = index;
  return 0;
}

KResult ConstructedBerTlvRemoveDataObjectAt(HConstructedBerTlv hBerTlv, KInt32 index) {
  K_NOT_NULL(hBerTlv);
  K_INDEX(index, hBerTlv->dataObjects.count);
  K_TRY(hBerTlv->Resize(hBerTlv->length - hBerTlv->dataObjects[index]->size, hBerTlv->minLengthSize));
  return hBerTlv->dataObjects.Leave(index, 1);
}

KResult ConstructedBerTlvClearDataObjects(HConstructedBerTlv hBerTlv) {
  K_NOT_NULL(hBerTlv);
  K_TRY(hBerTlv->Resize(0, hBerTlv->minLengthSize));
  return hBerTlv->dataObjects.Leave(0, hBerTlv->dataObjects.count);
}

KResult ConstructedBerTlvGetDataObjectByTag(HConstructedBerTlv hBerTlv, BerTag tag, HBerTlv* phDataObject) {
  K_NOT_NULL(phDataObject);
  KInt32 index = -1;
  K_TRY(ConstructedBerTlvIndexOfDataObject(hBerTlv, tag, &index));
  *phDataObject = nullptr;
  return index < 0 ? KResult(0) : ConstructedBerTlvGetDataObjectEx(hBerTlv, index, phDataObject);
}

KResult ConstructedBerTlvIndexOfDataObject(HConstructedBerTlv hBerTlv, BerTag tag, KInt32* pIndex) {
  K_NOT_NULL(hBerTlv);
  K_NOT_NULL(pIndex);
  const BdifChildren<BerTlv>& dataObjects = hBerTlv->dataObjects;
  const auto found = std::ranges::find(dataObjects, tag, &BerTlv::tag);
  *pIndex = found == dataObjects.end() ? -1 : KInt32(found - dataObjects.begin());
  return 0;
}
