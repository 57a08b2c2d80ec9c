// Frames on their way from the thread that receives them to the one that reads.

#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "core/object/KTimeSpan.h"

struct RtpFrame {
  std::vector<KUInt8> data;
  KTimeSpan startTime;  // from the first frame on
};
using RtpFramePointer = std::shared_ptr<const RtpFrame>;

class RtpFrameQueue {
 public:
  void Put(RtpFrame frame);  // a reader that lags loses all that wait
  void End(KResult reason);  // no more frames come

  // 0, the reason of the end or keTimeout; nothing is reported.
  KResult Take(KInt32 milliseconds, RtpFramePointer* pFrame);

 private:
  std::mutex lock;  // guards what follows
  std::condition_variable changed;
  std::deque<RtpFramePointer> frames;
  KSizeType size = 0;     // of all frames
  KResult endReason = 0;  // there is none yet
};
