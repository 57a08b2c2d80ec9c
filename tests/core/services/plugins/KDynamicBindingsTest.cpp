#include "core/services/plugins/KDynamicBindings.h"

#include <filesystem>
#include <fstream>

#include "tests/KTest.h"

namespace {

struct Table {
  unsigned long (*crc32)(unsigned long, const void*, unsigned);
  void (*missing)();
  const char* (*zlibVersion)();
};

constexpr KDynamicSymbol all[] = {{u"crc32"}, {u"notThere", true}, {u"zlibVersion"}},
                         tooMany[] = {{u"crc32"}, {u"notThere"}, {u"zlibVersion"}};

}  // namespace

TEST(KDynamicBindingsTest, FillsTheTableByNames) {
  KRef<KDynamicBindings> bindings;
  K_OK(KDynamicBindingsCreate(bindings.Out()));
  Table table{};
  K_OK(KDynamicBindingsBindW(bindings, u"libz.so.1", u"", all, 3, &table));
  EXPECT_EQ(table.crc32(0, "123456789", 9), 0xCBF43926);
  EXPECT_EQ(table.missing, nullptr);
  EXPECT_NE(table.zlibVersion, nullptr);
  K_FAILS("-28 Required dynamic bindings symbol not found (notThere)",
          KDynamicBindingsBindW(bindings, u"libz.so.1", u"", tooMany, 3, &table));
  EXPECT_EQ(table.crc32, nullptr);
  EXPECT_EQ(table.zlibVersion, nullptr);
}

TEST(KDynamicBindingsTest, ALibraryMayBeMissing) {
  KRef<KDynamicBindings> bindings;
  K_OK(KDynamicBindingsCreate(bindings.Out()));
  Table table{};
  KBoolean isLoaded = true;
  K_OK(KDynamicBindingsBindOptionalW(bindings, u"scanner", u"/nowhere", all, 3, &table, &isLoaded));
  EXPECT_FALSE(isLoaded);
  K_FAILS("-27 Module not found (/nowhere/scanner.so)",
          KDynamicBindingsBindW(bindings, u"scanner", u"/nowhere", nullptr, 0, nullptr));
  K_OK(KDynamicBindingsBindOptionalW(bindings, u"libz.so.1", nullptr, nullptr, 0, nullptr, &isLoaded));
  EXPECT_TRUE(isLoaded);
}

TEST(KDynamicBindingsTest, NamesOfOtherSystemsFindTheLibraryHere) {
  char pattern[] = "/tmp/k-bindings-XXXXXX";
  const std::filesystem::path folder = mkdtemp(pattern);
  const std::string directory = folder.string();
  KRef<KDynamicBindings> bindings;
  K_OK(KDynamicBindingsCreate(bindings.Out()));
  K_FAILS("-27 Module not found (" + directory + "/Reader-2.4.so)",
          KDynamicBindingsBindW(bindings, u"Reader-2.4.dll", directory, nullptr, 0, nullptr));
  KRef<KString> company;
  std::ofstream(folder / "libReader-2.4.so") << "no library";
  K_OK(KDynamicLibraryGetCompany(u"Reader-2.4.dll", directory, company.Out()));
  EXPECT_FALSE(company);
  std::ofstream(folder / "libReader-2.4.so.company") << "Reader Works\n";
  K_OK(KDynamicLibraryGetCompany(u"Reader-2.4.dll", directory, company.Out()));
  EXPECT_EQ(KTestText(company), "Reader Works");
  K_FAILS("-26 Module has invalid format (" + directory + "/libReader-2.4.so)",
          KDynamicBindingsBindW(bindings, u"Reader-2.4.dll", directory, nullptr, 0, nullptr));
  std::filesystem::remove(folder / "libReader-2.4.so");
  std::filesystem::create_symlink(
      std::filesystem::read_symlink("/proc/self/exe").replace_filename("KTestPlugin.so"),
      folder / "libReader-2.4.so");
  constexpr KDynamicSymbol symbol{u"KPluginModuleOf"};
  void* entry;
  K_OK(KDynamicBindingsBindW(bindings, u"Reader-2.4.dll", directory, &symbol, 1, &entry));
  std::filesystem::remove_all(folder);
}
