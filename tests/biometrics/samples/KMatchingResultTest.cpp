#include "biometrics/samples/KMatchingResult.h"

#include "biometrics/samples/KBiometricConnection.h"
#include "tests/KTest.h"

TEST(KMatchingResultTest, KnowsWhoWasFoundAfterTheyAreGone) {
  KRef<KMatchingResult> result;
  KRef<KSubject> subject, found;
  KRef<KString> id;
  K_OK(KMatchingResultCreate(nullptr, nullptr, result.Out()));
  K_FAILS("-11 hSubject is NULL (hSubject)", KMatchingResultSetSubject(result, nullptr));
  K_OK(KSubjectCreate(subject.Out()));
  K_OK(KSubjectSetId(subject, "Ada"));
  K_OK(KMatchingResultSetSubject(result, subject));
  K_OK(KMatchingResultGetSubject(result, found.Out()));
  EXPECT_EQ(found, subject);
  found = subject = nullptr;
  K_OK(KMatchingResultGetSubject(result, found.Out()));
  EXPECT_EQ(found, nullptr);
  K_OK(KMatchingResultGetId(result, id.Out()));
  EXPECT_EQ(KTestText(id), "Ada");
}

TEST(KBiometricConnectionTest, IsCalledByItsNameUnlessLocked) {
  KRef<KBiometricConnection> connection;
  KRef<KString> text;
  K_OK(KCreate(connection.Out()));
  K_OK(KObjectToStringN(connection, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "KBiometricConnection");
  K_OK(KBiometricConnectionSetName(connection, "Border"));
  K_OK(KExpandableObjectSetIsLocked(connection, true));
  K_FAILS("-7 KExpandableObject is locked", KBiometricConnectionSetName(connection, "Office"));
  K_OK(KObjectToStringN(connection, nullptr, text.Out()));
  EXPECT_EQ(KTestText(text), "Border");
}
