// Code streams that promise more than they can hold. OpenJPEG believes them and takes the memory: gigabytes,
// for a few hundred bytes.

#pragma once

#include <span>

#include "core/base/KResult.h"

KResult Jpeg2KCheckLimits(std::span<const KUInt8> codeStream);
