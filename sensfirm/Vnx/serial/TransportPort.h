#pragma once

#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/serial/LinkTransport.h"

// The two directions of a link transport, each on while somebody retains it. Everything but submit belongs to the run
// loop that the port is attached to.
class TransportPort {
 public:
  class Listener {
   public:
    virtual void received(const void* data, std::size_t length) = 0;
    virtual void finished(VnxStatus status) = 0;  // what was submitted
  };

  enum Parameter : std::uint32_t { kBaud = 0x2000000, kNoKeepAwake = 0x2000001 };

  constexpr TransportPort(std::uint32_t index, LinkTransport* transport, std::uint32_t baud)
      : index_(index), transport_(transport), baud_(baud) {}

  void attach(RunLoop* runLoop, Listener* listener);

  VnxStatus setParameter(std::uint32_t key, std::uint32_t value);
  VnxStatus getParameter(std::uint32_t key, std::uint32_t* value) const;
  // No link has parameters of other types.
  VnxStatus setExtendedParameter(std::uint32_t, const void*, std::uint32_t) { return VNX_ST_BAD_ARGUMENT; }
  VnxStatus getExtendedParameter(std::uint32_t, void*, std::uint32_t*) { return VNX_ST_BAD_ARGUMENT; }

  // One transfer at a time; the data must stay. With `fill` its first byte is sent `length` times.
  VnxStatus submit(const void* data, std::size_t length, bool fill);

  void retainPathA();  // receiving
  void powerDownA();
  void retainPathB();  // transmitting
  void powerDownB();   // ends what is under way with VNX_ST_ABORTED

  std::uint32_t index() const { return index_; }
  LinkTransport* transport() const { return transport_; }

 private:
  struct Path {
    std::uint32_t event;      // of the profiler
    std::uint32_t direction;  // likewise
    VnxStatus (LinkTransport::*start)();
    VnxStatus (LinkTransport::*stop)();
    std::uint8_t users = 0;
    std::uint8_t holds = 0;  // that keep the processor awake
  };

  static void signalSource(void* source);
  void restart();
  void retain(Path& path);
  void release(Path& path);
  bool powerDown(Path& path);
  void power(bool on);
  void setClock(std::uint32_t baud, std::uint32_t stopBits);

  void transmitStep();
  void finishRequest(VnxStatus status);
  void receiveStep();

  void log(std::uint32_t value, std::uint32_t argument) const;
  void logStatistics(const Path& path, const unsigned (&words)[3]) const;

  const std::uint32_t index_;
  LinkTransport* const transport_;
  Listener* listener_ = nullptr;

  std::uint32_t powerUsers_ = 0;
  Path receive_{60, 2, &LinkTransport::startReceive, &LinkTransport::stopReceive};
  Path transmit_{61, 1, &LinkTransport::startTransmit, &LinkTransport::stopTransmit};
  std::uint32_t baud_;
  std::uint32_t stopBits_ = 1;
  bool noKeepAwake_ = false;

  RunLoopEventSource transmitSource_;
  RunLoopEventSource receiveSource_;

  enum class Request : std::uint32_t { kNone, kClaimed, kUnderWay };
  std::atomic<Request> request_ = Request::kNone;
  bool fill_ = false;
  const std::uint8_t* data_ = nullptr;
  std::size_t left_ = 0;
};
