// Objects that stand in files as bytes.

#pragma once

#include "standards/iso/common/BdifBytes.h"

struct BdifObject : KObject {                       // no type of its own: types derive from KObject
  virtual KResult Write(BdifWriter& io) const = 0;  // also measures

  KResult GetSize(KUInt32 saveFlags, KSizeType* pSize) override;
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) override;
};

template <class T>  // of NULL, NULL
KResult BdifClone(T* hSource, KRef<T>* pClone) {
  HKObject hClone = nullptr;
  if (hSource) K_TRY(KObjectClone(hSource, &hClone));
  *pClone->Out() = static_cast<T*>(hClone);
  return 0;
}

KResult BdifWriteToBuffer(KUInt32 flags, auto write, KRef<KBuffer>* pBuffer) {
  BdifWriter measure{nullptr, flags};
  K_TRY(write(measure));
  K_TRY(KBufferCreate(measure.size, pBuffer->Out()));
  BdifWriter io{static_cast<KUInt8*>((*pBuffer)->ptr), flags};
  return write(io);
}
