#pragma once

#include <deque>
#include <functional>
#include <optional>

#include "standins/senshost/InterruptController.h"

namespace senshost {

// The mailbox between the host and the sensor processor: a queue each way, and a set of registers for each side.
class Mailbox {
 public:
  struct Entry {
    std::uint64_t payload;
    std::uint32_t endpoint;
    bool operator==(const Entry&) const = default;
  };
  static constexpr std::size_t kCapacity = 16;

  Mailbox(machine::Machine& machine, InterruptController& interrupts);

  // The host's side. It hears of entries while it has its interrupt open.
  void listen();
  std::function<void()> onEntry;
  std::function<void()> onRoom;
  std::optional<Entry> receive();
  bool full() const { return queues_[kToFirmware].entries.size() == kCapacity; }
  void send(const Entry& entry);  // an entry too many is lost, and the firmware is told

 private:
  enum Direction : unsigned { kToFirmware, kToHost, kDirections };
  struct Queue {
    std::deque<Entry> entries;
    std::uint32_t errors = 0;
  };

  // One side's registers.
  class Registers : public machine::Device {
   public:
    Registers(Mailbox& mailbox) : mailbox_(mailbox) {}
    bool hasData(Direction direction) const;
    bool hasSpace(Direction direction) const;
    void mask(std::uint32_t sources) { masked_ |= sources; }
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

   private:
    static constexpr std::uint32_t kAllSources = 0x1111;

    Mailbox& mailbox_;
    std::uint32_t masked_ = kAllSources;
    bool enabled_[kDirections] = {};
    std::uint64_t firstWord_ = 0;  // of an entry that is being written
  };

  std::uint32_t status(Direction direction) const;
  void push(Direction direction, const Entry& entry);
  std::uint64_t pop(Direction direction);  // its second word
  void fail(Direction direction, std::uint32_t error);
  void update();

  InterruptController& interrupts_;
  Queue queues_[kDirections];
  Registers firmware_{*this};
  Registers host_{*this};
};

}  // namespace senshost
