// A webcam and a microphone as the system's drivers offer them, for tests: a folder that describes them, and
// what their drivers answer. One test file of a program may include this.

#pragma once

#include <fcntl.h>
#include <linux/videodev2.h>
#include <sound/asound.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>

#include "platform/DeviceRegistry.h"

class SystemCamera {
 public:
  static inline std::atomic<bool> isBusy;
  static inline std::atomic<int> fault;  // what the camera answers to everything; 0: it works
  static inline std::string jpeg;        // that it gives where JPEG is wanted

  SystemCamera() {
    char pattern[] = "/tmp/k-camera-XXXXXX";
    root = mkdtemp(pattern);
    isBusy = false;
    fault = 0;
    const auto usb = root / "devices/usb1/1-2";
    const char* const nodes[] = {"video0", "video1"};  // the second one has only data about the pictures
    for (const std::string node : nodes) {
      Describe(usb / "1-2:1.0/video4linux" / node, {{"name", "Test webcam"}, {"index", node.substr(5)}},
               usb / "1-2:1.0", "video4linux");
      std::ofstream(Node(node)).close();
      std::filesystem::resize_file(Node(node), bufferCount * bufferSize);
    }
    Describe(usb / "1-2:1.2/sound/card1", {{"id", "Webcam"}}, usb / "1-2:1.2", "sound");
    for (const std::string node : {"pcmC1D0c", "pcmC1D0p"}) {
      Describe(usb / "1-2:1.2/sound" / node, {}, usb / "1-2:1.2/sound/card1", "sound");
      std::ofstream(Node("snd/" + node)).close();
    }
    std::ofstream(Node("snd/controlC1")).close();
    platform::SetSystemDevicesRoot(root, root / "dev");
  }
  ~SystemCamera() {
    platform::SetSystemDevicesRoot("/nowhere");
    std::filesystem::remove_all(root);
  }

  void Unplug(int error = ENODEV) {
    std::filesystem::remove_all(root / "dev");
    fault = error;
    std::filesystem::remove_all(root / "class");
  }

  static int Answer(const std::string& node, int descriptor, unsigned long request, void* pValue) {
    if (node.starts_with("video")) return AnswerAsCamera(node, descriptor, request, pValue);
    return AnswerAsMicrophone(request, pValue);
  }

 private:
  static constexpr std::uint32_t bufferCount = 4, bufferSize = 640 * 480 * 2;
  static inline v4l2_pix_format current;
  static inline v4l2_fract secondsPerPicture;
  static inline std::deque<std::uint32_t> buffers;  // that the program has given
  static inline int turn;

  std::filesystem::path Node(const std::string& name) const {
    std::filesystem::create_directories((root / "dev" / name).parent_path());
    return root / "dev" / name;
  }

  void Describe(const std::filesystem::path& folder, const std::map<std::string, std::string>& attributes,
                const std::filesystem::path& device, const std::string& deviceClass) const {
    std::filesystem::create_directories(folder);
    std::filesystem::create_directories(root / "class" / deviceClass);
    std::filesystem::create_directory_symlink(device, folder / "device");
    std::filesystem::create_directory_symlink(folder, root / "class" / deviceClass / folder.filename());
    for (const auto& [name, value] : attributes) std::ofstream(folder / name) << value << '\n';
  }

  static int AnswerAsCamera(const std::string& node, int descriptor, unsigned long request, void* pValue) {
    const auto as = [&]<class T>(T*) -> T& { return *static_cast<T*>(pValue); };
    if (fault) return fault;
    if (request == VIDIOC_QUERYCAP) {
      auto& capability = as((v4l2_capability*){});
      capability.capabilities =
          V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_META_CAPTURE | V4L2_CAP_STREAMING | V4L2_CAP_DEVICE_CAPS;
      capability.device_caps =
          V4L2_CAP_STREAMING | (node == "video0" ? V4L2_CAP_VIDEO_CAPTURE : V4L2_CAP_META_CAPTURE);
      return 0;
    }
    if (node != "video0") return ENOTTY;
    switch (request) {
      case VIDIOC_ENUM_FMT: {
        auto& format = as((v4l2_fmtdesc*){});
        constexpr std::uint32_t formats[] = {V4L2_PIX_FMT_YUYV, v4l2_fourcc('?', '?', '?', '?'),
                                             V4L2_PIX_FMT_MJPEG};
        if (format.index >= std::size(formats)) return EINVAL;
        format.pixelformat = formats[format.index];
        return 0;
      }
      case VIDIOC_ENUM_FRAMESIZES: {
        auto& size = as((v4l2_frmsizeenum*){});
        if (size.index > 1) return EINVAL;
        size.type = V4L2_FRMSIZE_TYPE_DISCRETE;
        size.discrete = size.index == 0 ? v4l2_frmsize_discrete{640, 480} : v4l2_frmsize_discrete{320, 240};
        return 0;
      }
      case VIDIOC_ENUM_FRAMEINTERVALS: {
        auto& interval = as((v4l2_frmivalenum*){});
        if (interval.index > 0) return EINVAL;
        interval.type = V4L2_FRMIVAL_TYPE_DISCRETE;
        interval.discrete = {1, interval.width == 640 ? 30u : 15u};
        return 0;
      }
      case VIDIOC_G_INPUT:
        as((int*){}) = 0;
        return 0;
      case VIDIOC_ENUMINPUT:
        return as((v4l2_input*){}).index == 0 ? 0 : EINVAL;
      case VIDIOC_S_FMT: {
        if (isBusy) return EBUSY;
        v4l2_pix_format& wanted = as((v4l2_format*){}).fmt.pix;
        wanted.field = V4L2_FIELD_NONE;
        wanted.bytesperline = 2 * wanted.width;
        wanted.sizeimage = wanted.bytesperline * wanted.height;
        current = wanted;
        return 0;
      }
      case VIDIOC_G_FMT:
        as((v4l2_format*){}).fmt.pix = current;
        return 0;
      case VIDIOC_S_PARM:
        secondsPerPicture = as((v4l2_streamparm*){}).parm.capture.timeperframe;
        [[fallthrough]];
      case VIDIOC_G_PARM:
        as((v4l2_streamparm*){}).parm.capture.capability = V4L2_CAP_TIMEPERFRAME;
        as((v4l2_streamparm*){}).parm.capture.timeperframe = secondsPerPicture;
        return 0;
      case VIDIOC_REQBUFS: {
        if (isBusy) return EBUSY;
        auto& wanted = as((v4l2_requestbuffers*){});
        wanted.count = std::min(wanted.count, bufferCount);
        buffers.clear();
        turn = 0;
        return 0;
      }
      case VIDIOC_QUERYBUF: {
        auto& buffer = as((v4l2_buffer*){});
        buffer.length = bufferSize;
        buffer.m.offset = buffer.index * bufferSize;
        return 0;
      }
      case VIDIOC_QBUF:
        buffers.push_back(as((v4l2_buffer*){}).index);
        return 0;
      case VIDIOC_DQBUF:
        return Fill(descriptor, as((v4l2_buffer*){}));
      case VIDIOC_STREAMON:
      case VIDIOC_STREAMOFF:
        return 0;
      default:
        return ENOTTY;
    }
  }

  // Pictures that grow lighter. Each lets the program wait, and the first one is damaged.
  static int Fill(int descriptor, v4l2_buffer& buffer) {
    if (++turn % 2 == 1 || buffers.empty()) return EAGAIN;
    buffer.index = buffers.front();
    buffers.pop_front();
    buffer.flags = turn == 2 ? V4L2_BUF_FLAG_ERROR : 0;
    buffer.timestamp = {1000, turn * 1000};
    std::string picture(current.sizeimage, '\x80');  // no colour
    for (std::size_t i = 0; i < picture.size(); i += 2) picture[i] = char(16 + turn);
    if (current.pixelformat == V4L2_PIX_FMT_MJPEG) picture = jpeg;
    buffer.bytesused = std::uint32_t(picture.size());
    return pwrite(descriptor, picture.data(), picture.size(), buffer.index * bufferSize) < 0 ? errno : 0;
  }

  static int AnswerAsMicrophone(unsigned long request, void* pValue) {
    if (request == SNDRV_CTL_IOCTL_CARD_INFO) {
      std::strcpy(reinterpret_cast<char*>(static_cast<snd_ctl_card_info*>(pValue)->name), "Test webcam");
      return 0;
    }
    if (request == SNDRV_CTL_IOCTL_PCM_INFO) {
      std::strcpy(reinterpret_cast<char*>(static_cast<snd_pcm_info*>(pValue)->name), "USB Audio");
      return 0;
    }
    if (request != SNDRV_PCM_IOCTL_HW_REFINE) return ENOTTY;
    const auto& intervals = static_cast<snd_pcm_hw_params*>(pValue)->intervals;
    const auto has = [&](int parameter, unsigned value) {
      const snd_interval& interval = intervals[parameter - SNDRV_PCM_HW_PARAM_FIRST_INTERVAL];
      return interval.min <= value && value <= interval.max;
    };
    return has(SNDRV_PCM_HW_PARAM_CHANNELS, 1) &&
                   (has(SNDRV_PCM_HW_PARAM_RATE, 48000) || has(SNDRV_PCM_HW_PARAM_RATE, 16000))
               ? 0
               : EINVAL;
  }

  std::filesystem::path root;
};

// In place of the C library's, also for the libraries that the program loads.
extern "C" int ioctl(int descriptor, unsigned long request, ...) noexcept {
  va_list arguments;
  va_start(arguments, request);
  void* pValue = va_arg(arguments, void*);
  va_end(arguments);
  char path[4096] = "";
  const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
  (void)!readlink(link.c_str(), path, sizeof path - 1);
  if (std::strncmp(path, "/tmp/k-camera-", 14) != 0)
    return int(syscall(SYS_ioctl, descriptor, request, pValue));
  const std::string file = std::filesystem::path(path).filename(), node = file.substr(0, file.find(' '));
  const int error =  // of a file that was removed, the link says "video0 (deleted)"
      SystemCamera::Answer(node, descriptor, request & 0xFFFFFFFF, pValue);
  if (error == 0) return 0;
  errno = error;
  return -1;
}
