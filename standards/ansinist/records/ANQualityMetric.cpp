#include "standards/ansinist/records/ANQualityMetric.h"

static constexpr KMember fields[] = {
    KFieldOf<&ANQualityMetric::score>(u"Score"),
    KFieldOf<&ANQualityMetric::algorithmVendorId>(u"AlgorithmVendorId"),
    KFieldOf<&ANQualityMetric::algorithmProductId>(u"AlgorithmProductId"),
};
K_STRUCT_TYPE(ANQualityMetric, .fields = fields)

bool ANIsQualityScore(KUInt8 value) { return value <= 100 || value >= 254; }
bool ANIsQualityVendor(KUInt16 value, KVersion version) {
  return version > an40 || (value != 0 && value != 0xFFFF);
}
