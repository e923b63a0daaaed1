/*
 * Takes frames from a camera, or from memory, and delivers them to the job that a go word
 * describes. A go arms the interface, the next frame start moves the job to receiving_, and the
 * frame's end exposes the frame and passes it to deliver. That stores it, raises the status bits
 * and finishes the source. RawReplay joins at deliver, with a frame that it rebuilds from a stored
 * buffer.
 */
#include "standins/camhw/isp/SensorInterface.h"

#include <memory>
#include <utility>

#include "camfirm/drivers/FE/DmaRegisters.h"
#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/isp/PhasePixels.h"

namespace camhw {
namespace {

constexpr struct {
  std::uint32_t status;
  std::uint32_t outputDma;
  _eISPHWTq11DMAId thumbnailDma;
} kPorts[] = {{0x354, 0x7862C, kDmaSif0Thumbnail},
              {0x3B4, 0x78708, kDmaSif1Thumbnail},
              {0x410, 0x787E4, kDmaSif2Thumbnail},
              {0x428, 0x788C0, kDmaSif3Thumbnail}};

enum Status : std::uint32_t {
  kFrameStart = 1 << 2,
  kFrameEnd = 1 << 3,
  kWritten = 1 << 4,
  kThumbnailWritten = 1 << 14
};

eDataSource sourceOf(unsigned port) { return static_cast<eDataSource>(Number(eDataSource::SensorInterface0) + port); }

}  // namespace

SensorInterface::SensorInterface(machine::Machine& machine, TopLevel& top, IspTimers& timers, unsigned port,
                                 Camera& camera)
    : machine_(machine), top_(top), timers_(timers), port_(port), camera_(camera) {
  // A go without destinations disarms the interface, and a newer go replaces one that no frame has
  // taken up yet.
  top.onGo(sourceOf(port),
           [this](const TopLevel::Go& go) { armed_ = go.destinations ? std::optional(go) : std::nullopt; });
  camera.onFrameStart = [this] { start(); };
  camera.sensor.onFrameEnd = [this] { end(); };
}

// Taking the job out of armed_ lets the host arm the next frame while this one is still coming in.
// The stamp, the timers and the status don't depend on a job.
void SensorInterface::start() {
  // A frame whose end was lost goes on into the next one.
  if (armed_) receiving_ = std::exchange(armed_, std::nullopt);
  top_.stampFrame(port_);
  timers_.trigger(port_);
  top_.raise(kPorts[port_].status, kFrameStart);
}

void SensorInterface::end() {
  top_.raise(kPorts[port_].status, kFrameEnd);
  // The job is cleared as it is taken, so a second end without a new start delivers nothing.
  const std::optional<TopLevel::Go> go = std::exchange(receiving_, std::nullopt);
  if (!go) return;
  deliver(*go, camera_.expose());
}

void SensorInterface::deliver(const TopLevel::Go& go, const Frame& frame) {
  if (store(go, frame)) top_.raise(kPorts[port_].status, kWritten);
  // The thumbnail for highlight recovery stays empty.
  const ImagePort thumbnail(Bank(machine_, go.bank), DmaBlockOffset(kPorts[port_].thumbnailDma), ImagePort::kWrite);
  if (thumbnail.enabled) top_.raise(kPorts[port_].status, kThumbnailWritten);
  if (onFrame) onFrame(go, frame);
  // This comes last, after the memory is filled and onFrame has run. For a replayed frame the
  // source is the raw input, not this interface.
  top_.finish(go.source);
}

// The result tells whether the port is on, even if its address leads to no memory and nothing is
// stored.
bool SensorInterface::store(const TopLevel::Go& go, const Frame& frame) {
  const ImagePort output(Bank(machine_, go.bank), kPorts[port_].outputDma, ImagePort::kWrite);
  if (!output.enabled) return false;
  // This port has no size of its own: it writes whatever the sensor sends.
  if (auto* raw = reinterpret_cast<RawBuffer*>(machine_.memory.at(output.address, sizeof(RawBuffer)))) {
    raw->grid = frame.grid;
    raw->width = frame.width;
    raw->height = frame.height;
    raw->steps = frame.steps;
    raw->view = frame.view;
    raw->secondLight = static_cast<float>(frame.secondLight.value_or(0));
    // The phase values must be in place before the next call, which copies the whole buffer.
    storePhasePixels(*raw, frame);
    storeCompressedSecond(go, *raw, output.address);
  }
  return true;
}

// A compressed image begins with its lines' headers. A reader of the second exposure starts with the header of its
// first line.
void SensorInterface::storeCompressedSecond(const TopLevel::Go& go, const RawBuffer& first, std::uint32_t address) {
  const Bank bank(machine_, go.bank);
  const std::uint32_t port = kPorts[port_].outputDma;
  if (first.secondLight <= 0 || !(bank[port + DmaRegisters::kCompressionControl] & 1)) return;
  // The second exposure's headers follow those of the first: with a pitch of 16 bytes and 3000
  // lines, they begin 48000 bytes after the first's.
  const std::uint32_t headers = bank[port + DmaRegisters::kHeaderPitch] * first.height;
  auto* raw = reinterpret_cast<RawBuffer*>(machine_.memory.at(address + headers, sizeof(RawBuffer)));
  // With fewer header bytes than a RawBuffer has, the copy would overlap the first exposure.
  if (!raw || headers < sizeof(RawBuffer)) return;
  *raw = first;
  dim(raw->grid, first.secondLight);
  // The copy is itself the second exposure, so it must not announce another.
  raw->secondLight = 0;
}

// Raw input 0 is the engine's.
RawReplay::RawReplay(machine::Machine& machine, TopLevel& top, Engine& engine,
                     std::initializer_list<SensorInterface*> interfaces)
    : machine_(machine), top_(top), engine_(engine), interfaces_(interfaces) {
  for (const auto& [input, dma] : {std::pair{1, kDmaRawInput1}, {2, kDmaRawInput2}, {3, kDmaRawInput3}})
    top.onGo(RawInputSource(input), [this, dma](const TopLevel::Go& go) { run(go, dma); });
}

void RawReplay::run(const TopLevel::Go& go, _eISPHWTq11DMAId dma) {
  std::size_t port = 0;
  while (port < interfaces_.size() && !go.feeds(SensorOutputDestination(port))) ++port;
  if (port == interfaces_.size()) return engine_.start(go);

  constexpr std::uint64_t kReadTicks = machine::Clock::kHz / 1000;
  // The go word is copied into the callback, which outlives this call. The bank's registers are
  // read only when it runs.
  machine_.clock.after(kReadTicks, [this, go, dma, port] {
    const ImagePort input(Bank(machine_, go.bank), DmaBlockOffset(dma), ImagePort::kRead);
    const auto* raw = reinterpret_cast<const RawBuffer*>(input.memory(machine_, sizeof(RawBuffer)));
    // Without a buffer there is nothing to deliver, but the source must still be finished.
    if (!raw) return top_.finish(go.source);
    // Only the grid and the size are taken over. The other fields keep what a new Frame has.
    const auto frame = std::make_unique<Frame>();
    frame->grid = raw->grid;
    frame->width = raw->width;
    frame->height = raw->height;
    interfaces_[port]->deliver(go, *frame);
  });
}

}  // namespace camhw
