#include "standards/iso/common/BdifObject.h"

KResult BdifObject::GetSize(KUInt32 saveFlags, KSizeType* pSize) {
  K_NOT_NULL(pSize);
  BdifWriter io{nullptr, saveFlags};
  K_TRY(Write(io));
  *pSize = io.size;
  return 0;
}

KResult BdifObject::SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32 saveFlags, KSizeType* pSize) {
  if (bufferSize > 0) K_NOT_NULL(pBuffer);
  K_TRY(GetSize(saveFlags, pSize));
  K_ARGUMENT(bufferSize >= *pSize, bufferSize, keArgument, "is insufficient");
  BdifWriter io{static_cast<KUInt8*>(pBuffer), saveFlags};
  return Write(io);
}
