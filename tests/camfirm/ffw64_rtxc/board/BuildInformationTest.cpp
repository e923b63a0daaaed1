/*
 * Checks that GetRepositoryInfo returns -1 yet sets both strings: -5 gets the name of index 0,
 * while 2 and 100 get empty ones.
 */
#include "camfirm/ffw64_rtxc/board/BuildInformation.h"

#include <gtest/gtest.h>

TEST(BuildInformationTest, RepositoriesHaveNamesAndNoVersions) {
  for (const auto& [i, expected] : {std::pair{0, "tq10isp"}, {-5, "tq10isp"}, {1, "ffw64_rtxc"}, {2, ""}, {100, ""}}) {
    const char* name = nullptr;
    const char* version = nullptr;
    EXPECT_EQ(GetRepositoryInfo(i, &name, &version), -1);
    EXPECT_STREQ(name, expected) << i;
    EXPECT_STREQ(version, "") << i;
  }
}
