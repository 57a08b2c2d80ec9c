// What stands before the pixels of a NIST IHead file: only characters, in places of fixed width.

#pragma once

#include "core/services/streams/KBinaryReader.h"
#include "media/image/KPixelFormat.h"

K_ENUM(IHeadCompression, "IHC", Uncompressed = 0, CCITT_Group_3 = 1, CCITT_Group_4 = 2, RunLength = 5,
       JpegLossless = 6, Wsq = 7);

struct IHeadHeader {
  static constexpr KUInt32 maxNumber = 9999999;  // there is room for 7 digits

  KUInt32 headerSize = 288;  // what it says of itself; it has 8 characters more
  KRef<KString> id, dateCreated;
  KUInt32 width = 0, height = 0;
  KUInt32 depth = 0;    // bits per pixel
  KUInt32 density = 0;  // pixels per inch
  IHeadCompression compression = IHeadCompression::Uncompressed;
  KUInt32 compressedDataLength = 0;
  KUInt32 alignment = 8, unitSize = 8;  // bits that a row fills up, and of a unit in memory
  KBoolean isReverseBitOrder = false;
  KByteOrder byteOrder = KByteOrder::LittleEndian;
  KUInt32 pixelOffset = 0, whitePixel = 0;
  KBoolean isSigned = false, isColumnMajor = false, isBottomToTop = false, isRightToLeft = false;
  KRef<KString> parent;  // the image that this one was cut from, and where
  KUInt32 parentX = 0, parentY = 0;

  KResult Read(HKBinaryReader hReader);
  KResult Write(HKStream hStream) const;
  KResult GetPixelFormat(bool isReading, KPixelFormat* pValue) const;  // fails for what isn't supported
};
