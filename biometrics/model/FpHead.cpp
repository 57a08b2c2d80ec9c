#include "biometrics/model/FpHead.h"

#include <array>
#include <cmath>
#include <numbers>

namespace {

constexpr KInt32 jawCount = 17;
constexpr FpPoint3 center{0, -0.1f, 1.25f}, radii{0.934f, 1.4f, 1.25f};  // the face touches the plane z = 0

struct Place {
  KSingle x, y;
};
// Of the points after the jaw, seen from the front.
constexpr Place places[] = {
    {-0.7f, -0.5f},     {-0.58f, -0.59f},  {-0.43f, -0.61f},  {-0.29f, -0.585f}, {-0.16f, -0.54f},
    {0.16f, -0.54f},    {0.29f, -0.585f},  {0.43f, -0.61f},   {0.58f, -0.59f},   {0.7f, -0.5f},
    {0, -0.33f},        {0, -0.19f},       {0, -0.05f},       {0, 0.09f},        {-0.17f, 0.2f},
    {-0.09f, 0.235f},   {0, 0.255f},       {0.09f, 0.235f},   {0.17f, 0.2f},     {-0.55f, -0.325f},
    {-0.475f, -0.385f}, {-0.35f, -0.385f}, {-0.27f, -0.32f},  {-0.35f, -0.285f}, {-0.475f, -0.285f},
    {0.27f, -0.32f},    {0.35f, -0.385f},  {0.475f, -0.385f}, {0.55f, -0.325f},  {0.475f, -0.285f},
    {0.35f, -0.285f},   {-0.29f, 0.55f},   {-0.18f, 0.49f},   {-0.07f, 0.455f},  {0, 0.47f},
    {0.07f, 0.455f},    {0.18f, 0.49f},    {0.29f, 0.55f},    {0.18f, 0.625f},   {0.08f, 0.66f},
    {0, 0.667f},        {-0.08f, 0.66f},   {-0.18f, 0.625f},  {-0.24f, 0.55f},   {-0.08f, 0.535f},
    {0, 0.54f},         {0.08f, 0.535f},   {0.24f, 0.55f},    {0.08f, 0.57f},    {0, 0.575f},
    {-0.08f, 0.57f},
};
static_assert(std::size(places) == FpHead::pointCount - jawCount);

// Width, height and depth against the mean head.
constexpr FpPoint3 proportions[FpHead::count] = {
    {1.0f, 1.0f, 1.0f},    {0.94f, 1.0f, 1.0f},   {1.06f, 1.0f, 1.0f},   {1.0f, 0.94f, 1.0f},
    {1.0f, 1.06f, 1.0f},   {1.0f, 1.0f, 0.9f},    {1.0f, 1.0f, 1.1f},    {0.95f, 1.05f, 1.0f},
    {1.05f, 0.95f, 1.0f},  {0.96f, 0.96f, 1.08f}, {1.04f, 1.0f, 0.9f},   {0.97f, 1.03f, 0.94f},
    {1.03f, 0.97f, 1.06f}, {0.98f, 1.07f, 1.05f}, {1.02f, 0.93f, 0.95f},
};

Place PlaceOf(KInt32 point) {
  if (point >= jawCount) return places[point - jawCount];
  const KSingle angle = std::numbers::pi_v<KSingle> * KSingle(point) / (jawCount - 1);
  return {-0.897f * std::cos(angle), -0.317f + 1.37f * std::sin(angle)};
}

std::array<FpHead, FpHead::count> MakeHeads() {
  std::array<FpHead, FpHead::count> heads;
  for (KSizeType i = 0; i < heads.size(); i++) {
    FpHead& head = heads[i];
    const FpPoint3& p = head.proportions = proportions[i];
    head.center = {p.x * center.x, p.y * center.y, p.z * center.z};
    head.radii = {p.x * radii.x, p.y * radii.y, p.z * radii.z};
    for (KInt32 point = 0; point < FpHead::pointCount; point++) {
      const Place place = PlaceOf(point);
      const KSingle x = p.x * place.x, y = p.y * place.y;
      head.points[point] = {x, y, head.DepthAt(x, y) - head.NoseAt(x, y)};
    }
  }
  return heads;
}

}  // namespace

KSingle FpHead::DepthAt(KSingle x, KSingle y) const {
  const KSingle u = (x - center.x) / radii.x, v = (y - center.y) / radii.y;
  return center.z - radii.z * std::sqrt(1 - u * u - v * v);
}

KSingle FpHead::NoseAt(KSingle x, KSingle y) const {
  constexpr KSingle top = -0.42f, tip = 0.1f, bottom = 0.3f, height = 0.32f, width = 0.22f;  // of a mean head
  const KSingle v = y / proportions.y;
  const KSingle share = v < tip ? (v - top) / (tip - top) : (bottom - v) / (bottom - tip);
  if (share <= 0) return 0;
  const KSingle u = x / proportions.x / (v < tip ? width * (0.4f + 0.6f * share) : width);
  return u * u < 1 ? proportions.z * height * share * (1 - u * u) : 0;
}

const FpHead& FpGetHead(KInt32 index) {
  static const auto heads = MakeHeads();
  return heads[KSizeType(index)];
}
