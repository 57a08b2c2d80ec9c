// The pictures of a camera in the network as a stream like all others.

#pragma once

#include "media/capture/KMediaStream.h"
#include "media/capture/rtsp/KLiveMedia.h"

// Before it asks for the formats, `prepare` may use the session.
KResult KLiveMediaStreamOpen(const KText& url, KResult (*prepare)(HKLiveMedia),
                             std::unique_ptr<KMediaStream>* pStream);

// Takes the next frame into a buffer that grows with it. A piece that completes no frame has no length.
KResult KLiveMediaTakeFrame(HKLiveMedia hLiveMedia, std::vector<KUInt8>* pBuffer, KSizeType* pLength,
                            KTimeSpan* pStartTime);
