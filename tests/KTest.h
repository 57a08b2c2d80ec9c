// What all tests use: results with their messages, and texts that print.

#pragma once

#include <gtest/gtest.h>

#include <string>

#include "core/object/KCore.h"
#include "core/object/KError.h"

inline std::string KTestText(const KText& text) { return std::string(KStringViewA(text)); }

// The thread's last error as "-12 index is out of range (index)"; the thread has none afterwards.
inline std::string KTestLastError() {
  KRef<KError> error;
  (void)KErrorGetLast(0, error.Out());
  if (!error) return "none";
  const std::string param = KTestText(error->param);
  return std::to_string(error->code) + " " + KTestText(error->message) +
         (param.empty() ? "" : " (" + param + ")");
}

inline testing::AssertionResult KTestSucceeded(const char* call, KResult result) {
  if (result >= 0) return testing::AssertionSuccess();
  return testing::AssertionFailure() << call << " failed: " << KTestLastError();
}

inline testing::AssertionResult KTestFailed(const char* expectation, const char* call,
                                            const std::string& expected, KResult result) {
  const std::string error = KTestLastError();
  if (result < 0 && error == expected) return testing::AssertionSuccess();
  return testing::AssertionFailure() << call << " gave " << result.code << ", last error " << error
                                     << ", expected " << expectation;
}

#define K_OK(call) ASSERT_PRED_FORMAT1(KTestSucceeded, call)
#define K_FAILS(expected, call) /* expected: "-11 hObject is NULL (hObject)" */ \
  EXPECT_PRED_FORMAT2(KTestFailed, expected, call)
