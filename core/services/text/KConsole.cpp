#include "core/services/text/KConsole.h"

#include "core/object/KError.h"
#include "core/services/streams/KFileStream.h"
#include "core/services/text/KStreamWriter.h"

namespace {

HKTextWriter consoleWriter;

KResult OpenStandardOutput(HKStreamWriter* phWriter) {
  platform::File* file;
  const auto error = platform::WrapDescriptor(platform::StandardOutput, false, &file);
  if (error == platform::InvalidHandle) return KStreamWriterGetNull(phWriter);  // the process has none
  if (error) return KErrorReportWin32W(error, nullptr, nullptr, u"   at GetStdHandle\r\n");
  KRef<KFileStream> stream;
  if (const KResult result =
          KFileStreamCreateFromHandle(file, true, KFileAccess::Write, KFileStreamBufferSize, stream.Out());
      result < 0) {
    (void)platform::CloseFile(file);
    return result;
  }
  K_TRY(KStreamInitCapabilities(stream, false, true, false));  // others write to the same place
  K_TRY(KStreamWriterCreateWithoutPreamble(stream, KEncoding::Utf8, phWriter));
  return KStreamWriterSetAutoFlush(*phWriter, true);
}

KResult Initialize() {
  KRef<KStreamWriter> writer;
  K_TRY(OpenStandardOutput(writer.Out()));
  return KTextWriterSynchronized(writer, &consoleWriter);
}

KResult Finalize() { return KRelease(std::exchange(consoleWriter, nullptr)); }

}  // namespace

K_STATIC_TYPE(KConsole, .initialize = Initialize, .finalize = Finalize)

KResult KConsoleGetOut(HKTextWriter* phWriter) {
  K_NOT_NULL(phWriter);
  K_TRY(KTypeOfEnsureInitialized(KConsoleTypeOf));
  *phWriter = KRef<KTextWriter>(consoleWriter).Detach();
  return 0;
}
