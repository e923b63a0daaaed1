#include "camfirm/drivers/CAPACITY/CPukko.h"

#include "tests/camfirm/filters/MotionCapture/MotionLinkTest.h"

namespace {

using CPukkoTest = MotionLinkTest;

TEST_F(CPukkoTest, ConvertsNowOrGivesThePreviousResult) {
  firmware([this] {
    peer.sensorRegisters[0x0F] = 0xC0 | 20;
    peer.temperatureCode = 30;
    CPukko* sensor = CPukko::IsAttached(nullptr, "PKZ", services);
    peer.temperatureCode = 15;
    EXPECT_EQ(sensor->GetTemperature(true), 55);  // the probe started that one
    peer.temperatureCode = 2;
    EXPECT_EQ(sensor->GetTemperature(false), -16);
    peer.temperatureCode = 0x40;  // busy for ever
    EXPECT_EQ(sensor->GetTemperature(false), CPukko::kNoTemperature);
  });
}

TEST_F(CPukkoTest, IsFoundWhenItAnswersLater) {
  firmware([this] {
    peer.hasTemperatureSensor = false;
    CPukko* sensor = CPukko::IsAttached(nullptr, "PKZ", services);
    EXPECT_EQ(sensor->Status(), kFailed);
    EXPECT_EQ(sensor->GetTemperature(false), CPukko::kNoTemperature);
    peer.hasTemperatureSensor = true;
    peer.sensorRegisters[0x24] = 0x81;
    EXPECT_EQ(sensor->Status(), 0x81);
    EXPECT_EQ(sensor->GetTemperature(false), 30);
  });
}

}  // namespace
