#include "knet/KLayerFields.h"

KResult KLayerFields::Transfer(KLayerPair& pair) {
  enum : KInt32 { none, same, both };  // what follows the code
  KInt32 code = both;
  K_TRY(Transfer(code));
  if (code == none) return 0;
  if (code == same) {
    K_TRY(Transfer(pair.y));
    pair.x = pair.y;
    return 0;
  }
  return code == both ? (*this)(pair.y, pair.x) : KErrorReportW(keNotImplemented);
}
