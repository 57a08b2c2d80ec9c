#include "biometrics/irises/images/KSymmetricSystem.h"

#include <cmath>

namespace {

constexpr KDouble leastPivot = 1e-10;  // of what stood there at first; below that only errors are left

// A = L D L', in place: D on the diagonal, L below.
bool Factorise(KSymmetricSystem& s) {
  auto& a = s.matrix;
  for (KInt32 j = 0; j < s.size; j++) {
    const KDouble first = a[j][j];
    for (KInt32 k = 0; k < j; k++) a[j][j] -= a[j][k] * a[j][k] * a[k][k];
    if (!(a[j][j] > leastPivot * first) || !std::isfinite(a[j][j])) return false;
    for (KInt32 i = j + 1; i < s.size; i++) {
      for (KInt32 k = 0; k < j; k++) a[i][j] -= a[i][k] * a[j][k] * a[k][k];
      a[i][j] /= a[j][j];
    }
  }
  return true;
}

}  // namespace

void KSymmetricSystem::Add(const KDouble* arBasis, KDouble residual, KDouble weight) {
  for (KInt32 i = 0; i < size; i++) {
    for (KInt32 j = 0; j <= i; j++) matrix[i][j] += weight * arBasis[i] * arBasis[j];
    vector[i] -= weight * arBasis[i] * residual;
  }
}

void KSymmetricSystem::Place(const KSymmetricSystem& other, KInt32 offset, KDouble weight) {
  for (KInt32 i = 0; i < other.size; i++) {
    for (KInt32 j = 0; j <= i; j++) matrix[offset + i][offset + j] += weight * other.matrix[i][j];
    vector[offset + i] += weight * other.vector[i];
  }
}

bool KSymmetricSolveLdl(KSymmetricSystem* pSystem) {
  if (!Factorise(*pSystem)) return false;
  const auto& a = pSystem->matrix;
  KDouble* x = pSystem->vector;
  const KInt32 size = pSystem->size;
  for (KInt32 i = 0; i < size; i++)
    for (KInt32 k = 0; k < i; k++) x[i] -= a[i][k] * x[k];
  for (KInt32 i = 0; i < size; i++) x[i] /= -a[i][i];
  for (KInt32 i = size - 1; i >= 0; i--)
    for (KInt32 k = i + 1; k < size; k++) x[i] -= a[k][i] * x[k];
  return true;
}
