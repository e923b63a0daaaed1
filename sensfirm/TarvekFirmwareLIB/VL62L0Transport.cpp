// Fetches the results: the bus sequencer does it by itself on boards that have one for the radar, and on the others the
// driver reads over plain I2C.

#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0Registers.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

using namespace VL62L0Registers;

namespace {

constexpr std::uint8_t kDone = 0x0a;  // in the status

SensorWiring::I2CSensor wiringOf(const TargetConfig& board) {
  constexpr std::uint8_t kAddress = 0x58;
  return {.address = kAddress,
          .commandSequence = board.routeValueB(),
          .streamingSequence = board.routeValueA(),
          .dataPin = board.getSetting(TargetConfig::kRadarPin)};
}

}  // namespace

VL62L0::VL62L0(TarvekStatus& status, const TargetConfig& board)
    : status_(status),
      wiring_(wiringOf(board)),
      isSequenced_(board.itemValid(TargetConfig::kRadar)),
      stream_(board.itemDevice(TargetConfig::kRadar), wiring_),
      i2c_(board.itemController(TargetConfig::kRadar), static_cast<std::uint8_t>(wiring_.address << 1)) {
  if (isSequenced_ && board.itemDevice(TargetConfig::kRadar)) device_ = &stream_;
  if (!isSequenced_ && i2c_.controller) device_ = &i2c_;
}

void VL62L0::listen(RunLoop* runLoop, ScanComplete complete, void* context) {
  complete_ = complete;
  context_ = context;
  if (isSequenced_) {
    stream_.listen(runLoop, methodAction<&VL62L0::dataReady>, this);
    stream_.appendStreamRead(kStatus, 1);
    stream_.stream({.address = kSums, .length = kSumsLength, .depth = 1});
    return enableDataReady(false);
  }
  constexpr std::uint32_t kFalling = 0;
  dataPin_.init(methodAction<&VL62L0::dataReady>, this);
  dataPin_.setPin(wiring_.dataPin);
  dataPin_.setArgument(kFalling);
  runLoop->addEventSource(&dataPin_);
}

void VL62L0::enableDataReady(bool on) {
  if (!isSequenced_) return on ? dataPin_.enable() : dataPin_.disable();
  if (!on) return stream_.disableStream();
  stream_.enableStream();
  stream_.rearmStream();
}

bool VL62L0::hasResult() const { return isSequenced_ ? stream_.isSignalled() : dataPin_.pending.load(); }

void VL62L0::dataReady() {
  std::uint64_t time = 0;
  bool isValid = takeResult(&time);
  enableDataReady(false);
  if (device_->read(kTemperature, result_.temperature, sizeof result_.temperature) != VNX_ST_OK) {
    status_.countError();
    isValid = false;
  }
  complete_(context_, isValid, time);
}

bool VL62L0::takeResult(std::uint64_t* time) {
  ResultBytes bytes;
  if (!(isSequenced_ ? stream_.readSample(bytes.data(), time) : readResult(bytes, time))) {
    tarvek_log(3, kSource, __LINE__, "ReadOne failure");
    status_.countReadFailure();
    return false;
  }
  result_.status = bytes[0];
  if (!(result_.status & kDone)) {
    tarvek_log(3, kSource, __LINE__, "Bad condition");
    status_.countBadStatus();
    return false;
  }
  const std::uint8_t* const sums = &bytes[1];
  for (std::uint32_t i = 0; i < result_.sums.size(); ++i)
    result_.sums[i] = {bigEndian(sums + 4 * i, 4), bigEndian(sums + 12 + 4 * i, 4)};
  for (std::uint32_t i = 0; i < std::size(result_.counts); ++i) result_.counts[i] = bigEndian(sums + 24 + 3 * i, 3) + 1;
  return true;
}

// What the sequencer does by itself.
bool VL62L0::readResult(ResultBytes& bytes, std::uint64_t* time) {
  *time = dataPin_.lastEdge;
  if (device_->read(kStatus, &bytes[0], 1) != VNX_ST_OK) return false;
  return !(bytes[0] & kDone) || device_->read(kSums, &bytes[1], bytes.size() - 1) == VNX_ST_OK;
}
