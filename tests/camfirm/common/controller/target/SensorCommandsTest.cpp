/*
 * Sends sensor commands through the base's own handler and checks what arrives at the capture
 * filter of channel 0. run() puts a payload behind a cleared header, has the handler work on it
 * and keeps the record, so that a test can also read what was written back. A recording filter
 * stands in the channel's entry and copies the arguments out of the commands it knows.
 */
#include <cstring>
#include <numeric>

#include "camfirm/protocol/HostCommands.h"
#include "tests/camfirm/common/controller/target/GenerationTest.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

struct RecordingCapture : TestCapture {
  using TestCapture::TestCapture;

  int CmdProcessor(std::int32_t code, std::uint64_t a, std::uint64_t b, void* data) override {
    const CChannelCmd command(data);
    if (code == ICCmd::SensorBinningModeSet::kCode) binning = command.Get<ICCmd::SensorBinningModeSet>().value;
    if (code == ICCmd::ProjectorCalCurrentSet::kCode)
      currents.assign(command.Get<ICCmd::ProjectorCalCurrentSet>().value,
                      command.Get<ICCmd::ProjectorCalCurrentSet>().value + 5);
    if (code == ICCmd::SensorPublicKey::kCode) {
      const auto request = command.Get<ICCmd::SensorPublicKey>();
      // For a get request the filter supplies the check bytes itself: 1, 2, 3 and so on.
      if (request.get) std::iota(request.check, request.check + request.checkBytes, 1);
      key.assign(request.key, request.key + *request.keyBytes);
      input.assign(request.check, request.check + request.checkBytes);
      nonce = request.nonce;
    }
    return TestCapture::CmdProcessor(code, a, b, data);
  }

  std::uint32_t binning = 0;
  std::vector<std::uint32_t> currents;
  Bytes key, input;
  std::uint64_t nonce = 0;
};

class SensorCommandsTest : public GenerationTest {
 protected:
  SensorCommandsTest() {
    firmware([this] { channel(0).capture = capture = new RecordingCapture(generation, 0); });
  }

  int run(std::uint16_t code, const std::vector<std::uint32_t>& payload) {
    // Three header words come first, so payload[i] is record[i + 3].
    record.assign(3, 0);
    record.insert(record.end(), payload.begin(), payload.end());
    std::uint32_t length = static_cast<std::uint32_t>(4 * record.size()), auxiliary = 0;
    CHostCommand command(reinterpret_cast<uCIspCmd*>(record.data()), length, &length, &auxiliary);
    command.SetCode(code);
    int result = 0;
    // The qualified call skips the override in TestGeneration, which would just note the command.
    firmware([&] { result = generation->CDSControllerBase::ChannelCommand(command, false); });
    return result;
  }

  RecordingCapture* capture = nullptr;
  std::vector<std::uint32_t> record;
};

TEST_F(SensorCommandsTest, TheHostsBinningModeSelectsTheSensorsType) {
  for (const auto& [mode, type] : {std::pair{0u, 2u}, {4, 1}, {6, 1}, {7, 4}, {9, 4}, {10, 2}}) {
    EXPECT_EQ(run(CISP_CMD_CH_SENSOR_BINNING_MODE_SET, {mode}), 0);
    EXPECT_EQ(capture->binning, type) << mode;
  }
}

TEST_F(SensorCommandsTest, EachKeyOperationPassesOnlyItsOwnFields) {
  // Every byte of key and input is 7, so a wrong length shows. Words 34 and 35 are the low and
  // high half of the nonce: 2 and 1 give 0x100000002.
  std::vector<std::uint32_t> payload(46, 0x07070707);
  payload[1] = 56;
  payload[34] = 2;
  payload[35] = 1;
  const struct {
    std::uint32_t operation;
    std::size_t keyBytes;
    std::uint64_t nonce;
    std::size_t inputBytes;
  } cases[] = {{1, 56, 0, 0}, {2, 0, 0x100000002, 0}, {3, 56, 0x100000002, 0}, {4, 56, 0x100000002, 32}};
  for (const auto& c : cases) {
    payload[0] = c.operation;
    EXPECT_EQ(run(CISP_CMD_CH_SENSOR_PUBLIC_KEY, payload), 0);
    EXPECT_EQ(std::tuple(capture->key, capture->nonce, capture->input),
              std::tuple(Bytes(c.keyBytes, 7), c.nonce, Bytes(c.inputBytes, 7)));
  }

  // A key has at most 128 bytes, so 129 fails for operation 4. Operation 0 gets a key instead and
  // isn't held to that count. Its check bytes come back with the first one highest in the word: 1,
  // 2, 3, 4 read 0x01020304.
  payload[1] = 129;
  EXPECT_EQ(run(CISP_CMD_CH_SENSOR_PUBLIC_KEY, payload), kFailed);
  payload[0] = 0;
  EXPECT_EQ(run(CISP_CMD_CH_SENSOR_PUBLIC_KEY, payload), 0);
  EXPECT_EQ(std::tuple(capture->key.size(), record[47], record[48]), std::tuple(128u, 0x01020304u, 0x05060708u));
}

TEST_F(SensorCommandsTest, AProjectorCurrentIsTakenOnlyFromAnIntactKey) {
  // The 16 key bytes must add up to 0 modulo 256: 0x01 + 0x23 + 0x02 + 0xda is 0x100, and 0xdb
  // gives one more. The second key also sums to 0 and differs in its low half, 0x0101; the third
  // command has a wrong length.
  EXPECT_EQ(run(CISP_CMD_CH_SYSCFG_KEY_SET, {0, 16, 0x0123'0200, 0, 0, 0xdb00'0000}), kFailed);
  EXPECT_EQ(run(CISP_CMD_CH_SYSCFG_KEY_SET, {0, 16, 0x0123'0101, 0, 0, 0xda00'0000}), kFailed);
  EXPECT_EQ(run(CISP_CMD_CH_SYSCFG_KEY_SET, {0, 17, 0x0123'0200, 0, 0, 0xda00'0000}), kFailed);
  EXPECT_TRUE(capture->currents.empty());
  EXPECT_EQ(run(CISP_CMD_CH_SYSCFG_KEY_SET, {0, 16, 0x0123'0200, 0, 0, 0xda00'0000}), 0);
  // The upper half of the key's first word, 0x123, arrives as the third of five currents.
  EXPECT_EQ(capture->currents, (std::vector<std::uint32_t>{0, 0, 0x123, 0, 0}));
}

TEST_F(SensorCommandsTest, TheRawReadoutControlsReachTheCaptureAndTheBuffers) {
  const auto& buffers = channel(0).buffers;
  EXPECT_EQ(run(CISP_CMD_CH_CAMERA_CONTROL, {3, 1}), 0);
  EXPECT_EQ(std::tuple(buffers.rawReadout, buffers.rawReadoutFull), std::tuple(1u, true));
  EXPECT_EQ(run(CISP_CMD_CH_CAMERA_CONTROL, {4, 0}), 0);
  EXPECT_EQ(std::tuple(buffers.rawReadout, buffers.rawReadoutFull), std::tuple(1u, false));
  EXPECT_EQ(run(CISP_CMD_CH_CAMERA_CONTROL, {7, 1}), 0);
  // Controls 3 and 4 each write a property; control 7 succeeds without one.
  EXPECT_EQ(capture->properties, (decltype(capture->properties){{0x571, 1}, {0x574, 0}}));
}

}  // namespace
