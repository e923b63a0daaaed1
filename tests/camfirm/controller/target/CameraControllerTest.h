/*
 * Provides a fixture that brings a camera controller up to the point where its channels can be
 * started, and takes it down again. Constructor and destructor do their work inside a firmware
 * task, and tests have to call the controller in the same way. Bring-up goes from sensor and
 * hardware to the controller, then to the channels, and teardown runs in the opposite direction.
 */
#pragma once

#include <cstdio>

#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "tests/camfirm/ExtraHeap.h"
#include "tests/camfirm/common/controller/target/PoolManagerTest.h"

// Makes protected members public, so that tests can look at the state and call the inner steps
// directly.
struct OpenController : CDSControllerTq11 {
  using CDSControllerTq11::CDSControllerTq11;

  using CDSControllerTq11::algoControl_;
  using CDSControllerTq11::Channel;
  using CDSControllerTq11::Extension;
  using CDSControllerTq11::flow_;
  using CDSControllerTq11::session_;
  using CDSControllerTq11::slots_;
  using CDSControllerTq11::TemporalFilterStart;
};

// The real controller on the stand-in board. Channel 0 has the board's sensor in configuration 1, and channel 1 has
// none.
class CameraControllerTest : public PoolManagerTest {
 protected:
  CameraControllerTest() {
    inTask([this] {
      controller = new OpenController("MSC", nullptr, 45, true, pools, 4, false, false);
      for (const std::uint64_t number : kChannels) {
        controller->ChannelSensorInfoUpdate(number);
        controller->HardwareSetup(number);
      }
      // The mask has one bit for each channel in kChannels, here 0 and 1.
      controller->Setup(0x3);
      for (const std::uint64_t number : kChannels) {
        EXPECT_EQ(controller->ChannelSetup(number), 0);
        EXPECT_EQ(controller->ChannelReset(number, 1), 0);
      }
      controller->Start();
    });
  }
  ~CameraControllerTest() override {
    // Printed before the teardown adds its own lines to the log.
    if (HasFailure()) std::puts(host.log.text().c_str());
    inTask([this] {
      // A test may leave a channel streaming; it has to stop before the controller does.
      for (const std::uint64_t number : kChannels)
        if (channel(number).flow.streaming) controller->ChannelStop(number, false);
      controller->Stop();
      for (const std::uint64_t number : kChannels) controller->ChannelTearDown(number);
      controller->TearDown(0x3);
      delete controller;
    });
  }

  sDSCChannelInfo& channel(std::uint64_t number) { return controller->Channel(number); }

  static constexpr std::uint64_t kChannels[] = {0, 1};
  OpenController* controller = nullptr;
};
