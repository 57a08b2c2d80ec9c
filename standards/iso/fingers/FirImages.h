// Images into records of finger images, and out of them. How a view's image is stored follows from its
// settings and the record's.

#pragma once

#include "media/image/KImage.h"
#include "standards/iso/fingers/FIRecord.h"

KResult FirFingerViewSetImage(HFirFingerView hFingerView, KUInt32 flags, HKImage hImage);
KResult FirFingerViewToKImage(HFirFingerView hFingerView, KUInt32 flags, HKImage* phImage);

// Without a file format: grey rows of 1, 2, 4, 8 or 16 bits a pixel, as images have them, for the line
// lengths that the view has.
KResult FirFingerViewSetPixels(HFirFingerView hFingerView, KInt32 bitsPerPixel, const void* pPixels,
                               KSizeType stride);
KResult FirFingerViewRawToKImage(KInt32 depth, KBoolean bitPacked, KSingle horzResolution,
                                 KSingle vertResolution, KUInt32 width, KUInt32 height, HKBuffer hImageData,
                                 HKImage* phImage);

// A view that holds the image. In 1.0, and for the compression in 2.5, the settings must be the record's.
KResult FIRecordAddFingerViewFromKImage(HFIRecord hRecord, BdifFPPosition position, HKImage hImage,
                                        HFirFingerView* phFingerView);
KResult FIRecordAddFingerViewFromKImageEx(HFIRecord hRecord, BdifFPPosition position,
                                          BdifScaleUnits scaleUnits, KUInt16 horzScanResolution,
                                          KUInt16 vertScanResolution, KUInt8 pixelDepth,
                                          FirImageCompressionAlgorithm imageCompressionAlgorithm,
                                          HKImage hImage, HFirFingerView* phFingerView);
KResult FIRecordCreateFromKImage(HKImage hImage, KUInt16 imageAcquisitionLevel, BdifScaleUnits scaleUnits,
                                 KUInt16 horzScanResolution, KUInt16 vertScanResolution, KUInt8 pixelDepth,
                                 FirImageCompressionAlgorithm imageCompressionAlgorithm,
                                 BdifFPPosition position, KUInt32 flags, BdifStandard standard,
                                 KVersion version, HFIRecord* phRecord);
