#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"

// A slave on one of the board's sensor buses, with the lists that its driver prepares.
class QuarnSMBSequencedDevice : public QuarnSMBDevice {
 public:
  static constexpr std::uint8_t kNoSequence = 255;

  struct StreamSetup {
    MVK_scm_callback completion;
    void* context;
    std::uint32_t resultDepth;
    std::uint8_t trigger;
    std::uint32_t mode;
  };

  // `bus` is a sequencer of the board, `address` has bit 0 clear. The pin tells that the slave has data.
  QuarnSMBSequencedDevice(MVK_device* bus, std::uint8_t address, std::uint8_t commandSequence,
                          std::uint8_t streamingSequence, std::uint8_t triggerPin);
  QuarnSMBSequencedDevice(const QuarnSMBSequencedDevice&) = delete;
  QuarnSMBSequencedDevice& operator=(const QuarnSMBSequencedDevice&) = delete;

  Kind busKind() override { return kI2CSequencer; }
  VnxStatus start() override;

  // Commands that run together; up to 16 operations. Data that they write must exist until then.
  void queue(const QuarnSMBOperation& operation) { commands_.append(operation); }
  VnxStatus runQueued(void* result) override;  // which has room for what they read

  void appendStreamRead(std::uint32_t address, std::uint16_t length);
  void startStream(const StreamSetup& setup);  // with the reads that were appended
  void enableStream() { setStreamingEnabled(true); }
  void disableStream() { setStreamingEnabled(false); }
  void rearmStream() { rearmSequence(kStreaming); }
  bool readStreamResult(void* out, std::uint64_t* time);  // `out` has room for the appended reads, at most 256 bytes

 private:
  class Bank {
   public:
    void append(const QuarnSMBOperation& operation);
    QuarnSMBOperationList take();  // the bank is empty then; the list is valid until the next append

   private:
    std::array<QuarnSMBOperation, 16> operations_;
    std::uint32_t count_ = 0;
  };

  QuarnSMBSequence sequences_[2];
  Bank commands_;
  Bank streaming_;
  QuarnSMBOperationList streamingList_;
};
