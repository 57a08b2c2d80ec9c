// Where the flow of the ridges turns: cores, double cores and deltas.

#pragma once

#include "biometrics/fingers/KFSkeleton.h"
#include "biometrics/fingers/KFWorkImage.h"
#include "biometrics/model/KFTypes.h"
#include "core/services/KList.h"

inline constexpr KInt32 kfBlockSize = 16;

struct KFSingularBlock {  // a block that a singular point may lie in
  enum Type { None, Core, DoubleCore, Delta };

  KInt32 x, y;
  Type type;
};

struct KFSingularPoints {
  KListOf<KFCore> cores;
  KListOf<KFDelta> deltas;
  KListOf<KFDoubleCore> doubleCores;

  bool AreNear(KFPixel p, KInt32 distance) const;  // one of them at least
};

// How often the direction turns by half around a ring of orientations: 1 at a core, -1 at a delta; 0 when
// unclear.
KInt32 KFPoincareIndex(const KUInt8* ring, KInt32 count);

KResult KFFindSingularBlocks(const KFWorkImage& blockOrientation, KListOf<KFSingularBlock>* pBlocks);

// Puts each point where the orientation of the pixels varies most.
KResult KFLocateSingularPoints(const KFWorkImage& orientation, const KListOf<KFSingularBlock>& blocks,
                               KInt32 maxX, KInt32 maxY, KFSingularPoints* pPoints);
