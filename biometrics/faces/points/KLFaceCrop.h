// The parts of an image that networks make templates of: upright, with eyes and mouth always at one place.

#pragma once

#include "biometrics/faces/points/KLFaceAxis.h"
#include "biometrics/faces/points/KLParams.h"
#include "biometrics/samples/KLAttributes.h"

struct KLCropShape {
  KSingle radiusX, radiusY;  // how far it reaches, in distances from the eyes to the mouth
  KSingle centerEyes;        // where its centre is on the way there
  bool isColor;              // else it is cut from the grey image
  KInt32 width, height;      // pixels

  static KLCropShape ForSmallModel(const KLExtractionParams& params);  // 32 rows higher than its input
  static KLCropShape ForLargeModel(const KLExtractionParams& params);
};

KResult KLCropFace(HKImage hImage, const KLFaceAxis& axis, const KLCropShape& shape, HKImage* phCrop);

// By the 68 feature points, where there are, else by the centres of eyes and mouth.
KResult KLCropAlignedFace(HKLAttributes hAttributes, const KLCropShape& shape, HKImage* phCrop);
