// What finds devices, opens files and addresses, and reads them. The program has one by default.

#pragma once

#include "media/capture/KMediaReader.h"

struct KMediaFramework : KObject {
  // The public operations below have checked all arguments, and what is given out says "nothing" already.
  virtual KResult GetSources(KMediaType mediaType, KUInt32 flags, HKMediaSource** parhSources,
                             KInt32* pSourceCount);  // devices
  virtual KResult CreateFileSource(HKString hFileName, KUInt32 flags, HKMediaSource* phSource);
  virtual KResult CreateUrlSource(HKString hUrl, KUInt32 flags, HKMediaSource* phSource);
  virtual KResult CreateReader(HKMediaSource hSource, KMediaType mediaType, KUInt32 flags,
                               HKMediaReader* phReader);
};
using HKMediaFramework = KMediaFramework*;
K_DECLARE_TYPE(KMediaFramework);

KResult KMediaFrameworkGetDefault(HKMediaFramework* phFramework);    // NULL: this machine has none
KResult KMediaFrameworkGetAvailable(HKMediaFramework* phFramework);  // the same, but then it fails
KResult KMediaFrameworkTrace(const KText& message);                  // to the source "Media/Framework"

KResult KMediaFrameworkGetSources(HKMediaFramework hFramework, KMediaType mediaType, KUInt32 flags,
                                  HKMediaSource** parhSources, KInt32* pSourceCount);
KResult KMediaFrameworkCreateFileSource(HKMediaFramework hFramework, const KText& fileName, KUInt32 flags,
                                        HKMediaSource* phSource);
KResult KMediaFrameworkCreateUrlSource(HKMediaFramework hFramework, const KText& url, KUInt32 flags,
                                       HKMediaSource* phSource);
KResult KMediaFrameworkCreateReader(HKMediaFramework hFramework, HKMediaSource hSource, KMediaType mediaType,
                                    KUInt32 flags, HKMediaReader* phReader);
