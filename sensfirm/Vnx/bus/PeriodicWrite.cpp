/*
 * Keeps one sequence writing a register at an interval and empties its result ring from a run
 * loop. The sequencer's callback only signals source_, and the run loop then calls takeResults.
 * Call attach before start, since the callback needs an initialised source.
 */
#include "sensfirm/Vnx/bus/PeriodicWrite.h"

#include "sensfirm/Vnx/board/TargetConfig.h"
#include "sensfirm/Vnx/bus/SCMController.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"

PeriodicWrite::PeriodicWrite(MVK_device* bus, const SensorWiring::I2CSensor& wiring, QuarnSMBDevice* slave)
    : controller_(TargetConfig::shared()->sequencerController(bus)) {
  sequence_.init(wiring.address, wiring.periodicSequence, nullptr, 0, slave);
}

void PeriodicWrite::attach(RunLoop* runLoop) {
  source_.init(methodAction<&PeriodicWrite::takeResults>, this);
  runLoop->addEventSource(&source_);
  source_.enable();
}

void PeriodicWrite::start(std::uint8_t address, std::uint8_t value, std::uint32_t interval) {
  constexpr std::uint32_t kResults = 8;
  // Kept in a member because takeResults passes the same list to read long after start has
  // returned.
  operations_ = {QuarnSMBOperation::writeRegister(address), QuarnSMBOperation::writeByte(value)};
  controller_->configure(&sequence_, nullptr);
  const auto signal = [](MVK_device*, std::uint32_t, void* source) {
    static_cast<RunLoopEventSource*>(source)->signal();
  };
  controller_->startPeriodic(&sequence_, {signal, &source_}, operations_, kResults, interval);
}

void PeriodicWrite::stop() {
  if (sequence_.enabled) controller_->stop(&sequence_);
}

// They are only time stamps, but the sequencer needs the room.
void PeriodicWrite::takeResults() {
  // A signal raised before stop may be handled after it, when the results are already freed.
  if (!sequence_.enabled) return;
  while (controller_->read(&sequence_, operations_, nullptr, 0, nullptr)) {
  }
  controller_->rearm(&sequence_);
}
