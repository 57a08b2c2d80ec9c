#include "knet/KLayerFields.h"

KResult KLayerFields::Pair(KLayerPair& pair) {
  enum : KInt32 { none, same, both };  // what follows the code
  KInt32 code = both;
  K_TRY((*this)(code));
  if (code == none) return 0;
  if (code == same) {
    K_TRY((*this)(pair.y));
    pair.x = pair.y;
    return 0;
  }
  return code == both ? (*this)(pair.y, pair.x) : KErrorReportW(keNotImplemented);
}
