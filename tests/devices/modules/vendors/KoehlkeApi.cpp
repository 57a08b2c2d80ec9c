#include "devices/modules/vendors/KoehlkeApi.h"

#include <algorithm>

#include "tests/devices/modules/ScriptedScanner.h"

static ScriptedScanner& scanner = *TheScriptedScanner();

static KoehlkeStatus Answer(const char* function) {
  const KoehlkeStatus answer = scanner.Enter(function);
  return scanner.IsConnected() ? answer : KoehlkeStatus(koehlkeNoScanner);
}

KoehlkeStatus KoehlkeAPI_Open(std::int32_t) {
  scanner.Open();
  return Answer(__func__);
}
KoehlkeStatus KoehlkeAPI_Close() { return scanner.Enter(__func__); }
KoehlkeStatus KoehlkeAPI_StartCap() { return Answer(__func__); }
KoehlkeStatus KoehlkeAPI_EndCap() { return scanner.Enter(__func__); }
KoehlkeStatus KoehlkeAPI_SnapShot() { return Answer(__func__); }
KoehlkeStatus KoehlkeAPI_Capture() { return Answer(__func__); }

KoehlkeStatus KoehlkeAPI_CheckFinger() {
  const KoehlkeStatus answer = Answer(__func__);
  return answer == 0 && scanner.HasFinger() ? KoehlkeStatus(koehlkeFingerLies) : answer;
}

KoehlkeStatus KoehlkeAPI_GetImage(std::uint8_t* pPixels) {
  std::ranges::copy(ScriptedScanner::Print(), pPixels);
  return Answer(__func__);
}

KoehlkeStatus KoehlkeAPI_Dimension(std::int32_t, std::int32_t* pWidth, std::int32_t* pHeight) {
  *pWidth = ScriptedScanner::width;
  *pHeight = ScriptedScanner::height;
  return Answer(__func__);
}
