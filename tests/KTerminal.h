// What a program shows at a terminal.

#pragma once

#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/KTest.h"

// Runs the procedure in a process of its own, with a terminal at standard error, and gives what the terminal
// showed.
inline std::string RunAtTerminal(void (*proc)(), int* pExitCode) {
  int terminal;
  const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
  if (child == 0) {
    proc();
    std::fflush(nullptr);
    _exit(testing::Test::HasFailure());
  }
  std::string shown;
  char buffer[4096];
  for (ssize_t count; (count = read(terminal, buffer, sizeof buffer)) > 0;)
    shown.append(buffer, std::size_t(count));
  close(terminal);
  int status;
  waitpid(child, &status, 0);
  *pExitCode = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  return shown;
}
