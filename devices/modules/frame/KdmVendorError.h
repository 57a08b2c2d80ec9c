// How the failures of a vendor's library are told.

#pragma once

#include "core/object/KError.h"

struct KdmVendorError {
  KInt32 code;    // the vendor's
  KInt32 result;  // ours; keExternal: none says the same
  const KWChar* message;
};

struct KdmVendorErrors {
  std::span<const KdmVendorError> rows;
  const KWChar* unknownMessage;
};

// The library's own message, if it has one, stands in place of the row's.
KResult KdmReportVendorError(const KdmVendorErrors& errors, KInt32 code, const KWChar* function,
                             const KText& message = nullptr);

// For libraries that don't say themselves that a scanner has gone.
KResult KdmCheckConnected(bool isConnected);
