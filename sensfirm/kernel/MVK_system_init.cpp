#include "sensfirm/kernel/MVK_system_init.h"

#include <initializer_list>

#include "sensfirm/kernel/MVK_digest.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_mbi.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_platform.h"
#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_tunables.h"
#include "sensfirm/kernel/drivers/MVK_cpu_control.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"
#include "sensfirm/kernel/drivers/MVK_pmgr.h"
#include "sensfirm/kernel/drivers/MVK_prng.h"
#include "sensfirm/kernel/drivers/MVK_scm.h"
#include "sensfirm/kernel/drivers/MVK_shim.h"
#include "sensfirm/kernel/drivers/MVK_smb.h"
#include "sensfirm/kernel/drivers/MVK_spi.h"
#include "sensfirm/kernel/drivers/MVK_uart.h"
#include "sensfirm/kernel/drivers/MVK_wrapper_configuration.h"

// The linker's names for the bounds of the section. Absent when nothing is in it.
[[gnu::weak]] extern const mvk_static_thread __start__mvk_threads[];
[[gnu::weak]] extern const mvk_static_thread __stop__mvk_threads[];

namespace {

void open(MVK_device* device, MVK_device* parent = nullptr) { MVK_dev_control(device, MVK_DEV_INIT, parent); }

void turn(MVK_pmgr_state state, std::initializer_list<std::uint32_t> domains) {
  for (const std::uint32_t domain : domains) MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_STATE, domain, state);
}

void trace_messages() {
  constexpr std::uint32_t kEntries = 32;
  constexpr std::uint32_t kAllEndpoints = 0xffffffff;
  static MVK_mbi_trace_entry entries[kEntries];
  static MVK_mbi_trace trace{kEntries, 0, kAllEndpoints, entries};
  MVK_mbi_set_trace(0, &trace);
}

void open_platform() {
  const MVK_status status = MVK_dev_control(&_mvk_platform, MVK_DEV_INIT);
  MVK_assert(status == MVK_ST_OK, "MVK_ST_OK == status");
  open(&_mvk_pmgr);
  trace_messages();
}

void open_wakeup_and_pins() {
  constexpr std::uint32_t kLowByte = 0xff;
  MVK_pmgr_set_clock_field(&_mvk_pmgr, 24, 16, kLowByte);
  MVK_dev_call(&_mvk_pmgr, MVK_PMGR_SET_BIT_13, 7, 1);
  open(&_mvk_force_cpu);
  open(&_mvk_force_ap, &_mvk_force_cpu);
  open(&_mvk_force_dram, &_mvk_force_ap);
  open(&_mvk_gpio);
}

void open_buses() {
  turn(MVK_PMGR_ON, {11, 12});
  open(&_mvk_smb_0);
  open(&_mvk_smb_1);
  turn(MVK_PMGR_ON, {49, 74});
  open(&_mvk_scm_i2cm0);
  open(&_mvk_scm_i2cm1);
  open(&_mvk_spi);
  open(&_mvk_scm_spi0);
  for (MVK_device* sequencer : {&_mvk_scm_spi0, &_mvk_scm_i2cm0, &_mvk_scm_i2cm1}) MVK_scm_register_crashlog(sequencer);
}

void open_serial_links() {
  turn(MVK_PMGR_ON, {77, 1, 2, 3});
  for (MVK_device* port : {&_mvk_uart_0, &_mvk_uart_1, &_mvk_uart_2}) open(port);
  turn(MVK_PMGR_OFF, {1, 2, 3});
  open(&_mvk_shim);
  turn(MVK_PMGR_OFF, {21, 22});
}

void open_random_generator() {
  _mvk_prng.digest = &MVK_sha256;
  open(&_mvk_prng);
}

void start_power() {
  MVK_dev_call(&_mvk_cpu_control, MVK_CPU_SET_BIT_44, 1);
  MVK_power_tunables_apply();
  MVK_power_request_system_state(MVK_POWER_ON);
  MVK_dev_control(&_mvk_wrapper_configuration, MVK_WRAPPER_SET_A, 0);
  MVK_power_start();
}

void create_threads() {
  for (const mvk_static_thread* thread = __start__mvk_threads; thread != __stop__mvk_threads; ++thread) {
    const MVK_thread* created = MVK_thread_create(thread->name, thread->entry, thread->context, thread->stack,
                                                  thread->stack_size, thread->priority);
    MVK_assert(created != MVK_THREAD_NONE, "thread != MVK_THREAD_NONE");
  }
}

}  // namespace

MVK_INIT_CODE void MVK_system_init() {
  open_platform();
  open_wakeup_and_pins();
  open_buses();
  open_serial_links();
  open_random_generator();
  MVK_tunables_apply();
  start_power();
  create_threads();
}
