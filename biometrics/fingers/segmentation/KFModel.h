// The networks that look at prints: found among the data files, run, and their answers checked.

#pragma once

#include "knet/KNet.h"
#include "media/image/KImage.h"

// Without the model: an error with the message.
using KFCreateNetProc = KResult (*)(HKBinaryReader hReader, KUInt32 size, HKNet* phNet);
KResult KFLoadModel(const KWChar* id, KUInt16 version, const KWChar* missing, HKNet* phNet,
                    KFCreateNetProc pCreate = KNetCreateFor<KNetBackend::FingerNet>,
                    KInt32 missingCode = keArgument);

inline constexpr KInt32 kfMinResolution = 50, kfMaxResolution = 5000;
KResult KFCheckResolution(HKImage hImage, KInt32 leastResolution = kfMinResolution);
KResult KFCheckLevels(HKImage hImage);  // that 0 is black, and the greatest level white
KResult KFCheckSides(HKImage hImage);   // that records can hold their lengths

// Whether an 8-bit grey image says how large the finger is, and uses all levels for it.
KResult KFCheckPrintImage(HKImage hImage, KInt32 leastResolution = kfMinResolution);

// The image with so many pixels per inch; itself, when it has them.
KResult KFImageAtResolution(HKImage hImage, KInt32 resolution, HKImage* phImage);

KUInt8 KFPercentOf(KSingle probability);

struct KFNetMap {  // an output: some values for each cell of the image
  KRef<KBlob> blob;

  KInt32 Height() const { return blob->shape[2]; }
  KInt32 Width() const { return blob->shape[3]; }
  KSingle operator()(KInt32 channel, KInt32 row, KInt32 column) const {
    return blob->data[(KSSizeType(channel) * Height() + row) * Width() + column];
  }
  // Digits beyond the fifth depend on the order in which a network adds up.
  KDouble Cut(KInt32 channel, KInt32 row, KInt32 column) const;
};

// The last outputs of a network, which has to give them with so many channels.
KResult KFRunModel(HKNet hNet, HKBlob hInput, std::span<const KInt32> channelCounts, KFNetMap* arMaps);
KResult KFCheckGrids(std::span<const KFNetMap> maps);  // that they have the same cells
