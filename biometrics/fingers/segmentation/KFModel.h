// The networks that look at prints: found among the data files, run, and their answers checked.

#pragma once

#include "knet/KNet.h"

// Without the model: an error with the message.
using KFCreateNetProc = KResult (*)(HKBinaryReader hReader, KUInt32 size, HKNet* phNet);
KResult KFLoadModel(const KWChar* id, KUInt16 version, const KWChar* missing, HKNet* phNet,
                    KFCreateNetProc pCreate = KNetCreateFor<KNetBackend::FingerNet>,
                    KInt32 missingCode = keArgument);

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
