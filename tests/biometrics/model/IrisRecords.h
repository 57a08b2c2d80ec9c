// Iris records for tests.

#pragma once

#include "biometrics/model/KERecordStorage.h"
#include "tests/biometrics/model/Records.h"

inline KERecordBlock RandomBlock(KUInt16 width, KUInt16 height, std::mt19937& random) {
  KERecordBlock block;
  EXPECT_EQ(block.Allocate(width, height), 0);
  for (KUInt8& byte : block.own) byte = KUInt8(random());
  return block;
}

// The same seed gives the same bytes, so separate calls yield equal records. A compact record has
// one block of 962 bytes, a full one a 64 by 32 block followed by a 16 by 16 one.
inline KRef<KERecord> NewIrisRecord(bool isCompact, KUInt32 seed = 1) {
  std::mt19937 random(seed);
  KRef<KERecord> record;
  EXPECT_EQ(KERecordCreate(640, 480, 0, record.Out()), 0);
  record->position = KEPosition::Left;
  record->quality = 81;
  record->cbeffProductType = 0x0205;
  EXPECT_EQ(record->AddBlock(isCompact ? RandomBlock(1, 962, random) : RandomBlock(64, 32, random)), 0);
  // Loading checks the head of a compact block, so the random bytes there give way to the proper
  // ones.
  if (isCompact)
    std::ranges::copy(KECompactCode::head, record->blocks[0].own.begin());
  else
    EXPECT_EQ(record->AddBlock(RandomBlock(16, 16, random)), 0);
  return record;
}

inline Bytes BytesOf(const KERecordBlock& block) { return {block.data, block.data + block.Size()}; }
