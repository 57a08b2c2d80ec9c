// Futronic's modules in a network. KdmFutronicEthernetFam.ini in the plug-in's folder lists them, or the
// program connects to them; each capture opens a connection of its own.
//
//   [FingerScanner]
//   Ip = 192.168.1.20
//   Port = 5001
//   Id, DisplayName and SocketTimeout (milliseconds) may follow

#include <array>
#include <numeric>

#include "core/base/KBytes.h"
#include "core/base/KValueText.h"
#include "core/object/KCustomDescriptor.h"
#include "core/object/KParameterBag.h"
#include "core/services/system/KPath.h"
#include "core/services/text/KConfigurationReader.h"
#include "devices/manager/KDevice.h"
#include "devices/modules/frame/KdmModuleState.h"
#include "platform/Connection.h"

namespace {

constexpr KdmVendorError errorRows[] = {
    {'0', keSocket, u"Unspecified Winsock error"},
    {'1', keTimeout, u"Connection timeout"},
    {'2', keFailed, u"Flag is zero"},
    {'A', keFailed, u"No image received from device"},
    {'B', keFailed, u"Bad image quality"},
    {'C', keFailed, u"Too little points"},
    {'D', keArgument, u"Empty base"},
    {'E', keArgument, u"Unknown user"},
    {'F', keOutOfMemory, u"No space on device"},
    {'G', keArgument, u"Bad argument"},
    {'I', keFailed, u"CRC error"},
    {'J', keTimeout, u"RXD timeout"},
    {'M', keArgument, u"User id is absent"},
    {'N', keArgument, u"User id is already used"},
    {'O', keFailed, u"Very similar sample"},
    {'U', keArgument, u"Unknown command"},
    {'W', keArgument, u"Invalid stop byte"},
    {'X', keFailed, u"Hardware error"},
    {'Y', keFailed, u"Bad test object"},
    {'Z', keFailed, u"Bad flash"},
    {'[', keArgument, u"Too many VIP"},
};
constexpr KdmVendorErrors errors{errorRows, u"Unknown FutronicEthernetFam Ethernet Fam error occured"};

using Status = KBiometricStatus;

// ---- The protocol ----

// Both sides speak in frames: start, code, two numbers of 4 bytes, result, sum, stop.
using Frame = std::array<KUInt8, 13>;

struct Command {
  KUInt8 code;
  const KWChar* name;
};
constexpr Command isFingerPresent{'K', u"EthernetFamIsFingerPresent"},
    captureImage{'I', u"EthernetFamCaptureImage"}, downloadImage{'D', u"EthernetFamDownloadImage"};
enum : KUInt8 { isThere = 0x40, isNotThere = 'A' };  // of results; others are errors

Frame MakeFrame(KUInt8 code, KUInt32 size) {
  Frame frame{0x40, code};
  for (KUInt32 i = 0; i < 4; i++) frame[6 + i] = KUInt8(size >> 8 * i);
  frame[11] = KUInt8(std::accumulate(frame.begin(), frame.begin() + 11, 0));
  frame[12] = 0x0D;
  return frame;
}

KResult Check(platform::Error error, const KWChar* call) {
  if (error == platform::BrokenPipe) return KErrorReportW(keIO, u"No data received from device");
  return error ? KErrorReportWin32W(error, nullptr, nullptr, call) : KResult(0);
}

// ---- The scanners ----

struct Address {
  std::u16string id, displayName, ip;  // a name will do, too
  KInt32 port = 0;
  KInt32 timeout = 0;  // milliseconds; 0: none

  bool IsComplete() const { return !ip.empty() && port != 0; }
};

constexpr KUInt32 imageWidth = 320, imageHeight = 480, imageSize = imageWidth * imageHeight;

struct FamDevice final : KdmDevice {
  const Address address;
  std::atomic<KInt32> timeout;

  // Of the capture that runs:
  std::atomic<platform::Connection*> pConnection{nullptr};
  bool isConnected = false;
  KInt32 stepTimeout = -1;

  explicit FamDevice(const Address& a) : address(a), timeout(a.timeout) {}

  KResult Open() override;
  KResult Begin(KdmCapture& capture) override;
  KResult Grab(KdmCapture& capture, Status* pStatus) override;
  KResult End(KdmCapture&) override;
  KResult Cancel() override;

  KResult Connect();
  KResult Ask(const Command& command, KUInt32 size, bool* pAnswer);
  KResult ReceiveImage(KUInt8* pPixels);
  KResult TakeImage(KUInt8* pPixels, bool* pIsTaken);
};

KResult FamDevice::Open() {
  const KInt32 port = address.port;
  K_IN_RANGE(port, 1, 0xFFFF);
  K_TRY(KStringGet(KText(u"Ethernet FAM (FS84)"), model.Out()));
  K_TRY(KStringCreate(address.id.empty() ? address.ip : address.id, id.Out()));
  return KStringCreate(address.displayName.empty() ? address.ip : address.displayName, displayName.Out());
}

KResult FamDevice::Begin(KdmCapture& capture) {
  platform::Connection* pNew;
  K_TRY(Check(platform::CreateConnection(&pNew), u"   at socket\r\n"));
  pConnection = pNew;
  isConnected = false;
  stepTimeout = timeout > 0 ? timeout.load() : -1;
  return KdmImageCreate(imageWidth, imageHeight, 500, 500, nullptr, capture.image.Out());
}

KResult FamDevice::Cancel() {
  if (platform::Connection* const pOpen = pConnection) platform::ShutDown(pOpen);
  return 0;
}

KResult FamDevice::End(KdmCapture&) {
  if (platform::Connection* const pOpen = pConnection.exchange(nullptr)) platform::CloseConnection(pOpen);
  return 0;
}

KResult FamDevice::Connect() {
  if (isConnected) return 0;
  K_TRY(Check(
      platform::Connect(pConnection, KToNarrow(address.ip).c_str(), std::uint16_t(address.port), stepTimeout),
      u"   at connect\r\n"));
  isConnected = true;
  return 0;
}

KResult FamDevice::Ask(const Command& command, KUInt32 size, bool* pAnswer) {
  const Frame question = MakeFrame(command.code, size);
  Frame answer;
  K_TRY(Check(platform::Send(pConnection, question.data(), question.size(), stepTimeout), u"   at send\r\n"));
  K_TRY(
      Check(platform::ReceiveAll(pConnection, answer.data(), answer.size(), stepTimeout), u"   at recv\r\n"));
  const KUInt8 result = answer[10];
  *pAnswer = result == isThere;
  return *pAnswer || result == isNotThere ? KResult(0) : KdmReportVendorError(errors, result, command.name);
}

// The module sends on when it is told that a part has come.
KResult FamDevice::ReceiveImage(KUInt8* pPixels) {
  std::vector<KUInt8> block(imageSize + 2);  // a sum and a stop end it
  for (KSizeType received = 0; received < block.size();) {
    constexpr KUInt8 goOn = 0;
    KSizeType count;
    if (received > 0) K_TRY(Check(platform::Send(pConnection, &goOn, 1, stepTimeout), u"   at send\r\n"));
    K_TRY(Check(
        platform::Receive(pConnection, block.data() + received, block.size() - received, stepTimeout, &count),
        u"   at recv\r\n"));
    if (count == 0) return Check(platform::BrokenPipe, nullptr);
    received += count;
  }
  return KBytesInvert(pPixels, block.data(), KInt32(imageSize));
}

KResult FamDevice::TakeImage(KUInt8* pPixels, bool* pIsTaken) {
  K_TRY(Connect());
  K_TRY(Ask(isFingerPresent, 0, pIsTaken));
  if (*pIsTaken) K_TRY(Ask(captureImage, 0, pIsTaken));
  if (*pIsTaken) K_TRY(Ask(downloadImage, imageSize, pIsTaken));
  return *pIsTaken ? ReceiveImage(pPixels) : KResult(0);
}

KResult FamDevice::Grab(KdmCapture& capture, Status* pStatus) {
  bool isTaken = false;
  const KResult result = TakeImage(capture.WhitePixels(), &isTaken);
  *pStatus = isTaken ? Status::Ok : Status::ObjectNotFound;
  if (result >= 0 || !capture.IsOver()) return result;
  KErrorSuppressed(result);  // the cancel has shut the connection down
  return kdmNothingNew;
}

// ---- Where they are ----

std::vector<Address> listed;

KResult ReadNumber(std::u16string_view text, KInt32* pValue) {
  KBoolean isNumber;
  return KInt32TryParseN(text, nullptr, pValue, &isNumber);
}

KResult TakeSetting(const KConfigurationReader& reader, Address* pAddress) {
  const std::u16string_view key = reader.Key(), value = reader.Value();
  if (key == u"Id") pAddress->id = value;
  if (key == u"DisplayName") pAddress->displayName = value;
  if (key == u"Ip") pAddress->ip = value;
  if (key == u"Port") K_TRY(ReadNumber(value, &pAddress->port));
  if (key == u"SocketTimeout") K_TRY(ReadNumber(value, &pAddress->timeout));
  return 0;
}

KResult Start(HKString hFolder) {
  KRef<KString> file;
  KBoolean exists;
  K_TRY(KPathCombine(hFolder, u"KdmFutronicEthernetFam.ini", file.Out()));
  K_TRY(KFileExists(file, &exists));
  listed.clear();
  if (!exists) return 0;
  KConfigurationReader reader;
  K_TRY(reader.Open(file));
  Address address;
  for (KConfigurationItem item{}; item != KConfigurationItem::End;) {
    K_TRY(reader.Read(&item));
    if (item == KConfigurationItem::SectionStart) address = {};
    if (item == KConfigurationItem::KeyValue) K_TRY(TakeSetting(reader, &address));
    if (item == KConfigurationItem::SectionEnd && reader.Section() == u"FingerScanner" &&
        address.IsComplete())
      listed.push_back(address);
  }
  return 0;
}

KResult List(const KdmDevices&, KdmDevices* pFound) {
  for (const Address& address : listed) {
    pFound->push_back(std::make_shared<FamDevice>(address));
    pFound->back()->identity = std::to_string(pFound->size());
  }
  return 0;
}

using Parameters = std::vector<KRef<KParameterDescriptor>>;

KResult MakeParameters(Parameters* pParameters) {
  KRef<KValue> defaultPort;
  K_TRY(KValueFromInt32(5001, KAttributes::None, defaultPort.Out()));
  const struct {
    const KWChar* name;
    KTypeOfProc typeOf;
    KAttributes attributes;
    HKValue hDefaultValue = nullptr;
  } rows[] = {{u"Ip", KStringTypeOf, KAttributes::None},
              {u"Port", KInt32TypeOf, KAttributes::DefaultValue, defaultPort},
              {u"Id", KStringTypeOf, KAttributes::Optional},
              {u"DisplayName", KStringTypeOf, KAttributes::Optional},
              {u"SocketTimeout", KInt32TypeOf, KAttributes::Optional}};
  for (const auto& row : rows) {
    KRef<KCustomParameterDescriptor> parameter;
    K_TRY(KCustomParameterDescriptorCreate(row.name, row.typeOf, row.attributes, nullptr, row.hDefaultValue,
                                           nullptr, nullptr, nullptr, 0, nullptr, parameter.Out()));
    pParameters->emplace_back(parameter);
  }
  return 0;
}

KResult GetConnectParameters(HKParameterDescriptor** parhParameters, KInt32* pParameterCount) {
  Parameters parameters;
  K_TRY(MakeParameters(&parameters));
  return KObjectsToArray(parameters, parhParameters, pParameterCount);
}

// What isn't given stays.
KResult Take(HKPropertyBag hBag, const KWChar* name, std::u16string* pText) {
  KRef<KValue> value;
  KRef<KString> text;
  KBoolean isGiven;
  K_TRY(KPropertyBagTryGetW(hBag, name, value.Out(), &isGiven));
  if (!value) return 0;
  K_TRY(KValueToString(value, KAttributes::None, nullptr, text.Out()));
  *pText = KStringViewW(text);
  return 0;
}
KResult Take(HKPropertyBag hBag, const KWChar* name, KInt32* pNumber) {
  KRef<KValue> value;
  KBoolean isGiven;
  K_TRY(KPropertyBagTryGetW(hBag, name, value.Out(), &isGiven));
  return value ? KValueToInt32(value, KAttributes::None, nullptr, pNumber) : KResult(0);
}

KResult ConnectTo(HKPropertyBag hParameters, std::shared_ptr<KdmDevice>* pDevice) {
  Parameters parameters;
  K_TRY(MakeParameters(&parameters));
  const std::vector<HKParameterDescriptor> handles(parameters.begin(), parameters.end());
  KRef<KPropertyBag> bag;
  K_TRY(KParameterBagCreate(handles.data(), KInt32(handles.size()), hParameters, bag.Out()));
  Address address{.timeout = 60000};
  K_TRY(Take(bag, u"Ip", &address.ip));
  if (address.ip.empty()) return KErrorReportW(keArgument, u"Ip address is not specified");
  K_TRY(Take(bag, u"Port", &address.port));
  if (address.port == 0) return KErrorReportW(keArgument, u"Port is not specified");
  K_TRY(Take(bag, u"Id", &address.id));
  K_TRY(Take(bag, u"DisplayName", &address.displayName));
  K_TRY(Take(bag, u"SocketTimeout", &address.timeout));
  *pDevice = std::make_shared<FamDevice>(address);
  return 0;
}

KResult GetProperties(HKPropertyDescriptor** parhProperties, KInt32* pPropertyCount);

constexpr KdmFamily family{K_SCANNER_FAMILY(FutronicEthernetFam, "FutronicEthernetFam"),
                           .make = u"Futronic",
                           .start = Start,
                           .list = List,
                           .getConnectParameters = GetConnectParameters,
                           .connect = ConnectTo,
                           .getProperties = GetProperties,
                           .capturesManually = true,
                           .refreshesWhileCapturing = true,
                           .leavesOutBroken = true};

// ---- What they show of that ----

template <class Use>
KResult UseDevice(HKdmDevice hDevice, Use use) {
  std::shared_ptr<KdmDevice> device;
  K_TRY(KdmStateOf<family>().FindDevice(hDevice, &device));
  return use(static_cast<FamDevice&>(*device));
}

KResult GetIp(HKdmDevice hDevice, HKValue* phValue, void*) {
  return UseDevice(hDevice, [=](const FamDevice& device) {
    return KValueFromString(device.address.ip, KAttributes::None, phValue);
  });
}
KResult GetPort(HKdmDevice hDevice, HKValue* phValue, void*) {
  return UseDevice(hDevice, [=](const FamDevice& device) {
    return KValueFromInt32(device.address.port, KAttributes::None, phValue);
  });
}
KResult GetTimeout(HKdmDevice hDevice, HKValue* phValue, void*) {
  return UseDevice(hDevice, [=](const FamDevice& device) {
    return KValueFromInt32(device.timeout, KAttributes::None, phValue);
  });
}
KResult SetTimeout(HKdmDevice hDevice, HKValue hValue, void*) {  // from the next capture on
  return UseDevice(hDevice, [=](FamDevice& device) {
    KInt32 timeout;
    K_TRY(KValueToInt32(hValue, KAttributes::None, nullptr, &timeout));
    device.timeout = timeout;
    return KResult(0);
  });
}

KResult GetProperties(HKPropertyDescriptor** parhProperties, KInt32* pPropertyCount) {
  constexpr KAttributes readOnly = KAttributes::Public | KAttributes::NoWrite;
  const struct {
    const KWChar* name;
    KTypeOfProc typeOf;
    KAttributes attributes;
    KDeviceGetValueProc get;
    KDeviceSetValueProc set = nullptr;
  } rows[] = {{u"Ip", KStringTypeOf, readOnly, GetIp},
              {u"Port", KInt32TypeOf, readOnly, GetPort},
              {u"SocketTimeout", KInt32TypeOf, KAttributes::Public, GetTimeout, SetTimeout}};
  std::vector<KRef<KPropertyDescriptor>> properties;
  for (const auto& row : rows) {
    KRef<KCallback> get, set;
    KRef<KPropertyDescriptor> property;
    K_TRY(KCallbackCreate(row.get, nullptr, get.Out()));
    K_TRY(KCallbackCreate(row.set, nullptr, set.Out()));
    K_TRY(KDevicePropertyDescriptorCreate(KDeviceTypeOf, row.name, row.typeOf, row.attributes, get, set,
                                          property.Out()));
    properties.push_back(property);
  }
  return KObjectsToArray(properties, parhProperties, pPropertyCount);
}

}  // namespace

K_SCANNER_MODULE(KdmFutronicEthernetFamModuleOf, family)
