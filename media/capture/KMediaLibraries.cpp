#include "media/capture/KMediaLibraries.h"

#include <mutex>
#include <set>
#include <string>

static std::mutex lock;  // of the next one
static std::set<std::string, std::less<>> missing;

bool KMediaLibraryIsThere(std::string_view name) {
  const std::lock_guard guard(lock);
  return !missing.contains(name);
}

void KMediaLibrarySetIsThere(std::string_view name, bool isThere) {
  const std::lock_guard guard(lock);
  if (isThere)
    missing.erase(std::string(name));
  else
    missing.emplace(name);
}
