/*
 * Turns Group 3 and Group 4 facsimile codes into rows of pixels. Tables made at compile time tell
 * which code the next bits begin with and how long it is. DecodeRows checks the arguments and, for
 * each destination row, lets a callback read the codes before WritePixels stores the row. The
 * Decoder keeps two rows as lists of colour changes and swaps them when a row begins, so rows must
 * be read in order, and damage in one also changes those coded by it.
 */
#include "media/formats/ccitt/CcittDecoder.h"

#include <array>

#include "media/formats/KMemoryBits.h"
#include "media/formats/ccitt/CcittCodes.h"
#include "media/formats/ccitt/CcittRow.h"

namespace {

// ---- Codes are looked up by the bits that come next, as many as the longest code has ----

struct Run {
  KInt16 length = 0;
  KInt8 codeLength = 0;    // 0: no code begins so
  bool isPartial = false;  // another code adds to it
};

enum class Mode : KInt8 { None, Vertical, Pass, Horizontal };
struct Step {
  Mode mode = Mode::None;
  KInt8 codeLength = 0;
  KInt8 distance = 0;  // of a vertical one
};

// The bits after a short code can be anything, so it fills a block of entries. In a table of 128,
// a code of 3 bits with the value 1 fills the 128 >> 3 = 16 entries from 16 to 31.
template <class Entry, KSizeType size>
constexpr void Enter(std::array<Entry, size>& table, const CcittCode& code, Entry entry) {
  entry.codeLength = KInt8(code.length);
  const KSizeType count = size >> code.length;
  for (KSizeType i = 0; i < count; i++) table[code.bits * count + i] = entry;
}

template <KSizeType size>
constexpr std::array<Run, size> RunTable(bool isBlack) {
  std::array<Run, size> table;
  for (KInt32 i = 0; i < ccittRunCodeCount; i++)
    Enter(table, ccittRunCodes[isBlack][i], {.length = KInt16(CcittRunOf(i)), .isPartial = i >= 64});
  return table;
}

constexpr std::array<Step, 128> StepTable() {
  std::array<Step, 128> table;
  for (KInt32 distance = -3; distance <= 3; distance++)
    Enter(table, ccittVerticalCodes[distance + 3], {.mode = Mode::Vertical, .distance = KInt8(distance)});
  Enter(table, ccittPassCode, {.mode = Mode::Pass});
  Enter(table, ccittHorizontalCode, {.mode = Mode::Horizontal});
  return table;
}

constexpr auto whiteRuns = RunTable<1 << 12>(false);
constexpr auto blackRuns = RunTable<1 << 13>(true);
constexpr auto steps = StepTable();

class Decoder {
 public:
  Decoder(std::span<const KUInt8> data, KInt32 width) : bits(data), width(width) {}

  KResult Init(KSizeType dataSize) {
    const KSizeType capacity = std::min<KSizeType>(width, dataSize * 8) + 1;  // a change takes a bit at least
    K_TRY(row.Init(capacity));
    K_TRY(rowBefore.Init(capacity));
    // The first BeginRow swaps this into rowBefore, where the first row may refer to it.
    row.End(width);  // white
    return 0;
  }

  void SkipEndOfLine() {
    // Zeros at the end of the 11 bits are kept, as the 11 zeros that are sought may begin with
    // them: 00000010100 skips 9 bits and leaves 2. After that, further zeros are passed over, and
    // then the 1 that ends them.
    for (bits.Fill(); bits.Peek(11) != 0; bits.Fill()) bits.Skip(11 - std::countr_zero(bits.Peek(11)));
    for (; bits.Peek(11) == 0 && bits.Has(1); bits.Fill()) bits.Skip(11);
    bits.Skip(std::countl_zero(bits.Peek(32)) + 1);
  }

  bool ReadTag() {
    bits.Fill();
    const bool tag = bits.Peek(1);
    bits.Skip(1);
    return tag;
  }

  void ReadRow() {
    BeginRow();
    while (x < width && ReadRun()) {
    }
    EndRow();
  }

  void ReadRowByRowBefore() {
    BeginRow();
    // A finished row must not reach MoveTo: the entries after the last change equal the width, so
    // at x == width they wouldn't stop its loop.
    for (CcittNextChange next(rowBefore); ReadStep(next) && x < width;) next.MoveTo(x);
    EndRow();
  }

  void WritePixels(KUInt8* pPixels) const { row.Write(pPixels, width); }

 private:
  void BeginRow() {
    std::swap(row, rowBefore);
    row.count = 0;
    x = 0;
  }
  void EndRow() {  // what is missing is white
    // A change to black whose end wasn't read is dropped, or the rest of the row would turn black.
    if (x < width && row.IsBlack()) row.count--;
    row.End(width);
  }

  // Most codes are a single 1: a change right below the next one.
  void ReadEqualChanges(CcittNextChange& next) {
    // No more bits are skipped than changes were taken, since further ones may belong to the next
    // row. No MoveTo is needed in between: the entry after p lies further on and leads to the
    // other colour.
    const KInt32 limit = std::countl_one(bits.Peek(32));
    KInt32 size = 0;
    while (size < limit && x < width) {
      row.changes[row.count++] = x = *next.p++;
      size++;
    }
    bits.Skip(size);
  }

  bool ReadStep(CcittNextChange& next) {
    bits.Fill();
    if (bits.Peek(1)) {
      ReadEqualChanges(next);
      return true;
    }
    const Step step = steps[bits.Peek(7)];
    bits.Skip(step.codeLength);
    switch (step.mode) {
      case Mode::Vertical: {
        const KInt32 change = *next.p + step.distance;
        // Changes must go up strictly, but the first may stand at x itself, which is 0 at the
        // beginning. With x = 5 and a change stored, another at 5 fails and 6 is accepted.
        if (change < x + (row.count > 0) || change > width) return false;
        row.changes[row.count++] = x = change;
        next.ChangeColor(step.distance);
        return true;
      }
      case Mode::Pass:
        x = next.p[1];
        return true;
      case Mode::Horizontal:
        return ReadRun() && ReadRun();
      default:
        return false;
    }
  }

  bool ReadRun() {
    const bool isBlack = row.IsBlack();
    // 64 bits, since a run is added before it is compared with a width of up to K_INT_MAX. A white
    // run of 200 comes as 192, which is partial, and 8.
    for (KInt64 end = x;;) {
      bits.Fill();
      const Run run = isBlack ? blackRuns[bits.Peek(13)] : whiteRuns[bits.Peek(12)];
      bits.Skip(run.codeLength);
      end += run.length;
      if (run.codeLength == 0 || end > width) return false;
      if (run.isPartial) continue;
      row.Change(x = KInt32(end));
      return true;
    }
  }

  KMemoryBits bits;
  KInt32 width, x = 0;
  CcittRow row, rowBefore;
};

// Calls `readRow` for each row that the destination holds.
template <class ReadRow>
KResult DecodeRows(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, HKBuffer hDstBuffer,
                   ReadRow readRow) {
  if (!hSrcBuffer) return KErrorReportW(keArgumentNull, u"pSrcBuffer is NULL", u"pSrcBuffer");
  K_IN_RANGE(width, 1, KUInt32(K_INT_MAX));
  K_VALID(rowSize >= (KSizeType(width) + 7) / 8, rowSize);
  if (!hDstBuffer) return KErrorReportW(keArgumentNull, u"pDstBuffer is NULL", u"pDstBuffer");
  Decoder decoder(KBufferBytes(hSrcBuffer), KInt32(width));
  K_TRY(decoder.Init(hSrcBuffer->size));
  KUInt8* pRow = KBufferBytes(hDstBuffer).data();
  for (KSizeType count = hDstBuffer->size / rowSize; count > 0; count--, pRow += rowSize) {
    readRow(decoder);
    decoder.WritePixels(pRow);
  }
  return 0;
}

}  // namespace

KResult CcittGroup3Decode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKBuffer hDstBuffer) {
  // Fill bits need no step of their own, as SkipEndOfLine passes over any number of zeros.
  if (options & ~(ccittTwoDimensional | ccittFillBits))
    return KErrorReportW(keArgument, u"Unsupported options");
  return DecodeRows(hSrcBuffer, width, rowSize, hDstBuffer, [options](Decoder& decoder) {
    decoder.SkipEndOfLine();
    // ReadTag takes a bit from the data, so it must not be called without this option.
    if (options & ccittTwoDimensional && !decoder.ReadTag())
      decoder.ReadRowByRowBefore();
    else
      decoder.ReadRow();
  });
}

KResult CcittGroup4Decode(HKBuffer hSrcBuffer, KUInt32 width, KSizeType rowSize, KUInt32 options,
                          HKBuffer hDstBuffer) {
  if (options != 0) return KErrorReportW(keArgument, u"Unsupported options");
  return DecodeRows(hSrcBuffer, width, rowSize, hDstBuffer,
                    [](Decoder& decoder) { decoder.ReadRowByRowBefore(); });
}
