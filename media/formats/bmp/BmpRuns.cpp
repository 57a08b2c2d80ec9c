#include "media/formats/bmp/BmpRuns.h"

#include <algorithm>

namespace {

class Decoder {
 public:
  Decoder(const BmpHeader& header, const KImage& image, std::span<const KUInt8> data)
      : image(image),
        data(data),
        bitsPerPixel(KInt32(header.bitsPerPixel)),
        isBottomUp(header.recording == BmpRecording::BottomUp),
        lineLength(header.stride * 8 / header.bitsPerPixel) {}

  bool Decode() {  // false: the data have no end
    while (line < image.height) {
      if (data.size() < 2) return false;
      const KUInt8 count = data[0], value = data[1];
      if (count > 0) {
        data = data.subspan(1);
        Repeat(count);
      } else {
        data = data.subspan(2);
        if (value == 1) return true;
        if (value == 0)
          EndLine();
        else if (value == 2)
          Move();
        else
          Copy(value);
      }
    }
    return true;
  }

 private:
  std::span<const KUInt8> Take(KSizeType size) {  // what there is of it
    const auto taken = data.first(std::min(size, data.size()));
    data = data.subspan(taken.size());
    return taken;
  }

  void Repeat(KInt32 count) {
    hasWrapped = false;
    const auto value = Take(bitsPerPixel == 24 ? 3 : 1);
    if (bitsPerPixel == 24 && value.size() < 3) return;
    for (KInt32 i = 0; i < count; i++) Put(value.data(), i % 2);
  }

  void Copy(KInt32 count) {
    hasWrapped = false;
    const KSizeType size = (KSizeType(count) * bitsPerPixel + 7) / 8;
    const auto values = Take(size);
    for (KInt32 i = 0; i < count && KSizeType(i + 1) * bitsPerPixel <= values.size() * 8; i++)
      Put(&values[KSizeType(i) * bitsPerPixel / 8], i % 2);
    Take(size % 2);
  }

  void EndLine() {
    if (!hasWrapped) NextLine();
    hasWrapped = false;
  }

  void Move() {
    hasWrapped = false;
    const auto distance = Take(2);
    if (distance.size() < 2) return;
    x += distance[0];
    if (x >= lineLength) NextLine();
    line = std::min(line + distance[1], image.height);
  }

  void NextLine() {
    line++;
    x = 0;
  }

  void Put(const KUInt8* pValue, bool isSecond) {  // of two pixels in a byte
    if (line >= image.height) return;
    if (x < image.width) {
      KUInt8* pRow = image.Row(isBottomUp ? image.height - 1 - line : line);
      if (bitsPerPixel == 24)
        std::reverse_copy(pValue, pValue + 3, pRow + x * 3);
      else if (bitsPerPixel == 8)
        pRow[x] = *pValue;
      else
        pRow[x / 2] |= (isSecond ? *pValue & 15 : *pValue >> 4) << (x % 2 ? 0 : 4);
    }
    x++;
    hasWrapped = x >= lineLength;
    if (hasWrapped) NextLine();
  }

  const KImage& image;
  std::span<const KUInt8> data;
  KInt32 bitsPerPixel;
  bool isBottomUp;
  KSizeType lineLength;  // the padding counts
  KUInt32 line = 0;
  KSizeType x = 0;
  bool hasWrapped = false;  // the code before has begun a line, and need not end one
};

}  // namespace

KResult BmpReadRuns(HKBinaryReader hReader, const BmpHeader& header, HKImage hImage) {
  KRef<KBuffer> data;
  K_TRY(KBinaryReaderReadNewBuffer(hReader, header.size, false, data.Out()));
  const bool isComplete = Decoder(header, *hImage, KBufferBytes(data)).Decode();
  return isComplete || data->size == header.size ? KResult(0) : KErrorReportW(keEndOfStream);
}
