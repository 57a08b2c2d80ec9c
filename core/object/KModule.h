// Modules: what a library is called, what it stands on, and what it does when it starts and ends.
//
//   K_MODULE_GETTER(KMediaModuleOf, .name = u"KMedia", .title = u"...", .dependences = dependences)
//
// declares one as constant data; its getter registers it on first use. From then on it can't be changed.

#pragma once

#include <vector>

#include "core/object/KType.h"

enum : KUInt32 {  // options
  kmoUnicode = 0x04,
  kmoLib = 0x20,
  kmoExe = 0x40,
};

struct KModuleDeclaration {
  const KWChar* name;
  const KWChar *title = nullptr, *product = nullptr, *company = nullptr, *copyright = nullptr;
  const KWChar *id = nullptr, *nativeId = nullptr;
  KUInt16 version[4] = {};
  KUInt32 options = 0;
  std::span<const KModuleOfProc> dependences = {};
  KResult (*initialize)() = nullptr;
  KResult (*uninitialize)(KBoolean partial) = nullptr;
  KResult (*threadAttach)() = nullptr;
  KResult (*threadDetach)() = nullptr;
};

struct KModule : KObject {
  KRef<KString> name, title, product, company, copyright, id, nativeId;
  KUInt16 version[4] = {};  // major, minor, build, revision
  KUInt32 options = 0;
  std::vector<KModuleOfProc> dependences;
  KResult (*initialize)() = nullptr;
  KResult (*uninitialize)(KBoolean partial) = nullptr;
  KResult (*threadAttach)() = nullptr;
  KResult (*threadDetach)() = nullptr;

  bool isRegistered = false;
  const void* code = nullptr;  // some of it, which tells the module's file
  std::atomic<HKModule>* variable = nullptr;
  HKModule previous = nullptr, next = nullptr;  // in the order of registration

  virtual KResult Check() { return 0; }  // before registration
};
K_DECLARE_TYPE(KModule);

KResult KModuleCreate(HKModule* phModule);
KResult KModuleCreateDeclared(const KModuleDeclaration& declaration, HKModule* phModule);
KResult KModuleDeclare(HKModule hModule, const KModuleDeclaration& declaration);

// Once for each variable: makes the module, sees that what it depends on has started, and starts it.
using KCreateModuleProc = KResult (*)(HKModule* phModule);
KResult KModuleRegister(KCreateModuleProc pCreate, std::atomic<HKModule>& variable, HKModule* phModule);
KResult KModuleInitialize(HKModule hModule, KUInt32 flags);
KResult KModuleInitOf(KModuleOfProc pModuleOf, KUInt32 flags);

KResult KModuleSetNameW(HKModule hModule, const KText& value);
KResult KModuleSetTitleW(HKModule hModule, const KText& value);
KResult KModuleSetProductW(HKModule hModule, const KText& value);
KResult KModuleSetCompanyW(HKModule hModule, const KText& value);
KResult KModuleSetCopyrightW(HKModule hModule, const KText& value);
KResult KModuleSetIdW(HKModule hModule, const KText& value);
KResult KModuleSetNativeIdW(HKModule hModule, const KText& value);
KResult KModuleSetVersionMajor(HKModule hModule, KUInt16 value);
KResult KModuleSetVersionMinor(HKModule hModule, KUInt16 value);
KResult KModuleSetVersionBuild(HKModule hModule, KUInt16 value);
KResult KModuleSetVersionRevision(HKModule hModule, KUInt16 value);
KResult KModuleSetOptions(HKModule hModule, KUInt32 value);
KResult KModuleSetDependences(HKModule hModule, const KModuleOfProc* arDependences, KInt32 dependenceCount);
KResult KModuleSetInitProc(HKModule hModule, KResult (*pProc)());
KResult KModuleSetUninitProc(HKModule hModule, KResult (*pProc)(KBoolean partial));

KResult KModuleGetName(HKModule hModule, HKString* phValue);
KResult KModuleGetTitle(HKModule hModule, HKString* phValue);
KResult KModuleGetProduct(HKModule hModule, HKString* phValue);
KResult KModuleGetCompany(HKModule hModule, HKString* phValue);
KResult KModuleGetCopyright(HKModule hModule, HKString* phValue);
KResult KModuleGetId(HKModule hModule, HKString* phValue);
KResult KModuleGetNativeId(HKModule hModule, HKString* phValue);
KResult KModuleGetVersionMajor(HKModule hModule, KUInt16* pValue);
KResult KModuleGetVersionMinor(HKModule hModule, KUInt16* pValue);
KResult KModuleGetVersionBuild(HKModule hModule, KUInt16* pValue);
KResult KModuleGetVersionRevision(HKModule hModule, KUInt16* pValue);
KResult KModuleGetOptions(HKModule hModule, KUInt32* pValue);
KResult KModuleGetFileName(HKModule hModule, HKString* phValue);  // of the program or library that holds it
KResult KModuleGetTypes(HKModule hModule, HKType** parhValues, KInt32* pValueCount);

KResult KModuleCheckChange(HKModule hModule);  // refused once the module is registered
template <class T, class V>
KResult KModuleChange(T* hModule, V T::*field, const std::type_identity_t<V>& value) {
  K_TRY(KModuleCheckChange(hModule));
  hModule->*field = value;
  return 0;
}

// For the core alone.
KResult KModulesAttachThread();
KResult KModulesDetachThread();
KResult KModulesEnd(KBoolean partial);                       // the newest first
void KModulesSetEnding(KResult (*pProc)(HKModule hModule));  // called before a module ends for good

#define K_MODULE_GETTER(Getter, ...)                                                                  \
  KResult Getter(HKModule* phModule) {                                                                \
    static constexpr KModuleDeclaration declaration{__VA_ARGS__};                                     \
    static std::atomic<HKModule> variable;                                                            \
    return KModuleRegister([](HKModule* phNew) { return KModuleCreateDeclared(declaration, phNew); }, \
                           variable, phModule);                                                       \
  }
