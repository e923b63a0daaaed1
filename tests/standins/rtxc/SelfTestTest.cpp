#include "standins/rtxc/selftest/SelfTest.h"

#include "tests/camfirm/KernelTest.h"

namespace {

class SelfTestTest : public KernelTest {
 public:
  static void inInterrupt(void (*handler)()) { current->interrupt(handler); }
  static inline SelfTestTest* current;
};

TEST_F(SelfTestTest, AllPass) {
  current = this;
  for (const rtxc::SelfTest& test : rtxc::selfTests())
    EXPECT_STREQ(runSelfTest(test, inInterrupt), nullptr) << test.name;
}

}  // namespace
