// Data files for tests, written field by field, and a procedure that loads their payloads.

#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "core/services/models/KDataFile.h"
#include "core/services/streams/KHash.h"
#include "tests/KTest.h"

struct KTestModel {
  std::string id;
  KUInt16 version;
  std::string payload;
  KUInt16 revision = 0;
  bool hasCrc32C = true;
};

inline std::string KTestDataFile(const std::vector<KTestModel>& models) {
  std::string table, payloads;
  const auto add = [&](auto value) { table.append(reinterpret_cast<const char*>(&value), sizeof value); };
  const auto crc = [](KInt32 type, const std::string& payload) {
    KHashContext context;
    KUInt32 value = 0;
    EXPECT_GE(KHashInit(&context, type, nullptr, 0), 0);
    EXPECT_GE(KHashUpdate(&context, payload.data(), payload.size()), 0);
    EXPECT_GE(KHashFinish(&context, &value, sizeof value), 0);
    return value;
  };
  add(KUInt32(0x56437278));
  add(KUInt16(models.size()));
  add(KUInt16(0xFFFF));
  for (const KTestModel& model : models) {
    table += model.id + std::string(120 - model.id.size(), '\0');
    add(model.hasCrc32C ? crc(khtCrc32C, model.payload) : 0);
    add(KUInt32(model.hasCrc32C));
    add(KUInt32(model.payload.size()));
    add(crc(khtCrc32, model.payload));
    add(model.version);
    add(model.revision);
    payloads += model.payload;
  }
  return table + payloads;
}

inline void KTestWriteFile(const std::filesystem::path& path, const std::string& bytes) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path, std::ios::binary) << bytes;
}

struct KTestFolder {  // gone with the test
  const std::filesystem::path path;

  KTestFolder()
      : KTestFolder(std::filesystem::temp_directory_path() / ("k-data-files-" + std::to_string(getpid()))) {}
  explicit KTestFolder(std::filesystem::path p) : path(std::move(p)) { std::filesystem::remove_all(path); }
  ~KTestFolder() { std::filesystem::remove_all(path); }
};

inline KResult KTestReadModel(HKBinaryReader hReader, KUInt32 payloadSize, HKBuffer* phModel) {
  return KBinaryReaderReadNewBuffer(hReader, payloadSize, true, phModel);
}

inline std::string KTestModelText(HKObject hModel) {  // without a model: "none"
  if (!hModel) return "none";
  const auto bytes = KBufferBytes(static_cast<HKBuffer>(hModel));
  return std::string(bytes.begin(), bytes.end());
}
