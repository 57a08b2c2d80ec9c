// The editions of the standard, as its files name them: "0502" is 5.2.

#pragma once

#include "core/object/KVersion.h"

inline constexpr KVersion an20{2, 0};       // ANSI/NIST-CSL 1-1993
inline constexpr KVersion an21{2, 1};       // ANSI/NIST-ITL 1a-1997
inline constexpr KVersion an30{3, 0};       // ANSI/NIST-ITL 1-2000
inline constexpr KVersion an40{4, 0};       // ANSI/NIST-ITL 1-2007 with ANSI/NIST-ITL 1a-2009
inline constexpr KVersion an50{5, 0};       // ANSI/NIST-ITL 1-2011
inline constexpr KVersion an51{5, 1};       // ANSI/NIST-ITL 1-2011 update 2013 Edition 2
inline constexpr KVersion an52{5, 2};       // ANSI/NIST-ITL 1-2011 update 2015
inline constexpr KVersion anNever{255, 0};  // since when there is what no edition has
inline constexpr KVersion anVersions[] = {an20, an21, an30, an40, an50, an51, an52};

bool ANVersionIsKnown(KVersion version);

KResult ANVersionParse(const KText& value, KVersion* pValue);
KResult ANVersionTryParse(const KText& value, KVersion* pValue, KBoolean* pResult);
KResult ANVersionToString(KVersion version, HKString* phValue);
