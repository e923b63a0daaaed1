/*
 * Turns register reads and writes into lists of operations and has the bus controller run them on
 * one of the device's sequences. A command passes through transfer, which waits for its end and
 * translates the kernel's status. Streams bypass that: setupStreaming hands over the list and a
 * callback, and results are fetched later with readStreamData. encodeProgram lays a list out as
 * I2C command words, following the register and unit widths, byte order and address bits of the
 * configuration.
 */
#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/bus/I2CProgram.h"
#include "sensfirm/Vnx/bus/SCMController.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kFile[] = "QuarnSMBDevice";
// An operation holds its length in 16 bits, where 0x10000 would be cut to 0, so longer requests
// are refused.
constexpr std::uint32_t kLongestOperation = 0xffff;

// Looks errors up in the table: a bus error, for one, becomes VNX_ST_ABORTED. Those that aren't
// listed end as VNX_ST_ERROR.
VnxStatus toVnxStatus(MVK_status status) {
  static constexpr struct {
    MVK_status kernel;
    VnxStatus service;
  } kStatuses[] = {
      {MVK_ST_BAD_ARGUMENT, VNX_ST_BAD_ARGUMENT},
      {MVK_ST_BAD_ALIGNMENT, VNX_ST_UNALIGNED},
      {MVK_ST_NOT_OWNER, VNX_ST_BUSY},
      {MVK_ST_NOT_READY, VNX_ST_NOT_READY},
      {MVK_ST_FAILED, VNX_ST_IO_ERROR},
      {MVK_ST_NOT_SUPPORTED, VNX_ST_UNSUPPORTED},
      {MVK_ST_NOT_FOUND, VNX_ST_NO_SERVICE},
      {MVK_ST_FULL, VNX_ST_UNDERRUN},
      {MVK_ST_TIMED_OUT, VNX_ST_TIMED_OUT},
      {MVK_ST_BUS_ERROR, VNX_ST_ABORTED},
  };
  if (!MVK_ST_IS_ERROR(status)) return VNX_ST_OK;
  for (const auto& each : kStatuses)
    if (each.kernel == status) return each.service;
  return VNX_ST_ERROR;
}

// One word for each byte. The bytes of a unit change places when the slave wants the most significant one first.
void appendBytes(I2CProgram* program, const std::uint8_t* bytes, std::size_t length, std::size_t unit,
                 bool isReversed) {
  // The index is mirrored within its unit, and a short last unit within its own length. With 6
  // bytes, a unit of 4 and isReversed, the bytes go out in the order 3 2 1 0 5 4.
  for (std::size_t i = 0; i < length; ++i) {
    const std::size_t start = i / unit * unit;
    const std::size_t end = std::min(start + unit, length);
    program->append(bytes[isReversed ? start + end - 1 - i : i]);
  }
}

void log(std::span<const std::uint32_t> program) {
  Vnx_log(1, kFile, 0, "+---------------------\\");
  for (const std::uint32_t word : program)
    Vnx_log(1, kFile, 0, "| %08x %s%s%s | %#04x |", word, word & I2CProgram::kRead ? "R" : " ",
            word & I2CProgram::kStop ? "P" : " ", word & I2CProgram::kStart ? "S" : " ", word & I2CProgram::kByte);
  Vnx_log(1, kFile, 0, "\\---------------------+");
}

}  // namespace

QuarnSMBDevice::QuarnSMBDevice(SCMController* controller, std::span<QuarnSMBSequence> sequences,
                               const QuarnSMBDeviceConfig& config)
    : controller_(controller), sequences_(sequences), config_(config) {
  // appendBytes divides by the unit width, and a mask of 0 would wipe out the address of every
  // register that is written.
  if (!config_.unitWidth) config_.unitWidth = 1;
  if (!config_.writeMask) config_.writeMask = ~0u;
}

BusDevice::Kind QuarnSMBDevice::busKind() { return controller_->busKind(); }

// A missing controller counts as having no sequences, so callers test one pointer for both.
QuarnSMBSequence* QuarnSMBDevice::sequence(std::uint32_t index) const {
  return controller_ && index < sequences_.size() ? &sequences_[index] : nullptr;
}

void QuarnSMBDevice::configureSequence(std::uint32_t index, const MVK_scm_channel* configuration) {
  QuarnSMBSequence* configured = sequence(index);
  if (!configured) return;
  configured->owner = this;
  controller_->configure(configured, configuration);
}

VnxStatus QuarnSMBDevice::readRegister(std::uint32_t address, void* buffer, std::uint32_t length) {
  if (length > kLongestOperation) return VNX_ST_BAD_ARGUMENT;
  const QuarnSMBOperation operations[] = {QuarnSMBOperation::readRegister(address),
                                          QuarnSMBOperation::read(static_cast<std::uint16_t>(length))};
  return transfer(operations, buffer, length);
}

VnxStatus QuarnSMBDevice::writeRegister(std::uint32_t address, const void* data, std::uint32_t length) {
  if (length > kLongestOperation) return VNX_ST_BAD_ARGUMENT;
  const QuarnSMBOperation operations[] = {QuarnSMBOperation::writeRegister(address),
                                          QuarnSMBOperation::write(data, static_cast<std::uint16_t>(length))};
  // Without data the list is cut to its first operation, and only the register's address is sent.
  return transfer(QuarnSMBOperationList(operations).first(length ? 2 : 1), nullptr, 0);
}

VnxStatus QuarnSMBDevice::transfer(QuarnSMBOperationList operations, void* result, std::uint32_t length) {
  // Checked here because the controller is about to be called; a missing sequence is refused by
  // SCMController::transfer with the same status.
  if (!controller_) return toVnxStatus(MVK_ST_BAD_ARGUMENT);
  return toVnxStatus(controller_->transfer(sequence(kCommands), operations, result, length));
}

// Sequencers know no such words: what runs is an empty list.
VnxStatus QuarnSMBDevice::transferCommands(const I2CProgram& program, void* result, std::uint32_t length) {
  // One word out of range refuses the whole program before anything runs.
  for (const std::uint32_t word : program.all())
    if (word > I2CProgram::kWordBits) return VNX_ST_UNSUPPORTED;
  return transfer({}, result, length) == VNX_ST_OK ? VNX_ST_OK : VNX_ST_ERROR;
}

void QuarnSMBDevice::startStreaming(std::uint32_t mode) {
  if (QuarnSMBSequence* streaming = sequence(kStreaming)) controller_->armTriggerPin(streaming, mode);
}

void QuarnSMBDevice::setupStreaming(MVK_scm_callback completion, void* context, QuarnSMBOperationList operations,
                                    std::uint32_t mode, std::uint32_t resultDepth, std::uint32_t trigger) {
  if (QuarnSMBSequence* streaming = sequence(kStreaming))
    controller_->startOnTrigger(streaming, {completion, context}, operations, mode, resultDepth, trigger);
}

void QuarnSMBDevice::setStreamingEnabled(bool enabled) {
  if (QuarnSMBSequence* streaming = sequence(kStreaming)) controller_->enable(streaming, enabled);
}

// The device doesn't remember the list given to setupStreaming. The caller has to pass the same
// operations again, because the controller decodes the sample by them.
bool QuarnSMBDevice::readStreamData(std::uint32_t index, QuarnSMBOperationList operations, void* out,
                                    std::uint32_t size, std::uint64_t* time) {
  QuarnSMBSequence* streaming = sequence(index);
  return streaming && controller_->read(streaming, operations, out, size, time);
}

void QuarnSMBDevice::rearmSequence(std::uint32_t index) {
  if (QuarnSMBSequence* rearmed = sequence(index)) controller_->rearm(rearmed);
}

void QuarnSMBDevice::stopSequence(std::uint32_t index) {
  if (QuarnSMBSequence* stopped = sequence(index)) controller_->stop(stopped);
}

// Names a register with a write to the slave and fetches data with a read. For slave 0x40 and
// one-byte registers, readRegister(0x10) and read(2) give four words: start with 0x80, then 0x10,
// start with 0x81, and a read of 2 with stop. No stop separates the two starts, so the transfer
// stays in one piece.
std::size_t QuarnSMBDevice::encodeProgram(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                                          std::span<std::uint32_t> out) const {
  I2CProgram program(out);
  const std::uint32_t writeAddress = sequence.busAddress << 1 | I2CProgram::kStart;
  // The stop is a flag on the last word so far, so it can be set only once the next register or
  // the end of the list is reached.
  const auto endTransfer = [&] {
    if (program.count) program.words[program.count - 1] |= I2CProgram::kStop;
  };
  const auto appendRegister = [&](std::uint32_t address) {
    endTransfer();
    program.append(writeAddress);
    std::uint8_t bytes[sizeof address];
    // With the low byte first in memory, address 0x1234 of width 2 goes out as 34 12, or as 12 34
    // with bigEndian.
    std::memcpy(bytes, &address, sizeof address);
    appendBytes(&program, bytes, config_.registerWidth, config_.registerWidth, config_.bigEndian);
  };

  // Reads in a row share one start; a read that follows a write or a register needs a new one to
  // change direction.
  bool needsStart = true;
  for (const QuarnSMBOperation& operation : operations) {
    switch (operation.kind) {
      case QuarnSMBOperation::kRead:
        // A larger count would spill out of the word's low bits into its flags.
        if (operation.length > I2CProgram::kByte) Vnx_panic_assert(kFile, 0, operation.length);
        if (needsStart) program.append(writeAddress | 1);
        program.append(operation.length | I2CProgram::kRead);
        needsStart = false;
        continue;
      case QuarnSMBOperation::kWrite:
        appendBytes(&program, operation.data(), operation.length, config_.unitWidth, config_.bigEndian);
        break;
      case QuarnSMBOperation::kReadRegister:
        appendRegister(operation.address() | config_.readBits);
        break;
      case QuarnSMBOperation::kWriteRegister:
        appendRegister((operation.address() & config_.writeMask) | config_.writeBits);
        break;
      default:
        // Valid kinds that end up here add no word and leave needsStart as it is.
        if (operation.kind >= QuarnSMBOperation::kKinds) Vnx_panic_assert(kFile, 0, operation.kind);
        continue;
    }
    needsStart = true;
  }
  endTransfer();
  if (config_.debug & kLogPrograms) log(program.all());
  return program.count;
}
