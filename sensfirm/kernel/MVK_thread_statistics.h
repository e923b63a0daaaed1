#pragma once

#include <cstdint>

// Figures of each thread by its index in the thread table. The last channel is the interrupt handlers'; in the figures
// about time the one before it is the scheduler's.

inline constexpr std::uint32_t _MVK_THREAD_CHANNELS = 32;

enum _mvk_thread_figure : std::uint32_t {
  _MVK_FIGURE_STACK_USED,
  _MVK_FIGURE_STACK_SIZE,
  _MVK_FIGURE_TIME,         // microseconds; the second value counts
  _MVK_FIGURE_MASKED_TIME,  // likewise, with interrupts masked
};

const char* _mvk_thread_channel_name(_mvk_thread_figure figure, std::uint32_t channel);  // null: no thread
std::uint64_t _mvk_thread_channel_value(_mvk_thread_figure figure, std::uint32_t channel, std::uint64_t* second);
