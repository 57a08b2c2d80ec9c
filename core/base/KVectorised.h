// Marks a function whose loops gain from wider vectors than every 64-bit processor has: the compiler builds
// it twice, and the program takes the variant that the processor can run. Both give the same bits, for the
// wider one has no fused operations.

#pragma once

#ifdef __SANITIZE_THREAD__  // its run time is not there yet when the variant is chosen
#define K_VECTORISED
#else
#define K_VECTORISED [[gnu::target_clones("avx2", "default")]]
#endif
