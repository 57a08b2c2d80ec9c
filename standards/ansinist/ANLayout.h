// What the subfields of a field are made of: a row an item. The same rows read a value from its texts, write
// it, and tell what is wrong with the texts of a file:
//
//   static constexpr ANItem domainItems[] = {ANItemOf<ANPlainText, &ANDomain::name>(),
//                                            ANItemOf<ANPlainText, &ANDomain::version>()};
//   static constexpr ANLayout domainLayout{.items = domainItems, .value = &KValueOperationsOf<ANDomain>,
//                                          .frame = u"DOM field has {S} in Type-1 record",
//                                          .faultOf = ANFaultOf<FaultOfDomain>};
//
// A field's layout is its identity: each field needs its own.

#pragma once

#include "core/base/KIntegerText.h"
#include "core/object/KMember.h"
#include "core/object/KVersion.h"
#include "standards/ansinist/ANDateTime.h"
#include "standards/ansinist/ANText.h"

// ---- Forms: how an item's text and its value become each other. Read tells whether it can. ----

struct ANPlainText {
  static bool Read(HKString hText, KRef<KString>& value) {
    value = hText;
    return true;
  }
  static KResult Write(const KRef<KString>& value, HKString* phText) { return KStringGet(value, phText); }
};
struct ANFilledText : ANPlainText {
  static bool Read(HKString hText, KRef<KString>& value) {
    return ANPlainText::Read(hText, value) && !KStringIsNullOrEmpty(hText);
  }
};
struct ANNumber {
  static bool Read(HKString hText, auto& value) { return ANReadNumber(KStringViewA(hText), &value); }
  static KResult Write(auto value, HKString* phText) {
    return KInt64ToStringN(KInt64(value), nullptr, phText);
  }
};
template <bool withTime>
struct ANMoment {
  static bool Read(HKString hText, KDateTime& value) {
    KBoolean isRead = false;
    return ANDateTimeTryParse(hText, withTime, false, false, &value, &isRead) >= 0 && isRead;
  }
  static KResult Write(KDateTime value, HKString* phText) {
    return ANDateTimeToString(value, withTime, phText);
  }
};

template <const auto& table>  // KNamedValues
struct ANCode {
  static bool Read(HKString hText, auto& value) {
    for (const KNamedValue& row : table)
      if (row.name == KStringViewW(hText)) {
        value = std::remove_reference_t<decltype(value)>(row.value);
        return true;
      }
    return false;
  }
  static KResult Write(auto value, HKString* phText) {
    for (const KNamedValue& row : table)
      if (row.value == KInt64(value)) return KStringCreate(row.name, phText);
    return KErrorReportW(keArgument, u"The value does not match any value in the dictionary");
  }
};

// ---- Rows ----

struct ANItem {
  bool (*read)(HKString hText, void* pValue);
  KResult (*write)(const void* pValue, HKString* phText);
  const KWChar* badFormat;  // what the message says of a text that can't be read
};
template <class Form, auto field>
constexpr ANItem ANItemOf(const KWChar* badFormat = nullptr) {
  using T = member::ObjectOf<field>;
  return {[](HKString hText, void* pValue) { return Form::Read(hText, static_cast<T*>(pValue)->*field); },
          [](const void* pValue, HKString* phText) {
            return Form::Write(static_cast<const T*>(pValue)->*field, phText);
          },
          badFormat};
}
template <class Form, class T>  // the value is this item
constexpr ANItem ANOnlyItemOf(const KWChar* badFormat = nullptr) {
  return {[](HKString hText, void* pValue) { return Form::Read(hText, *static_cast<T*>(pValue)); },
          [](const void* pValue, HKString* phText) {
            return Form::Write(*static_cast<const T*>(pValue), phText);
          },
          badFormat};
}

struct ANRefusal {  // of a value that is to be set
  KInt32 code = keArgument;
  const KWChar *message = u"Value pValue points to is invalid", *param = u"pValue";
};

struct ANLayout {
  std::span<const ANItem> items;
  const KValueOperations* value;                  // of what the items make up
  const KWChar* frame;                            // of messages: {S} is what is wrong
  const KWChar* badCount = u"an invalid format";  // of items
  KInt32 leastItems = KInt32(items.size());       // empty ones behind them aren't written
  const KWChar* (*faultOf)(const void* pValue, KVersion version) = nullptr;  // NULL: there is none
  void (*mend)(void* pValue, KVersion version) = nullptr;                    // in lenient reading
  ANRefusal refusal = {};

  // Of another version: what the value becomes, and the refusals when it can't stay or the field isn't there.
  void (*adapt)(void* pValue, KVersion version) = nullptr;
  const KWChar *notValidInVersion = nullptr, *notInVersion = nullptr;

  KInt32 (*limit)(KVersion version) = nullptr;       // of values
  const KWChar *tooMany = nullptr, *full = nullptr;  // when reading, when inserting
  KInt32 fullCode = keInvalidOperation;
  const KWChar* notAvailable = nullptr;  // the field, in the record's version

  void Read(const ANTexts& texts, void* pValue) const;  // what can't be read is left
  KResult Write(const void* pValue, ANTexts* pTexts) const;
};

template <auto function>  // const KWChar* FaultOfDomain(const ANDomain& value, KVersion version)
const KWChar* ANFaultOf(const void* pValue, KVersion version) {
  const auto call = [=]<class T>(const KWChar* (*f)(const T&, KVersion)) {
    return f(*static_cast<const T*>(pValue), version);
  };
  return call(function);
}
template <auto function>  // void MendDomain(ANDomain& value, KVersion version)
void ANMendOf(void* pValue, KVersion version) {
  const auto call = [=]<class T>(void (*f)(T&, KVersion)) { f(*static_cast<T*>(pValue), version); };
  call(function);
}
