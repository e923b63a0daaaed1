/*
 * Connects a sequenced sensor to a run loop: the completion signals an event source, whose action
 * then fetches the samples. listen has to come before stream, which hands out that source.
 */
#include "sensfirm/Vnx/bus/SampleStream.h"

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

// The wiring holds the address in 7 bits; 0x29 becomes 0x52, with bit 0 clear.
SampleStream::SampleStream(MVK_device* bus, const SensorWiring::I2CSensor& wiring)
    : QuarnSMBSequencedDevice(bus, static_cast<std::uint8_t>(wiring.address << 1), wiring.commandSequence,
                              wiring.streamingSequence, wiring.dataPin) {}

void SampleStream::listen(RunLoop* runLoop, RunLoopEventSource::Action action, void* context) {
  source_.init(action, context);
  runLoop->addEventSource(&source_);
  source_.enable();
}

void SampleStream::stream(const Setup& setup) {
  appendStreamRead(setup.address, setup.length);
  // Runs in interrupt context, so it leaves the reading to the action.
  startStream({.completion = [](MVK_device*, std::uint32_t,
                                void* source) { static_cast<RunLoopEventSource*>(source)->signal(); },
               .context = &source_,
               .resultDepth = setup.depth,
               .trigger = setup.trigger,
               .mode = setup.threshold});
}

bool SampleStream::readSample(void* out, std::uint64_t* time) {
  std::uint64_t ticks;
  // On false, `*time` stays unwritten.
  if (!readStreamResult(out, &ticks)) return false;
  *time = Vnx_ticks_to_us(ticks);
  return true;
}
