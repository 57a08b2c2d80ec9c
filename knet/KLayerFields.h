// The parameters of a layer in a model file. A kind of layer names them once, in their order; the same
// function then reads and writes them:
//
//   KResult KLayerSlice::Transfer(KLayerFields& fields) {
//     K_TRY(fields(axis));
//     return fields.List(points);
//   }

#pragma once

#include "knet/KBlobStorage.h"

struct KLayerPair {  // of what has a value for rows and one for columns
  KInt32 y = 0, x = 0;

  bool IsAtLeast(KInt32 value) const { return y >= value && x >= value; }
};

class KLayerFields {
 public:
  explicit KLayerFields(HKBinaryReader h) : hReader(h) {}
  explicit KLayerFields(HKBinaryWriter h) : hWriter(h) {}

  template <class... T>
  KResult operator()(T&... values) {
    KResult result = 0;
    (void)((result = hReader ? KBinaryReaderReadNumber(hReader, &values)
                             : KBinaryWriterWriteNumber(hWriter, values),
            result >= 0) &&
           ...);
    return result;
  }

  KResult Pair(KLayerPair& pair);  // one that the file leaves out keeps its value

  template <class T>
  KResult List(KListOf<T>& values) {
    if (hReader) {
      KInt32 count;
      K_TRY(KModelReadCount(hReader, sizeof(T), &count));
      K_TRY(values.SetCount(count));
    } else {
      K_TRY((*this)(values.count));
    }
    for (T& value : values) K_TRY((*this)(value));
    return 0;
  }

 private:
  HKBinaryReader hReader = nullptr;  // or
  HKBinaryWriter hWriter = nullptr;
};
