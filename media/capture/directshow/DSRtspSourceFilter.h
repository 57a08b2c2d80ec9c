// The pictures of a camera in the network.

#pragma once

#include "media/capture/KMediaStream.h"

KResult DSRtspSourceFilterCreate(const KText& url, std::unique_ptr<KMediaStream>* pStream);
