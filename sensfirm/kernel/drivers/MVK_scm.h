#pragma once

#include <atomic>
#include <cstddef>

#include "sensfirm/kernel/MVK_device.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_mutex.h"

// The bus sequencer. It runs programs, called sequences, against one bus by itself and puts what comes back into a ring
// of samples for each. A sequence is configured, gets a program and a ring, and is enabled; then it runs on request, on
// a trigger or periodically. After a bus error its ring must be reset before it is enabled again.

using MVK_scm_callback = void (*)(MVK_device* sequencer, std::uint32_t sequence, void* context);

// Methods name one of the sequences first.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint64_t program, std::uint32_t words,
                                     std::uint32_t option, std::uint32_t flags)>
    MVK_SCM_LOAD_PROGRAM{3};  // by its physical address; it stays the caller's
// `words` is the size of the ring. A sample has data words and, if the sequence is so configured, a time stamp of two.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, void* ring, std::uint32_t words,
                                     std::uint32_t data_words, std::uint32_t samples)>
    MVK_SCM_SET_RING{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t enable, std::uint32_t period)>
    MVK_SCM_SET_PERIOD{5};  // ticks of period_hz, less one
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t enable)> MVK_SCM_ENABLE{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t arm, std::uint32_t option)>
    MVK_SCM_ARM{7};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_RUN{8};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t* count)> MVK_SCM_AVAILABLE{9};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t samples)> MVK_SCM_CONSUME{
    10};  // MVK_ST_OVERRUN when samples were lost
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t threshold)>
    MVK_SCM_SET_THRESHOLD{11};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t* count)> MVK_SCM_RESET_RING{
    12};  // tells how many samples are lost with it, unless `count` is null
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t kind, std::uint32_t threshold,
                                     MVK_scm_callback, void* context)>
    MVK_SCM_SET_CALLBACK{13};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t kind)> MVK_SCM_REARM{14};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_MASK{15};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint64_t* status)> MVK_SCM_ERROR_STATUS{16};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t* sequence)> MVK_SCM_FAILING_SEQUENCE{17};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_RELEASE{18};

enum MVK_scm_callback_kind : std::uint32_t {  // the first two report once, until they are re-armed
  MVK_SCM_ON_THRESHOLD = 0,
  MVK_SCM_ON_KIND_1 = 1,
  MVK_SCM_ON_FLUSH = 2,  // after a bus error
};

enum MVK_scm_function : std::uint32_t {
  MVK_SCM_CONFIGURE = 20,  // MVK_scm_channel
  MVK_SCM_RUN_ENABLE = 21,
  MVK_SCM_HOLD_OFF = 22,
  MVK_SCM_GLOBAL_DUMP_SIZE = 23,
  MVK_SCM_SEQUENCE_DUMP_SIZE = 24,
};

struct MVK_scm_trigger {
  std::uint64_t tag;  // the user's own
  std::uint32_t line;
  std::uint32_t kind;
  std::uint32_t lead_us;
  std::uint32_t trail_us;
};

// How a sequence is configured. What begins with `spi` counts only there.
struct MVK_scm_channel {
  std::uint32_t sequence;
  std::uint8_t timestamped;
  std::uint32_t value;  // of 16 bits
  std::uint32_t link_sequence;
  std::uint8_t linked;
  std::uint8_t link_option;
  std::uint32_t link_count;     // at most 255
  std::uint32_t trigger_count;  // 0 means 1
  MVK_scm_trigger triggers[2];
  std::uint32_t spi_mode;
  std::uint32_t spi_mode_parameter;  // 1, 4 or 8 in mode 1
  std::uint32_t spi_clock_source;
  std::uint32_t spi_clock_divisor;
  std::uint32_t spi_option_a;
  std::uint32_t spi_option_b;
  std::uint32_t spi_word_width;  // 8, 16 or 32
  std::uint8_t spi_flag_c;
  std::uint8_t spi_flag_d;
  std::uint8_t spi_flag_e;
  std::uint32_t spi_lead_us;
  std::uint32_t spi_trail_us;
};
static_assert(sizeof(MVK_scm_channel) == 120 && offsetof(MVK_scm_channel, triggers) == 32 &&
              offsetof(MVK_scm_channel, spi_mode) == 80);

// What the hardware reads before each run on the SPI bus.
struct MVK_scm_spi_descriptor {
  std::uint32_t flags;
  std::uint32_t one;
  std::uint32_t divider;
  std::uint32_t zero;
  std::uint32_t lead;  // ticks of the SPI clock
  std::uint32_t trail;
};
static_assert(sizeof(MVK_scm_spi_descriptor) == 24);

struct MVK_scm_listener {
  MVK_scm_callback callback;
  void* context;
};

enum MVK_scm_flag : std::uint8_t {
  MVK_SCM_PERIOD_MODE = 1,  // wanted by the user, until the next MVK_SCM_SET_PERIOD
  MVK_SCM_POWERED = 2,
  MVK_SCM_CONFIGURED = 4,
  MVK_SCM_STOPPED = 8,  // by a bus error
  MVK_SCM_HAS_RING = 16,
  MVK_SCM_HAS_PROGRAM = 32,
};

struct MVK_scm_sequence {  // the driver's `channel_state`
  void* program;
  bool program_caller_owned;
  std::uint32_t sample_width;  // bits
  bool timestamped;
  std::uint32_t* results;
  bool results_caller_owned;
  std::uint32_t results_words;
  std::uint32_t read_index;   // of the last word that was consumed
  std::uint64_t saved_write;  // where the ring stood at a bus error; 0 when the registers tell
  std::uint64_t saved_read;
  bool saved_full;
  std::uint32_t sample_words;  // with the time stamp
  std::uint32_t data_words;
  std::uint32_t error_count;
  MVK_scm_listener listeners[3];    // by MVK_scm_callback_kind
  std::atomic<std::uint8_t> flags;  // a bus error changes them in interrupt context
  MVK_scm_spi_descriptor descriptor;
};

// Bit 0 of the result tells that the error is handled; else the system stops.
using MVK_scm_error_callback = std::uint32_t (*)(MVK_device* sequencer, std::uint32_t sequence, void* context,
                                                 std::uint32_t kind, MVK_status status, std::uint64_t detail);

enum MVK_scm_bus_kind : std::uint32_t { MVK_SCM_SPI, MVK_SCM_I2C };

struct MVK_scm_configuration {
  MVK_device* bus_device;
  const char* name;
  MVK_scm_bus_kind bus_kind;
  std::uint32_t sequence_count;
  std::uint64_t stop_timeout_us;  // how long a sequence may take to stop; 0 means 10000
  MVK_interrupt_id irq_kind1;
  MVK_interrupt_id irq_threshold;
  MVK_interrupt_id irq_error;
  std::uint32_t global_config = 0;
  std::uint32_t sequencer_hz = 24'000'000;
  std::uint32_t period_hz = 2'000'000;
  bool power_gated = false;            // has power only while sequences are configured
  MVK_device* power_device = nullptr;  // switches `power_domain`; null when there is nothing to switch
  std::uint32_t power_domain = 0;
};

struct MVK_scm_device : MVK_device {
  MVK_scm_configuration config;

  // The rest belongs to the driver.
  MVK_mutex mutex{};
  std::uint64_t stop_timeout = 0;  // ticks of the kernel timebase
  std::int32_t _wake_count = 0;    // of sequences that need power
  bool suspended = false;
  MVK_scm_error_callback error_callback = nullptr;
  void* error_context = nullptr;
  MVK_scm_sequence** channel_state = nullptr;  // by sequence; null until it is configured
  void* scratch_line = nullptr;                // of zeros, for flushing
  std::uint64_t scratch_phys = 0;
};
extern MVK_scm_device _mvk_scm_spi0;
extern MVK_scm_device _mvk_scm_i2cm0;
extern MVK_scm_device _mvk_scm_i2cm1;

// For whoever builds programs. With samples, the sequence gets a ring of the driver's for their time stamps alone.
MVK_status MVK_scm_alloc_results(MVK_device* scm, std::uint32_t sequence, std::uint32_t samples);
MVK_status MVK_scm_configure_channel(MVK_device* scm, std::uint32_t sequence, const MVK_scm_channel& channel);
MVK_status MVK_scm_set_period(MVK_device* scm, std::uint32_t sequence, std::uint32_t enable, std::uint32_t period);
MVK_status MVK_scm_set_enabled(MVK_device* scm, std::uint32_t sequence, std::uint32_t enable);
void MVK_scm_free_program(MVK_device* scm, std::uint32_t sequence);  // the caller's own are only forgotten
void MVK_scm_free_results(MVK_device* scm, std::uint32_t sequence);
void MVK_scm_set_error_callback(MVK_device* scm, MVK_scm_error_callback callback, void* context);

// `room` is in bytes, then the number of bytes read.
MVK_status MVK_scm_read_registers(MVK_device* scm, std::uint64_t offset, std::size_t bytes, void* out,
                                  std::size_t* room);
MVK_status MVK_scm_register_crashlog(MVK_device* scm);
std::size_t MVK_scm_crashlog_dump(void* scm, void* destination, std::size_t room);
