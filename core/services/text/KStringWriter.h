// Text collected in memory; the writer's own text form gives it.

#pragma once

#include "core/services/lists/KList.h"
#include "core/services/text/KCharWriter.h"

struct KStringWriter final : KCharWriter {
  KListOf<KAChar> narrowText;  // the one of the mode is in use
  KListOf<KWChar> wideText;

  KResult GetEncoding(KEncoding* pValue) override;
  KResult ToString(HKString hFormat, HKString* phValue) override;

 protected:
  KResult Append(std::string_view text) override;
  KResult Append(std::u16string_view text) override;
};
using HKStringWriter = KStringWriter*;
K_DECLARE_TYPE(KStringWriter);

KResult KStringWriterCreate(HKStringWriter* phWriter);
