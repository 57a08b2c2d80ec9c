#include "devices/modules/KScannerFamilies.h"

#include <algorithm>
#include <ranges>

// clang-format off
#define K_FAMILIES(family)    \
  family(Futronic)            \
  family(FutronicEthernetFam) \
  family(HFSecurity)          \
  family(Hongda)              \
  family(Id3Certis)           \
  family(Jenetric)            \
  family(Koehlke)             \
  family(NextBiometrics)      \
  family(Nitgen)              \
  family(NitgenNBioScan)      \
  family(SecuGen)             \
  family(Startek)             \
  family(SupremaBioMini)      \
  family(Upek)
// clang-format on

#define K_DECLARE_FAMILY(Name) KResult Kdm##Name##ModuleOf(HKModule* phModule);
K_FAMILIES(K_DECLARE_FAMILY)

namespace {

#define K_FAMILY(Name) {u"" #Name, Kdm##Name##ModuleOf},
constexpr KScannerFamily families[] = {K_FAMILIES(K_FAMILY)};

KResult Plug(HKPluginManager hPluginManager, const KScannerFamily& family) {
  KRef<KPlugin> plugin;
  K_TRY(KPluginManagerGetPluginByNameN(hPluginManager, family.name, plugin.Out()));
  if (!plugin) {
    HKModule hModule;
    K_TRY(family.moduleOf(&hModule));
    K_TRY(KPluginManagerAddPluginW(hPluginManager, hModule, std::u16string(u"FScanners/Kdm") + family.name,
                                   plugin.Out()));
  }
  return KPluginPlug(plugin);
}

}  // namespace

std::span<const KScannerFamily> KScannerFamilies() { return families; }

KResult KScannerFamiliesPlug(HKDeviceManager hManager, const KText& names) {
  K_NOT_NULL(hManager);
  if (KStringIsNullOrEmpty(names)) {
    for (const KScannerFamily& family : families) K_TRY(Plug(hManager->pluginManager, family));
    return 0;
  }
  for (const auto& part : std::views::split(KStringViewW(names), u';')) {
    const std::u16string_view name(part.begin(), part.end());
    const auto family = std::ranges::find(families, name, &KScannerFamily::name);
    K_ARGUMENT(family != std::end(families), names, keArgument, "has an unknown family");
    K_TRY(Plug(hManager->pluginManager, *family));
  }
  return 0;
}
