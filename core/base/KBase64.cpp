#include "core/base/KBase64.h"

#include <algorithm>

KResult KBase64EncodeToWide(const void* arInData, KSizeType inDataLength, KBoolean insertLineBreaks,
                            KWChar* szOutChars, KSizeType* pValue) {
  K_NOT_NULL(arInData);
  K_NOT_NULL(szOutChars);
  K_NOT_NULL(pValue);
  constexpr KWChar alphabet[] = u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  constexpr KSizeType bytesOfLine = 76 / 4 * 3;
  const KUInt8* data = static_cast<const KUInt8*>(arInData);
  KWChar* out = szOutChars;
  for (KSizeType i = 0; i < inDataLength; i += 3) {
    if (insertLineBreaks && i > 0 && i % bytesOfLine == 0) {
      *out++ = u'\r';
      *out++ = u'\n';
    }
    const KSizeType count = std::min<KSizeType>(3, inDataLength - i);
    KUInt32 group = KUInt32(data[i]) << 16;
    if (count > 1) group |= KUInt32(data[i + 1]) << 8;
    if (count > 2) group |= data[i + 2];
    for (KSizeType k = 0; k < 4; k++) *out++ = k > count ? u'=' : alphabet[group >> (18 - 6 * k) & 63];
  }
  *pValue = KSizeType(out - szOutChars);
  return 0;
}
