#pragma once

#include <cstring>
#include <deque>
#include <functional>

#include "interproc/MediaBusMessage.h"
#include "standins/camhost/InterruptController.h"
#include "standins/camhost/PeerRing.h"

namespace camhost {

// The neural-engine coprocessor's end of a media-bus endpoint. It lays out both rings, takes what the firmware writes
// when its doorbell is rung, and answers requests by itself.
class Coprocessor : public machine::Device {
 public:
  using Message = PeerRing::Message;

  static constexpr std::uint32_t kRingBytes = PeerRing::kBytes;
  static constexpr std::uint32_t kDoorbell = 0xF200'0000;
  static constexpr std::uint32_t kDoorbellValue = 1;
  static constexpr unsigned kInterrupt = 0x66;  // of the firmware, when there is a message for it
  static constexpr std::uint64_t kAcknowledge = 0x2'2B40'098C;
  static constexpr std::uint32_t kAcknowledgeValue = 0x40;

  Coprocessor(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window);

  std::uint32_t toFirmware() const { return toFirmware_.address(); }  // the rings' addresses
  std::uint32_t fromFirmware() const { return fromFirmware_.address(); }

  bool send(const void* message, std::uint32_t length);  // false: the ring is full
  template <typename Record>
  bool send(const Record& record) {
    return send(&record, sizeof record);
  }

  bool answers = true;
  std::function<void(const Message&)> listener;  // of all that is received
  std::deque<Message> received;                  // requests and responses

  std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void receive();
  void answer(Message message);

  machine::Machine& machine_;
  InterruptController& interrupts_;
  PeerRing toFirmware_;
  PeerRing fromFirmware_;
};

}  // namespace camhost
