#include "standins/camhost/PeerRing.h"

#include <cstring>

namespace camhost {
namespace {

constexpr std::uint32_t kItemBytes = PeerRing::kBytes - sizeof(IopRingHeader);

}  // namespace

PeerRing::PeerRing(SharedWindow& window)
    : window_(window), address_(window.allocate(kBytes, SharedWindow::kPageBytes)) {
  header().length = kItemBytes;
  header().version = IopRingHeader::kVersion;
}

bool PeerRing::write(const void* message, std::uint32_t length) {
  IopRingHeader& ring = header();
  const IopWriteStep step = IopNextWrite(kItemBytes, ring.readOffset, ring.writeOffset, length);
  if (!step.fits) return false;
  const bool isOlderFormat = ring.version >> 16 == IopRingHeader::kOlderFormat;
  const IopRingItem item{isOlderFormat ? length : 0, length, 0, 0};
  if (step.leavesHeader) std::memcpy(items() + ring.writeOffset, &item, sizeof item);
  std::memcpy(items() + step.at, &item, sizeof item);
  std::memcpy(items() + step.at + sizeof item, message, length);
  ring.writeOffset = step.next;
  return true;
}

std::optional<PeerRing::Message> PeerRing::read() {
  IopRingHeader& ring = header();
  const auto itemAt = [this](std::uint32_t offset) {
    IopRingItem item;
    std::memcpy(&item, items() + offset, sizeof item);
    return item;
  };
  const IopReadStep step = IopNextRead(kItemBytes, ring.readOffset, ring.writeOffset, IopRingHeader::kFormat, itemAt);
  if (!step.found) return std::nullopt;
  const std::uint8_t* payload = items() + step.at + sizeof(IopRingItem);
  ring.readOffset = step.next;
  return Message(payload, payload + step.length);
}

}  // namespace camhost
