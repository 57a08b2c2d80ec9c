// Some vendors give a library the same name as others do.

#pragma once

#include "core/base/KString.h"

// Fails with the refusal when the library in the folder is somebody else's, and, if it must be told, also
// when nobody says whose it is.
KResult KdmCheckMaker(const KText& library, const KText& folder, const KText& maker, bool mustBeTold,
                      const KWChar* refusal);
