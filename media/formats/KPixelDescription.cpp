/*
 * Hands what a reader found out about pixels either to an info, as named properties, or to the
 * fields of an image.
 */
#include "media/formats/KPixelDescription.h"

#include "core/object/KProperty.h"

// The first property that fails ends the call, and those set before it stay on the info.
KResult KPixelDescription::AddTo(HKImageInfo hInfo) const {
  K_TRY(KObjectSetProperty(hInfo, u"HorzResolution", horzResolution));
  K_TRY(KObjectSetProperty(hInfo, u"VertResolution", vertResolution));
  K_TRY(KObjectSetProperty(hInfo, u"ResolutionIsAspectRatio", KBoolean(resolutionIsAspectRatio)));
  K_TRY(KObjectSetProperty(hInfo, u"PixelFormat", pixelFormat));
  return KObjectSetProperty(hInfo, u"CompressionAlgorithm", KInt32(compression));
}

void KPixelDescription::SetResolution(HKImage hImage) const {
  hImage->horzResolution = horzResolution;
  hImage->vertResolution = vertResolution;
  hImage->resolutionIsAspectRatio = resolutionIsAspectRatio;
}
