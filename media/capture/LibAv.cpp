#include "media/capture/LibAv.h"

#include <mutex>

#include "core/object/KError.h"
#include "core/object/KSharedObject.h"
#include "platform/System.h"

namespace {

#define LIBAV_SYMBOL(function) {u"" #function},
constexpr KDynamicSymbol utilSymbols[] = {LIBAVUTIL_FUNCTIONS(LIBAV_SYMBOL)};
constexpr KDynamicSymbol codecSymbols[] = {LIBAVCODEC_FUNCTIONS(LIBAV_SYMBOL)};
constexpr KDynamicSymbol formatSymbols[] = {LIBAVFORMAT_FUNCTIONS(LIBAV_SYMBOL)};
constexpr KDynamicSymbol scaleSymbols[] = {LIBSWSCALE_FUNCTIONS(LIBAV_SYMBOL)};
constexpr KDynamicSymbol resampleSymbols[] = {LIBSWRESAMPLE_FUNCTIONS(LIBAV_SYMBOL)};

struct Library {
  const char* name;
  int version;  // that the headers describe
  std::span<const KDynamicSymbol> symbols;
};
const Library libraries[] = {
    // in the order of the functions' table
    {"libavutil.so.", LIBAVUTIL_VERSION_MAJOR, utilSymbols},
    {"libavcodec.so.", LIBAVCODEC_VERSION_MAJOR, codecSymbols},
    {"libavformat.so.", LIBAVFORMAT_VERSION_MAJOR, formatSymbols},
    {"libswscale.so.", LIBSWSCALE_VERSION_MAJOR, scaleSymbols},
    {"libswresample.so.", LIBSWRESAMPLE_VERSION_MAJOR, resampleSymbols},
};

}  // namespace

K_OBJECT_TYPE(LibAv, KObject, .initialize = KSharedObject<LibAv>::Create,
              .finalize = KSharedObject<LibAv>::Release)

KResult LibAv::Init() {
  K_TRY(KDynamicBindingsCreate(bindings.Out()));
  auto** ppFunction = reinterpret_cast<void**>(static_cast<LibAvFunctions*>(this));
  for (const Library& library : libraries) {
    K_TRY(KDynamicBindingsBindW(bindings, library.name + std::to_string(library.version), nullptr,
                                library.symbols.data(), KInt32(library.symbols.size()), ppFunction));
    ppFunction += library.symbols.size();
  }
  av_log_set_level(AV_LOG_QUIET);  // damaged films would fill the terminal
  return 0;
}

KResult LibAvGet(HKLibAv* phLibAv) { return KSharedObject<LibAv>::Get(phLibAv); }

KResult LibAvRegisterDevices() {
  static std::mutex lock;  // of the next one
  static bool isDone;
  const std::lock_guard guard(lock);
  if (isDone) return 0;
  // It is never unloaded, as the other libraries, which libVLC uses too, remember what it registers.
  const std::string name = "libavdevice.so." + std::to_string(LIBAVFORMAT_VERSION_MAJOR);  // counted alike
  platform::Library* pLibrary;
  void* pRegister;
  platform::Error error = platform::LoadLibrary(name.c_str(), &pLibrary);
  if (error == 0) error = platform::FindSymbol(pLibrary, "avdevice_register_all", &pRegister);
  if (error != 0)
    return KErrorReportN(keNotSupported,
                         "Cameras and microphones need " + name + ", which comes with ffmpeg");
  reinterpret_cast<void (*)()>(pRegister)();
  isDone = true;
  return 0;
}

KResult LibAvCheck(const LibAv& av, int status, const KAChar* szCallStack) {
  if (status >= 0) return 0;
  char message[AV_ERROR_MAX_STRING_SIZE] = "";
  (void)av.av_strerror(status, message, sizeof message);
  const KInt32 code = status == AVERROR(ENOENT)   ? keFileNotFound
                      : status == AVERROR(ENOMEM) ? keOutOfMemory
                                                  : keExternal;
  return KErrorReportN(code, message, nullptr, status, szCallStack);
}
