#include "media/formats/ccitt/CcittEncoder.h"

#include "media/formats/ccitt/CcittCodes.h"
#include "media/formats/ccitt/CcittRow.h"

namespace {

class Codes {
 public:
  explicit Codes(HKStream hStream) : hStream(hStream) {}

  KResult Put(const CcittCode& code) {
    word = word << code.length | code.bits;
    count += code.length;
    return count < 32 ? KResult(0) : PutBytes();
  }
  KResult PutRun(KInt32 length, bool isBlack) {
    const CcittCode* const codes = ccittRunCodes[isBlack];
    for (; length >= ccittLongestRunCode + 64; length -= ccittLongestRunCode)
      K_TRY(Put(codes[ccittRunCodeCount - 1]));
    if (length >= 64) K_TRY(Put(codes[63 + length / 64]));
    return Put(codes[length % 64]);
  }
  KResult End() {
    word <<= -count & 7;
    count += -count & 7;
    K_TRY(PutBytes());
    return hStream->Write(bytes, size);
  }

 private:
  KResult PutBytes() {
    for (; count >= 8; count -= 8) {
      bytes[size++] = KUInt8(word >> (count - 8));
      if (size < sizeof bytes) continue;
      K_TRY(hStream->Write(bytes, size));
      size = 0;
    }
    return 0;
  }

  HKStream hStream;
  KUInt64 word = 0;  // its last bits wait
  KInt32 count = 0;  // for these to be whole bytes
  KUInt8 bytes[2048];
  KSizeType size = 0;
};

KResult PutRow(Codes& codes, const CcittRow& row, const CcittRow& rowBefore, KInt32 width) {
  CcittNextChange next(rowBefore);
  const KInt32* pChange = row.changes;
  for (KInt32 x = 0;; next.MoveTo(x)) {
    const KInt32 distance = *pChange - *next.p;
    if (next.p[1] < *pChange) {
      K_TRY(codes.Put(ccittPassCode));
      x = next.p[1];
    } else if (distance >= -3 && distance <= 3) {
      K_TRY(codes.Put(ccittVerticalCodes[distance + 3]));
      next.ChangeColor(distance);
      x = *pChange++;
    } else {
      const bool isBlack = (pChange - row.changes) % 2;
      K_TRY(codes.Put(ccittHorizontalCode));
      K_TRY(codes.PutRun(pChange[0] - x, isBlack));
      K_TRY(codes.PutRun(pChange[1] - pChange[0], !isBlack));
      x = pChange[1];
      pChange += 2;
    }
    if (x >= width) return 0;
  }
}

}  // namespace

KResult CcittGroup4Encode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKStream hOutputStream) {
  K_NOT_NULL(hSrcBuffer);
  K_IN_RANGE(width, 1, KUInt32(K_INT_MAX));
  K_VALID(rowSize >= (KSizeType(width) + 7) / 8, rowSize);
  if (options != 0) return KErrorReportW(keArgument, u"Unsupported options");
  K_NOT_NULL(hOutputStream);
  CcittRow row, rowBefore;
  K_TRY(row.Init(KSizeType(width) + 1));
  K_TRY(rowBefore.Init(KSizeType(width) + 1));
  row.End(KInt32(width));  // white
  Codes codes(hOutputStream);
  const KUInt8* pPixels = KBufferBytes(hSrcBuffer).data();
  for (KSizeType count = hSrcBuffer->size / rowSize; count > 0; count--, pPixels += rowSize) {
    std::swap(row, rowBefore);
    row.Read(pPixels, KInt32(width));
    K_TRY(PutRow(codes, row, rowBefore, KInt32(width)));
  }
  for (int i = 0; i < 2; i++) K_TRY(codes.Put(ccittEndOfLine));
  return codes.End();
}
