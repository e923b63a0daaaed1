#include "sensfirm/Audio/VoiceTrigger/VorteXWQVoiceTriggerController.h"

#include "sensfirm/Audio/graph/SubPacket.h"
#include "standins/senshost/KeywordModel.h"
#include "tests/sensfirm/Vnx/HubTest.h"

namespace {

using Controller = VorteXWQVoiceTriggerController;
using VoiceTriggerController = HubTest;

std::uint32_t read(Controller& controller, Controller::Property property) {
  std::uint32_t value = 0;
  std::uint32_t size = sizeof value;
  EXPECT_EQ(controller.getProperty(property, &value, &size), VNX_ST_OK);
  return value;
}

// The audio path fills its four packets in turn, however many the detector has still to hear.
TEST_F(VoiceTriggerController, HearsNoPacketTwiceWhenItFallsBehind) {
  runWithRunLoop([&](RunLoop& main) {
    static Controller controller;
    const auto ignore = [](void*, Controller::Report, const void*, std::uint32_t, std::uint32_t) { return VNX_ST_OK; };
    ASSERT_EQ(controller.start(ignore, nullptr), VNX_ST_OK);
    controller.systemReady(&main);
    const std::string model = senshost::KeywordModel::threeTones().encode();
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(model.data()), model.size());
    ASSERT_EQ(controller.processCommand(Controller::kConfigure, bytes, nullptr, nullptr), VNX_ST_OK);
    ASSERT_EQ(controller.processCommand(Controller::kStart, {}, nullptr, nullptr), VNX_ST_OK);

    constexpr std::uint8_t kSound[640] = {};
    alignas(8) std::uint8_t packets[4][sizeof(SubPacket) + sizeof kSound];
    for (std::uint32_t i = 0; i < 6; ++i) {
      const SubPacket header{.type = SubPacket::kAudioData, .time = 20'000 * i};
      const SubPacket* const packet = SubPacket::build(packets[i % 4], header, kSound);
      EXPECT_EQ(controller.enqueue({20'000 * i, 320 * i, packet, packet->totalLength}), VNX_ST_OK);
    }
    serve(main, 1000);
    EXPECT_EQ(read(controller, Controller::kPropertyPacketCount), 4u);
    EXPECT_EQ(read(controller, Controller::kPropertyDroppedPackets), 2u);
    EXPECT_EQ(read(controller, Controller::kPropertyPendingBytes), 0u);
  });
}

}  // namespace
