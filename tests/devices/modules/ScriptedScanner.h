// The scanner behind all libraries in vendors/. Tests say what happens to it; each library tells of that in
// its vendor's words.

#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class ScriptedScanner {
 public:
  // ---- For tests ----

  void Reset();                                        // nothing is plugged in, and all calls succeed
  void PlugIn(int newCount = 1);                       // scanners without a finger
  void Unplug();                                       // while the system doesn't know it yet
  void Replug();                                       // pulls it out for so short that nobody sees it
  void BringFinger(int afterPolls = 3);                // that many times nobody lies there yet
  void Answer(const std::string& function, int code);  // instead of what it would give; 0: that again
  int CallsOf(const std::string& function) const;

  // ---- For libraries ----

  static constexpr int width = 320, height = 480, resolution = 500;
  static const std::vector<std::uint8_t>& Print();                  // what the finger leaves: 8-bit grey
  static std::vector<std::uint8_t> PrintOf(int width, int height);  // on a sensor of another size

  int Enter(const char* function);  // writes the call down; 0: it may go on
  int Count() const;
  bool IsPlugged() const { return Count() > 0; }
  void Open();               // a scanner that is plugged in again has to be opened again
  bool IsConnected() const;  // since it was opened
  bool HasFinger();          // a poll

  enum class Event { Finger, TimedOut, Canceled, Unplugged };
  Event AwaitFinger(int milliseconds);
  void Cancel();  // what is awaited now; a later wait knows nothing of it

 private:
  mutable std::mutex lock;
  int count = 0;
  bool isOpen = false;
  bool isAwaited = false, isCanceled = false;
  int pollsLeft = 0;
  std::map<std::string, int> answers, calls;
};

extern "C" ScriptedScanner* TheScriptedScanner();
