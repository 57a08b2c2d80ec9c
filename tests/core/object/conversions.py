"""Prints each pair of primitive types with edge values and what they must convert to, from the rules alone.

{KTypeCode::source, KTypeCode::destination, "bytes in", "bytes out"}; without bytes out: an overflow; without
any bytes: no such conversion.
"""

import math
import struct
from fractions import Fraction

# Codes and the format of a value's bytes.
TYPES = dict(SByte="b", Byte="B", Int16="h", UInt16="H", Int32="i", UInt32="I", Int64="q", UInt64="Q",
             SSizeType="q", SizeType="Q", Pointer="Q", Result="i", AChar="b", WChar="H", Boolean="i",
             Single="f", Double="d", Rational="ii", URational="II", Complex="dd")

# =: a copy   c: the same bits   w: widened with the source's sign   r: when it is in range   p: of a pointer, in
# range with the destination's sign   a: into a byte with the source's sign   e: ASCII only   b: is it not zero
# B: 0 or 1   f: the nearest   q: over 1   x: the real part   t: truncated, when in range   u: both fields
RULES = """
from       SByte Byte Int16 UInt16 Int32 UInt32 Int64 UInt64 SSizeType SizeType Pointer Result AChar WChar Boolean Single Double Rational URational Complex
SByte        =     r    w     r      w     r      w     r      w         r        .       w      a     r     b       f      f      q        q         x
Byte         r     =    w     w      w     w      w     w      w         w        .       .      a     w     b       f      f      q        q         x
Int16        r     r    =     r      w     r      w     r      w         r        .       w      a     r     b       f      f      q        q         x
UInt16       r     r    r     =      w     w      w     w      w         w        .       .      a     c     b       f      f      q        q         x
Int32        r     r    r     r      =     r      w     r      w         r        w       c      a     r     b       f      f      q        q         x
UInt32       r     r    r     r      r     =      w     w      w         w        w       .      a     r     b       f      f      q        q         x
Int64        r     r    r     r      r     r      =     r      c         r        c       r      a     r     b       f      f      q        q         x
UInt64       r     r    r     r      r     r      r     =      r         c        c       .      a     r     b       f      f      q        q         x
SSizeType    r     r    r     r      r     r      c     r      =         r        c       .      .     .     .       .      .      .        .         .
SizeType     r     r    r     r      r     r      r     c      r         =        c       .      .     .     .       .      .      .        .         .
Pointer      .     .    .     .      p     p      c     c      c         c        =       .      .     .     .       .      .      .        .         .
Result       r     .    r     .      c     .      w     .      .         .        .       =      .     .     .       .      .      .        .         .
AChar        c     c    w     w      w     w      w     w      .         .        .       .      =     e     .       .      .      .        .         .
WChar        r     r    r     c      w     w      w     w      .         .        .       .      e     =     .       .      .      .        .         .
Boolean      B     B    B     B      B     B      B     B      .         .        .       .      .     .     =       B      B      .        .         .
Single       t     t    t     t      t     t      t     t      .         .        .       .      .     .     b       =      f      .        .         x
Double       t     t    t     t      t     t      t     t      .         .        .       .      .     .     b       f      =      .        .         x
Rational     t     t    t     t      t     t      t     t      .         .        .       .      .     .     .       f      f      =        u         x
URational    t     t    t     t      t     t      t     t      .         .        .       .      .     .     .       f      f      u        =         x
Complex      .     .    .     .      .     .      .     .      .         .        .       .      .     .     .       .      .      .        .         =
"""


def bits(kind):
    return struct.calcsize(kind) * 8


def limits(kind):
    top = 1 << bits(kind)
    return (-top // 2, top // 2 - 1) if kind.islower() else (0, top - 1)


def edges(kind):
    if kind == "dd":
        return [(1.5, -2.0)]
    if kind in ("ii", "II"):
        low, high = limits(kind[0])
        return [(n, d) for n, d in [(3, 4), (7, 2), (-1, 2), (-3, 1), (1, 0), (0, 0), (low, 1), (high, 1), (high, 3),
                                    (5, high)] if min(n, d) >= low]
    powers = {sign * 2**n + step for n in (0, 7, 8, 15, 16, 31, 32, 63, 64) for sign in (1, -1) for step in (-1, 0, 1)}
    if kind not in "fd":
        low, high = limits(kind)
        return sorted(v for v in powers | {2**24 + 1, 2**53 + 1, 2**62 + 2**38 + 1} if low <= v <= high)
    near = [step for p in powers for v in [nearest(p, kind)]
            for step in (v, v + 0.5, math.nextafter(v, math.inf), math.nextafter(v, -math.inf))]
    special = [-0.0, 0.1, 3.4028235677973366e38, 1e300, math.inf, -math.inf, math.nan]
    return [v for v in near + special if kind == "d" or math.isnan(v) or nearest(v, "f") == v]


def nearest(value, kind):
    """The closest float of the kind to an exact value; infinite beyond its range."""
    if isinstance(value, float) and (kind == "d" or not math.isfinite(value)):
        return value
    if kind == "d":
        return float(value)
    if abs(value) >= 2**128 - 2**103:
        return math.copysign(math.inf, value)
    exact, unit = Fraction(value), Fraction(2)**-149
    while abs(exact) >= unit * 2**24:
        unit *= 2
    result = float(round(exact / unit) * unit)  # half to even
    return math.copysign(result, value)


def quotient(pair):
    numerator, denominator = pair
    if denominator:
        return numerator / denominator
    return math.copysign(math.inf, numerator) if numerator else -math.nan  # the processor's own


def convert(rule, source, kind, source_kind):
    """The converted value as a tuple of fields, or None."""
    if rule == "=":
        return source if isinstance(source, tuple) else (source,)
    if rule == "u":
        return source if all(limits(kind[0])[0] <= v <= limits(kind[0])[1] for v in source) else None
    if isinstance(source, tuple):
        source = quotient(source)
    if rule in "cw":
        low, high = limits(kind)
        return ((source - low) % 2**bits(kind) + low,)
    if rule in "bB":
        return (int(source != 0),)
    if rule == "x":
        return float(source), 0.0
    if rule == "f":
        result = nearest(source, kind)
        return None if kind == "f" and math.isinf(result) else (result,)
    if rule == "q":
        return (source, 1) if limits(kind[0])[0] <= source <= limits(kind[0])[1] else None
    if rule == "e":
        return (source,) if 0 <= source < 128 else None
    low, high = limits(kind)
    if rule == "p" and kind.islower() and source >= 2**63:
        source -= 2**64
    if rule == "a":
        low, high = limits("b" if source_kind.islower() else "B")
    if math.isnan(source) or not low <= source <= high:
        return None
    source = int(source)
    return (source - 256 if rule == "a" and source > 127 else source,)


def text(kind, fields):
    return '"' + struct.pack("=" + kind, *fields).hex() + '"'


rows = [line.split() for line in RULES.strip().splitlines()]
for source_code, *rules in rows[1:]:
    for code, rule in zip(rows[0][1:], rules, strict=True):
        start = f"{{KTypeCode::{source_code}, KTypeCode::{code}, "
        if rule == ".":
            print(start + "nullptr, nullptr},")
            continue
        source_kind, kind = TYPES[source_code], TYPES[code]
        for value in edges(source_kind):
            result = convert(rule, value, kind, source_kind)
            fields = value if isinstance(value, tuple) else (value,)
            print(start + text(source_kind, fields) + ", " + (text(kind, result) if result else "nullptr") + "},")
