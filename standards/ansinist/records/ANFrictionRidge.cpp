#include "standards/ansinist/records/ANFrictionRidge.h"

#include <span>

namespace {

struct Codes {
  KInt32 first, last;
  KVersion since;
};
constexpr Codes binaryImpressions[] = {{0, 7, an20}, {8, 8, an40}, {20, 29, an40}, {41, 42, an52}};
constexpr Codes impressions[] = {{0, 7, an20},   {8, 8, an40},   {10, 15, an30},
                                 {20, 29, an40}, {30, 32, an50}, {41, 42, an52}};
constexpr Codes latentImpressions[] = {{4, 7, an20}, {12, 15, an30}, {28, 29, an40}, {30, 32, an50}};
constexpr Codes palmImpressions[] = {{10, 15, an30}, {28, 29, an40}};
constexpr Codes exemplarPalmImpressions[] = {{10, 11, an30}, {28, 29, an40}};
constexpr Codes fingers[] = {{0, 14, an20},  {15, 15, an40}, {16, 18, an50},
                             {19, 19, an40}, {40, 50, an40}, {51, 54, an51}};
constexpr Codes palms[] = {{20, 30, an20}, {31, 36, an40}, {37, 38, an50}, {81, 84, an50}, {85, 86, an51}};
constexpr Codes feet[] = {{60, 79, an50}};
constexpr Codes minutiaePositions[] = {{0, 10, an20}, {16, 17, an50}};

constexpr KVersion none;

KVersion SinceOf(std::span<const Codes> table, KInt32 code) {
  for (const Codes& codes : table)
    if (code >= codes.first && code <= codes.last) return codes.since;
  return none;
}
bool Exists(KVersion since, KVersion version) { return since != none && version >= since; }

}  // namespace

KVersion ANFBinaryImpressionTypeGetMinimalVersion(KInt32 impressionType, KVersion version) {
  const bool isWithdrawn = version > an40 && impressionType >= 4 && impressionType <= 7;
  return isWithdrawn ? none : SinceOf(binaryImpressions, impressionType);
}
bool ANFBinaryImpressionTypeIsValidInVersion(KInt32 impressionType, KVersion version) {
  return Exists(ANFBinaryImpressionTypeGetMinimalVersion(impressionType, version), version);
}
KVersion ANFImpressionTypeGetMinimalVersionEx(KInt32 impressionType, KVersion version) {
  const KVersion since = ANFBinaryImpressionTypeGetMinimalVersion(impressionType, version);
  return since != none ? since : SinceOf(palmImpressions, impressionType);
}
KVersion ANFImpressionTypeGetMinimalVersion(KInt32 impressionType) {
  return SinceOf(impressions, impressionType);
}
bool ANFLatentImpressionTypeIsValidInVersion(KInt32 impressionType, KVersion version) {
  return Exists(SinceOf(latentImpressions, impressionType), version);
}
KVersion ANFPalmImpressionTypeGetMinimalVersion(KInt32 impressionType) {
  return SinceOf(palmImpressions, impressionType);
}
KVersion ANFExemplarPalmImpressionTypeGetMinimalVersion(KInt32 impressionType) {
  return SinceOf(exemplarPalmImpressions, impressionType);
}

KVersion ANFFingerPositionGetMinimalVersion(KInt32 position) { return SinceOf(fingers, position); }
KVersion ANFPalmPositionGetMinimalVersion(KInt32 position) { return SinceOf(palms, position); }
bool ANFPalmPositionIsValidInVersion(KInt32 position, KVersion version) {
  return Exists(SinceOf(palms, position), version);
}
KVersion ANFPositionGetMinimalVersion(KInt32 position) {
  for (const std::span<const Codes> table : {std::span<const Codes>(fingers), {palms}, {feet}})
    if (const KVersion since = SinceOf(table, position); since != none) return since;
  return none;
}
bool ANFPositionIsValidInVersion(KInt32 position, KVersion version) {
  return Exists(ANFPositionGetMinimalVersion(position), version);
}
KVersion ANFMinutiaePositionGetMinimalVersion(KInt32 position) {
  return SinceOf(minutiaePositions, position);
}
bool ANFMinutiaePositionIsValidInVersion(KInt32 position, KVersion version) {
  return Exists(SinceOf(minutiaePositions, position), version);
}
bool ANFPositionIsAvailableInVersion(KInt32 position, KVersion version) {
  return position != 0 && ANFMinutiaePositionIsValidInVersion(position, version);
}

bool ANFIsPositionValidForImpressionType(KInt32 impressionType, KInt32 position) {
  const auto isWithin = [](KInt32 code, KInt32 first, KInt32 last) { return code >= first && code <= last; };
  if (isWithin(impressionType, 28, 29)) return true;  // other, unknown
  if (isWithin(impressionType, 10, 15)) return isWithin(position, 20, 38) || isWithin(position, 81, 86);
  if (isWithin(impressionType, 30, 35)) return isWithin(position, 60, 79);
  const bool isContactless = isWithin(impressionType, 41, 42);
  if (isWithin(impressionType, 16, 19) || (impressionType >= 40 && !isContactless)) return false;
  return position < 20 || isWithin(position, 40, 54);
}
