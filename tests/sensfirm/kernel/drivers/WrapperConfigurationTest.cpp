/*
 * Checks that the wrapper's three settings share one register, keep the bits around them on
 * opening, and return after a sleep that clears it.
 */
#include "sensfirm/kernel/drivers/MVK_wrapper_configuration.h"

#include "sensfirm/kernel/MVK_wrapper.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

using WrapperConfigurationTest = KernelTest;

TEST_F(WrapperConfigurationTest, WhatWasSetLastSurvivesASleep) {
  run([] {
    constexpr std::uint64_t kValues = MVK_WRAPPER + 0x40;
    MVK_device* const device = &_mvk_wrapper_configuration;
    machine().bus.write(kValues, 4, 0xfff0'0000);
    EXPECT_EQ(MVK_dev_control(device, MVK_DEV_INIT), MVK_ST_OK);
    EXPECT_EQ(machine().bus.read(kValues, 4), 0xfffa'0401u);
    MVK_dev_control(device, MVK_WRAPPER_SET_B, 0x107);
    MVK_dev_control(device, MVK_WRAPPER_SET_C, 0x13);
    MVK_dev_control(device, MVK_WRAPPER_SET_A, 0);

    MVK_dev_control(device, MVK_DEV_SUSPEND, 8);
    machine().bus.write(kValues, 4, 0);
    MVK_dev_control(device, MVK_DEV_RESUME, 8);
    // Values are cut to their fields: 0x107 leaves 07 in the second byte and 0x13 leaves 3 in the
    // four bits above, with A at 0.
    EXPECT_EQ(machine().bus.read(kValues, 4), 0x3'0700u);
  });
}

}  // namespace
