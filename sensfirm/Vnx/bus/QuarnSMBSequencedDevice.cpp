/*
 * Collects operations in two banks, one for commands and one for the stream, and passes them to
 * the base class as lists. runQueued empties the first and waits for the result; startStream
 * empties the second and keeps its list for decoding later samples.
 */
#include "sensfirm/Vnx/bus/QuarnSMBSequencedDevice.h"

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

void QuarnSMBSequencedDevice::Bank::append(const QuarnSMBOperation& operation) {
  if (count_ >= operations_.size()) Vnx_panic_assert("QuarnSMBSequencedDevice", 0, count_);
  operations_[count_++] = operation;
}

QuarnSMBOperationList QuarnSMBSequencedDevice::Bank::take() {
  const QuarnSMBOperationList taken(operations_.data(), count_);
  count_ = 0;
  return taken;
}

// The base class only keeps a view of sequences_, which isn't constructed yet. With kNoSequence
// the view ends after the first, so streaming calls do nothing.
QuarnSMBSequencedDevice::QuarnSMBSequencedDevice(MVK_device* bus, std::uint8_t address, std::uint8_t commandSequence,
                                                 std::uint8_t streamingSequence, std::uint8_t triggerPin)
    : QuarnSMBDevice(TargetConfig::shared()->sequencerController(bus),
                     {sequences_, streamingSequence == kNoSequence ? 1u : 2u}, {}) {
  // The shift drops bit 0: 0x90 becomes the 7-bit address 0x48.
  sequences_[kCommands].init(address >> 1, commandSequence, nullptr, 0, this);
  sequences_[kStreaming].init(address >> 1, streamingSequence, &_mvk_gpio, triggerPin, this);
}

VnxStatus QuarnSMBSequencedDevice::start() {
  configureSequence(kCommands, nullptr);
  configureSequence(kStreaming, nullptr);
  startStreaming(1);
  return VNX_ST_OK;
}

VnxStatus QuarnSMBSequencedDevice::runQueued(void* result) {
  // Taken before the run, so a list that fails isn't repeated with the next commands.
  const QuarnSMBOperationList operations = commands_.take();
  std::uint32_t length = 0;
  for (const QuarnSMBOperation& operation : operations)
    if (result && operation.kind == QuarnSMBOperation::kRead) length += operation.length;
  return transfer(operations, result, length);
}

// Each call takes two of the bank's 16 entries; a ninth before startStream stops the system.
void QuarnSMBSequencedDevice::appendStreamRead(std::uint32_t address, std::uint16_t length) {
  streaming_.append(QuarnSMBOperation::readRegister(address));
  streaming_.append(QuarnSMBOperation::read(length));
}

void QuarnSMBSequencedDevice::startStream(const StreamSetup& setup) {
  // This list still points into the bank, so a later appendStreamRead overwrites what
  // readStreamResult decodes by.
  streamingList_ = streaming_.take();
  if (QuarnSMBSequence* streaming = sequence(kStreaming)) controller()->armTrigger(streaming, true, 1);
  setupStreaming(setup.completion, setup.context, streamingList_, setup.mode, setup.resultDepth, setup.trigger);
}

bool QuarnSMBSequencedDevice::readStreamResult(void* out, std::uint64_t* time) {
  constexpr std::uint32_t kLargest = 256;
  return readStreamData(kStreaming, streamingList_, out, kLargest, time);
}
