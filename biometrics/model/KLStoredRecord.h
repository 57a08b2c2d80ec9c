// Face records where they lie in memory: a header, sub-records of one size, and a block for each vector and
// whatever else is known. Nothing is copied, and numbers may stand at any address.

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
