// An entry in a directory of a TIFF file: a tag, and its values there or elsewhere in the file.

#pragma once

#include "core/object/KArray.h"
#include "media/formats/tiff/TiffReader.h"

// The values of an entry whose tag has been read, in their own type; the next entry follows. NULL: it has
// none.
KResult TiffReadEntryValue(HTiffReader hReader, KBoolean isText, HKArray* phValue);
