#pragma once

#include <cstddef>
#include <cstdint>

// Stacks are filled with a pattern, which shows later how much of them was ever used.
void _mvk_stack_paint(void* stack, std::size_t size);
std::size_t MVK_stack_used(const void* stack, std::size_t size);

inline constexpr std::size_t MVK_INIT_STACK_BYTES = 8192;
inline constexpr std::size_t MVK_IRQ_STACK_BYTES = 4096;
extern std::uint8_t _mvk_init_stack[MVK_INIT_STACK_BYTES];  // of the boot code, painted in the image
extern std::uint8_t _mvk_irq_stack[MVK_IRQ_STACK_BYTES];
