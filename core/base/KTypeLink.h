// The way from a C++ type to its type record.

#pragma once

#include "core/base/KResult.h"

struct KType;
using HKType = KType*;
using KTypeOfProc = KResult (*)(HKType* phType);

template <class T>
struct KTypeLink;
template <class T>
struct KTypeLink<T*> : KTypeLink<T> {};

#define K_DECLARE_TYPE(Type)                            \
  KResult Type##TypeOf(HKType* phType);                 \
  template <>                                           \
  struct KTypeLink<Type> {                              \
    static constexpr KTypeOfProc typeOf = Type##TypeOf; \
  }
