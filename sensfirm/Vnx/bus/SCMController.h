#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/Vnx/bus/QuarnSMBOperation.h"
#include "sensfirm/Vnx/bus/QuarnSMBSequence.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_status.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"

// Called in interrupt context.
struct SCMCallback {
  MVK_scm_callback function = nullptr;
  void* context = nullptr;
};

// Runs the sequences of a bus sequencer: makes its programs out of lists of operations and takes their results apart. A
// list or a buffer that can't be right is a fault of the caller and stops the system; the outcome of a transfer is
// returned.
class SCMController {
 public:
  constexpr explicit SCMController(MVK_scm_device* sequencer) : sequencer_(sequencer) {}
  SCMController(const SCMController&) = delete;
  SCMController& operator=(const SCMController&) = delete;

  MVK_scm_device* sequencer() const { return sequencer_; }
  virtual BusDevice::Kind busKind() const = 0;

  virtual void configure(QuarnSMBSequence* sequence, const MVK_scm_channel* configuration) = 0;
  void release(QuarnSMBSequence* sequence);
  // Otherwise the controller allocates buffers with each start and frees them when the sequence stops.
  void attachBuffers(QuarnSMBSequence* sequence, std::span<std::uint32_t> program, std::span<std::uint32_t> results);

  // Runs the list and waits for it, for up to 50 ms. The result is zeroed on failure. Devices may share a sequence for
  // this, on threads of their own: they take turns.
  MVK_status transfer(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, void* result, std::uint32_t length);

  // The sequence then waits for run(), its trigger or its timer. The completion comes with every `threshold` samples;
  // except in the first form it comes after a bus error too. `samples` are kept.
  void startOnce(QuarnSMBSequence* sequence, SCMCallback completion, SCMCallback error,
                 QuarnSMBOperationList operations);
  void startOnce(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations);
  void startOnTrigger(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                      std::uint32_t threshold, std::uint32_t samples, std::uint32_t option);
  void startPeriodic(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                     std::uint32_t samples, std::uint64_t microseconds);
  void startPeriodic(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
                     std::uint32_t samples, std::uint32_t threshold, std::uint64_t microseconds);
  void stop(QuarnSMBSequence* sequence);

  MVK_status run(QuarnSMBSequence* sequence);             // once the run before is over, whose failure is an interrupt
  void enable(QuarnSMBSequence* sequence, bool enabled);  // takes effect with the next re-arm while an error is pending
  void armTrigger(QuarnSMBSequence* sequence, bool arm, std::uint32_t option);
  void armTriggerPin(QuarnSMBSequence* sequence, std::uint32_t option);  // the trigger and the pin that raises it

  // The oldest sample; false when there is none. `time` is in ticks of the hub's timebase and may be null.
  bool read(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, void* out, std::uint32_t length,
            std::uint64_t* time);
  void resetResults(QuarnSMBSequence* sequence, std::uint32_t* lost = nullptr);
  void rearm(QuarnSMBSequence* sequence);  // after the samples have been read; ends the state of error

  std::size_t resultBytes(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations, std::size_t samples,
                          bool stamped) const;

  // What the bus decides.
  virtual std::size_t programWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const = 0;
  virtual std::size_t resultWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const = 0;
  virtual void encode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                      std::span<std::uint32_t> out) const = 0;
  virtual void decode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                      std::span<const std::uint32_t> sample, std::span<std::uint8_t> out) const = 0;
  virtual void setErrorCallback(QuarnSMBSequence* sequence, SCMCallback error) = 0;

 protected:
  static constexpr std::size_t kStampWords = 2;  // of the time, before each sample

  // What the sequencer refuses was asked wrongly. An overrun is no refusal: only samples were lost.
  static void require(MVK_status status, int line, const char* file = "SCMController");

  void configureChannel(const QuarnSMBSequence& sequence, const MVK_scm_channel& channel, int line, const char* file);

 private:
  struct ErrorRecord {
    std::uint64_t time;  // microseconds
    std::uint32_t kind;
    std::uint32_t sequence;
    std::uint64_t detail;
  };

  static std::uint32_t recordError(MVK_device* sequencer, std::uint32_t sequence, void* controller, std::uint32_t kind,
                                   MVK_status status, std::uint64_t detail);
  static void completeWithError(MVK_device* sequencer, std::uint32_t number, void* sequence);

  void build(QuarnSMBSequence* sequence, SCMCallback completion, QuarnSMBOperationList operations,
             std::uint32_t threshold, std::uint32_t samples);
  void loadProgram(QuarnSMBSequence* sequence, QuarnSMBOperationList operations);
  void loadRing(QuarnSMBSequence* sequence, QuarnSMBOperationList operations, std::uint32_t samples);
  void reportErrors(QuarnSMBSequence* sequence, SCMCallback completion);
  void startTimer(QuarnSMBSequence* sequence, std::uint64_t microseconds, bool periodMode, int failureLine);
  static void freeBuffers(QuarnSMBSequence* sequence);
  MVK_lock* lockOf(const QuarnSMBSequence& sequence) { return &locks_[sequence.number % std::size(locks_)]; }

  MVK_scm_device* sequencer_;
  MVK_lock locks_[16];  // of the sequences

  // Of the whole sequencer, for a debugger.
  bool recordsErrors_ = false;
  std::uint8_t nextError_ = 0;
  std::uint32_t errorCount_ = 0;
  ErrorRecord errors_[10] = {};
};
