// The minutiae of a Type-9 record in standard format. Each is a subfield of field 12: its number, by which it
// is found, its place and angle in one text, its quality and type, and then its neighbours, whose numbers
// follow when minutiae come and go. Field 10 tells how many there are.

#pragma once

#include <vector>

#include "standards/ansinist/records/ANValues.h"
#include "standards/iso/common/BdifValues.h"

enum : KInt32 { anMinutiaCountField = 10, anRidgeCountField = 11, anMinutiaeField = 12 };

struct ANFPMinutia {
  KUInt32 x = 0, y = 0;
  KUInt16 theta = 0;     // in degrees
  KUInt8 quality = 255;  // 0 to 63; 255: not given
  BdifFPMinutiaType type = BdifFPMinutiaType::Unspecified;
  bool operator==(const ANFPMinutia&) const = default;
};
K_DECLARE_TYPE(ANFPMinutia);

struct ANType9Record;
using HANType9Record = ANType9Record*;

struct ANMinutiaeForm {  // of a record's minutiae
  bool isPalm = false;
  bool isLimited = false;  // a finger has 254 minutiae at most, each with eight neighbours or places for them
  bool hasRidgeCounts = false;

  bool HasSlots() const { return isLimited && hasRidgeCounts; }
};

inline constexpr KInt32 anNeighborSlotCount = 8, anMaxLimitedMinutiae = 254;
struct ANMinutiaLimits {  // the last places, in hundredths of a millimetre
  KUInt32 x, y;
};
constexpr ANMinutiaLimits ANMinutiaLimitsOf(bool isPalm) {
  return isPalm ? ANMinutiaLimits{13999, 20999} : ANMinutiaLimits{4999, 4999};
}

K_DECLARE_AN_COLLECTION(ANType9Record, Minutia, Minutiae, ANFPMinutia, Ex);
K_DECLARE_AN_GROUPS(ANType9Record, MinutiaNeighbor, MinutiaNeighbors, BdifFPMinutiaNeighbor, Ex);

// Subfields that get new texts together. What was exchanged can be exchanged back, and that can't fail.
class ANTextChanges {
 public:
  void Add(HANSubField hSubField, ANTexts&& texts) { changes.push_back({hSubField, std::move(texts)}); }
  KResult Exchange();
  template <class F>
  KResult With(F operation) {  // all or nothing
    K_TRY(Exchange());
    const KResult result = operation();
    if (result < 0) (void)Exchange();
    return result;
  }

 private:
  struct Change {
    HANSubField hSubField;
    ANTexts texts;
  };
  std::vector<Change> changes;
};

// The texts that the minutiae have in another form. A minutia that it has no room for is an error.
KResult ANMinutiaeReform(HANType9Record hRecord, const ANMinutiaeForm& newForm, ANTextChanges* pChanges);
KResult ANMinutiaeCheck(const ANCheck& check, HANType9Record hRecord);
