// A source that other records were made from: a picture, a film or a recording.

#pragma once

#include "standards/ansinist/pictures/ANImageAsciiBinaryRecord.h"
#include "standards/ansinist/pictures/ANSegment.h"

K_ENUM(ANSrnCardinality, "ANSRNC", OneToOne = 1, OneToMany = 2, ManyToMany = 3);
K_ENUM(ANAcquisitionSourceType, "ANAST", Unspecified = 0, StaticDigitalImageFromUnknownSource = 1,
       StaticDigitalImageFromDigitalCamera = 2, StaticDigitalImageFromScanner = 3,
       SingleVideoFrameFromUnknownSource = 4, SingleVideoFrameFromAnalogCamera = 5,
       SingleVideoFrameFromDigitalCamera = 6, VideoSequenceFromUnknownSource = 7,
       VideoSequenceFromAnalogCameraInAnalogFormat = 8, VideoSequenceFromAnalogSourceInDigitalFormat = 9,
       VideoSequenceFromDigitalCamera = 10, ComputerScreenImageCapture = 11,
       AnalogAudioRecordingDeviceInAnalogForm = 12, AnalogAudioRecordingDeviceInDigitalForm = 13,
       DigitalAudioRecordingDevice = 14, LandlineTelephoneBothSenderAndReceiver = 15,
       MobileTelephoneBothSenderAndReceiver = 16, SatelliteTelephoneBothSenderAndReceiver = 17,
       TelephoneUnknownOrMixedSource = 18, TelevisionNstc = 19, TelevisionPal = 20, TelevisionOther = 21,
       Voip = 22, RadioTransmissionShortWave = 23, RadioTransmissionAmateurRadio = 24,
       RadioTransmissionFm = 25, RadioTransmissionLongWave = 26, RadioTransmissionAm = 27,
       RadioTransmissionAircraftFrequencies = 28, RadioTransmissionShipAndCoastalStationFrequencies = 29,
       VendorSpecificCaptureFormat = 30, Other = 31);

struct ANAcquisitionSource {
  ANAcquisitionSourceType acquisitionSourceType = ANAcquisitionSourceType::Unspecified;
  KRef<KString> analogToDigital, radioTransmissionFormat, specialCharacteristics;
  bool operator==(const ANAcquisitionSource&) const = default;
};
K_DECLARE_TYPE(ANAcquisitionSource);

struct ANType20Record final : ANImageAsciiBinaryRecord {
  KResult CheckConsistency(const ANCheck& check) override;
  bool HasImage() const override;  // films and sounds have no size and no colours
};
using HANType20Record = ANType20Record*;
K_DECLARE_TYPE(ANType20Record);
extern const ANFieldTable anType20Fields;

K_DECLARE_AN_VALUE(ANType20Record, SrnCardinality, ANSrnCardinality);  // 0: none
K_DECLARE_AN_OPTIONAL(ANType20Record, SourceFormat, ANFileFormat);
K_DECLARE_AN_VALUE(ANType20Record, RepresentationNumber, KUInt32);  // 0: none
K_DECLARE_AN_TEXT(ANType20Record, CaptureDateRange);                // such as "Y2M6"
K_DECLARE_AN_COLLECTION(ANType20Record, AcquisitionSource, AcquisitionSources, ANAcquisitionSource);
K_DECLARE_AN_CAPACITY(ANType20Record, AcquisitionSource);
K_DECLARE_AN_SEGMENTS(ANType20Record);
