#include "camfirm/ffw64_rtxc/board/Exceptions.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "camfirm/ffw64_rtxc/board/Processor.h"

constinit std::uint64_t __bsp_physical_base = 0;

namespace {

constinit ExceptionHandler exceptionHandler = nullptr;

constexpr const char* kExceptions[] = {"Synchronous", "IRQ", "FIQ", "SError"};

constexpr const char* kContext[] = {
    "LINK", "FLAGS", "LR",  "SP",  "ESR", "FAR", "ELR", "SPSR", "X0",  "X1",  "X2",  "X3",  "X4",
    "X5",   "X6",    "X7",  "X8",  "X9",  "X10", "X11", "X12",  "X13", "X14", "X15", "X16", "X17",
    "X18",  "X19",   "X20", "X21", "X22", "X23", "X24", "X25",  "X26", "X27", "X28", "X29", nullptr,
};
static_assert(std::size(kContext) == ExceptionFrame::Words + 1);

}  // namespace

ExceptionHandler BSP_exception_register(ExceptionHandler handler) { return std::exchange(exceptionHandler, handler); }

void CommonCExceptionHandler(int type, std::uint64_t* frame) {
  if (exceptionHandler) exceptionHandler(type, frame);
  StopCore();
}

const char* ARM_GetExceptionString(int type) {
  const bool known = type >= 0 && type < static_cast<int>(std::size(kExceptions));
  return known ? kExceptions[type] : "--INVALID--";
}

const char* ARM_GetContextString(std::uint64_t word) {
  return kContext[std::min<std::uint64_t>(word, ExceptionFrame::Words)];
}

void bsp_physical_base_set(std::uint64_t base) { __bsp_physical_base = base; }
