/*
 * Hands frames from one thread to another under a lock: the reader sleeps until a frame or the end
 * comes, or until its time runs out.
 */
#include "media/capture/rtsp/RtpFrameQueue.h"

#include <chrono>

void RtpFrameQueue::Put(RtpFrame frame) {
  constexpr KSizeType mostFrames = 500, mostBytes = 256 << 20;
  const std::lock_guard guard(lock);
  if (frames.size() > mostFrames || size > mostBytes) {
    frames.clear();
    size = 0;
  }
  size += frame.data.size();
  frames.push_back(std::make_shared<const RtpFrame>(std::move(frame)));
  changed.notify_all();
}

void RtpFrameQueue::End(KResult reason) {
  const std::lock_guard guard(lock);
  endReason = reason;
  changed.notify_all();
}

KResult RtpFrameQueue::Take(KInt32 milliseconds, RtpFramePointer* pFrame) {
  std::unique_lock guard(lock);
  changed.wait_for(guard, std::chrono::milliseconds(milliseconds),
                   [&] { return endReason < 0 || !frames.empty(); });
  // Frames that still wait are handed out first; the reason of the end is told once none are left.
  if (frames.empty()) return endReason < 0 ? endReason : KResult(keTimeout);
  *pFrame = std::move(frames.front());
  frames.pop_front();
  size -= (*pFrame)->data.size();
  return 0;
}
