#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"

#include "camfirm/IspEngine/agent/OperationLists.h"
#include "camfirm/filters/Flow/FlowOutputs.h"
#include "standins/camhw/isp/DmaPort.h"
#include "tests/camfirm/IspTest.h"
#include "tests/camfirm/filters/FilterRig.h"

namespace {

using KeyOperation = CIspOperationResKeyTq11;

struct Operations {
  std::uint32_t count = 1, offset = 8;
  sOperationEntry head = {sOperationEntry::kNoIdentifier, KeyOperation::kResizeAndKey, {}};
  KeyOperation::Config config = {};
};

struct Actions {
  std::uint32_t count = 1, offset = 8;
  sActionEntry head = {0, 1u << 31, {}, KeyOperation::kSlots, 0};  // the first local operation
  sActionBuffer buffers[KeyOperation::kSlots] = {};
};

class OdometryClient : public EngineTest {
 protected:
  static constexpr std::uint32_t kKeyThreshold = 0x6'4034, kKeyPointCount = 0x6'40fc, kKeyInputPort = 0x7'84a8;

  OdometryClient() {
    createEngine();
    isp.top.onGo(eDataSource::KeyDetection, [this](const camhw::TopLevel::Go& go) {
      const camhw::Bank bank(machine, go.bank);
      threshold = bank[kKeyThreshold];
      input.emplace(bank, kKeyInputPort, camhw::ImagePort::kRead);
      bank.write(kKeyPointCount, 5);
      isp.top.finish(go.source);
    });
  }

  std::uint32_t threshold = 0;
  std::optional<camhw::ImagePort> input;
};

TEST_F(OdometryClient, ReturnsTheKeyPointsOfALevelWithTheLevelAndItsMetaData) {
  firmware([&] {
    constexpr std::uint32_t kLevel = 1, kImageBytes = 1024, kResultOffset = 128;
    rig::Pool pyramids{1, kImageBytes, 64, 2}, companions{1, 64}, outputs{1, 8192};
    rig::Feed feed;
    rig::Tap tap;
    auto client = std::make_unique<CVioProcTq11>("Vio", board, 20, 8, 1);
    client->BindInput(0, 0, VIO_INPUT_PIN_0, &feed);
    client->BindOutput(0, 0, VIO_OUTPUT_PIN_0, &tap);
    client->BindBufferPool(0, 0, VIO_POOL_0, &outputs);
    client->Start();
    client->ChannelStart(0);

    Actions actions;
    for (sActionBuffer& buffer : actions.buffers) buffer.reference = sActionBuffer::kNoBuffer;
    actions.buffers[0] = {0, 0, 64, 16, 64, 8, {}};
    actions.buffers[KeyOperation::kResultSlot] = {0, kResultOffset, 0, 0, 0, 0, {}};
    const Operations operations;
    const auto configure = [&](eCIspVioConfigType type, const auto& list) {
      client->SetConfig(0, type, reinterpret_cast<const std::uint8_t*>(&list), sizeof list);
    };
    configure(CISP_VIO_CONFIG_OPERATIONS, operations);
    configure(CISP_VIO_CONFIG_ACTIONS, actions);
    client->SetParameters(0, {sVioParameters::kNone, 33});
    client->SetBlobSize(0, 1000);
    client->SetReserveSize(0, 0, 4096);
    EXPECT_EQ(client->GetOutputSize(0), 576u + 1024 + 2048 + 4096);
    client->SetEnable(0, 1);

    const CBufferRef pyramid = pyramids.take(), companion = companions.take();
    std::memset(reinterpret_cast<void*>(pyramid->address[kLevel]), 0x5a, kImageBytes);
    sFrameExtraInfo context{};
    const sFlowOdometryInfo frame{.frameNumber = 7, .width = 64, .height = 16, .level = kLevel};
    std::memcpy(static_cast<void*>(&context), &frame, sizeof frame);
    feed.send({pyramid, companion}, context);
    rig::settle();

    EXPECT_EQ(threshold, 33u);
    EXPECT_EQ(input->address, static_cast<std::uint32_t>(pyramid->address[kLevel]));
    {
      const rig::Message message = tap.next().value();
      EXPECT_EQ(message[1], companion.Get());
      const HostBytes output(message[0]);
      const auto header = output.Read<sVioOutputHeader>(0).value();
      const auto& image = header.sections[sVioOutputHeader::kImage];
      EXPECT_EQ(header.frameNumber, 7u);
      EXPECT_EQ(image.size, kImageBytes) << "no more than the level has";
      EXPECT_EQ(output.Read<std::uint8_t>(image.End() - 1), 0x5a);
      const std::uint32_t keyPoints = header.sections[sVioOutputHeader::kKeyPoints].offset;
      EXPECT_EQ(output.Read<KeyOperation::Results>(keyPoints + kResultOffset)->keyPoints, 5u);
    }
    client->SetEnable(0, 0);
    client->ChannelStop(0, kWaitForever);
    client->Stop();
  });
}

}  // namespace
