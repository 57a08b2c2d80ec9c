// Samples for tests, and what they tell of their changes.

#pragma once

#include "biometrics/samples/KFinger.h"
#include "tests/biometrics/model/Records.h"

class Notices {  // of an object, in their order
 public:
  explicit Notices(HKObject hObject) : object(hObject) {
    EXPECT_EQ(KObjectAddPropertyChangedCallback(object, AddName, this), 0);
    if (const auto sample = dynamic_cast<HKBiometric>(hObject))
      EXPECT_EQ(KEventAddCallback(&sample->objectsChanged, AddChange, this), 0);
  }
  ~Notices() {
    EXPECT_EQ(KObjectRemovePropertyChangedCallback(object, AddName, this), 0);
    if (const auto sample = dynamic_cast<HKBiometric>(HKObject(object)))
      EXPECT_EQ(KEventRemoveCallback(&sample->objectsChanged, AddChange, this), 0);
  }
  std::string Take() { return std::exchange(text, ""); }

 private:
  static KResult AddName(HKObject, HKString hPropertyName, void* pParam) {
    static_cast<Notices*>(pParam)->text += KTestText(hPropertyName) + " ";
    return 0;
  }
  static KResult AddChange(HKObject, const KCollectionChange* pChange, void* pParam) {
    static_cast<Notices*>(pParam)->text += pChange->action == KCollectionChangedAction::Reset
                                               ? "reset "
                                               : "+" + std::to_string(pChange->newIndex) + " ";
    return 0;
  }

  const KRef<KObject> object;
  std::string text;
};

inline KRef<KImage> NewImage() {
  KRef<KImage> image;
  EXPECT_EQ(KImageCreate(kpfGrayscale8U, 40, 30, 0, 0, image.Out()), 0);
  return image;
}

inline KRef<KFinger> NewFinger(KFPosition position = KFPosition::Unknown) {
  KRef<KFinger> finger;
  EXPECT_EQ(KFingerCreate(finger.Out()), 0);
  EXPECT_EQ(KFrictionRidgeSetPosition(finger, position), 0);
  return finger;
}

inline KRef<KFAttributes> NewAttributes(KFPosition position,
                                        KFImpressionType type = KFImpressionType::LiveScanPlain) {
  KRef<KFAttributes> attributes;
  EXPECT_EQ(KFAttributesCreateInternal(type, position, attributes.Out()), 0);
  return attributes;
}

inline KRef<KFinger> NewSlap() {  // of the right hand, with an object for each finger
  const KRef<KFinger> slap = NewFinger(KFPosition::PlainRightFourFingers);
  for (const KFPosition position :
       {KFPosition::RightIndex, KFPosition::RightMiddle, KFPosition::RightRing, KFPosition::RightLittle})
    EXPECT_EQ(KFrictionRidgeAddObject(slap, NewAttributes(position)), 0);
  return slap;
}

inline KRef<KFAttributes> ObjectOf(HKFrictionRidge hSample, KInt32 index = 0) {
  KRef<KFAttributes> object;
  EXPECT_EQ(KFrictionRidgeGetObject(hSample, index, object.Out()), 0);
  return object;
}
