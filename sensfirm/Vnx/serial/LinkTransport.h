#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/drivers/MVK_uart.h"

// Moves the bytes of a serial link: a port with its power and two signal lines. Links differ in how they use their
// port.
class LinkTransport {
 public:
  enum CallbackKind : unsigned { kLineError, kBreak, kReceived, kWritable, kAttention, kCallbacks };
  using CallbackFunction = void (*)(void* context);  // runs in interrupt context

  enum Line : unsigned { kAttentionLine = 0, kSecondLine = 1 };
  enum LineKind : std::uint32_t {  // configuration words of the pin
    kLineOff = 10,
    kLineFunction = 7,
    kLineRisingEdge = 4,  // the edges are for the attention line, and reported once
    kLineFallingEdge = 5,
    kLineLow = 1,
    kLineHigh = 0x101,
  };
  enum Pull : std::uint32_t { kNoPull = 0, kPull1 = 0x200, kPull2 = 0x400, kKeepPull = 0x800 };

  struct Wiring {
    std::uint16_t secondPin;
    std::uint16_t attentionPin;
    std::uint32_t powerDomain;
    MVK_uart_device* port;
  };

  struct Statistics {
    std::uint32_t words[20];
  };
  static constexpr unsigned kAttentions = 18;  // the word of Statistics, and the next one

  explicit constexpr LinkTransport(const Wiring& wiring) : wiring_(wiring) {}
  LinkTransport(const LinkTransport&) = delete;
  LinkTransport& operator=(const LinkTransport&) = delete;

  virtual VnxStatus open() = 0;
  void registerCallback(CallbackKind kind, CallbackFunction function, void* context);
  void setIndex(std::uint32_t index) { index_ = index; }
  std::uint8_t state() const { return state_; }
  virtual void statistics(Statistics* out) const { *out = {}; }
  void configureLine(Line line, LineKind kind, Pull pull);
  virtual void setClock(std::uint32_t baud, std::uint32_t stopBits);
  virtual void power(bool on);
  virtual VnxStatus secondPower(bool /*on*/) { return VNX_ST_OK; }  // while the port has power

  virtual VnxStatus startTransmit() = 0;
  virtual VnxStatus stopTransmit() = 0;
  // `length` becomes the number of bytes taken. To fill sends the first byte that many times.
  virtual VnxStatus write(const void* data, std::size_t* length, bool fill) = 0;
  virtual VnxStatus startReceive() = 0;
  virtual VnxStatus stopReceive() = 0;
  virtual VnxStatus read(void* out, std::size_t* length) = 0;

 protected:
  struct Callback {
    CallbackFunction function;
    void* context;
  };

  static void deviceControl36(MVK_device* port, std::int64_t timeout);  // sends what is queued; microseconds
  MVK_status control(std::uint32_t function, MVK_argument first = {}, MVK_argument second = {}) const;
  const Callback& callback(CallbackKind kind) const { return callbacks_[kind]; }
  void call(CallbackKind kind) const;
  MVK_uart_device* port() const { return wiring_.port; }

  std::uint32_t index_ = 0;
  std::uint8_t state_ = 0;
  Statistics* statistics_ = nullptr;

 private:
  static void onAttention(void* transport);

  const Wiring wiring_;
  bool armed_ = false;  // the attention line's interrupt
  Callback callbacks_[kCallbacks] = {};
};
