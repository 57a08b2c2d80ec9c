// OpenJPEG over memory: code streams without the boxes around them.

#pragma once

#include <openjpeg.h>

#include <memory>

#include "core/services/streams/KMemoryStream.h"

struct Jpeg2KComponentsEnd {
  void operator()(opj_image_t* pImage) const { opj_image_destroy(pImage); }
};
using Jpeg2KComponents = std::unique_ptr<opj_image_t, Jpeg2KComponentsEnd>;

KResult Jpeg2KDecode(std::span<const KUInt8> codeStream, Jpeg2KComponents* pComponents);
KResult Jpeg2KEncode(opj_cparameters_t& parameters, opj_image_t* pComponents, HKMemoryStream hCodeStream);
