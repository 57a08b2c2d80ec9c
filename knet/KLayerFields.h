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

// How a kernel moves over images. A pad beyond its size would make outputs of nothing, in any number.
inline bool KLayerIsKernelSound(const KLayerPair& kernel, const KLayerPair& stride, const KLayerPair& pad,
                                const KLayerPair& dilation = {1, 1}) {
  const auto fits = [](KInt64 padSize, KInt64 size, KInt64 distance) {
    return padSize <= (size - 1) * distance + 1;
  };
  return stride.IsAtLeast(1) && dilation.IsAtLeast(1) && pad.IsAtLeast(0) &&
         fits(pad.y, kernel.y, dilation.y) && fits(pad.x, kernel.x, dilation.x);
}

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
