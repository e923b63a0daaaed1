/*
 * Pins down what the shared board configuration answers for things the board has and for things it
 * lacks.
 */
#include "sensfirm/Vnx/board/TargetConfig.h"

#include <gtest/gtest.h>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"

namespace {

TEST(TargetConfigTest, WhatTheBoardLacksIsUnset) {
  TargetConfig& board = *TargetConfig::shared();
  EXPECT_EQ(board.getSetting(0), 31);
  EXPECT_EQ(board.getSetting(2), TargetConfig::kUnset);
  EXPECT_EQ(board.getSetting(15), TargetConfig::kUnset);

  TargetConfig::Route route;
  EXPECT_EQ(board.routing(TargetConfig::kI2CService, &route), VNX_ST_OK);
  EXPECT_EQ(route.command, 7);
  EXPECT_EQ(route.streaming, TargetConfig::kUnset);
  EXPECT_EQ(board.routing(3, &route), VNX_ST_UNSUPPORTED);
  // A failed lookup still writes the route: the 7 from the call before is replaced by kUnset.
  EXPECT_EQ(route.command, TargetConfig::kUnset);

  EXPECT_FALSE(board.isOpenToHost(TargetConfig::kSecondSensorBus));
  // A number that no bus has counts as open, yet its device is null, so being open does not mean
  // that there is a bus.
  EXPECT_TRUE(board.isOpenToHost(200));
  EXPECT_EQ(board.device(200), nullptr);
}

TEST(TargetConfigTest, AmplifiersSitOnASensorBus) {
  TargetConfig& board = *TargetConfig::shared();
  QuarnSMBDevice* amplifier = board.itemSequencerDevice(TargetConfig::kAmplifier);
  ASSERT_NE(amplifier, nullptr);
  EXPECT_EQ(amplifier->busKind(), BusDevice::kI2CSequencer);
  EXPECT_NE(board.itemSequencerDevice(TargetConfig::kSecondAmplifier), amplifier);
  // The radar is known as an item but has no sequencer device, so callers have to expect null.
  EXPECT_EQ(board.itemSequencerDevice(TargetConfig::kRadar), nullptr);
}

}  // namespace
