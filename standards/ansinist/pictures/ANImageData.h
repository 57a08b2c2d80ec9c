// Pictures as the data of a record, and back. Resolutions are in pixels per inch; the size and the kind of
// the picture stand in the record's fields.

#pragma once

#include "media/image/KImage.h"
#include "standards/ansinist/pictures/ANImageCompression.h"
#include "standards/ansinist/records/ANRecord.h"

enum : KInt32 { anAnyImage = 0, anFingerprintImage = 1, anFaceImage = 2 };  // profiles of JPEG 2000

// A new record of level Standard for a picture that will be packed so: an ANImageCompressionAlgorithm, in
// Types 5 and 6 an ANBinaryImageCompressionAlgorithm. Unlike one of ANRecordCreate, it isn't being updated.
KResult ANImageRecordCreate(HANRecordType hRecordType, KVersion version, KInt32 idc, KInt32 compression,
                            KUInt32 flags, HANRecord* phRecord);

// Of one bit a pixel. In records 1 is black, in images it is white.
KResult ANBinaryImageToRecordData(HANRecord hRecord, HKImage hImage,
                                  ANBinaryImageCompressionAlgorithm compression);
KResult ANRecordDataToBinaryImage(HANRecord hRecord, KUInt32 width, KUInt32 height, KSingle horzResolution,
                                  KSingle vertResolution, KBoolean resolutionIsAspectRatio,
                                  ANBinaryImageCompressionAlgorithm compression, KUInt32 flags,
                                  HKImage* phImage);

KResult ANImageToRecordData(KInt32 profile, HKImage hImage, ANImageCompressionAlgorithm compression,
                            HKBuffer* phBuffer);
KResult ANRecordSetImageData(HANRecord hRecord, KInt32 profile, HKImage hImage,
                             ANImageCompressionAlgorithm compression);
KResult ANRecordDataToImage(HANRecord hRecord, KUInt32 width, KUInt32 height, KSingle horzResolution,
                            KSingle vertResolution, KBoolean resolutionIsAspectRatio,
                            ANImageCompressionAlgorithm compression, KInt32 bitsPerPixel,
                            ANImageColorSpace colorSpace, KUInt32 flags, HKImage* phImage);

KResult ANRecordDataIsWsq(HANRecord hRecord, KBoolean* pValue);
