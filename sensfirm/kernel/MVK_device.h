#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "sensfirm/kernel/MVK_argument.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_status.h"

using MVK_method = void (*)();

// A peripheral. Drivers derive from it and add their own fields; records are static.
struct MVK_device {
  const MVK_method* methods;  // the driver's; null for a window that is only mapped
  std::uint64_t window;       // registers: physical base, after mapping the base to give to hardware/Hw.h
  std::uint64_t window_size;
  std::uint8_t flags;
};
inline constexpr std::uint8_t MVK_DEV_MAPPED = 1;  // "rdi_mapped" in panics

// The place of a method among its driver's, with its type: MVK_slot<MVK_status(MVK_device*, std::uint32_t pin)>{3}.
template <typename Function>
struct MVK_slot {
  using function = Function;
  unsigned index;
};

// A driver's table lists its methods in the order of their slots. The image has all of them in one place. Macros, since
// only a plain cast is done at compile time:
//   MVK_METHOD_TABLE methods[] = {MVK_METHOD(MVK_DEV_CONTROL, control), MVK_unimplemented, ...};
#define MVK_METHOD_TABLE [[gnu::section("_mvk_mtab")]] const MVK_method
#define MVK_METHOD(slot, method) reinterpret_cast<MVK_method>(static_cast<decltype(slot)::function*>(method))
void MVK_unimplemented();

// Who calls a method: a device together with the place in the source, which is taken where the device is passed.
struct MVK_call {
  MVK_call(MVK_device* called, const char* source_file = __builtin_FILE(), int source_line = __builtin_LINE())
      : device(called), file(source_file), line(source_line) {}
  MVK_device* device;
  const char* file;
  int line;
};
[[noreturn]] void _mvk_no_method(const MVK_device* device, unsigned slot, const char* file, int line);

inline MVK_method _mvk_method(const MVK_call& call, unsigned slot) {
  const MVK_method method = call.device && call.device->methods ? call.device->methods[slot] : nullptr;
  if (!method || method == MVK_unimplemented) _mvk_no_method(call.device, slot, call.file, call.line);
  return method;
}

template <typename Result, typename... Arguments>
Result MVK_dev_call(MVK_call call, MVK_slot<Result(MVK_device*, Arguments...)> slot,
                    std::type_identity_t<Arguments>... arguments) {
  return reinterpret_cast<Result (*)(MVK_device*, Arguments...)>(_mvk_method(call, slot.index))(call.device,
                                                                                                arguments...);
}

// Every driver has a control method; functions from 10 on are its own.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t function, MVK_argument, MVK_argument)> MVK_DEV_CONTROL{
    0};
enum MVK_dev_function : std::uint32_t {
  MVK_DEV_INIT = 1,  // opens the driver and the hardware; the argument may name a parent device
  MVK_DEV_STOP = 2,
  MVK_DEV_RESET = 3,
  MVK_DEV_SUSPEND = 4,  // the argument is the power state that is entered
  MVK_DEV_RESUME = 5,   // ... or left
  MVK_DEV_METHOD = 8,   // the method of a slot, into an MVK_method
};

inline MVK_status MVK_dev_control(MVK_call call, std::uint32_t function, MVK_argument first = {},
                                  MVK_argument second = {}) {
  return MVK_dev_call(call, MVK_DEV_CONTROL, function, first, second);
}

// `count` is the room or the number of bytes, then the number of bytes moved.
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t direction, void* buffer, std::size_t* count)>
    MVK_DEV_TRANSFER{1};
enum MVK_dev_direction : std::uint32_t {
  MVK_XFER_DEV_TO_MEM = 1,
  MVK_XFER_MEM_TO_DEV = 2,
  MVK_XFER_FILL = 4,  // sends the first byte `count` times
};

inline MVK_status MVK_dev_transfer(MVK_call call, std::uint32_t direction, void* buffer, std::size_t* count) {
  return MVK_dev_call(call, MVK_DEV_TRANSFER, direction, buffer, count);
}

// Of devices that are nothing but a register window.
extern const MVK_method MVK_window_methods[];

// What drivers leave to it: MVK_DEV_INIT maps the register window, the other functions of every driver have nothing to
// do, and those of its own are refused.
MVK_status MVK_dev_default_control(MVK_device* device, std::uint32_t function, MVK_argument argument, MVK_argument out);

// Makes the register window reachable, once. A device without a window is marked mapped.
MVK_status MVK_dev_map(MVK_device* device);

MVK_status MVK_dev_get_method(const MVK_device* device, MVK_argument slot, MVK_argument out);  // for MVK_DEV_METHOD
