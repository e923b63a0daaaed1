#include "camfirm/ffw64_rtxc/ffw/CFile.h"

#include <gtest/gtest.h>

namespace {

TEST(CFileTest, TakesWholeTextsOnly) {
  char text[8];
  CFile file(text, sizeof text);
  EXPECT_EQ(file.Print("%d\n", 12), 3);
  EXPECT_EQ(file.Print("%s", "12345"), 0);
  EXPECT_EQ(file.Print("%s", "1234"), 4);
  EXPECT_EQ(file.Print("%s", ""), 0);
  EXPECT_STREQ(text, "12\n1234");
}

}  // namespace
