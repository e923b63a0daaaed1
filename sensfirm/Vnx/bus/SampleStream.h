#pragma once

#include "sensfirm/Vnx/board/SensorWiring.h"
#include "sensfirm/Vnx/bus/QuarnSMBSequencedDevice.h"
#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"

class RunLoop;

// A sensor on one of the buses, whose samples the sequencer reads by itself. The driver's action then runs on its run
// loop: it calls readSample until nothing is left, and rearmStream.
class SampleStream : public QuarnSMBSequencedDevice {
 public:
  struct Setup {
    std::uint8_t address;  // of the first register
    std::uint16_t length;  // of a sample in bytes, up to 255
    std::uint32_t threshold = 1;
    std::uint32_t depth = 8;  // samples that are kept
    std::uint8_t trigger = 1;
  };

  SampleStream(MVK_device* bus, const SensorWiring::I2CSensor& wiring);

  void listen(RunLoop* runLoop, RunLoopEventSource::Action action, void* context);
  void stream(const Setup& setup);
  bool isSignalled() const { return source_.pending; }  // the action is about to run
  bool readSample(void* out, std::uint64_t* time);      // in microseconds

 private:
  RunLoopEventSource source_;
};
