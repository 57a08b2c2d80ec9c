// Rows for the properties of an info that holds the header of its file as it was read:
// KHeaderFieldOf<&BmpInfo::header, &BmpHeader::version>(u"Version")

#pragma once

#include "core/object/KMember.h"

template <auto header, auto field>
KResult KGetHeaderField(member::ObjectOf<header>* hInfo,
                        typename member::Out<member::ValueOf<field>>::Type* pValue) {
  return KCopyOut(hInfo->*header.*field, pValue);
}

template <auto header, auto field>
constexpr KMember KHeaderFieldOf(const KWChar* name) {
  return KPropertyOf<KGetHeaderField<header, field>>(name);
}
