#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/Vnx/bus/QuarnSMBOperation.h"
#include "sensfirm/Vnx/bus/QuarnSMBSequence.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"

class SCMController;

// How registers and data of a slave are laid out on the wire.
struct QuarnSMBDeviceConfig {
  std::uint32_t registerWidth = 1;  // bytes of a register's address: 1, 2 or 4
  bool bigEndian = false;           // addresses and units with more than a byte
  std::uint32_t writeBits = 0;      // set in the addresses of registers that are written
  std::uint32_t writeMask = 0;      // which bits of them are kept; 0 all
  std::uint32_t readBits = 0;       // set in the addresses of registers that are read
  std::uint32_t debug = 0;          // QuarnSMBDevice::Debug
  bool sendZeros = false;           // while SPI reads; otherwise ones
  std::uint32_t unitWidth = 1;      // bytes of a unit of data: 1, 2 or 4
};

// A slave on a bus that a sequencer drives. Its first sequence runs single commands, for which the caller waits; with a
// second one the sequencer reads the slave by itself, whenever that has data. A sequence that the device doesn't have
// is left alone.
//
// The device has no lock: its driver calls it from one run loop. Completions come in interrupt context and should only
// signal that run loop, which then calls readStreamData until nothing is left, and rearmSequence.
class QuarnSMBDevice : public BusDevice {
 public:
  enum SequenceIndex : std::uint32_t { kCommands = 0, kStreaming = 1 };
  enum Debug : std::uint8_t { kLogOperations = 1, kLogPrograms = 2 };

  QuarnSMBDevice(SCMController* controller, std::span<QuarnSMBSequence> sequences, const QuarnSMBDeviceConfig& config);

  Kind busKind() override;
  VnxStatus read(std::uint32_t address, void* buffer, std::uint32_t length) override {
    return readRegister(address, buffer, length);
  }
  VnxStatus write(std::uint32_t address, const void* data, std::uint32_t length) override {
    return writeRegister(address, data, length);
  }
  VnxStatus transferCommands(const I2CProgram& program, void* result, std::uint32_t length) override;

  // Without a configuration the controller of the bus has one for its slaves.
  void configureSequence(std::uint32_t index, const MVK_scm_channel* configuration);

  VnxStatus readRegister(std::uint32_t address, void* buffer, std::uint32_t length);
  VnxStatus writeRegister(std::uint32_t address, const void* data, std::uint32_t length);
  // What the list reads goes to `result`, which is zeroed on failure.
  VnxStatus transfer(QuarnSMBOperationList operations, void* result, std::uint32_t length);

  void startStreaming(std::uint32_t mode);  // lets the slave's pin trigger the sequence
  // Runs the list at each trigger and calls back every `mode` results, or after a bus error. `resultDepth` results are
  // kept.
  void setupStreaming(MVK_scm_callback completion, void* context, QuarnSMBOperationList operations, std::uint32_t mode,
                      std::uint32_t resultDepth, std::uint32_t trigger);
  void setStreamingEnabled(bool enabled);
  // Takes the oldest result, of the list that was set up; false when there is none. `time` is in ticks of the hub's
  // timebase.
  bool readStreamData(std::uint32_t index, QuarnSMBOperationList operations, void* out, std::uint32_t size,
                      std::uint64_t* time);
  void rearmSequence(std::uint32_t index);
  void stopSequence(std::uint32_t index);

  // The list as command words of an I2C controller. Returns their number.
  std::size_t encodeProgram(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                            std::span<std::uint32_t> out) const;

  const QuarnSMBDeviceConfig& config() const { return config_; }

 protected:
  SCMController* controller() const { return controller_; }
  QuarnSMBSequence* sequence(std::uint32_t index) const;  // null when there is none

 private:
  SCMController* controller_;
  std::span<QuarnSMBSequence> sequences_;
  QuarnSMBDeviceConfig config_;
};
