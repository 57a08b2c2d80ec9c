// The networks that look at a part of a face's image, and what they get to see.

#pragma once

#include "biometrics/model/KTrainedModel.h"
#include "core/base/KFormat.h"
#include "knet/KNet.h"
#include "media/image/KImage.h"

struct KLNetworkInput {  // a plane for each channel: (byte + add) * scale
  KInt32 channelCount;
  KInt32 order[3];
  KSingle add[3], scale[3];
};
constexpr KLNetworkInput KLGrayInput(KSingle add, KSingle scale) { return {1, {0}, {add}, {scale}}; }
constexpr KLNetworkInput KLReversedColorInput(KSingle add, KSingle scale) {  // blue first
  return {3, {2, 1, 0}, {add, add, add}, {scale, scale, scale}};
}

// The model, or its small brother "<id>/lite".
template <class T>
KResult KLLoadFaceModel(const KText& id, KUInt16 version, KDataReadProc<T> pLoadProc, const KWChar* missing,
                        std::type_identity_t<T>** phModel, KInt32 missingCode = keFileNotFound) {
  KRef<T> model;
  KRef<KString> liteId;
  K_TRY(KDataFileManagerLoadRecordW(id, version, pLoadProc, KBiometricsModuleOf, model.Out()));
  if (!model) {
    K_TRY(KStringFormatW(liteId.Out(), u"{NS}/lite", HKString(id)));
    K_TRY(KLoadModel(liteId, version, pLoadProc, missing, model.Out(), missingCode));
  }
  *phModel = model.Detach();
  return 0;
}

// What its layers say of an image of the size that it was made for. An answer that isn't finite is a failure:
// nobody could be judged by it.
KResult KLRunFaceNetwork(HKNet hNet, HKImage hImage, const KLNetworkInput& input,
                         std::span<const KInt32> layers, KRef<KBlob>* answers);
KResult KLAskFaceNetwork(const KText& id, KUInt16 version, const KWChar* missing, HKImage hImage,
                         const KLNetworkInput& input, std::span<const KInt32> layers, KRef<KBlob>* answers);
// The last layer alone. 0 values: as many as there are.
KResult KLAskFaceNetwork(const KText& id, KUInt16 version, const KWChar* missing, HKImage hImage,
                         const KLNetworkInput& input, KInt32 valueCount, HKBlob* phAnswer);
