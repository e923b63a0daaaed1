/*
 * Answers the firmware's ready words in register 7 by moving through three steps: it hands over a
 * boot block in shared memory, opens the channels from the table the firmware points to, then
 * reports itself ready. next_ tells which step is due. Register 0 carries the block's address one
 * way and later the table's address the other way.
 */
#include "standins/camhost/Handshake.h"

#include <array>
#include <bit>
#include <cstring>

namespace camhost {
namespace {

constexpr std::uint32_t kPlatform = 194;

}  // namespace

Handshake::Handshake(machine::Machine& machine, HostPort& port, SharedWindow& window, HostChannels& channels,
                     LogBufferReader& logBuffer)
    : machine_(machine), port_(port), window_(window), channels_(channels), logBuffer_(logBuffer) {
  port.onSharedWrite = [this](unsigned index, std::uint32_t value) {
    if (started_ && index == kReady && value == HostHandshake::kReadyWord)
      machine_.clock.after(0, [this] { firmwareIsReady(); });
  };
}

void Handshake::start() {
  started_ = true;
  // The write handler ignores a ready word that comes before the start, so the register is looked
  // at once here.
  if (port_.shared(kReady) == HostHandshake::kReadyWord) firmwareIsReady();
}

void Handshake::reset() {
  next_ = Information;
  channels_.close();
}

void Handshake::firmwareIsReady() {
  if (next_ == Information) return giveInformation();
  // There is no return here: openChannels sets next_ to Ready, so the same ready word also leads
  // to finish.
  if (next_ == Channels) openChannels();
  if (next_ == Ready) finish();
}

void Handshake::giveInformation() {
  const std::vector<std::uint32_t> block = information();
  const std::uint32_t address = window_.allocate(4 * block.size(), SharedWindow::kPageBytes);
  if (!address) return channels_.complain("no shared memory is left for the firmware's start");
  std::memcpy(window_.at(address, 4 * block.size()), block.data(), 4 * block.size());
  // Read back from the finished block, so that replaced log words count here too.
  const auto& written = *window_.at<sBootInformation>(address);
  logBuffer_.watch(written.logBuffer, written.logBufferSize, written.logSlotSize);
  port_.setShared(kAddress, address);
  port_.setShared(kReady, HostHandshake::kAcknowledgement);
  next_ = Channels;
}

void Handshake::openChannels() {
  channels_.open(port_.shared(kAddress));
  next_ = Ready;
}

void Handshake::finish() {
  port_.setShared(kHostReady, HostHandshake::kReadyWord);
  next_ = Done;
}

// The firmware gets the memory that it asked for in the registers.
std::vector<std::uint32_t> Handshake::information() {
  sBootInformation usual{};
  usual.windowBase = SharedWindow::kBase;
  usual.windowSize = SharedWindow::kSize;
  usual.platform = kPlatform;
  usual.channelMemorySize = port_.shared(kTableSize);
  usual.channelMemory = window_.allocate(usual.channelMemorySize, SharedWindow::kPageBytes);
  // Register 3 has to be read before finish overwrites it with the ready word.
  usual.extraHeapSize = port_.shared(kHostReady);
  usual.extraHeapBase = window_.allocate(usual.extraHeapSize, SharedWindow::kPageBytes);
  usual.arguments = arguments.size();

  const auto block = std::bit_cast<std::array<std::uint32_t, HostHandshake::kBootWords>>(usual);
  std::vector<std::uint32_t> result(block.begin(), block.end());
  // at() throws for an index beyond the fixed words. The arguments are appended afterwards, so no
  // replacement can reach them.
  for (const auto& [index, word] : words) result.at(index) = word;
  result.insert(result.end(), arguments.begin(), arguments.end());
  return result;
}

}  // namespace camhost
