#include "media/capture/ComError.h"

#include "tests/KTest.h"

TEST(ComErrorTest, CarriesTheTextOfAFailureBesideItsNumber) {
  const struct {
    KInt32 code;
    KUInt32 hresult;
    const char* reported;
  } failures[] = {
      {keTimeout, 0x80004005, "-1 Camera is silent"},
      {keNotImplemented, 0x80004001, "-5 No codec"},
      {keFileNotFound, 0x80030002, "-21 No film"},
  };
  for (const auto& failure : failures) {
    const std::string reported = failure.reported;
    const KInt32 hresult =
        ComErrorFromResult(KErrorReportN(failure.code, reported.substr(reported.find(' ') + 1)));
    EXPECT_EQ(KUInt32(hresult), failure.hresult);
    K_FAILS(failure.reported, MFFormatError(hresult, nullptr, u"   at IMFMediaSession::Start\r\n"));
  }
  (void)ComSetError(0, u"First");
  K_FAILS("-1 Second", MFFormatError(KInt32(0x80004005), u"Second", nullptr));
}
