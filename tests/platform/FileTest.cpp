#include "platform/File.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace platform {
namespace {

class FileTest : public testing::Test {
 protected:
  FileTest() {
    char pattern[] = "/tmp/k-file-XXXXXX";
    folder = mkdtemp(pattern);
    path = folder / "file";
  }
  ~FileTest() override { std::filesystem::remove_all(folder); }

  Error Open(Disposition disposition, std::uint32_t access, std::uint32_t share, File** ppFile) {
    return OpenFile(path.c_str(), disposition, access, share, ppFile);
  }
  // Another process tries, and exits with the error.
  Error OpenElsewhere(Disposition disposition, std::uint32_t access, std::uint32_t share) {
    const pid_t child = fork();
    if (child == 0) {
      File* file;
      _exit(Open(disposition, access, share, &file));
    }
    int status;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status);
  }

  std::filesystem::path folder, path;
};

TEST_F(FileTest, ShareModesKeepOthersOut) {
  struct Case {
    std::uint32_t access1, share1, access2, share2;
    Error expected;
  };
  constexpr std::uint32_t both = CanRead | CanWrite;
  const Case cases[] = {
      {both, 0, CanRead, both, SharingViolation},  // the first shares with nobody
      {CanRead, CanRead, CanRead, CanRead, 0},
      {CanRead, CanRead, CanWrite, both, SharingViolation},
      {CanWrite, both, CanRead, CanRead,
       SharingViolation},  // the second doesn't bear the first one's writing
      {CanWrite, CanRead, CanRead, both, 0},
  };
  for (const Case& c : cases) {
    File *first, *second;
    ASSERT_EQ(Open(Disposition::OpenAlways, c.access1, c.share1, &first), 0);
    const Error error = Open(Disposition::OpenExisting, c.access2, c.share2, &second);
    EXPECT_EQ(error, c.expected) << &c - cases;
    if (!error) EXPECT_EQ(CloseFile(second), 0);
    EXPECT_EQ(CloseFile(first), 0);
  }
}

TEST_F(FileTest, ARefusedProcessDoesNotEmptyTheFile) {
  File* file;
  ASSERT_EQ(Open(Disposition::CreateNew, CanRead | CanWrite, 0, &file), 0);
  std::size_t count;
  ASSERT_EQ(WriteFile(file, "kept", 4, &count), 0);
  EXPECT_EQ(OpenElsewhere(Disposition::CreateAlways, CanWrite, 0), SharingViolation);
  std::int64_t size;
  ASSERT_EQ(GetFileSize(file, &size), 0);
  EXPECT_EQ(size, 4);
  EXPECT_EQ(CloseFile(file), 0);
  EXPECT_EQ(OpenElsewhere(Disposition::CreateAlways, CanWrite, 0), 0);
  EXPECT_EQ(std::filesystem::file_size(path), 0u);
}

TEST_F(FileTest, MissingThingsAreToldApart) {
  File* file;
  EXPECT_EQ(Open(Disposition::OpenExisting, CanRead, CanRead, &file), FileNotFound);
  EXPECT_EQ(OpenFile((folder / "no" / "file").c_str(), Disposition::CreateNew, CanWrite, 0, &file),
            PathNotFound);
  EXPECT_EQ(OpenFile(folder.c_str(), Disposition::OpenExisting, CanRead, CanRead, &file), AccessDenied);
  EXPECT_EQ(OpenFile(std::string(5000, 'x').c_str(), Disposition::OpenExisting, CanRead, 0, &file),
            NameTooLong);
  std::ofstream(path) << "x";
  EXPECT_EQ(Open(Disposition::CreateNew, CanWrite, 0, &file), FileExists);
}

TEST_F(FileTest, AFullDiskIsToldByName) {
  File* file;
  ASSERT_EQ(OpenFile("/dev/full", Disposition::OpenExisting, CanWrite, CanRead, &file), 0);
  std::size_t count;
  EXPECT_EQ(WriteFile(file, "x", 1, &count), DiskFull);
  EXPECT_EQ(count, 0u);
  EXPECT_EQ(CloseFile(file), 0);
}

}  // namespace
}  // namespace platform
