#include "core/services/streams/KObjectSaving.h"

#include <cstring>

#include "core/services/streams/KStream.h"
#include "tests/KTest.h"

struct KLabel final : KObject {  // saves its text, and may be wrong about its size
  std::string text;
  KSizeType miscounted = 0;

  KResult GetSize(KUInt32, KSizeType* pSize) override { return KCopyOut(text.size() + miscounted, pSize); }
  KResult SaveToMemory(void* pBuffer, KSizeType bufferSize, KUInt32, KSizeType* pSize) override {
    K_ARGUMENT(bufferSize >= text.size(), bufferSize, keArgument, "is insufficient");
    std::memcpy(pBuffer, text.data(), text.size());
    return KCopyOut(text.size(), pSize);
  }
};
K_DECLARE_TYPE(KLabel);
K_OBJECT_TYPE(KLabel, KObject)

struct KDiary final : KObject {  // knows only streams
  KResult Save(KStream* hStream, KUInt32) override {
    K_TRY(hStream->Write("Monday, ", 8));
    return hStream->Write("Tuesday", 7);
  }
};
K_DECLARE_TYPE(KDiary);
K_OBJECT_TYPE(KDiary, KObject)

static KRef<KLabel> LabelOf(const char* text) {
  KRef<KLabel> label;
  EXPECT_EQ(KCreate(label.Out()), 0);
  label->text = text;
  return label;
}

TEST(KObjectSavingTest, SavesToABufferOfTheRightSize) {
  const KRef<KLabel> label = LabelOf("left thumb");
  KRef<KBuffer> buffer;
  K_OK(KObjectSaveToMemoryN(label, 0, buffer.Out()));
  ASSERT_EQ(buffer->size, 10u);
  EXPECT_EQ(std::memcmp(buffer->ptr, "left thumb", 10), 0);
  label->miscounted = 1;
  K_FAILS("-1 Save and calculated size of the object do not match",
          KObjectSaveToMemoryN(label, 0, buffer.Out()));
}

TEST(KObjectSavingTest, SavesManyBackToBack) {
  const KRef<KLabel> thumb = LabelOf("thumb"), palm = LabelOf("palm");
  const HKObject objects[] = {thumb, palm, thumb};
  char bytes[14];
  KSizeType size;
  K_OK(KObjectSaveManyToMemoryDst(3, objects, 0, bytes, sizeof bytes, &size));
  EXPECT_EQ(std::string(bytes, size), "thumbpalmthumb");
  K_FAILS("-10 bufferSize is insufficient (bufferSize)",
          KObjectSaveManyToMemoryDst(3, objects, 0, bytes, 13, &size));
}

TEST(KObjectSavingTest, WhatKnowsOnlyStreamsIsSavedThroughOne) {
  KRef<KDiary> diary;
  K_OK(KCreate(diary.Out()));
  KRef<KBuffer> buffer;
  K_OK(KObjectSaveToMemoryN(diary, 0, buffer.Out()));
  char bytes[20];
  KSizeType size;
  K_OK(KObjectSaveToMemoryDst(diary, bytes, sizeof bytes, 0, &size));
  EXPECT_EQ(std::string(bytes, size), "Monday, Tuesday");
  ASSERT_EQ(buffer->size, size);
  EXPECT_EQ(std::memcmp(buffer->ptr, bytes, size), 0);
  K_FAILS("-7 KMemoryStream capacity can not be changed", KObjectSaveToMemoryDst(diary, bytes, 10, 0, &size));
}
