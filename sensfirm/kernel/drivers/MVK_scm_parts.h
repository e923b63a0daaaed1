#pragma once

#include "sensfirm/kernel/MVK_register.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"

// What the parts of the sequencer's driver share.

inline constexpr char _MVK_SCM_FILE[] = "dev_scm_v4";

enum _mvk_scm_global : std::uint32_t {
  _MVK_SCM_CONTROL = 0x00,
  _MVK_SCM_ROUTING = 0x04,
  _MVK_SCM_GLOBAL_CONFIG = 0x08,
  _MVK_SCM_ERRORS = 0x0c,             // 64 bits
  _MVK_SCM_THRESHOLD_PENDING = 0x14,  // bit 2n for sequence n
  _MVK_SCM_KIND_1_PENDING = 0x18,
  _MVK_SCM_FAILING = 0x20,
};

enum _mvk_scm_register : std::uint32_t {  // of a sequence
  _MVK_SCM_CONFIG0 = 0x00,
  _MVK_SCM_LINES = 0x04,
  _MVK_SCM_TIMING = 0x08,
  _MVK_SCM_OPTIONS = 0x0c,
  _MVK_SCM_MODE = 0x10,
  _MVK_SCM_LAST_RUN = 0x14,  // 64 bits
  _MVK_SCM_PERIOD = 0x1c,
  _MVK_SCM_DESCRIPTOR = 0x20,  // address
  _MVK_SCM_PROGRAM = 0x28,     // address
  _MVK_SCM_PROGRAM_WORDS = 0x30,
  _MVK_SCM_RING = 0x34,  // address
  _MVK_SCM_DATA_WORDS = 0x3c,
  _MVK_SCM_WRITE = 0x40,  // address
  _MVK_SCM_READ = 0x48,   // address
  _MVK_SCM_RING_WORDS = 0x50,
};

enum _mvk_scm_config0 : std::uint32_t {
  _MVK_SCM_TRIGGER_ENABLE = 1,
  _MVK_SCM_IS_STOPPED = 1u << 1,
  _MVK_SCM_ARMED = 1u << 2,
  _MVK_SCM_BUSY = 1u << 4,  // writing 1 asks for a run
  _MVK_SCM_THRESHOLD_INTERRUPT = 1u << 6,
  _MVK_SCM_KIND_1_INTERRUPT = 1u << 8,
  _MVK_SCM_OVERRUN = 1u << 10,  // cleared by writing 1
  _MVK_SCM_FULL = 1u << 11,
  _MVK_SCM_THRESHOLD = 0xff0000,
};

inline constexpr std::uint32_t _MVK_SCM_OPTION = 1u << 5;  // always set
inline constexpr std::uint32_t _MVK_SCM_LOAD = 1u << 20;   // of the data words' register: reads 0 when it is done

inline MVK_scm_device* _mvk_scm(void* device) { return static_cast<MVK_scm_device*>(static_cast<MVK_device*>(device)); }

// One sequence's registers.
class _mvk_scm_registers {
 public:
  static constexpr std::uint64_t offsetOf(std::uint32_t sequence) { return 0x100 + 0x80 * sequence; }

  _mvk_scm_registers(const MVK_device* device, std::uint32_t sequence) : device_(device), base_(offsetOf(sequence)) {}

  std::uint32_t read(std::uint32_t offset) const { return MVK_read32(device_, base_ + offset); }
  void write(std::uint32_t offset, std::uint32_t value) const { MVK_write32(device_, base_ + offset, value); }
  std::uint64_t readLong(std::uint32_t offset) const { return read(offset) | std::uint64_t{read(offset + 4)} << 32; }
  void writeLong(std::uint32_t offset, std::uint64_t value) const {
    write(offset, static_cast<std::uint32_t>(value));
    write(offset + 4, value >> 32);
  }

  bool has(std::uint32_t bits) const { return read(_MVK_SCM_CONFIG0) & bits; }
  // Neither asks for another run nor loses an overrun that nobody has seen.
  void change(std::uint32_t clear, std::uint32_t set) const {
    constexpr std::uint32_t kActions = _MVK_SCM_BUSY | _MVK_SCM_OVERRUN;
    const MVK_interrupt_guard masked;
    write(_MVK_SCM_CONFIG0, (read(_MVK_SCM_CONFIG0) & ~(clear | kActions)) | set);
  }
  void set(std::uint32_t bits, bool on) const { change(bits, on ? bits : 0); }

 private:
  const MVK_device* device_;
  std::uint64_t base_;
};

// Of a sequence that was configured.
MVK_scm_sequence* _mvk_scm_state(const MVK_scm_device* self, std::uint32_t sequence);

// The device
void _mvk_scm_reset(const MVK_scm_device* self, bool keep_bus);
void _mvk_scm_set_hold(const MVK_scm_device* self, bool on);
void _mvk_scm_power_on(MVK_scm_device* self);
void _mvk_scm_power_off(const MVK_scm_device* self);
MVK_status _mvk_scm_control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out);

// Its sequences
extern const MVK_method _mvk_scm_methods[];
MVK_status _mvk_scm_configure(MVK_scm_device* self, const MVK_scm_channel* channel);
MVK_status _mvk_scm_release(MVK_device* device, std::uint32_t sequence);
MVK_status _mvk_scm_enable(MVK_device* device, std::uint32_t sequence, std::uint32_t enable);
MVK_status _mvk_scm_mask(MVK_device* device, std::uint32_t sequence);
MVK_status _mvk_scm_failing_sequence(MVK_device* device, std::uint32_t* sequence);

// Their rings
void _mvk_scm_load_ring(const _mvk_scm_registers& registers, std::uint32_t data_words);
MVK_status _mvk_scm_set_ring(MVK_device* device, std::uint32_t sequence, void* ring, std::uint32_t words,
                             std::uint32_t data_words, std::uint32_t samples);
MVK_status _mvk_scm_available(MVK_device* device, std::uint32_t sequence, std::uint32_t* count);
MVK_status _mvk_scm_consume(MVK_device* device, std::uint32_t sequence, std::uint32_t samples);
MVK_status _mvk_scm_reset_ring(MVK_device* device, std::uint32_t sequence, std::uint32_t* count);

// Interrupts
void _mvk_scm_attach_interrupts(MVK_scm_device* self);
void _mvk_scm_notify(MVK_scm_device* self, std::uint32_t sequence, MVK_scm_callback_kind kind);
void _mvk_scm_on_bus_error(void* device, MVK_status error);

// Who needs power changes under this lock. With interrupts masked there is nobody to share with.
class _mvk_scm_power_lock {
 public:
  explicit _mvk_scm_power_lock(MVK_scm_device* self) : mutex_(MVK_are_interrupts_enabled() ? &self->mutex : nullptr) {
    if (mutex_) MVK_mutex_lock(mutex_);
  }
  ~_mvk_scm_power_lock() {
    if (mutex_) MVK_mutex_unlock(mutex_);
  }
  _mvk_scm_power_lock(const _mvk_scm_power_lock&) = delete;
  _mvk_scm_power_lock& operator=(const _mvk_scm_power_lock&) = delete;

 private:
  MVK_mutex* mutex_;
};

// A sequence that is enabled stands still meanwhile.
class _mvk_scm_pause {
 public:
  _mvk_scm_pause(MVK_device* device, std::uint32_t sequence)
      : device_(device),
        sequence_(sequence),
        was_enabled_(_mvk_scm_registers(device, sequence).has(_MVK_SCM_TRIGGER_ENABLE)) {
    _mvk_scm_enable(device, sequence, false);
  }
  ~_mvk_scm_pause() { _mvk_scm_enable(device_, sequence_, was_enabled_); }
  _mvk_scm_pause(const _mvk_scm_pause&) = delete;
  _mvk_scm_pause& operator=(const _mvk_scm_pause&) = delete;

 private:
  MVK_device* device_;
  std::uint32_t sequence_;
  bool was_enabled_;
};
