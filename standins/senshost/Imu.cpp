/*
 * Answers register accesses over SPI and, while a mode is on, measures on a timer. Each
 * measurement takes the counts, from the body if there is one, appends a frame to the FIFO and may
 * raise the line. The firmware starts this by writing the mode register, and empties the FIFO by
 * reading one register repeatedly.
 */
#include "standins/senshost/Imu.h"

namespace senshost {
namespace {

enum Register : std::uint8_t {
  kInterrupt = 21,
  kWatermark = 22,
  kMode = 23,
  kAccelRange = 25,
  kGyroRange = 27,
  kDecimation = 28,
  kFifo = 45
};

constexpr std::uint8_t kInterruptOn = 4;
constexpr std::uint8_t kFifoOn = 0x40;
constexpr std::uint8_t kAccelOnly = 0x10;
constexpr std::uint8_t kBoth = 0x20;
constexpr std::uint8_t kAccelDecimated = 0x40;
constexpr std::uint8_t kGyroDecimated = 0x80;

constexpr std::uint64_t kFastest = 1'250;  // microseconds
constexpr std::size_t kCapacity = 64;      // frames

struct Frame {
  std::uint8_t marker;
  std::uint8_t flags;
  std::uint8_t unused[4];
  Imu::Counts counts;
};
static_assert(sizeof(Frame) == 20);

}  // namespace

Imu::Imu(machine::Clock& clock, std::function<void()> raiseLine) : clock_(clock), raiseLine_(std::move(raiseLine)) {}

std::uint32_t Imu::exchange(std::uint32_t word) {
  constexpr std::uint8_t kReads = 0x80;
  // The first word after select() is the address, with bit 7 set for a read: 0x97 reads from
  // register 23. The words after it are data.
  if (!addressed_) {
    addressed_ = true;
    reads_ = word & kReads;
    address_ = word & ~kReads;
    return 0;
  }
  // The address moves on after each word, except at the FIFO, where a burst stays to read frame
  // after frame.
  const std::uint8_t address = address_ == kFifo ? kFifo : address_++ & 0x7f;
  if (reads_) return read(address);
  write(address, word);
  return 0;
}

void Imu::select() {
  addressed_ = false;
  // A new access starts again at the first byte of the oldest frame.
  frameBytesRead_ = 0;
}

// A frame that is read only in part stays, so a look at all registers does no harm.
std::uint8_t Imu::read(std::uint8_t address) {
  if (address != kFifo) return registers[address];
  if (fifo_.empty()) return 0;
  const std::uint8_t byte = fifo_[frameBytesRead_++];
  if (frameBytesRead_ == sizeof(Frame)) {
    fifo_.erase(fifo_.begin(), fifo_.begin() + sizeof(Frame));
    frameBytesRead_ = 0;
  }
  return byte;
}

void Imu::write(std::uint8_t address, std::uint8_t value) {
  const bool changes = registers[address] != value;
  registers[address] = value;
  if (address == kWatermark && !(value & kFifoOn)) fifo_.clear();
  // Writing the same mode again leaves the running period alone.
  if (address == kMode && changes) schedule();
}

void Imu::schedule() {
  clock_.cancel(timer_);
  const std::uint8_t mode = registers[kMode];
  if (!(mode & (kAccelOnly | kBoth))) return;
  // The low four bits double the period: 3 gives 1250 << 3 = 10000 microseconds.
  const std::uint64_t period = kFastest << (mode & 0x0f);
  timer_ = clock_.after(period * machine::Clock::kTicksPerMicrosecond, [this] {
    // The timer fires once, so each measurement has to arrange the next.
    schedule();
    measure();
  });
}

// Each step of a range's code halves the range.
void Imu::feelBody() {
  // A count is 1/1024 g at code 0 and 1/8192 g at code 3.
  const double perAccelCount = 1.0 / (1024 << (registers[kAccelRange] & 3));    // g
  const double perGyroCount = 1 / (16.4 * (1 << (registers[kGyroRange] & 3)));  // degrees per second
  const Vector acceleration = body->acceleration();
  const Vector rate = body->rate();
  for (std::size_t axis = 0; axis < 3; ++axis) {
    feels.accel[axis] = toCounts(acceleration[axis], perAccelCount);
    feels.gyro[axis] = toCounts(rate[axis], perGyroCount);
  }
}

void Imu::measure() {
  if (body) feelBody();
  const std::uint8_t mode = registers[kMode];
  const auto isDue = [&](std::uint8_t flag, unsigned shift) {
    // A decimated sensor with code 1 has factor 2 << 1 = 4 and is due in every fourth frame.
    const unsigned factor = mode & flag ? 2u << (registers[kDecimation] >> shift & 3) : 1;
    return measured_ % factor == 0;
  };
  const bool withAccel = isDue(kAccelDecimated, 4);
  const bool withGyro = mode & kBoth && isDue(kGyroDecimated, 0);
  // The frame holds the counts of both sensors regardless, and these bits tell which are due. Mode
  // 0x23, both sensors without decimation, gives 0x37.
  const auto flags = static_cast<std::uint8_t>((mode & 7) << 4 | withGyro << 2 | withAccel << 1 | 1);
  const Frame frame{marker, flags, {}, feels};
  ++measured_;

  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&frame);
  fifo_.insert(fifo_.end(), bytes, bytes + sizeof frame);
  // A full FIFO loses its oldest frame, and always by whole frames, as reading counts on a frame
  // at the front.
  if (fifo_.size() > kCapacity * sizeof frame) fifo_.erase(fifo_.begin(), fifo_.begin() + sizeof frame);
  const std::size_t wanted = registers[kWatermark] & 0x3f;
  // Raised again with each measurement while enough frames wait. A watermark register of 0x54 asks
  // for 20 frames, 400 bytes.
  if (registers[kInterrupt] & kInterruptOn && fifo_.size() >= wanted * sizeof frame) raiseLine_();
}

}  // namespace senshost
