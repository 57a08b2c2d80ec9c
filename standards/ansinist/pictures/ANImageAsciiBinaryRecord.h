// What tagged records with pictures say of them: size, resolution, depth, colours and how they are packed.

#pragma once

#include "media/image/KImage.h"
#include "standards/ansinist/pictures/ANAsciiBinaryRecord.h"
#include "standards/ansinist/pictures/ANImageData.h"
#include "standards/ansinist/pictures/ANImageFields.h"
#include "standards/ansinist/pictures/ANOutline.h"
#include "standards/ansinist/pictures/ANRuler.h"
#include "standards/iso/common/BdifTypes.h"

struct ANImageAsciiBinaryRecord : ANAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  KResult CanChangeVersion(KVersion newVersion) override;
  KResult SetCompression(KInt32 algorithm) override;
  virtual KInt32 ImageProfile() const { return anAnyImage; }

  virtual bool HasImage() const { return true; }  // from 5.0, some types can do without
  bool IsFrictionRidge() const { return recordType->ShowsRidges(); }
};
using HANImageAsciiBinaryRecord = ANImageAsciiBinaryRecord*;
K_DECLARE_TYPE(ANImageAsciiBinaryRecord);

K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, HorzLineLength, KInt32);  // -1, here and below: none
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, VertLineLength, KInt32);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, ScaleUnits, BdifScaleUnits);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, HorzPixelScale, KInt32);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, VertPixelScale, KInt32);
KResult ANImageAsciiBinaryRecordGetCompressionAlgorithm(HANImageAsciiBinaryRecord hRecord,
                                                        ANImageCompressionAlgorithm* pValue);
KResult ANImageAsciiBinaryRecordGetVendorCompressionAlgorithm(HANImageAsciiBinaryRecord hRecord,
                                                              HKString* phValue);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, BitsPerPixel, KUInt8);  // 255: none
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, ColorSpace, ANImageColorSpace);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, ScanHorzPixelScale, KInt32);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, ScanVertPixelScale, KInt32);
K_DECLARE_AN_TEXT(ANImageAsciiBinaryRecord, Comment);
K_DECLARE_AN_VALUE(ANImageAsciiBinaryRecord, DeviceMonitoringMode, ANDeviceMonitoringMode);

// A new record comes from ANImageRecordCreate, which says how its picture will be packed; it needs scale
// units, too, before it takes one.
KResult ANImageAsciiBinaryRecordSetImage(HANImageAsciiBinaryRecord hRecord, HKImage hImage, KUInt32 flags);
KResult ANSetProfile(HANRecord hRecord, const ANLayout& layout, KInt32 value);  // of acquisition; -1: none
KResult ANImageAsciiBinaryRecordToImage(HANImageAsciiBinaryRecord hRecord, KUInt32 flags, HKImage* phImage);
