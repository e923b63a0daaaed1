#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/bus/SequenceErrors.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"

class QuarnSMBDevice;

// One program of a bus sequencer, bound to a device. The first part is the device's, the rest belongs to the sequencer
// controller.
struct QuarnSMBSequence {
  static constexpr std::uint32_t kTriggerMode = 7;  // of the pin

  void init(std::uint16_t slaveAddress, std::uint16_t sequenceNumber, MVK_device* pins, std::uint16_t pin,
            QuarnSMBDevice* device, std::uint32_t pinMode = kTriggerMode);

  std::span<const std::uint32_t> programWords() const { return {program, programBytes / sizeof *program}; }

  QuarnSMBDevice* owner = nullptr;
  std::uint16_t busAddress = 0;         // 7 bits; the chip select on an SPI bus
  std::uint16_t number = 0;             // within the sequencer
  MVK_device* triggerDevice = nullptr;  // null: nothing but software starts the sequence
  std::uint16_t triggerPin = 0;
  std::uint32_t triggerMode = 0;

  SequenceErrors errors;
  MVK_scm_callback completion = nullptr;
  void* completionContext = nullptr;
  bool errorPending = false;  // until the next re-arm
  bool enabled = false;
  std::uint8_t wordBytes = 0;     // that a word of the program moves
  std::uint8_t elementBytes = 0;  // of a result

  std::uint32_t* program = nullptr;
  std::uint32_t* results = nullptr;
  std::size_t givenProgramBytes = 0;  // 0: the controller allocated the program
  std::size_t givenResultBytes = 0;   // ... and the results
  std::size_t programBytes = 0;

  // For a debugger.
  std::uint32_t resultsRead = 0;
  std::uint32_t lastSample[16] = {};
};
