// The cameras and microphones that the system's drivers offer (V4L2, ALSA).

#pragma once

#include <string>
#include <vector>

#include "platform/DeviceRegistry.h"

namespace platform {

struct CaptureNode {
  std::string path;
  std::uint64_t arrival = 0;  // 0: has to be looked at again
  DevicePointer device;       // NULL: nothing to capture from
};

struct SystemFolders {
  std::string descriptions = "/sys", nodes = "/dev";
};

// Nodes that were known before aren't opened again, which would keep cameras awake.
void FindCaptureNodes(const SystemFolders& folders, std::vector<CaptureNode>* pNodes);

}  // namespace platform
