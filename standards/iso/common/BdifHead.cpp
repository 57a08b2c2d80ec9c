#include "standards/iso/common/BdifHead.h"

static constexpr KUInt64 leastSize = 10;  // of the head, with the shortest length there is

KResult BdifHeadBytes(BdifReader& io, const BdifHead& head, KAChar blank, KVersion& version) {
  KUInt32 identifier;
  KUInt8 tens, units, minor, end;
  K_TRY(io.Need(leastSize));
  K_TRY(io(identifier));
  K_TRY(io.Require(identifier == head.identifier, head.otherIdentifier));
  K_TRY(io(tens, units, minor, end));
  const auto isDigit = [](KUInt8 c) { return c >= '0' && c <= '9'; };
  K_TRY(io.Require((tens == blank || isDigit(tens)) && isDigit(units) && isDigit(minor) && end == 0,
                   head.invalidVersion));
  version = {KUInt8((isDigit(tens) ? tens - '0' : 0) * 10 + units - '0'), KUInt8(minor - '0')};
  return 0;
}

KResult BdifHeadBytes(BdifWriter& io, const BdifHead& head, KAChar blank, const KVersion& version) {
  KAChar text[4];
  K_TRY(BdifVersionToString(version, text));
  if (text[0] == '0') text[0] = blank;
  return io(head.identifier, text[0], text[1], text[2], text[3]);
}
