#include "standards/ansinist/records/ANAsciiRecord.h"

#include "core/object/KError.h"

static constexpr KMethod constructors[] = {KMethodOf<ANAsciiRecordCreate>(u"ANAsciiRecordCreate")};
K_OBJECT_TYPE(ANAsciiRecord, ANRecord, .constructors = constructors)
K_OBJECT_TYPE(ANType2Record, ANAsciiRecord, .constructors = constructors)

KResult ANAsciiRecordCreate(HANRecordType hRecordType, KVersion version, KInt32 idc, KBoolean isValidated,
                            KUInt32 flags, HANAsciiRecord* phRecord) {
  K_NOT_NULL(hRecordType);
  K_VALID(hRecordType->dataType == ANRecordDataType::Ascii, hRecordType);
  K_NOT_NULL(phRecord);
  HANRecord hRecord;
  K_TRY(ANRecordCreate(hRecordType, version, idc, ANValidationLevel::Standard, isValidated, flags, &hRecord));
  *phRecord = static_cast<HANAsciiRecord>(hRecord);
  return 0;
}
