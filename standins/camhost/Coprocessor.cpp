#include "standins/camhost/Coprocessor.h"

namespace camhost {

Coprocessor::Coprocessor(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window)
    : machine_(machine), interrupts_(interrupts), toFirmware_(window), fromFirmware_(window) {
  machine.bus.attach(kDoorbell, sizeof(std::uint32_t), *this);
}

bool Coprocessor::send(const void* message, std::uint32_t length) {
  if (!toFirmware_.write(message, length)) return false;
  interrupts_.raise(kInterrupt);
  return true;
}

// It wakes after the firmware's access, not within it.
void Coprocessor::write(std::uint64_t, unsigned, std::uint64_t value) {
  if (value == kDoorbellValue) machine_.clock.after(0, [this] { receive(); });
}

void Coprocessor::receive() {
  while (const auto message = fromFirmware_.read()) {
    received.push_back(*message);
    if (answers) answer(received.back());
    if (listener) listener(received.back());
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
