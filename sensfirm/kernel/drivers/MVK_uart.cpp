/*
 * Sets up a serial port, changes its settings while it runs and carries them over a suspend.
 * Requests come in through control, which deals with the life cycle and hands other functions to
 * configure; what configure has no case for ends in set_option and its table. Fields are changed
 * through _mvk_uart_change, so that the rest of a register keeps what other calls have set. A port
 * must be opened before a rate is set, because reset fills in the oversampling that set_baud
 * divides by.
 */
#include "sensfirm/kernel/drivers/MVK_uart.h"

#include <iterator>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/drivers/MVK_uart_parts.h"

namespace {

constexpr std::uint64_t kLine = 0x00;
constexpr std::uint64_t kModem = 0x0c;
constexpr std::uint64_t kOtherStatus = 0x3c;

constexpr std::uint32_t kEightBits = 3;
constexpr std::uint32_t kTwoStopBits = 1u << 2;

// The control register.
constexpr std::uint32_t kReceiveMode = 3u << 0;
constexpr std::uint32_t kTransmitMode = 3u << 2;
constexpr std::uint32_t kRequest = 1u << 4;
constexpr std::uint32_t kBit10 = 1u << 10;
constexpr std::uint32_t kInterrupts = 0xfu << 11;
constexpr std::uint32_t kDmaOption = 1u << 21;

constexpr std::uint32_t kResetReceived = 1u << 1;
constexpr std::uint32_t kResetQueued = 1u << 2;
constexpr std::uint32_t kReceiveLevels = 3u << 4;  // a quarter of the level, less 1
constexpr std::uint32_t kFlowControl = 1u << 4;
constexpr std::uint32_t kRequestToSend = 1u << 0;

constexpr std::uint32_t kDefaultOversampling = 13;

// In the order of restoring.
constexpr std::uint64_t kSavedRegisters[] = {
    _MVK_UART_DIVISOR, _MVK_UART_ADJUSTMENTS[0], _MVK_UART_ADJUSTMENTS[1], kLine, _MVK_UART_FIFO_CONTROL, kModem,
    _MVK_UART_CONTROL};

// Options that a non-zero argument switches on.
struct Option {
  std::uint32_t function;
  std::uint64_t offset;
  std::uint32_t field;
  std::uint32_t on;
};
// Each mode has two bits, of which an option sets the lower, while set_trigger sets both for DMA.
// The whole field is cleared first, so either choice replaces the other.
constexpr Option kOptions[] = {
    {MVK_UART_RECEIVE_MODE, _MVK_UART_CONTROL, kReceiveMode, 1u << 0},
    {MVK_UART_TRANSMIT_MODE, _MVK_UART_CONTROL, kTransmitMode, 1u << 2},
    {MVK_UART_CONTROL_BIT_5, _MVK_UART_CONTROL, 1u << 5, 1u << 5},
    {MVK_UART_LINE_BIT_8, kLine, 1u << 8, 1u << 8},
};

// Switching on leaves kRequestToSend as it is, but switching off clears that bit too.
void set_flow_control(const MVK_device* self, bool on) {
  if (on)
    _mvk_uart_change(self, kModem, 0, kFlowControl);
  else
    _mvk_uart_change(self, kModem, kFlowControl | kRequestToSend, 0);
}

// Switching on also sets both reset bits, even when the FIFO is on already, so do it only when no
// waiting bytes are needed.
void set_fifo(const MVK_device* self, bool on) {
  if (on)
    _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, 0, _MVK_UART_FIFO_ON | kResetReceived | kResetQueued);
  else
    _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, _MVK_UART_FIFO_ON, 0);
}

// Others rely on the null pointer: resume then answers MVK_ST_NOT_READY, and suspend allocates a
// new buffer.
void forget_registers(MVK_uart_device* self) {
  MVK_free(self->saved_regs);
  self->saved_regs = nullptr;
}

// Leaves the baud rate and the receive mode as they are; the user has to choose both.
MVK_status reset(MVK_uart_device* self) {
  if (self->irq) {
    // The handler has to be in place before the line is enabled, as an interrupt may come at once.
    MVK_interrupt_set_handler(self->irq, _mvk_uart_on_interrupt, self);
    MVK_interrupt_enable(self->irq);
  }
  if (!self->oversampling) self->oversampling = kDefaultOversampling;
  // Values from before the reset must not come back with a later resume.
  forget_registers(self);
  _mvk_uart_change(self, kLine, 0, kEightBits);
  if (self->control_bit10) _mvk_uart_change(self, _MVK_UART_CONTROL, 0, kBit10);
  set_fifo(self, true);
  _mvk_uart_change(self, _MVK_UART_CONTROL, kTransmitMode, 1u << 2);
  set_flow_control(self, false);
  return MVK_ST_OK;
}

MVK_status open(MVK_uart_device* self) {
  // Read before mapping, so that a port which was mapped already keeps its semaphore and is only
  // reset.
  const bool opened = self->flags & MVK_DEV_MAPPED;
  MVK_status status = MVK_dev_map(self);
  if (status == MVK_ST_OK && !opened) status = MVK_semaphore_init(&self->drained);
  return status == MVK_ST_OK ? reset(self) : status;
}

MVK_status stop(MVK_uart_device* self) {
  if (self->irq) {
    // The line goes off first, so that no interrupt finds the handler gone.
    MVK_interrupt_disable(self->irq);
    MVK_interrupt_set_handler(self->irq, nullptr, nullptr);
  }
  forget_registers(self);
  return MVK_ST_OK;
}

// Drops what was received but lets the transmitter finish. There is no time limit: it returns only
// when the hardware reports that everything is sent.
void quiesce(const MVK_device* self) {
  _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, 0, kResetReceived);
  _mvk_uart_change(self, _MVK_UART_CONTROL, kReceiveMode, 0);
  const bool sends = MVK_read32(self, _MVK_UART_CONTROL) & kTransmitMode;  // or what is queued stays
  while (sends && _mvk_uart_has_fifo(self) && _mvk_uart_queued(self)) {
  }
  // An empty FIFO is not enough, as its last byte may still be on its way out.
  while (sends && !(MVK_read32(self, _MVK_UART_STATUS) & _MVK_UART_TRANSMITTER_EMPTY)) {
  }
  // This comes last because the transmitter has to stay on during both waits.
  _mvk_uart_change(self, _MVK_UART_CONTROL, kTransmitMode | kInterrupts, 0);
}

// The buffer outlives resume and serves the next suspend again; reset and stop free it.
MVK_status suspend(MVK_uart_device* self) {
  if (!(self->flags & MVK_DEV_MAPPED)) return MVK_ST_NO_DEVICE;
  if (!self->saved_regs)
    self->saved_regs = static_cast<std::uint32_t*>(MVK_malloc(sizeof(std::uint32_t[std::size(kSavedRegisters)])));
  if (!self->saved_regs) return MVK_ST_NO_MEMORY;
  // Saved before quiesce, which clears the modes and interrupt bits that resume has to bring back.
  for (std::size_t i = 0; i < std::size(kSavedRegisters); ++i)
    self->saved_regs[i] = MVK_read32(self, kSavedRegisters[i]);
  quiesce(self);
  return MVK_ST_OK;
}

MVK_status resume(const MVK_uart_device* self) {
  if (!(self->flags & MVK_DEV_MAPPED)) return MVK_ST_NO_DEVICE;
  if (!self->saved_regs) return MVK_ST_NOT_READY;
  // The control register comes last, so the directions and interrupts start again only when the
  // rate, line, FIFO and modem settings are back.
  for (std::size_t i = 0; i < std::size(kSavedRegisters); ++i)
    MVK_write32(self, kSavedRegisters[i], self->saved_regs[i]);
  return MVK_ST_OK;
}

// Picks the divisor whose rate lies nearest to the one asked for. With 24 MHz, 115200 baud and 13
// samples a bit, 16 gives 115384, which is off by 184, while 17 would be off by 6603. So 16 stays,
// and the divisor register gets 0x3000f.
MVK_status set_baud(MVK_device* device, std::uint32_t baud) {
  constexpr std::uint32_t kFast = 1'000'000;          // from here on a bit is sampled less often
  constexpr std::uint32_t kAdjustedBaud = 1'250'000;  // with its own oversampling, which needs an adjustment
  constexpr std::uint32_t kAdjustment = 209100;
  constexpr std::int64_t kMostDivisor = 0x10000;
  const MVK_uart_device* self = _mvk_uart(device);
  if (!baud) return MVK_ST_BAD_ARGUMENT;

  // A port with an oversampling of its own gets no adjustment and treats this rate like the others
  // from kFast on.
  const bool adjusted = self->oversampling == kDefaultOversampling && baud == kAdjustedBaud;
  const std::int64_t samples = adjusted ? 10 : baud >= kFast ? 4 : self->oversampling;
  const std::int64_t clock = self->clock_hz;
  // When the product is above the clock, the quotient would be 0, and the next line divides by it;
  // hence the 1.
  std::int64_t divisor = samples * baud > clock ? 1 : clock / (samples * baud);
  // Division rounds down, so the next divisor may be closer. For 1250000 baud with 10 samples, 1
  // gives 2400000 and 2 gives 1200000, so 2 is taken.
  if (baud - clock / (samples * (divisor + 1)) < clock / (samples * divisor) - baud) ++divisor;
  // The register holds the divisor less 1 in 16 bits. The check comes before the writes, so a
  // refused rate leaves the port as it was.
  if (divisor > kMostDivisor) return MVK_ST_BAD_ARGUMENT;

  for (const std::uint64_t offset : _MVK_UART_ADJUSTMENTS) MVK_write32(self, offset, adjusted ? kAdjustment : 0);
  MVK_write32(self, _MVK_UART_DIVISOR, (16 - samples) << 16 | (divisor - 1));
  return MVK_ST_OK;
}

// The argument has the level where the FIFO register has it.
MVK_status set_trigger(const MVK_device* self, std::uint32_t trigger, std::uint32_t levels, std::uint32_t mode) {
  // For transmitting, 0x81 puts 2 into the level field and, through MVK_UART_BY_DMA, sets both
  // mode bits. Without that bit the direction goes off, whatever the level.
  _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, levels, trigger & levels);
  const std::uint32_t option = trigger & MVK_UART_DMA_OPTION ? kDmaOption : 0;
  // Both directions share kDmaOption, so the later call decides it for both.
  _mvk_uart_change(self, _MVK_UART_CONTROL, mode | kDmaOption, (trigger & MVK_UART_BY_DMA ? mode : 0) | option);
  return MVK_ST_OK;
}

// Turns a level in bytes into the number in the field. A receive level of 16 with a least of 4
// gives (16 - 4) / 4 = 3; a transmit level of 8 with a least of 0 gives 2.
MVK_status set_level(const MVK_device* self, std::uint32_t level, std::uint32_t least, std::uint32_t levels,
                     std::uint32_t* previous) {
  constexpr std::uint32_t kStep = 4;
  // The lowest bit of the mask, 16 for receiving and 64 for transmitting. Multiplying by it moves
  // a number into the field, dividing takes it out.
  const std::uint32_t unit = levels & -levels;
  if (level < least || level > least + 3 * kStep || level % kStep) return MVK_ST_BAD_ARGUMENT;
  if (previous) *previous = (MVK_read32(self, _MVK_UART_FIFO_CONTROL) & levels) / unit * kStep + least;
  _mvk_uart_change(self, _MVK_UART_FIFO_CONTROL, levels, (level - least) / kStep * unit);
  return MVK_ST_OK;
}

MVK_status request(const MVK_device* self, bool wanted) {
  if (!wanted) return MVK_ST_OK;
  // A bit that still reads as set belongs to the last request, so the caller has to try again
  // later.
  if (MVK_read32(self, _MVK_UART_CONTROL) & kRequest) return MVK_ST_NOT_READY;
  _mvk_uart_change(self, _MVK_UART_CONTROL, 0, kRequest);
  return MVK_ST_OK;
}

MVK_status answer(MVK_argument out, std::uint32_t value) {
  *out.as<std::uint32_t*>() = value;
  return MVK_ST_OK;
}

// A function number that is not in the table is unknown to the whole driver and gets
// MVK_ST_BAD_FUNCTION.
MVK_status set_option(const MVK_device* self, std::uint32_t function, bool on) {
  for (const Option& option : kOptions) {
    if (option.function != function) continue;
    _mvk_uart_change(self, option.offset, option.field, on ? option.on : 0);
    return MVK_ST_OK;
  }
  return MVK_ST_BAD_FUNCTION;
}

MVK_status configure(MVK_uart_device* self, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  // For MVK_UART_DRAIN and the callbacks the argument is a pointer, which those cases take from
  // argument itself.
  const auto value = argument.as<std::uint32_t>();
  switch (function) {
    case MVK_UART_READ_STATUS:
      return answer(out, MVK_read32(self, kOtherStatus));
    case MVK_UART_RECEIVED:
      return answer(out, _mvk_uart_received(self));
    case MVK_UART_QUEUED:
      return answer(out, _mvk_uart_queued(self));
    case MVK_UART_BAUD:
      return set_baud(self, value);
    case MVK_UART_STOP_BITS:
      _mvk_uart_change(self, kLine, kTwoStopBits, value == 2 ? kTwoStopBits : 0);
      return MVK_ST_OK;
    case MVK_UART_CONTROL_BIT_4:
      return request(self, value);
    case MVK_UART_RECEIVE_TRIGGER:
      return set_trigger(self, value, kReceiveLevels, kReceiveMode);
    case MVK_UART_TRANSMIT_TRIGGER:
      return set_trigger(self, value, _MVK_UART_TRANSMIT_LEVELS, kTransmitMode);
    case MVK_UART_TRANSMIT_LEVEL:
      return set_level(self, value, 0, _MVK_UART_TRANSMIT_LEVELS, out.as<std::uint32_t*>());
    case MVK_UART_RECEIVE_LEVEL:
      return set_level(self, value, 4, kReceiveLevels, out.as<std::uint32_t*>());
    case MVK_UART_DRAIN:
      return _mvk_uart_drain(self, *argument.as<const std::int64_t*>());
    case MVK_UART_FIFO:
      set_fifo(self, value);
      return MVK_ST_OK;
    case MVK_UART_FLOW_CONTROL:
      set_flow_control(self, value);
      return MVK_ST_OK;
    case MVK_UART_SOURCE_3_CALLBACK:
    case MVK_UART_SOURCE_4_CALLBACK:
    case MVK_UART_TRANSMIT_CALLBACK:
    case MVK_UART_BREAK_CALLBACK:
    case MVK_UART_ERROR_CALLBACK:
      return _mvk_uart_set_callback(self, function, argument, out);
    default:
      return set_option(self, function, value);
  }
}

MVK_status control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out) {
  MVK_uart_device* self = _mvk_uart(device);
  switch (function) {
    case MVK_DEV_INIT:
      return open(self);
    case MVK_DEV_STOP:
      return stop(self);
    case MVK_DEV_RESET:
      return reset(self);
    case MVK_DEV_SUSPEND:
      return suspend(self);
    case MVK_DEV_RESUME:
      return resume(self);
    case MVK_DEV_METHOD:
      return MVK_dev_get_method(self, argument, out);
    default:
      return configure(self, function, argument, out);
  }
}

// The position is the slot number: MVK_UART_SET_BAUD is slot 3, so set_baud must stay fourth.
MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_METHOD(MVK_DEV_TRANSFER, _mvk_uart_transfer),
                              MVK_unimplemented, MVK_METHOD(MVK_UART_SET_BAUD, set_baud), MVK_unimplemented};

// Ends right after the last register in use, kOtherStatus at 0x3c with its 4 bytes.
constexpr std::uint64_t kWindowSize = 64;
constexpr std::uint32_t kClockHz = 24'000'000;

}  // namespace

// The 0 lets reset fill in the usual oversampling, and the 1 makes it set kBit10.
MVK_uart_device _mvk_uart_0{{methods, 0x2'4AA0'0000, kWindowSize, 0}, MVK_peripheral_interrupt(15), kClockHz, 0, 1};
MVK_uart_device _mvk_uart_1{{methods, 0x2'4AA0'4000, kWindowSize, 0}, MVK_peripheral_interrupt(16), kClockHz, 0, 1};
MVK_uart_device _mvk_uart_2{{methods, 0x2'4AA0'8000, kWindowSize, 0}, MVK_peripheral_interrupt(17), kClockHz, 0, 1};
