#include "standins/camhost/Coprocessor.h"

namespace camhost {

Coprocessor::Coprocessor(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window)
    : machine_(machine),
      interrupts_(interrupts),
      window_(window),
      toFirmware_(layOutRing()),
      fromFirmware_(layOutRing()) {
  machine.bus.attach(kDoorbell, sizeof(std::uint32_t), *this);
}

std::uint32_t Coprocessor::layOutRing() {
  const std::uint32_t ring = window_.allocate(kRingBytes, SharedWindow::kPageBytes);
  header(ring).length = kRingBytes - sizeof(IopRingHeader);
  header(ring).version = IopRingHeader::kVersion;
  return ring;
}

bool Coprocessor::send(const void* message, std::uint32_t length) {
  IopRingHeader& ring = header(toFirmware_);
  const IopWriteStep step = IopNextWrite(ring.length, ring.readOffset, ring.writeOffset, length);
  if (!step.fits) return false;
  const IopRingItem item{0, length, 0, 0};
  std::uint8_t* items = area(toFirmware_);
  if (step.leavesHeader) std::memcpy(items + ring.writeOffset, &item, sizeof item);
  std::memcpy(items + step.at, &item, sizeof item);
  std::memcpy(items + step.at + sizeof item, message, length);
  ring.writeOffset = step.next;
  interrupts_.raise(kInterrupt);
  return true;
}

// It wakes after the firmware's access, not within it.
void Coprocessor::write(std::uint64_t, unsigned, std::uint64_t value) {
  if (value == kDoorbellValue) machine_.clock.after(0, [this] { receive(); });
}

void Coprocessor::receive() {
  IopRingHeader& ring = header(fromFirmware_);
  const std::uint8_t* items = area(fromFirmware_);
  const auto itemAt = [&](std::uint32_t offset) {
    IopRingItem item;
    std::memcpy(&item, items + offset, sizeof item);
    return item;
  };
  for (;;) {
    const IopReadStep step =
        IopNextRead(ring.length, ring.readOffset, ring.writeOffset, IopRingHeader::kFormat, itemAt);
    if (!step.found) return;
    const std::uint8_t* payload = items + step.at + sizeof(IopRingItem);
    received.emplace_back(payload, payload + step.length);
    ring.readOffset = step.next;
    if (answers) answer(received.back());
  }
}

void Coprocessor::answer(Message message) {
  sMediaBusHeader header;
  std::memcpy(&header, message.data(), sizeof header);
  if (header.isResponse || header.identifier == sMediaBusHeader::kNoResponse) return;
  header.isResponse = 1;
  std::memcpy(message.data(), &header, sizeof header);
  send(message.data(), static_cast<std::uint32_t>(message.size()));
}

}  // namespace camhost
