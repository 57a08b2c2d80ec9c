// Cuts patches out of 8-bit grey images: stretched, turned, or unrolled round a place.

#pragma once

#include "biometrics/irises/images/KPlaneGeometry.h"
#include "core/object/KRect.h"
#include "media/image/KImage.h"

// Columns turn round the centre, a quarter more than once, and rows go outwards up to the radius. What is
// beyond the image is black.
KResult KImagePolarUnwrap(HKImage hInputImage, KPointF centre, KSingle radius, KInt32 outWidth,
                          KInt32 outHeight, HKImage* phOutputImage);

// A rectangle round the centre that is turned by the angle, in degrees.
KResult KImageRotateCrop(HKImage hInputImage, KPointF centre, KInt32 outWidth, KInt32 outHeight,
                         KSingle angle, KUInt8 fill, HKImage* phOutputImage);

// The nearest pixels of a region that may reach beyond the image.
KResult KEIrisResampleRegion(HKImage hInputImage, const KRect& region, KInt32 outWidth, KInt32 outHeight,
                             KUInt8 fill, HKImage* phOutputImage);
