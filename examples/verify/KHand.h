// Tells the fingers of a hand apart, or two thumbs.

#pragma once

#include <vector>

#include "biometrics/fingers/segmentation/KFSegment.h"
#include "examples/verify/KNamedImage.h"

struct KHand : KNamedImage {  // the image as that of a print
  std::vector<KRef<KFSegment>> fingers;
  KSingle refusedResolution = 0;

  KResult FindFingers(const KNamedImage& picture);
};

// Makes the template of each finger, and a picture that shows where it is.
int KTellFingersApart(const std::string& folder, const KHand& hand);
