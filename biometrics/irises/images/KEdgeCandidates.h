// Where an image that was unwrapped round a boundary gets lighter outwards. Its columns are angles, so that
// the last one is beside the first; its rows go outwards.

#pragma once

#include "biometrics/irises/images/KFloatImage.h"
#include "core/services/lists/KList.h"

struct KEdgeCandidate {
  KInt32 column;
  KSingle position;   // outwards from the middle row
  KSingle strength;   // by how much it gets lighter from row to row
  KSingle slope;      // by how much the edge comes inwards from column to column
  KSingle curvature;  // of the light along the row
};

// By column, and then outwards. Those much weaker than the strongest of their column are left out, and all
// but the strongest of those that are close together.
KResult KEdgeCandidatesFind(const KFloatImage& image, KListOf<KEdgeCandidate>* pCandidates);
