// Which core type a type record describes.

#pragma once

#include "core/base/KEnum.h"

K_ENUM(KTypeCode, "KTC", None = 0, Other = 1, Byte = 2, SByte = 3, UInt16 = 4, Int16 = 5, UInt32 = 6,
       Int32 = 7, UInt64 = 8, Int64 = 9, Single = 10, Double = 11, Boolean = 12, SizeType = 13,
       SSizeType = 14, Pointer = 15, Result = 16, AChar = 17, WChar = 18, String = 19, Object = 20,
       Value = 21, DateTime = 24, TimeSpan = 23, URational = 25, Rational = 26, Complex = 27, Guid = 28,
       Buffer = 29, Callback = 30, AsyncOperation = 31, ObjectPart = 32, Collection = 33, Dictionary = 34,
       ArrayCollection = 35);

inline constexpr KTypeCode KTypeCodeArray = KTypeCode(22);  // carried by arrays, without a name

bool KTypeCodeIsSigned(KTypeCode code);
bool KTypeCodeIsUnsigned(KTypeCode code);
KTypeCode KTypeCodeGetSigned(KTypeCode code);    // the counterpart, or the code itself
KTypeCode KTypeCodeGetUnsigned(KTypeCode code);  // the counterpart, or the code itself
