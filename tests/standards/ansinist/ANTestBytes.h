// Transactions as files have them, made from texts that can be read: "/" ends an item, ";" a subfield.

#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "core/object/KBuffer.h"
#include "core/services/streams/KObjectSaving.h"
#include "standards/ansinist/records/ANTemplate.h"
#include "tests/KTest.h"

struct ANTestField {
  KInt32 number;
  std::string text;
};

// The fields with other texts, or with more of them; "none" takes one away.
inline std::vector<ANTestField> ANTestChanged(std::vector<ANTestField> fields,
                                              const std::vector<ANTestField>& changes) {
  for (const ANTestField& field : changes) {
    const auto place =
        std::ranges::find_if(fields, [&](const ANTestField& other) { return other.number >= field.number; });
    const bool isThere = place != fields.end() && place->number == field.number;
    isThere ? void(place->text = field.text) : void(fields.insert(place, field));
  }
  std::erase_if(fields, [](const ANTestField& field) { return field.text == "none"; });
  return fields;
}

// A tagged record; LEN comes first by itself.
inline std::string ANTestRecord(KInt32 type, const std::vector<ANTestField>& fields) {
  std::string rest;
  for (const auto& [number, text] : fields) {
    std::string digits = std::to_string(number);
    digits.insert(0, 3 - std::min<std::size_t>(digits.size(), 3), '0');
    rest += "\x1D" + std::to_string(type) + "." + digits + ":";
    for (const char c : text) rest += c == '/' ? '\x1F' : c == ';' ? '\x1E' : c;
  }
  rest += '\x1C';
  const std::string tag = std::to_string(type) + ".001:";
  std::string length, next;
  while ((next = std::to_string(tag.size() + length.size() + rest.size())) != length) length = next;
  return tag + length + rest;
}

inline std::string ANTestBinaryRecord(KUInt8 idc, const std::string& data) {
  const std::size_t size = data.size() + 5;
  const char head[] = {char(size >> 24), char(size >> 16), char(size >> 8), char(size), char(idc)};
  return std::string(head, sizeof head) + data;
}

// A transaction of that record and its first one.
inline std::string ANTestTransaction(KInt32 type, const std::vector<ANTestField>& fields,
                                     const std::string& version) {
  return ANTestRecord(1, {{2, version},
                          {3, "1/1;" + std::to_string(type) + "/0"},
                          {4, "CRM"},
                          {5, "20240228"},
                          {7, "DAI"},
                          {8, "ORIGINATOR"},
                          {9, "T-1"},
                          {11, "00.00"},
                          {12, "00.00"}}) +
         ANTestRecord(type, fields);
}

// The texts of a field as ANTestField has them.
inline std::string ANTestText(HANRecord hRecord, KInt32 number) {
  const HANField hField = hRecord->Find(number);
  std::string text;
  if (!hField) return "none";
  for (const KRef<ANSubField>& subField : hField->subFields) {
    for (const KRef<KString>& item : subField->items) text += KTestText(item) + "/";
    text.back() = ';';
  }
  text.pop_back();
  return text;
}

// What is wrong, without the place that findings name: "(Type-14, IDC 1, field 6 HLL)".
inline std::string ANTestLastError() {
  const std::string error = KTestLastError();
  return error.substr(0, error.find(" (Type-"));
}
inline testing::AssertionResult ANTestFailed(const char*, const char* call, const std::string& expected,
                                             KResult result) {
  const std::string error = result < 0 ? ANTestLastError() : "no error";
  return error == expected
             ? testing::AssertionSuccess()
             : testing::AssertionFailure() << call << " gave " << error << ", expected " << expected;
}
#define AN_FAILS(expected, call) EXPECT_PRED_FORMAT2(ANTestFailed, expected, call)

inline KResult ANTestRead(const std::string& bytes, KUInt32 flags, HANTemplate* phTemplate,
                          ANValidationLevel level = ANValidationLevel::Minimal) {
  KRef<KBuffer> buffer;
  K_TRY(KBufferCreate(bytes.size(), buffer.Out()));
  K_TRY(KBufferCopyFrom(buffer, 0, bytes.data(), bytes.size()));
  return ANTemplateCreateFromMemory(buffer, level, ANEncodingType::Traditional, flags, nullptr, phTemplate);
}

inline std::string ANTestSaved(HKObject hTemplate, KUInt32 flags = 0) {
  KRef<KBuffer> buffer;
  EXPECT_PRED_FORMAT1(KTestSucceeded, KObjectSaveToMemoryN(hTemplate, flags, buffer.Out()));
  const auto bytes = KBufferBytes(buffer);
  return {bytes.begin(), bytes.end()};
}
