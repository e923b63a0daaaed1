#pragma once

#include "sensfirm/Vnx/serial/LinkTransport.h"
#include "sensfirm/Vnx/serial/ReceiveRing.h"

// The link to the touch controller: its port's interrupts move the bytes.
class TouchLinkTransport : public LinkTransport {
 public:
  using LinkTransport::LinkTransport;

  VnxStatus open() override;
  void statistics(Statistics* out) const override { *out = record_; }
  VnxStatus secondPower(bool on) override;
  VnxStatus startTransmit() override;
  VnxStatus stopTransmit() override;
  VnxStatus write(const void* data, std::size_t* length, bool fill) override;
  VnxStatus startReceive() override;
  VnxStatus stopReceive() override;
  VnxStatus read(void* out, std::size_t* length) override;

 private:
  // Words of the statistics. The pairs count twice; the second word begins anew when its direction starts.
  enum Word : unsigned {
    kReceiveStarts = 0,
    kTransmitStarts = 1,
    kRead = 2,
    kPasses = 4,
    kMoved = 6,
    kWritten = 8,
    kDiscards = 10,
    kUnused = 12,
    kErrors = 14,
    kBreaks = 16,
  };

  static void onReceived(void* transport);
  static void onBreak(void* transport);
  static void onError(void* transport, std::uint32_t error);
  bool fillRing();
  bool discard();
  std::size_t receive(void* out, std::size_t room) const;

  void count(Word word, std::size_t amount = 1);
  void beginAnew(Word word) { record_.words[word + 1] = 0; }
  void log(std::uint32_t event, bool start) const;

  ReceiveRing ring_;
  Statistics record_ = {};
};
