/*
 * Gathers the words written to the request port into requests, runs them one at a time against the
 * slaves, and queues the answers for the host to read. write collects a request in incoming_,
 * requestEnd moves it to requests_, and update sets a timer that calls run. update also works out
 * the interrupt line, so it has to follow each change of the pending or enabled bits, the hold or
 * the queue.
 */
#include "standins/camhw/isp/SpmiMaster.h"

#include <algorithm>
#include <utility>

namespace camhw {
namespace {

enum Register : std::uint64_t {
  kReset = 0x08,
  kQueueStatus = 0x400,
  kRequestPort = 0x404,
  kResponsePort = 0x408,
  kEnabled = 0x420,
  kPending = 0x460,
  kFaultStatus = 0xD00,
  kFaultPort = 0xD04,
};

constexpr std::uint64_t kBlockBytes = 0x1000, kVectorBytes = 36;
constexpr std::uint32_t kWantsResponse = 1 << 14, kNotify = 1 << 15, kSlaveBits = 0xF00;
constexpr std::uint32_t kFull = 1 << 9, kEmpty = 1 << 24;
constexpr std::uint32_t kNoSlaveFault = 1u << 30 | 2 << 24;
constexpr std::size_t kQueueDepth = 64;
constexpr unsigned kResponseVector = 192, kFaultVector = 200;

constexpr std::uint64_t kMicrosecond = machine::Clock::kTicksPerMicrosecond;
constexpr std::uint64_t kPostedTicks = 2 * kMicrosecond, kAnsweredTicks = 25 * kMicrosecond;

bool isExtended(std::uint32_t word) { return (word & 0xFF) < 0x40; }
bool isLong(std::uint32_t word) { return (word & 0xF0) == 0x30; }
// Reads are the commands 0x20 to 0x2F, 0x38 to 0x3F and 0x60 to 0x6F.
bool isRead(std::uint32_t word) { return (word & 0xB0) == 0x20 || (word & 0xF8) == 0x38; }
// Extended commands hold their length less one in the low bits: 0x23 and 0x3B both move 4 bytes.
// The others move one.
unsigned lengthOf(std::uint32_t word) { return isExtended(word) ? (word & (isLong(word) ? 7 : 15)) + 1 : 1; }

std::uint32_t take(std::deque<std::uint32_t>& queue) {
  if (queue.empty()) return 0;
  const std::uint32_t word = queue.front();
  queue.pop_front();
  return word;
}

std::uint32_t statusOf(const std::deque<std::uint32_t>& queue, std::size_t maxShown) {
  // The count starts at bit 16 and is capped to stay within its field: 3 words give 0x30000.
  return queue.empty() ? kEmpty : std::min(queue.size(), maxShown) << 16;
}

}  // namespace

SpmiMaster::SpmiMaster(machine::Machine& machine, std::uint64_t base, InterruptLines lines)
    : clock_(machine.clock), lines_(std::move(lines)) {
  machine.bus.attach(base, kBlockBytes, *this);
}

void SpmiMaster::raise(unsigned vector) {
  // Vector 200 is bit 8 of word 6.
  pending_[vector / 32] |= 1u << vector % 32;
  update();
}

void SpmiMaster::hold(bool held) {
  held_ = held;
  update();
}

std::uint64_t SpmiMaster::read(std::uint64_t offset, unsigned bytes) {
  if (offset == kQueueStatus) {
    // A host that looks at the status has no more data to send, so a request that still waits for
    // some ends here.
    requestEnd();
    return statusOf(responses_, 0x7F) | (requests_.size() >= kQueueDepth ? kFull : 0);
  }
  if (offset == kResponsePort) return take(responses_);
  if (offset == kFaultStatus) return statusOf(faults_, 7);
  if (offset == kFaultPort) return take(faults_);
  // Offsets below the range wrap to huge unsigned values, so one comparison checks both ends.
  if (offset - kPending < kVectorBytes) return pending_[(offset - kPending) / 4];
  return Cells::read(offset, bytes);
}

// A register write looks like an extended write of one byte, but for the data word that does not come.
void SpmiMaster::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
  Cells::write(offset, bytes, value);
  if (offset == kReset) requests_.clear(), responses_.clear();
  if (offset - kEnabled < kVectorBytes) enabled_[(offset - kEnabled) / 4] = value;
  if (offset - kPending < kVectorBytes) pending_[(offset - kPending) / 4] &= ~value;
  if (offset == kRequestPort) {
    requestWords.push_back(value);
    incoming_.push_back(value);
    const std::uint32_t word = incoming_[0];
    // An extended write of 6 bytes needs (6 + 3) / 4 = 2 data words, so it is complete once
    // incoming_ holds 3 with the command. For command 0 a timer ends the wait if the data word
    // doesn't come.
    const std::size_t dataWords = isExtended(word) && !isRead(word) ? (lengthOf(word) + 3) / 4 : 0;
    if (incoming_.size() > dataWords)
      requestEnd();
    else if ((word & 0xFF) == 0)
      waitsForData_ = clock_.after(kAnsweredTicks, [this] { requestEnd(); });
  }
  update();
}

void SpmiMaster::requestEnd() {
  if (waitsForData_) clock_.cancel(*std::exchange(waitsForData_, std::nullopt));
  if (!incoming_.empty()) requests_.push_back(std::exchange(incoming_, {}));
  update();
}

void SpmiMaster::update() {
  bool raised = false;
  for (std::size_t i = 0; i < std::size(pending_); ++i) raised |= pending_[i] & enabled_[i];
  lines_(kLine, raised);

  // One timer runs at a time, which keeps the requests in order.
  if (running_ || held_ || requests_.empty()) return;
  running_ = true;
  clock_.after(requests_.front()[0] & kWantsResponse ? kAnsweredTicks : kPostedTicks, [this] {
    // A reset can empty the queue while the timer runs.
    if (!requests_.empty()) {
      const Request request = std::move(requests_.front());
      requests_.pop_front();
      run(request);
    }
    running_ = false;
    update();
  });
}

void SpmiMaster::run(const Request& request) {
  const std::uint32_t word = request[0];
  const auto found = slaves.find((word & kSlaveBits) >> 8);
  if (found == slaves.end()) {
    // The fault repeats the command's low 12 bits and its address byte, and is raised even if the
    // request asked for no interrupt.
    faults_.push_back(kNoSlaveFault | (word & 0xFF'0FFF));
    return raise(kFaultVector);
  }
  SpmiSlave& slave = *found->second;
  const std::uint16_t first = word >> 16 & (isLong(word) ? 0xFFFF : 0xFF);
  const auto numberOf = [&](unsigned byte) { return slave.isFifo(first) ? first : first + byte; };

  if (isRead(word)) {
    responses_.push_back((word & 0xFFF) | (isExtended(word) ? 0 : first));
    for (unsigned i = 0; i < lengthOf(word); ++i) {
      // Four bytes share a word, lowest first: byte 5 goes to bits 8-15 of the second data word.
      if (i % 4 == 0) responses_.push_back(0);
      responses_.back() |= std::uint32_t{slave.readRegister(numberOf(i))} << 8 * (i % 4);
    }
  } else if (request.size() > 1) {
    for (unsigned i = 0; i < lengthOf(word); ++i) slave.writeRegister(numberOf(i), request[1 + i / 4] >> 8 * (i % 4));
    responses_.push_back(word & 0xFFF);
  } else {
    // Without data words, the value is the top byte of the command word itself.
    slave.writeRegister(first, word >> 24);
    responses_.push_back((word & kSlaveBits) | (word & 0x80 ? 0x80 | word >> 24 : 0x40 | first));
  }
  // The response is queued before the interrupt, so that its handler finds it.
  if (word & kNotify) raise(kResponseVector);
}

}  // namespace camhw
