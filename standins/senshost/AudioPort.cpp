/*
 * Moves audio frames between the wire and the shim in timed steps. A register write ends in
 * schedule(), which starts a step if a sub-module is enabled. That step calls receive(), which
 * passes frames from source to the shim, or transmit(), which collects frames from the shim in
 * sent, and then schedules the next. With neither sub-module enabled the chain ends, until another
 * write starts it.
 */
#include "standins/senshost/AudioPort.h"

#include <array>
#include <bit>
#include <utility>

#include "sensfirm/Audio/ports/MCARegisters.h"

namespace senshost {
namespace {

using FrameBytes = std::array<std::uint8_t, sizeof(AudioPort::Frame)>;

// The firmware waits for room in the shim for a few frames' time only.
constexpr unsigned kReceptionsPerSecond = 1000;
// Each step sends 48,000 / 8,000 = 6 frames.
constexpr unsigned kTransmissionsPerSecond = 8000;
constexpr mca::SubModule kReceiver = mca::kReceivers[0];
constexpr mca::SubModule kTransmitter = mca::kTransmitters[0];

constexpr bool isControl(std::uint64_t offset) {
  return offset >= mca::kSyncControl && offset <= mca::kTransmitters[1].control && offset % 0x100 == 0;
}

}  // namespace

AudioPort::AudioPort(machine::Machine& machine, PowerManager& power, InterruptController& interrupts, unsigned instance,
                     ShimChannel& shim)
    : clock_(machine.clock), interrupts_(interrupts), line_(InterruptController::line(18 + 2 * instance)), shim_(shim) {
  constexpr PowerManager::Domain kDomains[] = {PowerManager::kFirstAudioPort, PowerManager::kSecondAudioPort};
  power.attach(kDomains[instance], mca::kWindows[instance].port, mca::kWindowBytes, *this);
  for (const std::uint64_t base : mca::kWindows[instance].fifos) machine.bus.attach(base, mca::kWindowBytes, fifo_);
}

std::uint64_t AudioPort::read(std::uint64_t offset, unsigned bytes) {
  return offset == mca::kInterruptStatus ? events_ : Cells::read(offset, bytes);
}

void AudioPort::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  // Writing a 1 clears that event, and a 0 leaves it pending.
  if (offset == mca::kInterruptStatus) events_ &= ~value;
  // A control register keeps 1 for the enabling value and 0 for any other, so isEnabled() needs
  // only a test for zero.
  Cells::write(offset, bytes, isControl(offset) ? value == mca::kEnable : value);
  updateLine();
  schedule();
}

bool AudioPort::isEnabled(std::uint32_t control) { return read(control, 4) && read(mca::kSyncControl, 4); }

void AudioPort::updateLine() { interrupts_.setLevel(line_, events_ & read(mca::kInterruptEnable, 4)); }

void AudioPort::schedule() {
  if (!isEnabled(kReceiver.control) && !isEnabled(kTransmitter.control)) return;
  // One step at most may be pending. Each register write gets here, and without the flag each
  // would start a chain of its own and speed up the audio.
  if (std::exchange(isScheduled_, true)) return;
  const unsigned steps = isEnabled(kTransmitter.control) ? kTransmissionsPerSecond : kReceptionsPerSecond;
  clock_.after(machine::Clock::kHz / steps, [this] {
    isScheduled_ = false;
    if (isEnabled(kReceiver.control) && shim_.read(mca::kShimReceiveEnabled, 4)) receive();
    if (isEnabled(kTransmitter.control) && shim_.read(mca::kShimTransmitEnabled, 4) && !stalled) transmit();
    schedule();
  });
}

void AudioPort::receive() {
  for (unsigned i = 0; i < kReceiveRate / kReceptionsPerSecond; ++i)
    for (const std::uint8_t byte : std::bit_cast<FrameBytes>(source())) shim_.give(byte);
}

// The data event tells that the shim has run empty.
void AudioPort::transmit() {
  for (unsigned i = 0; i < kTransmitRate / kTransmissionsPerSecond; ++i) {
    FrameBytes frame = {};
    for (std::uint8_t& byte : frame) {
      if (shim_.take(byte)) continue;
      // A missing byte ends the whole step: the unfinished frame isn't sent, and the event reaches
      // the interrupt line if it is enabled.
      events_ |= kTransmitter.dataEvent;
      return updateLine();
    }
    sent.push_back(std::bit_cast<Frame>(frame));
  }
}

}  // namespace senshost
