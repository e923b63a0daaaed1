#pragma once

#include <cstdarg>
#include <string>
#include <vector>

#include "sensfirm/Vnx/endpoint/EndpointAdapter.h"
#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/profile/Vnx_profile_host_wake.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/kernel/MVK_power_state.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_syslog_device.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/MVK_vm.h"
#include "sensfirm/kernel/MVK_vm_region.h"
#include "sensfirm/kernel/drivers/MVK_prng.h"
#include "tests/sensfirm/KernelTest.h"

// For the hub's classes. What the kernel does for them with the help of the host is recorded here.
class HubTest : public KernelTest {
 public:
  static inline std::vector<std::string> logged;
  static inline std::vector<std::uint32_t> hostWakes;  // indices that the profiler was told

 protected:
  HubTest() {
    static const MVK_method methods[] = {_mvk_syslog.methods[MVK_DEV_CONTROL.index], MVK_unimplemented,
                                         MVK_unimplemented, MVK_METHOD(MVK_SYSLOG_WRITE, keepEntry)};
    _mvk_syslog.methods = methods;
  }

  void openDevices() override {
    static constexpr std::uint8_t kEntropy[32] = {};
    static constexpr MVK_prng_seed kSeed{kEntropy, sizeof kEntropy, 0, 1};
    KernelTest::openDevices();
    MVK_power_set_host_target(MVK_POWER_ON);
    _mvk_prng.digest = &MVK_sha256;
    _mvk_prng.seed = &kSeed;
    MVK_dev_control(&_mvk_prng, MVK_DEV_INIT);
  }

  // As run, but the body's thread owns the run loop "main".
  void runWithRunLoop(const std::function<void(RunLoop& main)>& body) {
    asBootCode([&] {
      MVK_interrupts_restore(true);
      RunLoop main("main", nullptr, 0, kMainPriority);
      body(main);
    });
  }

  static std::uint32_t countAwakeHolds() { return _mvk_power_states.holds - 1; }  // without the start's own

  // How many of the host's buffers are mapped.
  static int countHostBuffers() {
    const std::uint64_t page = MVK_vm_alloc_pages(MVK_VM_HOST_BUFFERS, 1, 0);
    int used = -1;
    for (const MVK_vm_block* block = MVK_vm_find_region(page, 1)->blocks(); block; block = block->next)
      used += !block->free;
    MVK_vm_unmap_pages(page, 1);
    return used;
  }

  static void registerServices(std::span<VnxServiceRow* const> rows) { Vnx_registered_services = rows; }

 private:
  static void keepEntry(MVK_device*, std::uint32_t, const char* file, int line, const char* format,
                        std::va_list arguments) {
    char text[256];
    MVK_vsnprintf(text, sizeof text, format, arguments);
    logged.push_back(std::string(file) + ":" + std::to_string(line) + " " + text);
  }
};

// Lets the calling thread serve its run loop for a while.
inline void serve(RunLoop& runLoop, std::uint64_t microseconds) {
  struct Pause {
    RunLoop* runLoop;
    std::atomic<bool> over = false;
  } pause{&runLoop};
  MVK_timer timer;
  timer.context = &pause;
  timer.callback = [](void* context) {
    auto* ending = static_cast<Pause*>(context);
    ending->over = true;
    ending->runLoop->wake();
  };
  MVK_timer_start(&timer, microseconds);
  runLoop.runUntil(pause.over);
}

// An endpoint that keeps what services send.
struct RecordingEndpoint : HostEndpoint, EndpointAdapter {
  struct Report {
    VnxServiceRow* row;
    std::uint32_t index;
    std::uint32_t flags;
    std::string bytes;
  };

  explicit RecordingEndpoint(Kind endpointKind = kHost) : HostEndpoint(endpointKind, "test", 0) { adapter = this; }

  void open() override {}
  void attach(RunLoop*) override {}
  void start(RunLoop*) override {}
  void wake(std::uint32_t) override {}
  bool enqueueReport(std::uint32_t, VnxBuffers, std::uint32_t, std::uint32_t) override { return true; }
  void receive() override {}
  void setNotifyThreshold(std::int16_t) override {}
  void flushNotify() override {}
  void setActive(bool) override {}
  void notify(std::uint32_t) override {}

  void bind(VnxServiceRow*, std::uint32_t) override {}
  void subscribeAll() override {}
  void parseRequests(std::uint32_t, const void*, std::uint32_t, std::uint32_t) override {}
  void stateChanged(std::uint32_t) override {}
  bool sendReport(VnxServiceRow* row, std::uint32_t index, std::uint32_t reportFlags, VnxBuffers buffers) override {
    reports.push_back({row, index, reportFlags, {}});
    for (const VnxBuffer& buffer : buffers)
      reports.back().bytes.append(static_cast<const char*>(buffer.data), buffer.length);
    return true;
  }

  std::vector<Report> reports;
};

// Weak, since the kernel's own come along with some of its other functions.
[[gnu::weak]] void Vnx_profile_host_wake(std::uint32_t index, const HostEndpoint*) {
  HubTest::hostWakes.push_back(index);
}
