/*
 * Writes pixel rows as Group 4 codes. CcittGroup4Encode turns each row into its colour changes,
 * PutRow compares these with the row before, which is white at first, and Codes collects the
 * resulting bits and hands them to the stream in blocks. End must come last, or the bits and bytes
 * that still wait are lost.
 */
#include "media/formats/ccitt/CcittEncoder.h"

#include "media/formats/ccitt/CcittCodes.h"
#include "media/formats/ccitt/CcittRow.h"

namespace {

class Codes {  // in a stream
 public:
  explicit Codes(HKStream hStream) : hStream(hStream) {}

  // Fewer than 32 bits wait here, so they fit into 64 even with a code of 13 more. Bits already
  // written stay above them until the cast in PutBytes cuts them off.
  void Put(const CcittCode& code) {
    word = word << code.length | code.bits;
    count += code.length;
    if (count >= 32) PutBytes();
  }
  void PutRun(KInt32 length, bool isBlack) {
    const CcittCode* const codes = ccittRunCodes[isBlack];
    for (; length >= ccittLongestRunCode + 64; length -= ccittLongestRunCode)
      Put(codes[ccittRunCodeCount - 1]);
    // A run of 200 takes entry 63 + 3 = 66 for 192 pixels, then entry 8. The code below 64 is put
    // even for 0, since it ends the run.
    if (length >= 64) Put(codes[63 + length / 64]);
    Put(codes[length % 64]);
  }

  KResult Flush() {
    if (failure >= 0) failure = hStream->Write(bytes, size);
    size = 0;
    return failure;
  }
  KResult End() {
    // With 13 bits waiting, 3 zeros make 2 whole bytes.
    const KInt32 padding = -count & 7;
    word <<= padding;
    count += padding;
    PutBytes();
    return Flush();
  }

 private:
  void PutBytes() {
    for (; count >= 8; count -= 8) {
      if (size == sizeof bytes) (void)Flush();  // the end tells of a failure
      bytes[size++] = KUInt8(word >> (count - 8));
    }
  }

  HKStream hStream;
  KResult failure;
  KUInt64 word = 0;  // its last bits wait
  KInt32 count = 0;  // for these to be whole bytes
  KUInt8 bytes[2048];
  KSizeType size = 0;
};

void PutRow(Codes& codes, const CcittRow& row, const CcittRow& rowBefore, KInt32 width) {
  CcittNextChange next(rowBefore);
  const KInt32* pChange = row.changes;
  for (KInt32 x = 0;; next.MoveTo(x)) {
    const KInt32 distance = *pChange - *next.p;
    // Asked before the distance: with changes at 10 and 11 above and one at 12 here, the distance
    // of 2 would fit, but both lie before it.
    if (next.p[1] < *pChange) {
      codes.Put(ccittPassCode);
      x = next.p[1];
    } else if (distance >= -3 && distance <= 3) {
      codes.Put(ccittVerticalCodes[distance + 3]);
      next.ChangeColor(distance);
      x = *pChange++;
    } else {
      const bool isBlack = (pChange - row.changes) % 2;
      codes.Put(ccittHorizontalCode);
      codes.PutRun(pChange[0] - x, isBlack);
      codes.PutRun(pChange[1] - pChange[0], !isBlack);
      x = pChange[1];
      pChange += 2;
    }
    if (x >= width) return;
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
    PutRow(codes, row, rowBefore, KInt32(width));
  }
  for (int i = 0; i < 2; i++) codes.Put(ccittEndOfLine);
  return codes.End();
}
