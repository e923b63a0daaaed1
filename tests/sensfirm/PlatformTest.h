#pragma once

#include "sensfirm/kernel/MVK_platform.h"
#include "tests/sensfirm/KernelTest.h"

// As KernelTest, with everything open that the kernel needs to talk to its host.
class PlatformTest : public KernelTest {
 protected:
  void openDevices() override { ASSERT_EQ(MVK_dev_control(&_mvk_platform, MVK_DEV_INIT), MVK_ST_OK); }
};
