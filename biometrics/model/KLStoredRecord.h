// Face records where they lie in memory: a header, sub-records of one size, and a block for each vector and
// whatever else is known. Nothing is copied, and numbers may stand at any address.
//
//    0  3  "KLR"                                12  4  size of a sub-record
//    3  1  0x35: the version                    16  2  product type
//    4  4  size of the whole                    18  2  distance of the eyes, in pixels
//    8  1  size of this header: 32              20 10  0
//    9  1  quality, up to 100 (before 3.4: 255) 30  1  count of blocks
//   10  1  count of sub-records                 31  1  0
//   11  1  what the sub-records are made of
//
// Numbers begin with their low byte. Then come the sub-records, and the blocks. Each begins with
//
//    0  2  "NN": a vector of floats, "CN": one of levels in 4 bits, "BB": where the face is, "FP": its points
//    2  2  version of the vector, whose high byte is its kind
//    4  4  size of the block
//    8  1  size of its header: 14, 14, 9 or 13
//    9  1  of vectors: the major version of the model
//       4  of vectors and points: their count
//
// and ends with the values, with 7 bytes for each point (its code, x and y in 2 each, how sure it is in 1),
// or with x, y, width and height in 4 each.

#pragma once

#include <span>

#include "core/base/KResult.h"

struct KLStoredBlock {
  enum Content { Plain, Compact, Rectangle, FeaturePoints, Other };

  Content content;
  KUInt16 formatVersion;  // this and the next of feature vectors
  KUInt8 modelMajor;
  KInt32 count;
  const KUInt8* data;

  bool HasFeatures() const { return content <= Compact; }
  KUInt8 Kind() const { return KUInt8(formatVersion >> 8); }
};

struct KLStoredRecord {
  static constexpr KUInt8 majorVersion = 3;
  static constexpr KSizeType minHeaderSize = 15;

  KSizeType size;
  KUInt8 quality, formatByte;
  KUInt16 cbeffProductType, eyeDistance;
  KUInt32 templateSize;  // of each sub-record
  KInt32 subRecordCount;
  const KUInt8* subRecords;
  KInt32 blockCount;  // that are still to be taken
  std::span<const KUInt8> rest;
  bool isCompact, isPlain;  // by the blocks that were taken

  KResult TakeBlock(KLStoredBlock* pBlock);
};

KResult KLStoredRecordOpen(const void* pBuffer, KSizeType bufferSize, KLStoredRecord* pRecord);
