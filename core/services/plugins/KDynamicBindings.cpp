#include "core/services/plugins/KDynamicBindings.h"

#include "core/object/KError.h"
#include "core/object/KType.h"
#include "core/services/system/KPath.h"
#include "platform/System.h"

namespace {

std::string FileOf(const KText& libraryName, const KText& directory) {
  std::u16string name(KStringViewW(libraryName));
  if (name.find(u'.') == name.npos) name += u".so";
  KRef<KString> file;
  return KPathCombine(directory, name, file.Out()) < 0 ? std::string() : KPathToSystem(file);
}

// Gives the name of the first symbol that the library lacks and must have.
const KWChar* Resolve(platform::Library* pLibrary, std::span<const KDynamicSymbol> symbols, void** pEntry) {
  for (const KDynamicSymbol& symbol : symbols)
    if (platform::FindSymbol(pLibrary, KToNarrow(symbol.name).c_str(), pEntry++) && !symbol.isOptional)
      return symbol.name;
  return nullptr;
}

// Without `pLoaded` the library must be there.
KResult Bind(HKDynamicBindings hBindings, const KText& libraryName, const KText& directory,
             const KDynamicSymbol* arSymbols, KInt32 symbolCount, void* pEntryPoints, KBoolean* pLoaded) {
  K_NOT_NULL(hBindings);
  K_ARGUMENT(!KStringIsNullOrEmpty(libraryName), libraryName, keArgument, "is NULL or an empty string");
  K_NOT_NEGATIVE(symbolCount);
  const KSizeType tableSize = KSizeType(symbolCount) * sizeof(void*);
  if (symbolCount > 0) {
    K_NOT_NULL(arSymbols);
    K_NOT_NULL(pEntryPoints);
    std::memset(pEntryPoints, 0, tableSize);
  }
  const std::string file = FileOf(libraryName, directory);
  platform::Library* pLibrary;
  if (const platform::Error error = platform::LoadLibrary(file.c_str(), &pLibrary))
    return pLoaded ? KResult(0) : KErrorReportWin32W(error, nullptr, file, u"   at LoadLibraryW\r\n");
  if (const KWChar* szMissing =
          Resolve(pLibrary, {arSymbols, KSizeType(symbolCount)}, static_cast<void**>(pEntryPoints))) {
    std::memset(pEntryPoints, 0, tableSize);
    (void)platform::FreeLibrary(pLibrary);
    return KErrorReportW(keEntryPointNotFound, u"Required dynamic bindings symbol not found", szMissing);
  }
  hBindings->libraries.push_back(pLibrary);
  if (pLoaded) *pLoaded = true;
  return 0;
}

}  // namespace

K_OBJECT_TYPE(KDynamicBindings, KObject)

KResult KDynamicBindings::Close() {
  KResult result = 0;
  for (; !libraries.empty(); libraries.pop_back())
    if (const platform::Error error = platform::FreeLibrary(libraries.back()))
      KKeepFirst(result, KErrorReportWin32W(error, nullptr, nullptr, u"   at FreeLibrary\r\n"));
  KKeepFirst(result, KObject::Close());
  return result;
}

KResult KDynamicBindingsCreate(HKDynamicBindings* phBindings) { return KCreate(phBindings); }

KResult KDynamicBindingsBindW(HKDynamicBindings hBindings, const KText& libraryName, const KText& directory,
                              const KDynamicSymbol* arSymbols, KInt32 symbolCount, void* pEntryPoints) {
  return Bind(hBindings, libraryName, directory, arSymbols, symbolCount, pEntryPoints, nullptr);
}

KResult KDynamicBindingsBindOptionalW(HKDynamicBindings hBindings, const KText& libraryName,
                                      const KText& directory, const KDynamicSymbol* arSymbols,
                                      KInt32 symbolCount, void* pEntryPoints, KBoolean* pLoaded) {
  K_NOT_NULL(pLoaded);
  *pLoaded = false;
  return Bind(hBindings, libraryName, directory, arSymbols, symbolCount, pEntryPoints, pLoaded);
}
