#include "biometrics/voices/KSMatchingData.h"

#include "tests/biometrics/model/VoiceRecords.h"

namespace {

std::string Describe(const KSMatchingData::List& list) {  // "3:7,8" is phrase 3 with two records
  std::string text;
  for (KInt32 i = 0; i < list.count; i++) {
    const KSPhrase& phrase = list.phrases[KSizeType(i)];
    text += (i ? " " : "") + std::to_string(phrase.phraseId);
    for (KInt32 k = 0; k < phrase.recordCount; k++)
      text += (k ? "," : ":") + std::to_string(phrase.ids[KSizeType(k)]);
  }
  return text;
}

}  // namespace

TEST(KSMatchingDataTest, SortsTheGalleryByPhrases) {
  KSMatchingData data;
  const auto add = [&](KInt32 phraseId, KInt32 id, KUInt32 flags) {
    const Bytes bytes = Save(NewVoiceRecord(phraseId, 3, 0));
    return KSMatchingDataAddRecord(&data, bytes.data(), bytes.size(), flags, id);
  };
  KInt32 id = 0;
  for (const KInt32 phraseId : {3, 0, 3, 4, 0}) {
    K_OK(add(phraseId, ++id, KSR_OF_GALLERY | KSR_RELOADABLE));
    K_OK(add(phraseId, id, KSR_RELOADABLE));
  }
  EXPECT_EQ(Describe(data.gallery), "3:1,3 0:2 4:4 0:5");
  EXPECT_EQ(Describe(data.probes), "3:1 0:2 3:3 4:4 0:5");

  Bytes damaged = Save(NewVoiceRecord(3, 3, 0));
  damaged[15] = 0;  // blocks
  K_FAILS("-29 KSRecord is invalid",
          KSMatchingDataAddRecord(&data, damaged.data(), damaged.size(), KSR_OF_GALLERY, 9));
  K_FAILS("-29 KSRecord is invalid", KSMatchingDataAddRecord(&data, damaged.data(), damaged.size(), 0, 9));
  EXPECT_EQ(Describe(data.gallery), "3:1,3 0:2 4:4 0:5");
  EXPECT_EQ(Describe(data.probes), "3:1 0:2 3:3 4:4 0:5");

  const Bytes probe = Save(NewVoiceRecord(8, 4, 0));
  const void* const buffers[] = {probe.data(), probe.data(), nullptr};
  const KSizeType sizes[] = {probe.size(), probe.size(), 0};
  K_OK(KSMatchingDataLoadProbes(&data, buffers, sizes, 2));
  EXPECT_EQ(Describe(data.gallery), "");
  EXPECT_EQ(Describe(data.probes), "8:0 8:1");
  EXPECT_EQ(data.probes.phrases[1].records[0]->binary.elementCount, 4);
  K_FAILS("-11 pBuffer is NULL (pBuffer)", KSMatchingDataLoadProbes(&data, buffers, sizes, 3));
}
