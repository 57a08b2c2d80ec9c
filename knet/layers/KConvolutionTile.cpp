#include "knet/layers/KConvolutionTile.h"

namespace {

template <int width>
struct Vector {
  using Type [[gnu::vector_size(width * sizeof(KSingle)), gnu::aligned(alignof(KSingle)), gnu::may_alias]] =
      KSingle;
};

template <int width, int rows>
[[gnu::always_inline]] inline void Compute(const KConvolutionTile& tile, KSingle* pOutputs,
                                           KSSizeType rowDistance) {
  using V = typename Vector<width>::Type;
  constexpr int vectors = 3;
  V sums[rows][vectors];
  for (int row = 0; row < rows; row++)
    for (V& sum : sums[row]) sum = V{} + (tile.bias ? tile.bias[row] : 0);
  for (KInt32 i = 0; i < tile.count; i++) {
    const V* pInput = reinterpret_cast<const V*>(tile.inputs + tile.offsets[i]);
    const V inputs[vectors] = {pInput[0], pInput[1], pInput[2]};
#pragma GCC unroll 8
    for (int row = 0; row < rows; row++) {
      const KSingle weight = tile.weights[KSSizeType(row) * tile.count + i];
#pragma GCC unroll 3
      for (int v = 0; v < vectors; v++) sums[row][v] += weight * inputs[v];
    }
  }
  if (tile.rectifies)
    for (auto& row : sums)
      for (V& sum : row) sum = sum < 0 ? V{} : sum;
  for (int row = 0; row < rows; row++, pOutputs += rowDistance)
    for (int v = 0; v < vectors; v++) reinterpret_cast<V*>(pOutputs)[v] = sums[row][v];
}

template <int rows>
[[gnu::target("avx512f")]] void ComputeWidest(const KConvolutionTile& tile, KSingle* pOutputs,
                                              KSSizeType rowDistance) {
  Compute<16, rows>(tile, pOutputs, rowDistance);
}
template <int rows>
[[gnu::target("avx2,fma")]] void ComputeWide(const KConvolutionTile& tile, KSingle* pOutputs,
                                             KSSizeType rowDistance) {
  Compute<8, rows>(tile, pOutputs, rowDistance);
}
template <int rows>
void ComputePlain(const KConvolutionTile& tile, KSingle* pOutputs, KSSizeType rowDistance) {
  Compute<4, rows>(tile, pOutputs, rowDistance);
}

// As many rows as leave all sums in the processor's registers.
constexpr KConvolutionVariant variants[] = {
    {8,
     48,
     {ComputeWidest<1>, ComputeWidest<2>, ComputeWidest<3>, ComputeWidest<4>, ComputeWidest<5>,
      ComputeWidest<6>, ComputeWidest<7>, ComputeWidest<8>}},
    {4, 24, {ComputeWide<1>, ComputeWide<2>, ComputeWide<3>, ComputeWide<4>}},
    {4, 12, {ComputePlain<1>, ComputePlain<2>, ComputePlain<3>, ComputePlain<4>}}};

}  // namespace

std::span<const KConvolutionVariant> KConvolutionVariants() {
  const bool hasWide = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
  return std::span(variants).subspan(__builtin_cpu_supports("avx512f") ? 0 : hasWide ? 1 : 2);
}
