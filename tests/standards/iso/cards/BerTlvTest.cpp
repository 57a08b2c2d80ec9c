/*
 * Checks BER tags, BER-TLV trees and simple TLVs by turning bytes into objects and back, and by
 * comparing failures with their exact result code and text. Read makes an object from bytes and
 * Saved makes bytes from an object, so a round trip is one call to each. Trees grow by adding
 * objects to constructed ones, and a change in a leaf has to reach the lengths of the objects
 * above it. Depth, object count, single ownership and damaged input are covered too.
 */
#include "standards/iso/cards/BerTlv.h"

#include "core/services/streams/KObjectSaving.h"
#include "standards/iso/cards/SCardTypes.h"
#include "standards/iso/cards/SimpleTlv.h"
#include "tests/KTest.h"
#include "tests/standards/KTestDamage.h"

namespace {

using Bytes = std::vector<KUInt8>;

// Copies the bytes out, so the result outlives the buffer reference that is released on return. A
// failed save is reported, but does not leave the function.
Bytes Saved(HKObject hObject) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hObject, 0, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}

KResult Read(const Bytes& bytes, HBerTlv* phBerTlv, KSizeType* pSize = nullptr) {
  return BerTlvCreateFromMemory(bytes.data(), bytes.size(), 0, pSize, phBerTlv);
}

KRef<BerTlv> Object(BerTag tag) {
  KRef<BerTlv> object;
  EXPECT_PRED_FORMAT1(KTestSucceeded, BerTlvCreate(tag, 0, object.Out()));
  return object;
}

// The type linked to T decides the formatting, so callers wrap a number in the type whose text
// they want.
template <class T>
std::string TextOf(T value) {
  KRef<KString> text;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KTypeValueToString(KTypeArgument(KTypeLink<T>::typeOf), &value,
                                                         sizeof value, nullptr, text.Out()));
  return KTestText(text);
}

}  // namespace

TEST(BerTagTest, KnowsWhichTagsThereCanBe) {
  // Five low bits set in the first byte announce a further byte, and 0x80 in a further byte
  // announces one more. So 0x5F1E fails because 0x1E fits a one-byte tag, 0x5F80 ends while still
  // announcing a byte, and 0x4101 has a byte that 0x41 did not announce. 0xFF1F depends on the
  // second argument.
  const std::pair<KInt32, bool> cases[] = {
      {0x5F, false},    {0x5F1E, false},   {0x5F1F, true},      {0x5F80, false},
      {0x5F8101, true}, {0x5F8181, false}, {0x7F2E, true},      {0x02, true},
      {0, false},       {0xFF1F, false},   {0x5F010101, false}, {0x4101, false},
  };
  for (const auto& [tag, isValid] : cases) EXPECT_EQ(BerTagIsValid(tag, false), isValid) << std::hex << tag;
  EXPECT_TRUE(BerTagIsValid(0xFF1F, true));

  KSizeType size;
  BerTag tag;
  const KUInt8 bytes[] = {0x5F, 0x81, 0x81, 0x81, 0x81};
  K_FAILS("-29 BER tag length is greater than four bytes",
          BerTagReadFromMemory(bytes, sizeof bytes, &size, &tag));
  // The two bytes end in 0x81, which announces a third. The size is set although the read fails,
  // and gives the three bytes needed.
  K_FAILS("-15 Unexpected end of stream", BerTagReadFromMemory(bytes, 2, &size, &tag));
  EXPECT_EQ(size, 3u);
  KUInt8 saved[3];
  K_FAILS("-10 bufferSize is insufficient (bufferSize)", BerTagSaveToMemory(0x5F8101, saved, 2, &size));
  K_OK(BerTagSaveToMemory(0x5F8101, saved, 3, &size));
  K_OK(BerTagReadFromMemory(saved, 3, nullptr, &tag));
  EXPECT_EQ(tag, 0x5F8101);

  EXPECT_EQ(TextOf(BerTag(0x9F01)), "9F01");
  EXPECT_EQ(TextOf(BerTag(1)), "01");
  EXPECT_EQ(TextOf(ApduClass(0x0C)), "0C");
  EXPECT_EQ(TextOf(ApduStatus(0x0090)), "0090");
}

TEST(BerTlvTest, ComesBackAsItWas) {
  // Several lengths are longer than they need to be, such as 0x81 0x05 for 5, and saving must keep
  // that form. In the last row 0xA1 holds 0x81 and the empty 0x87, 7 bytes in all, and the empty
  // 0x02 brings the outer length to 9.
  const Bytes cases[] = {
      {0x84, 0x00},
      {0x5F, 0x1F, 0x81, 0x05, 1, 2, 3, 4, 5},
      {0x84, 0x84, 0, 0, 0, 3, 1, 2, 3},
      {0x7F, 0x60, 0x82, 0x00, 0x09, 0xA1, 0x05, 0x81, 0x01, 0x08, 0x87, 0x00, 0x02, 0x00},
  };
  for (const Bytes& bytes : cases) {
    KRef<BerTlv> tlv;
    KRef<KObject> clone;
    KSizeType size;
    Bytes more = bytes;
    // The extra byte lies behind the object, so the reader must leave it out of the size it
    // reports.
    more.push_back(7);
    K_OK(Read(more, tlv.Out(), &size));
    EXPECT_EQ(size, bytes.size());
    EXPECT_EQ(Saved(tlv), bytes);
    K_OK(KObjectClone(tlv, clone.Out()));
    EXPECT_EQ(Saved(clone), bytes);
    for (KSizeType cut = 1; cut < bytes.size(); cut++)
      K_FAILS("-15 Unexpected end of stream", Read(Bytes(bytes.begin(), bytes.begin() + cut), tlv.Out()));
  }
}

TEST(BerTlvTest, RefusesOtherLengthsAndDepths) {
  KRef<BerTlv> tlv;
  // 0x80 is the indefinite form, and 0x85 announces five length bytes, one more than the longest
  // form accepted above.
  for (const KUInt8 length : {0x80, 0x85})
    K_FAILS("-29 BER-TLV length is invalid", Read({0x80, length, 0, 0, 0, 0, 0}, tlv.Out()));
  K_FAILS("-10 tag is invalid (tag)", Read({0x5F, 0x01, 0x00}, tlv.Out()));
  // A length of 0xFFFFFFFF must end as missing data, not wrap around when added to the header
  // size.
  K_FAILS("-15 Unexpected end of stream", Read({0x84, 0x84, 0xFF, 0xFF, 0xFF, 0xFF, 1}, tlv.Out()));

  Bytes nested;  // each object holds all behind it
  for (int i = 0; i < 200'000; i++)
    for (const KUInt8 byte : {0x21, 0x84, 0, 0, 0, 0}) nested.push_back(byte);
  // Writes the real big-endian lengths, so that depth is the only thing wrong. The 1,200,000 bytes
  // give the first object 1,199,994, or 00 12 4F 7A, and the last one 0.
  for (KSizeType i = 0; i < nested.size(); i += 6)
    for (KSizeType j = 0; j < 4; j++) nested[i + 2 + j] = KUInt8((nested.size() - i - 6) >> 8 * (3 - j));
  K_FAILS("-29 BER-TLV data objects are nested too deep", Read(nested, tlv.Out()));

  // The length 0x030D3E is 199,998, two bytes for each inner object. With the outer one that makes
  // 100,000 objects, which is still accepted.
  Bytes many = {0x21, 0x83, 3, 0x0D, 0x3E};  // 99,999 empty ones
  many.resize(5 + 2 * 99'999);
  for (KSizeType i = 5; i < many.size(); i += 2) many[i] = 0x84;
  K_OK(Read(many, tlv.Out()));
  // 0x3E becomes 0x40 without a carry, so the length matches the object added next and only the
  // count is too high.
  many[4] += 2;
  many.insert(many.end(), {0x84, 0});
  K_FAILS("-29 There are too many BER-TLV data objects", Read(many, tlv.Out()));
}

TEST(BerTlvTest, SizesFollowEveryChange) {
  const KRef<BerTlv> root = Object(0x7F61), middle = Object(0xA1), leaf = Object(0x81);
  const HConstructedBerTlv hRoot = BerTlvAsConstructed(root), hMiddle = BerTlvAsConstructed(middle);
  const KUInt8 bytes[200] = {};
  K_OK(ConstructedBerTlvAddDataObjectEx2(hRoot, middle));
  K_OK(ConstructedBerTlvAddDataObjectEx2(hMiddle, leaf));
  // With 127 bytes the leaf needs one length byte, 1 + 1 + 127 = 129. With 128 it needs two, 1 + 2
  // + 128 = 131, and the middle object then takes 1 + 2 + 131 = 134 bytes in the root.
  K_OK(PrimitiveBerTlvSetValueBytes(BerTlvAsPrimitive(leaf), bytes, 127, true));
  EXPECT_EQ(middle->length, 129u);
  K_OK(PrimitiveBerTlvSetValueBytes(BerTlvAsPrimitive(leaf), bytes, 128, true));
  EXPECT_EQ(middle->length, 131u);
  EXPECT_EQ(root->length, 134u);
  // The leaf's length field grows from two bytes to five, which adds 3 to both objects above it.
  K_OK(BerTlvSetMinLengthSize(leaf, 5));
  EXPECT_EQ(root->length, 137u);
  EXPECT_EQ(Saved(root).size(), root->size);

  const KRef<BerTlv> other = Object(0x82);
  // The replacement takes 2 bytes and the middle object 4. Replacing also ends the ownership of
  // the old leaf, which the next step relies on.
  K_OK(ConstructedBerTlvSetDataObject(hMiddle, 0, other));
  EXPECT_EQ(root->length, 4u);
  K_OK(ConstructedBerTlvAddDataObjectEx2(hRoot, leaf));  // which is free again
  K_FAILS("-10 The specified hValue is already owned (hValue)",
          ConstructedBerTlvAddDataObjectEx2(hMiddle, leaf));
  KRef<BerTlv> found;
  K_OK(ConstructedBerTlvGetDataObjectByTag(hRoot, 0x81, found.Out()));
  EXPECT_EQ(found, leaf);
  // 0x82 sits inside the middle object, and the search covers direct children alone. Finding
  // nothing is a success that clears the reference.
  K_OK(ConstructedBerTlvGetDataObjectByTag(hRoot, 0x82, found.Out()));
  EXPECT_FALSE(found);
  K_OK(ConstructedBerTlvRemoveDataObjectAt(hRoot, 1));
  K_OK(ConstructedBerTlvClearDataObjects(hMiddle));
  EXPECT_EQ(Saved(root), (Bytes{0x7F, 0x61, 0x02, 0xA1, 0x00}));
}

TEST(BerTlvTest, NothingHoldsItself) {
  const KRef<BerTlv> root = Object(0x7F61), middle = Object(0xA1);
  const HConstructedBerTlv hMiddle = BerTlvAsConstructed(middle);
  K_OK(ConstructedBerTlvAddDataObjectEx2(BerTlvAsConstructed(root), middle));
  // The root already holds the middle object, so this would close a ring.
  K_FAILS("-10 hValue is invalid (hValue)", ConstructedBerTlvAddDataObjectEx2(hMiddle, root));
  K_FAILS("-10 hValue is invalid (hValue)",
          ConstructedBerTlvAddDataObjectEx2(BerTlvAsConstructed(root), root));
  // The tree starts with two levels, and each pass puts one more on top until the limit is
  // reached. Adding must therefore count the levels below the new child too.
  KRef<BerTlv> top = root;
  for (int level = 3; level <= bdifMaxLevels; level++) {
    const KRef<BerTlv> above = Object(0xA1);
    K_OK(ConstructedBerTlvAddDataObjectEx2(BerTlvAsConstructed(above), top));
    top = above;
  }
  K_FAILS("-29 Objects are nested too deep",
          ConstructedBerTlvAddDataObjectEx2(BerTlvAsConstructed(Object(0xA1)), top));
}

TEST(BerTlvTest, NumbersTakeTheBytesTheyNeed) {
  const KRef<BerTlv> object = Object(0x02);
  const HPrimitiveBerTlv hNumber = BerTlvAsPrimitive(object);
  // Values take the shortest two's complement form. 128 needs a leading zero byte because 0x80
  // alone means -128, and -8388609 is one below what three bytes can hold.
  const std::pair<KInt32, Bytes> cases[] = {
      {0, {0}},
      {-1, {0xFF}},
      {127, {0x7F}},
      {128, {0x00, 0x80}},
      {-129, {0xFF, 0x7F}},
      {32768, {0x00, 0x80, 0x00}},
      {-8388609, {0xFF, 0x7F, 0xFF, 0xFF}},
      {-K_INT_MAX - 1, {0x80, 0x00, 0x00, 0x00}},
  };
  for (const auto& [value, bytes] : cases) {
    KInt32 read;
    K_OK(PrimitiveBerTlvSetValueAsInt32(hNumber, value));
    EXPECT_TRUE(std::ranges::equal(KBufferBytes(hNumber->value), bytes)) << value;
    K_OK(PrimitiveBerTlvGetValueAsInt32(hNumber, &read));
    EXPECT_EQ(read, value);
  }
  KInt32 value;
  KUInt8 constant[] = {0x00, 0x7F};  // a caller's memory, which numbers must not be written into
  // 0x7F alone already means 127, so the leading zero is redundant and the integer read refuses
  // it.
  K_OK(PrimitiveBerTlvSetValueBytes(hNumber, constant, 2, false));
  K_FAILS("-29 Invalid BER-TLV 2-byte integer sequence", PrimitiveBerTlvGetValueAsInt32(hNumber, &value));
  KUInt8 byte;
  K_FAILS("-29 PrimitiveBerTlv length is not equal to KUInt8 size",
          PrimitiveBerTlvGetValueAsUInt8(hNumber, &byte));
  // This value is two bytes long as well, so writing it in place would fit and would turn
  // constant[1] into 0xCD.
  K_OK(PrimitiveBerTlvSetValueAsUInt16(hNumber, 0xABCD));
  EXPECT_EQ(constant[1], 0x7F);
  KUInt16 number;
  K_OK(PrimitiveBerTlvGetValueAsUInt16(hNumber, &number));
  EXPECT_EQ(number, 0xABCD);
}

TEST(BerTlvTest, SurvivesDamage) {
  const Bytes bytes = {0x7F, 0x61, 0x15, 0x02, 0x01, 0x01, 0x7F, 0x60, 0x0F, 0xA1, 0x07, 0x81,
                       0x01, 0x08, 0x87, 0x02, 0x01, 0x01, 0x5F, 0x2E, 0x03, 1,    2,    3};
  KTestDamage damage(bytes);
  for (KInt32 i = 0; i < 20'000; i++) {
    Bytes damaged = damage.Next();
    KRef<BerTlv> read;
    KSizeType size;
    // Damaged input may be refused. What is accepted must save to the same bytes, cut to the
    // reported size since damage can shorten the outer object.
    if (Read(damaged, read.Out(), &size) < 0) continue;
    damaged.resize(size);
    EXPECT_EQ(Saved(read), damaged);
  }
}

TEST(SimpleTlvTest, LengthsTakeOneByteOrThree) {
  // 0xFF marks a two-byte length behind it, so 254 is the last length that fits one byte. The flag
  // forces the long form even for 3.
  const struct {
    KSizeType length;
    KBoolean isLong;
    Bytes head;
  } cases[] = {
      {254, false, {0x53, 254}},
      {255, false, {0x53, 0xFF, 0x00, 0xFF}},
      {3, true, {0x53, 0xFF, 0x00, 0x03}},
  };
  for (const auto& [length, isLong, head] : cases) {
    KRef<SimpleTlv> tlv;
    KRef<KBuffer> value;
    KRef<KObject> clone;
    K_OK(SimpleTlvCreate(0x53, 0, tlv.Out()));
    K_OK(KBufferCreate(length, value.Out()));
    std::ranges::fill(KBufferBytes(value), 9);
    K_OK(SimpleTlvSetValue(tlv, value));
    K_OK(SimpleTlvSetUseThreeByteLengthAlways(tlv, isLong));
    Bytes expected = head;
    expected.resize(head.size() + length, 9);
    EXPECT_EQ(Saved(tlv), expected);
    K_OK(KObjectClone(tlv, clone.Out()));
    EXPECT_EQ(Saved(clone), expected);
  }
  KRef<SimpleTlv> tlv;
  KRef<KBuffer> value;
  KSizeType size;
  K_FAILS("-10 tag is invalid (tag)", SimpleTlvCreate(0xFF, 0, tlv.Out()));
  K_OK(SimpleTlvCreate(1, 0, tlv.Out()));
  // A new object has no value, and its size cannot be asked for until one is set.
  K_FAILS("-11 hBuffer is NULL (hBuffer)", KObjectGetSize(tlv, 0, &size));
  // 0x10000 is one more than the two length bytes can express.
  K_OK(KBufferCreate(0x10000, value.Out()));
  K_FAILS("-10 hValue size is greater than maximal allowed value (hValue)", SimpleTlvSetValue(tlv, value));
}

TEST(SCardTypesTest, TheServiceMayBeMissing) {
  K_OK(KTypeOfEnsureInitialized(KSmartCardsCommandsTypeOf));
  EXPECT_EQ(!kSmartCardsService.transmit, !kSmartCardsService.t1Pci);  // all of it or nothing
}
