#include "biometrics/model/KTemplate.h"

#include "tests/biometrics/model/StoredTemplates.h"

namespace {

const Bytes fingers = Join("KFT", {storedFinger, storedEmptyFinger}), palms = Join("KPT", {storedPalm}),
            faces = Join("KLT", {}), irises = Join("KET", {}), voices = Join("KST", {});
const std::string_view identifier("KT\0", 3);

struct Parsed {
  KUInt16 version;
  KSizeType size, headerSize, sizes[5];
  const void* parts[5];

  KResult From(const Bytes& bytes) {
    return KTemplateParseBuffer(bytes.data(), bytes.size(), &version, &size, &headerSize, &parts[0],
                                &sizes[0], &parts[1], &sizes[1], &parts[2], &sizes[2], &parts[3], &sizes[3],
                                &parts[4], &sizes[4]);
  }
  Bytes Part(int i) const {
    const KUInt8* const part = static_cast<const KUInt8*>(parts[i]);
    return {part, part + sizes[i]};
  }
};

KResult Pack(const std::vector<const Bytes*>& parts, Bytes& bytes, KSizeType* pSize) {
  const auto data = [&](KSizeType i) { return parts[i] ? parts[i]->data() : nullptr; };
  const auto size = [&](KSizeType i) { return parts[i] ? parts[i]->size() : 0; };
  return KTemplatePack(data(0), size(0), data(1), size(1), data(2), size(2), data(3), size(3), data(4),
                       size(4), bytes.data(), bytes.size(), pSize);
}

KRef<KTemplate> Load(const Bytes& bytes) { return LoadWith(KTemplateCreateFromMemory, bytes); }

}  // namespace

TEST(KTemplateTest, StoredTemplatesTellTheirParts) {
  Parsed parsed;
  K_OK(parsed.From(Join(identifier, {})));
  EXPECT_EQ(parsed.version, 0x100);
  EXPECT_EQ(parsed.parts[0], nullptr);

  const Bytes unknown = Join("KXT", {storedFinger});
  const Bytes bytes = Join(identifier, {voices, unknown, palms, irises, faces, fingers}, 12);
  K_OK(parsed.From(bytes));
  EXPECT_EQ(parsed.size, bytes.size());
  EXPECT_EQ(parsed.headerSize, 12u);
  const Bytes* const expected[] = {&fingers, &faces, &irises, &palms, &voices};
  for (int i = 0; i < 5; i++) EXPECT_EQ(parsed.Part(i), *expected[i]) << i;
}

TEST(KTemplateTest, AnythingOfOneModalityStandsForATemplate) {
  for (const Bytes& bytes : {fingers, palms, storedFinger, storedPalm}) {
    const int part = bytes == palms || bytes == storedPalm ? 3 : 0;
    Parsed parsed;
    K_OK(parsed.From(bytes));
    EXPECT_EQ(parsed.version, 0);
    EXPECT_EQ(parsed.size, bytes.size());
    EXPECT_EQ(parsed.headerSize, 0u);
    EXPECT_EQ(parsed.parts[part], bytes.data());
    EXPECT_EQ(parsed.sizes[part], bytes.size());
    EXPECT_EQ(parsed.parts[3 - part], nullptr);
  }
}

TEST(KTemplateTest, ParsingTellsWhatIsWrong) {
  const Bytes both = Join(identifier, {fingers, palms});
  const DamagedTemplate cases[] = {
      {{'K', 'T'}, 0, 'K', "-15 Unexpected end of stream"},
      {both, 2, 'R', "-29 Invalid KTemplate format identifier"},
      {both, 3, 0x20, "-29 Invalid KTemplate version"},
      {both, 8, 9, "-29 KTemplate stored header size is less than minimal possible value"},
      {both, 9, 3, "-29 Invalid stored KTemplate size: no space for sub template header"},
      {both, 14, 163, "-29 Invalid stored KTemplate size: no space for sub template"},
      {both, 9, 1, "-29 KTemplate size is greater than expected"},
      {Join(identifier, {fingers, fingers}), 0, 'K', "-29 More than one finger KFTemplate in a KTemplate"},
      {Join(identifier, {faces, faces}), 0, 'K', "-29 More than one KLTemplate in a KTemplate"},
  };
  for (const DamagedTemplate& c : cases) {
    Parsed parsed;
    K_FAILS(c.error, parsed.From(c.Damaged()));
    EXPECT_EQ(parsed.parts[0], nullptr);
  }
}

TEST(KTemplateTest, PacksStoredTemplates) {
  const Bytes expected = Join(identifier, {fingers, faces, irises, palms, voices});
  Bytes bytes(expected.size());
  KSizeType size;
  K_OK(Pack({&fingers, &faces, &irises, &palms, &voices}, bytes, &size));
  EXPECT_EQ(size, bytes.size());
  EXPECT_EQ(bytes, expected);

  K_FAILS("-10 pFingersTemplate does not specify a finger KFTemplate (pFingersTemplate)",
          Pack({&palms, nullptr, nullptr, nullptr, nullptr}, bytes, &size));
  const Bytes longer = DamagedTemplate{voices, 4, 11, ""}.Damaged();
  K_FAILS("-10 voicesTemplateSize value is not equal to KSTemplate stored size (voicesTemplateSize)",
          Pack({nullptr, nullptr, nullptr, nullptr, &longer}, bytes, &size));
  K_FAILS("-10 palmsTemplateSize value is not equal to palm KFTemplate stored size (palmsTemplateSize)",
          KTemplatePack(nullptr, 0, nullptr, 0, nullptr, 0, "", 0, nullptr, 0, bytes.data(), bytes.size(),
                        &size));
  K_FAILS("-11 pIrisesTemplate is NULL (pIrisesTemplate)",
          KTemplatePack(nullptr, 0, nullptr, 0, nullptr, 10, nullptr, 0, nullptr, 0, bytes.data(),
                        bytes.size(), &size));
  K_FAILS("-10 facesTemplateSize is less than minimal possible value (facesTemplateSize)",
          KTemplateCalculateSize(0, 9, 0, 0, 0, &size));
  K_FAILS("-8 KTemplate size is greater than K_UINT_MAX",
          KTemplateCalculateSize(K_UINT_MAX, 0, 0, 0, 0, &size));
}

// Two fingers and a palm.
TEST(KTemplateTest, HasTheseBytes) {
  const Bytes bytes = {
      75,  84, 0,   16,  172, 0,   0,   0,   10,  2,   75, 70,  84, 16,  98, 0,   0,   0,   10,  2,  75,  70,
      82,  40, 46,  0,   27,  244, 1,   88,  2,   244, 1,  244, 1,  2,   0,  254, 255, 0,   0,   0,  0,   0,
      0,   0,  0,   0,   255, 1,   4,   0,   81,  64,  1,  0,   0,  0,   0,  4,   0,   7,   0,   4,  0,   0,
      75,  70, 82,  40,  42,  0,   27,  244, 1,   88,  2,  244, 1,  244, 1,  7,   0,   254, 255, 0,  0,   0,
      0,   0,  0,   0,   0,   0,   255, 0,   4,   0,   0,  0,   0,  4,   0,  7,   0,   4,   0,   0,  75,  80,
      84,  16, 64,  0,   0,   0,   10,  1,   75,  70,  82, 51,  54, 0,   0,  0,   34,  0,   10,  35, 160, 15,
      160, 15, 244, 1,   244, 1,   0,   254, 255, 0,   0,  0,   0,  0,   0,  0,   0,   0,   0,   0,  20,  0,
      0,   0,  12,  255, 1,   0,   0,   0,   0,   0,   2,  65,  4,  3,   5,  0,   255, 255};
  const KRef<KTemplate> person = Load(bytes);
  KRef<KFTemplate> part;
  KRef<KFRecord> record;
  K_OK(KTemplateGetFingers(person, part.Out()));
  K_OK(KFTemplateGetRecordEx(part, 0, record.Out()));
  KFMinutia minutia;
  K_OK(KFRecordGetMinutia(record, 0, &minutia));
  EXPECT_EQ(record->position, KFPosition::RightIndex);
  EXPECT_EQ(minutia, (KFMinutia{.x = 10, .y = 20, .type = KFMinutiaType::End, .curvature = 255, .g = 255}));
  K_OK(KTemplateGetPalms(person, part.Out()));
  K_OK(KFTemplateGetRecordEx(part, 0, record.Out()));
  EXPECT_EQ(record->position, KFPosition::LeftThenar);

  KRef<KObject> clone;
  K_OK(KObjectClone(person, clone.Out()));
  EXPECT_EQ(Save(person), bytes);
  K_OK(KTemplateSetFingers(person, nullptr));
  EXPECT_EQ(Save(person), Join(identifier, {palms}));
  EXPECT_EQ(Save(clone), bytes);
}

TEST(KTemplateTest, PartsAreOfTheirKind) {
  KRef<KTemplate> person;
  K_OK(KTemplateCreateEx(0, person.Out()));
  EXPECT_EQ(Save(person), Join(identifier, {}));
  for (const bool isPalm : {false, true}) {
    KRef<KFTemplate> part, other, kept;
    K_OK(KFTemplateCreateEx(isPalm, 0, part.Out()));
    K_OK(KFTemplateCreateEx(!isPalm, 0, other.Out()));
    const auto set = isPalm ? KTemplateSetPalms : KTemplateSetFingers;
    const auto get = isPalm ? KTemplateGetPalms : KTemplateGetFingers;
    K_OK(set(person, part));
    K_FAILS(isPalm ? "-10 Can not set finger KFTemplate as palms to the KTemplate (hValue)"
                   : "-10 Can not set palm KFTemplate as fingers to the KTemplate (hValue)",
            set(person, other));
    K_OK(get(person, kept.Out()));
    EXPECT_EQ(kept, part);
  }
}

TEST(KTemplateTest, HoldsEveryModality) {
  const Bytes bytes = Join(identifier, {fingers, faces, irises, palms, voices});
  EXPECT_EQ(Save(Load(bytes)), bytes);
}

TEST(KTemplateTest, DamagedTemplatesAreRefusedOrUsable) {
  KInt32 usable = 0, refused = 0;
  ForEachDamage(Join(identifier, {fingers, palms}), [&](const Bytes& damaged) {
    KRef<KTemplate> loaded;
    KRef<KBuffer> saved;
    KResult result = KTemplateCreateFromMemory(damaged.data(), damaged.size(), 0, nullptr, loaded.Out());
    if (result >= 0) result = KObjectSaveToMemoryN(loaded, 0, saved.Out());
    if (result >= 0) EXPECT_EQ(Save(Load(Save(loaded))), Save(loaded));
    ++(result >= 0 ? usable : refused);
  });
  EXPECT_GT(usable, 100);
  EXPECT_GT(refused, 100);
}
