#include "tests/standins/camhost/StandInFirmware.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "hardware/GenericTimer.h"
#include "hardware/Hw.h"
#include "interproc/BufferMessage.h"
#include "interproc/HostHandshake.h"

namespace StandInFirmware {
namespace {

constexpr std::uint64_t kController = 0x2'2B40'0000;
constexpr std::uint64_t kEvent = kController + 0x81c;
constexpr std::uint64_t kUnmask = kController + 0xa80;
constexpr std::uint64_t kDoorbellsIn = 0x2'2BAA'4A04;
constexpr std::uint64_t kDoorbellsOut = 0x2'2BAA'4A08;
constexpr std::uint32_t kTableBytes = 44864;
constexpr std::uint32_t kExtraHeap = 0x3b00000;

constexpr std::uint64_t shared(unsigned index) { return 0x2'2BAA'4100 + 4 * index; }

struct Ring {
  const char* name;
  std::uint32_t type;
  std::uint32_t group;
  std::uint32_t size;
  sRingEntry* entries = nullptr;
  std::uint32_t sent = 0;
  std::uint32_t received = 0;

  std::uint32_t flags() const { return sRingEntry::Flags(type); }

  void send(std::uint32_t address, std::uint32_t first, std::uint32_t second) {
    sRingEntry& entry = entries[sent++ % size];
    entry.first = first;
    entry.second = second;
    entry.word = address | (flags() ^ sRingEntry::kOwner);
    HwWrite32(kDoorbellsOut, 1u << group);
  }

  bool receive(sRingEntry& message) {
    sRingEntry& entry = entries[received % size];
    if ((entry.word ^ flags()) & sRingEntry::kOwner) return false;
    if (type != sChannelDescriptor::HostToFirmware && received == sent) return false;
    message = entry;
    message.word &= sRingEntry::kAddressMask;
    ++received;
    return true;
  }

  // Polls, as the firmware does before its interrupts are open.
  sRingEntry exchange(std::uint32_t address, std::uint32_t first, std::uint32_t second) {
    sRingEntry reply;
    send(address, first, second);
    while (!receive(reply)) HwRead32(shared(0));
    return reply;
  }
};

Ring rings[HostHandshake::kChannels];
Ring &terminal = rings[0], &io = rings[1], &buffersIn = rings[3], &buffersOut = rings[4], &memory = rings[5],
     &messages = rings[6];
std::uint32_t logSlots, notification, delivery;  // addresses of shared memory

template <typename Record>
Record* at(std::uint32_t address) {
  return reinterpret_cast<Record*>(std::uintptr_t{address});
}

std::uint32_t allocate(std::uint32_t size) {
  constexpr std::uint32_t kTag = 0x4d495343;  // "MISC"
  return memory.exchange(0, size, kTag).word;
}

void buildTable(std::uint32_t table) {
  const Ring described[] = {{"TERMINAL", 2, 0, 512}, {"IO", 0, 1, 8},       {"DEBUG", 0, 1, 8},
                            {"BUF_H2T", 0, 2, 64},   {"BUF_T2H", 1, 3, 64}, {"SHAREDMALLOC", 1, 3, 8},
                            {"IO_T2H", 1, 3, 8}};
  std::uint32_t address = table + sizeof(sChannelDescriptor) * HostHandshake::kChannels;
  for (unsigned i = 0; i < HostHandshake::kChannels; ++i) {
    Ring& ring = rings[i] = described[i];
    auto& descriptor = at<sChannelDescriptor>(table)[i];
    std::strcpy(descriptor.name, ring.name);
    descriptor.type = ring.type;
    descriptor.group = ring.group;
    descriptor.entries = ring.size;
    descriptor.ring = address;
    ring.entries = at<sRingEntry>(address);
    for (std::uint32_t k = 0; ring.type && k < ring.size; ++k) ring.entries[k].word = ring.flags();
    address += ring.size * sizeof(sRingEntry);
  }
}

void shakeHands() {
  const std::uint32_t offer[] = {HostHandshake::kChannels, kTableBytes, sizeof(sChannelDescriptor), kExtraHeap, 0};
  for (unsigned i = 0; i < std::size(offer); ++i) HwWrite32(shared(i), offer[i]);
  HwWrite32(shared(7), HostHandshake::kReadyWord);
  while (HwRead32(shared(7)) != HostHandshake::kAcknowledgement) {
  }
  const auto& information = *at<sBootInformation>(HwRead32(shared(0)));
  buildTable(information.channelMemory);
  HwWrite32(shared(0), information.channelMemory);
  HwWrite32(shared(7), HostHandshake::kReadyWord);
  while (HwRead32(shared(3)) != HostHandshake::kReadyWord) {
  }
  HwWrite32(shared(3), 0);
  logSlots = allocate(128 * 512);
  notification = allocate(12);
  delivery = allocate(sizeof(ffwInterProcMsg));
}

void log(const char* format, std::uint32_t value) {
  char* slot = at<char>(logSlots + 128 * (terminal.sent % 512));
  terminal.send(logSlots + 128 * (terminal.sent % 512), std::snprintf(slot, 128, format, value), 0);
}

std::uint32_t notify() {
  const std::uint64_t start = HwRead64(GenericTimer::kCounter);
  at<std::uint16_t>(notification)[2] = 0x0e00;
  messages.exchange(notification, 12, 12);
  return (HwRead64(GenericTimer::kCounter) - start) / 24;
}

void execute(const sRingEntry& message) {
  const std::uint16_t code = at<std::uint16_t>(message.word)[2];
  std::uint32_t& argument = at<std::uint32_t>(message.word)[2];
  at<std::uint16_t>(message.word)[3] = 0;
  if (code == Increment) ++argument;
  if (code == Log)
    for (std::uint32_t i = 0; i < argument; ++i) log("line %u\n", i);
  if (code == Allocate) argument = allocate(argument);
  if (code == Notify) argument = notify();
  if (code == Misbehave) messages.send(0xfffffff0, 64, 64);
  io.send(message.word, message.second, 0);
}

// Every lent buffer comes back at once, filled.
void deliver(const sRingEntry& message) {
  constexpr std::uint32_t kList = 1u << 28;
  auto& filled = *at<ffwInterProcMsg>(delivery);
  if (message.second & kList) {
    filled = *at<ffwInterProcMsg>(message.word);
  } else {
    filled = {};
    filled.buffers.count = 1;
    filled.buffers.descriptor[0] = {{message.word}, {}, 1, message.second, {message.first, 0}};
  }
  filled.kind = ffwInterProcMsg::kDelivery;
  buffersIn.send(message.second & kList ? message.word : 0, 0, 1u << 31);
  buffersOut.exchange(delivery, sizeof filled, 5 | kList);
}

}  // namespace

void run() {
  shakeHands();
  log("%u channels\n", HostHandshake::kChannels);
  HwWrite32(kUnmask, 0xf0);
  for (sRingEntry message;;) {
    HwWaitForInterrupt();
    while (HwRead32(kEvent)) HwWrite32(kDoorbellsIn, 0xf);
    HwWrite32(kUnmask, 0xf0);
    while (io.receive(message)) execute(message);
    while (buffersIn.receive(message)) deliver(message);
  }
}

}  // namespace StandInFirmware
