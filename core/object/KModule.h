// Modules: what a library is called, what it stands on, and what it does when it starts and ends.

#pragma once

#include "core/object/KType.h"

struct KModuleDeclaration {
  const KWChar *name, *title, *product, *company, *id, *nativeId;
  KUInt16 version[4] = {};
  KUInt32 options = 0;
  std::span<const KModuleOfProc> dependences = {};
  KResult (*initialize)() = nullptr;
  KResult (*uninitialize)(KBoolean partial) = nullptr;
  KResult (*threadAttach)() = nullptr;
  KResult (*threadDetach)() = nullptr;
};

struct KModule final : KObject {
  const KModuleDeclaration* declaration = nullptr;
  KModuleOfProc getter = nullptr;
  std::atomic<HKModule>* variable = nullptr;
  HKModule previous = nullptr;  // registered before this one
  bool isInitialized = false;
};
K_DECLARE_TYPE(KModule);

// Once for each module: its dependences first, then its own start.
KResult KModuleRegister(const KModuleDeclaration& declaration, KModuleOfProc getter,
                        std::atomic<HKModule>& variable, HKModule* phModule);

#define K_MODULE_GETTER(Getter, ...)                                 \
  KResult Getter(HKModule* phModule) {                               \
    static constexpr KModuleDeclaration declaration{__VA_ARGS__};    \
    static std::atomic<HKModule> variable;                           \
    return KModuleRegister(declaration, Getter, variable, phModule); \
  }
