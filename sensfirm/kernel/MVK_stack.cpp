#include "sensfirm/kernel/MVK_stack.h"

#include <cstring>

namespace {
constexpr char kPattern[] = "MVKSTACK";
constexpr std::size_t kPatternBytes = sizeof kPattern - 1;
}  // namespace

void _mvk_stack_paint(void* stack, std::size_t size) {
  for (std::size_t i = 0; i < size; i += kPatternBytes)
    std::memcpy(static_cast<char*>(stack) + i, kPattern, kPatternBytes);
}

std::size_t MVK_stack_used(const void* stack, std::size_t size) {
  std::size_t free = 0;
  while (free < size && !std::memcmp(static_cast<const char*>(stack) + free, kPattern, kPatternBytes))
    free += kPatternBytes;
  return size - free;
}
