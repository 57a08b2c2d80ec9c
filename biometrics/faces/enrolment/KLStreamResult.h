// What comes of a stream in the end.

#pragma once

#include "biometrics/faces/enrolment/KLStream.h"

// The last frame and each of the others vote for one another when they show the same person, and only the
// better one keeps its image. The best frame of all always does, and who has none can't become the base.
KResult KleVote(std::span<const KRef<KLStreamFrame>> frames);

KResult KleFinishStream(KLStream* pStream);

// Gender, age and ethnicity of the base frame become those on which all frames agree.
KResult KleAggregateStreamAttributes(KLStream* pStream);
