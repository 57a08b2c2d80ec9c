#include "standards/ansinist/ANLayout.h"

#include <algorithm>

void ANLayout::Read(const ANTexts& texts, void* pValue) const {
  const KInt32 count = std::min(texts.count, KInt32(items.size()));
  for (KInt32 i = 0; i < count; i++) (void)items[KSizeType(i)].read(texts[i], pValue);
}

KResult ANLayout::Write(const void* pValue, ANTexts* pTexts) const {
  K_TRY(pTexts->SetCount(KInt32(items.size())));
  for (KInt32 i = 0; i < pTexts->count; i++) K_TRY(items[KSizeType(i)].write(pValue, (*pTexts)[i].Out()));
  while (pTexts->count > leastItems && KStringIsNullOrEmpty(pTexts->end()[-1]))
    K_TRY(pTexts->SetCount(pTexts->count - 1));
  return 0;
}
