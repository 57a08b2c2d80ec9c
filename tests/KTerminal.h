// What a program shows at a terminal.

#pragma once

#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

#include "tests/KTest.h"

// Runs the procedure in a fresh process, where nobody has called the core yet, and makes shown a text with
// all that its terminal showed. Argument is a text for it.
#define K_AT_TERMINAL(shown, ... /* procedure[, argument] */) \
  std::string shown;                                          \
  if (!KRunAtTerminal(&shown, __VA_ARGS__)) GTEST_SKIP() << "there is no /dev/pts, so no terminal"

extern "C" const char __executable_start;  // the linker's: procedures are as far from it in each process

class KFreshProcess : public testing::Environment {
 public:
  static constexpr char procedure[] = "K_TEST_PROCEDURE", argument[] = "K_TEST_ARGUMENT";

 private:
  void SetUp() override {  // before the first test
    const char* place = std::getenv(procedure);
    if (!place) return;
    const auto proc = reinterpret_cast<void (*)()>(&__executable_start + std::atol(place));
    unsetenv(procedure);
    dup2(STDERR_FILENO, STDOUT_FILENO);
    proc();
    std::fflush(nullptr);
    _exit(testing::Test::HasFailure());
  }
};
inline testing::Environment* const freshProcess = testing::AddGlobalTestEnvironment(new KFreshProcess);

inline std::string KTerminalArgument() { return std::getenv(KFreshProcess::argument); }

inline bool KRunAtTerminal(std::string* pShown, void (*proc)(), const std::string& argument = "") {
  const auto place = reinterpret_cast<const char*>(proc) - &__executable_start;
  setenv(KFreshProcess::procedure, std::to_string(place).c_str(), 1);
  setenv(KFreshProcess::argument, argument.c_str(), 1);
  int terminal;
  const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (child == 0) {
    (void)!freopen("/dev/null", "w", stdout);  // what the test program says before the procedure
    execl("/proc/self/exe", "test", nullptr);
    _exit(127);
  }
  unsetenv(KFreshProcess::procedure);
  if (child < 0) return false;
  char buffer[4096];
  for (ssize_t count; (count = read(terminal, buffer, sizeof buffer)) > 0;)
    pShown->append(buffer, std::size_t(count));
  close(terminal);
  int status;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << *pShown;
  return true;
}
