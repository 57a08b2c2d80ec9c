#include "platform/CaptureNodes.h"

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sound/asound.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <utility>

#include "platform/File.h"

namespace platform {

namespace {

constexpr char captureClass[] = "#{65E8773D-8F56-11D0-A3B9-00A0C9223196}";

class Node {
 public:
  explicit Node(const std::string& path) : descriptor(open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)) {
    error = descriptor < 0 ? LastError() : 0;
  }
  ~Node() {
    if (descriptor >= 0) close(descriptor);
  }
  Node(const Node&) = delete;
  Node& operator=(const Node&) = delete;

  template <class T>
  Error Ask(unsigned long request, T* pValue) const {
    if (error) return error;
    int status;
    do status = ioctl(descriptor, request, pValue);
    while (status < 0 && errno == EINTR);
    return status < 0 ? LastError() : 0;
  }

  Error error;  // of its opening

 private:
  int descriptor;
};

// ---- Cameras ----

// The fastest rate where a camera offers all between two.
void AppendRates(const Node& node, CaptureFormat format, std::vector<CaptureFormat>* pFormats) {
  v4l2_frmivalenum interval{};
  interval.pixel_format = format.code;
  interval.width = format.width;
  interval.height = format.height;
  for (; node.Ask(VIDIOC_ENUM_FRAMEINTERVALS, &interval) == 0; interval.index++) {
    const bool isDiscrete = interval.type == V4L2_FRMIVAL_TYPE_DISCRETE;
    const v4l2_fract& seconds = isDiscrete ? interval.discrete : interval.stepwise.min;
    format.rate = seconds.denominator;
    format.rateDivisor = seconds.numerator;
    pFormats->push_back(format);
    if (!isDiscrete) return;
  }
  if (interval.index == 0) pFormats->push_back(format);  // it doesn't tell
}

bool Fits(std::uint32_t size, std::uint32_t least, std::uint32_t most, std::uint32_t step) {
  return size >= least && size <= most && (size - least) % std::max(step, 1u) == 0;
}

void AppendSizes(const Node& node, CaptureFormat format, std::vector<CaptureFormat>* pFormats) {
  constexpr std::pair<std::uint32_t, std::uint32_t> usual[] = {
      {640, 480}, {320, 240}, {800, 600}, {1280, 720}, {1920, 1080}};
  const auto append = [&](std::uint32_t width, std::uint32_t height) {
    format.width = width;
    format.height = height;
    AppendRates(node, format, pFormats);
  };
  v4l2_frmsizeenum size{};
  size.pixel_format = format.code;
  for (; node.Ask(VIDIOC_ENUM_FRAMESIZES, &size) == 0; size.index++) {
    if (size.type == V4L2_FRMSIZE_TYPE_DISCRETE) {
      append(size.discrete.width, size.discrete.height);
      continue;
    }
    const v4l2_frmsize_stepwise& s = size.stepwise;
    for (const auto& [width, height] : usual)
      if (Fits(width, s.min_width, s.max_width, s.step_width) &&
          Fits(height, s.min_height, s.max_height, s.step_height))
        append(width, height);
    return;
  }
}

Error ListCameraFormats(const std::string& path, std::vector<CaptureFormat>* pFormats) {
  const Node node(path);
  if (node.error) return node.error;
  v4l2_requestbuffers none{};  // refused while another program reads the camera
  none.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  none.memory = V4L2_MEMORY_MMAP;
  if (const Error error = node.Ask(VIDIOC_REQBUFS, &none); error == SharingViolation) return error;
  v4l2_fmtdesc format{};
  format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
  for (; node.Ask(VIDIOC_ENUM_FMT, &format) == 0; format.index++)
    AppendSizes(node, {.code = format.pixelformat}, pFormats);
  return 0;
}

// A webcam has other nodes beside the one that gives pictures, such as for data about them.
bool GivesPictures(const Node& node, bool isFirst, bool* pIsKnown) {
  v4l2_capability capability{};
  *pIsKnown = node.Ask(VIDIOC_QUERYCAP, &capability) == 0;
  if (!*pIsKnown) return isFirst;  // whoever opens it hears why that isn't allowed
  const std::uint32_t abilities =
      capability.capabilities & V4L2_CAP_DEVICE_CAPS ? capability.device_caps : capability.capabilities;
  return abilities & V4L2_CAP_VIDEO_CAPTURE && !(abilities & (V4L2_CAP_VIDEO_OUTPUT | V4L2_CAP_VIDEO_M2M));
}

// ---- Microphones ----

// Whether a microphone takes the rate itself, so that nobody has to calculate other samples.
bool Takes(const Node& node, std::uint32_t channelCount, std::uint32_t rate) {
  snd_pcm_hw_params parameters{};
  std::memset(parameters.masks, 0xFF, sizeof parameters.masks);
  for (snd_interval& interval : parameters.intervals) interval.max = ~0u;
  parameters.rmask = parameters.info = ~0u;
  const auto fix = [&](int parameter, std::uint32_t value) {
    snd_interval& interval = parameters.intervals[parameter - SNDRV_PCM_HW_PARAM_FIRST_INTERVAL];
    interval.min = interval.max = value;
    interval.integer = 1;
  };
  fix(SNDRV_PCM_HW_PARAM_CHANNELS, channelCount);
  fix(SNDRV_PCM_HW_PARAM_RATE, rate);
  return node.Ask(SNDRV_PCM_IOCTL_HW_REFINE, &parameters) == 0;
}

Error ListMicrophoneFormats(const std::string& path, std::vector<CaptureFormat>* pFormats) {
  const Node node(path);
  if (node.error) return node.error;
  for (const std::uint32_t rate : {48000, 44100, 32000, 22050, 16000, 11025, 8000})
    for (const std::uint32_t channelCount : {2, 1})
      if (Takes(node, channelCount, rate))
        pFormats->push_back({.channelCount = channelCount, .rate = rate, .rateDivisor = 1});
  return 0;
}

template <std::size_t size>
std::string TextOf(const unsigned char (&text)[size]) {
  return {reinterpret_cast<const char*>(text), strnlen(reinterpret_cast<const char*>(text), size)};
}

std::string NameOfMicrophone(const Node& control, unsigned device, bool* pIsKnown) {
  snd_ctl_card_info card{};
  snd_pcm_info sound{};
  sound.device = device;
  sound.stream = SNDRV_PCM_STREAM_CAPTURE;
  *pIsKnown = control.Ask(SNDRV_CTL_IOCTL_CARD_INFO, &card) == 0 &&
              control.Ask(SNDRV_CTL_IOCTL_PCM_INFO, &sound) == 0;
  return TextOf(card.name) + ", " + TextOf(sound.name);
}

// ---- Both ----

// Where a device is plugged in, which stays when the system numbers its nodes anew.
std::string PlaceOf(const std::string& path) {
  std::error_code error;
  const std::filesystem::path device = std::filesystem::canonical(path + "/device", error);
  return error ? path.substr(path.rfind('/') + 1) : device.filename().string();
}

bool DescribeCamera(const SystemFolders& folders, const std::string& name, const std::string& path,
                    Device* pDevice, bool* pIsKnown) {
  if (!name.starts_with("video")) return false;
  const std::string node = folders.nodes + '/' + name, index = ReadAttribute(path, "index");
  if (!GivesPictures(Node(node), index == "0", pIsKnown)) return false;
  pDevice->kind = DeviceKind::Camera;
  pDevice->deviceClass = "Camera";
  pDevice->name = ReadAttribute(path, "name");
  pDevice->interfacePath = "video#" + PlaceOf(path) + '#' + index + captureClass;
  pDevice->captureDriver = "v4l2";
  pDevice->captureAddress = node;
  pDevice->listFormats = [node](std::vector<CaptureFormat>* pFormats) {
    return ListCameraFormats(node, pFormats);
  };
  return true;
}

bool DescribeMicrophone(const SystemFolders& folders, const std::string& name, const std::string& path,
                        Device* pDevice, bool* pIsKnown) {
  unsigned card, device;
  char direction = 0;
  if (std::sscanf(name.c_str(), "pcmC%uD%u%c", &card, &device, &direction) != 3 || direction != 'c')
    return false;
  const std::string cardNumber = std::to_string(card), deviceNumber = std::to_string(device),
                    cardPath = path.substr(0, path.rfind('/')) + "/card" + cardNumber,
                    node = folders.nodes + "/snd/" + name;
  pDevice->kind = DeviceKind::Microphone;
  pDevice->deviceClass = "Microphone";
  pDevice->name = NameOfMicrophone(Node(folders.nodes + "/snd/controlC" + cardNumber), device, pIsKnown);
  if (!*pIsKnown) pDevice->name = ReadAttribute(cardPath, "id") + ", " + deviceNumber;
  pDevice->interfacePath = "sound#" + PlaceOf(cardPath) + '#' + deviceNumber + captureClass;
  pDevice->captureDriver = "alsa";
  pDevice->captureAddress = "plughw:" + cardNumber + ',' + deviceNumber;
  pDevice->listFormats = [node](std::vector<CaptureFormat>* pFormats) {
    return ListMicrophoneFormats(node, pFormats);
  };
  return true;
}

constexpr struct {
  const char* folder;
  bool (*describe)(const SystemFolders& folders, const std::string& name, const std::string& path,
                   Device* pDevice, bool* pIsKnown);
} kinds[] = {{"/class/video4linux", DescribeCamera}, {"/class/sound", DescribeMicrophone}};

}  // namespace

void FindCaptureNodes(const SystemFolders& folders, std::vector<CaptureNode>* pNodes) {
  const std::vector<CaptureNode> before = std::exchange(*pNodes, {});
  for (const auto& kind : kinds) {
    const std::string folder = folders.descriptions + kind.folder;
    std::vector<DirectoryEntry> entries;
    if (ListDirectory(folder.c_str(), &entries)) continue;  // a system without such devices
    for (const DirectoryEntry& entry : entries) {
      const std::string path = folder + '/' + entry.name;
      struct stat status;
      if (stat(path.c_str(), &status) != 0) continue;  // it has just gone
      const std::uint64_t arrival = status.st_ino;     // descriptions are numbered in their order
      const auto known = std::find_if(before.begin(), before.end(), [&](const CaptureNode& node) {
        return node.path == path && node.arrival == arrival;
      });
      if (known != before.end()) {
        pNodes->push_back(*known);
        continue;
      }
      Device device{.path = path, .arrival = arrival};
      bool isKnown = true;
      const bool captures = kind.describe(folders, entry.name, path, &device, &isKnown);
      pNodes->push_back({path, isKnown ? arrival : 0,
                         captures ? std::make_shared<const Device>(std::move(device)) : nullptr});
    }
  }
}

}  // namespace platform
