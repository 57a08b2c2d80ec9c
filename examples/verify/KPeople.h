// Who is who in photos.

#pragma once

#include "biometrics/faces/detection/KDetectedFace.h"
#include "biometrics/samples/KFace.h"
#include "examples/verify/KNamedImage.h"

struct KPhoto : KNamedImage {
  KBiometricStatus status = KBiometricStatus::None;  // Ok: the face has a template
  KRef<KLAttributes> face;                           // the clearest one; NULL: nobody is seen
  std::vector<KDetectedFace> faces;                  // of all who are seen
  double milliseconds = 0;
  bool isColourful = false;  // as no picture of a fingerprint is

  explicit KPhoto(const KNamedImage& photo) : KNamedImage(photo) {}
  KResult Enrol();
  bool CanShowPeople() const { return isColourful || status != KBiometricStatus::ObjectNotFound; }
};

int KTellWhoIsWho(const std::string& folder, const std::vector<KPhoto>& photos);
