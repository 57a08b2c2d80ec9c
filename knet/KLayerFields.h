// The parameters of a layer in a model file. A kind of layer names them once, in their order; the same
// function then reads and writes them:
//
//   KResult KLayerSlice::Transfer(KLayerFields& fields) { return fields(axis, points); }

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
  KResult operator()(T&... values) {  // numbers, pairs and lists of numbers
    KResult result = 0;
    (void)((result = Transfer(values), result >= 0) && ...);
    return result;
  }

 private:
  template <class T>
  KResult Transfer(T& number) {
    return hReader ? KBinaryReaderReadNumber(hReader, &number) : KBinaryWriterWriteNumber(hWriter, number);
  }
  KResult Transfer(KLayerPair& pair);  // one that the file leaves out keeps its value

  template <class T>
  KResult Transfer(KListOf<T>& values) {
    if (hReader) {
      KInt32 count;
      K_TRY(KModelReadCount(hReader, sizeof(T), &count));
      K_TRY(values.SetCount(count));
    } else {
      K_TRY(Transfer(values.count));
    }
    for (T& value : values) K_TRY(Transfer(value));
    return 0;
  }

  HKBinaryReader hReader = nullptr;  // or
  HKBinaryWriter hWriter = nullptr;
};
