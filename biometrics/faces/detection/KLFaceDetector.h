// The two networks that look for faces in a whole image.

#pragma once

#include "biometrics/faces/detection/KDetectedFace.h"
#include "biometrics/faces/points/KLParams.h"
#include "core/services/streams/KBinaryReader.h"
#include "media/image/KImage.h"

// Where a network looks: it answers for anchors, boxes of some sizes all over the image, by how much a face
// differs from each.
struct KleDetectionMeta final : KObject {
  struct Level {
    KInt32 rows = 0, columns = 0;
    KSingle anchorSize = 0;  // of the input's shorter side
    KInt32 density = 0;      // of the anchors: so many beside each other, and below each other, in each cell
  };

  KInt32 inputWidth = 0, inputHeight = 0;
  KListOf<Level> levels;

  KInt32 GetAnchorCount() const;  // 0: the levels make no sense
};
using HKleDetectionMeta = KleDetectionMeta*;
K_DECLARE_TYPE(KleDetectionMeta);

// For KDataFileManagerLoadRecordW.
KResult KleReadDetectionMeta(HKBinaryReader hReader, KUInt32 recordSize, HKleDetectionMeta* phMeta);

// The faces of an image that has been turned so many quarters clockwise from where it stands upright. The
// best one comes first.
KResult KleDetectFacesWithAnchors(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                                  KListOf<KDetectedFace>* pFaces);
KResult KleDetectMoreFaces(HKImage hImage, const KLDetectionParams* pParams, KInt32 quarterTurns,
                           KListOf<KDetectedFace>* pFaces);
