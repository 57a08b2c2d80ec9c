// Voice records for tests.

#pragma once

#include "biometrics/model/KSRecordStorage.h"
#include "tests/biometrics/model/Records.h"

inline KRef<KSRecord> NewVoiceRecord(KInt32 phraseId, KInt32 elementCount, KInt32 embeddingLength,
                                     KUInt32 seed = 1) {
  std::mt19937_64 random(seed);
  KRef<KSRecord> record;
  EXPECT_EQ(KSRecordCreate(0, record.Out()), 0);
  record->phraseId = phraseId;
  record->cbeffProductType = 0x0704;
  record->quality = 70;
  record->snr = 30;
  KSBinaryFeatures& b = record->binary;
  b.digitCount = 24;
  b.sampleRate = 11025;
  b.selfSimilarity = 123456;
  b.elementCount = elementCount;
  b.vectorCount = 2;
  EXPECT_EQ(b.elements.SetCount(2 * elementCount), 0);
  for (KUInt64& element : b.elements) {
    const KUInt64 present = random() & 0xFFFFFF;
    element = present << 24 | (random() & present);
  }
  for (KInt32 i = 0; embeddingLength > 0 && i < KSRecord::ModelCount; i++) {
    KSEmbedding& e = record->embeddings[i];
    e.count = embeddingLength;
    e.sampleRate = i % 2 ? 8000 : 16000;
    e.modelValue = i;
    EXPECT_EQ(e.values.SetCount(embeddingLength + 1), 0);
    for (KSingle& value : e.values) value = KSingle(random() % 1000) / 1000;
  }
  return record;
}
