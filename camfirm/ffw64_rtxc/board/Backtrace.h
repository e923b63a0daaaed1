#pragma once

#include <cstdint>

// The bounds of the memory where tasks have their stacks; unknown while either is 0.
extern std::uint64_t heapbot;
extern std::uint64_t heaptop;

// What a function leaves on its stack when it calls another.
struct sFrameRecord {
  const sFrameRecord* previous;
  std::uint64_t returnAddress;
};

// Return addresses, their low halves, from the innermost call outwards; answers how many. The first `skipped` records
// are passed over.
std::uint32_t WalkFrames(const sFrameRecord* record, std::uint32_t skipped, std::uint32_t* addresses,
                         std::uint32_t maximum);

// The same for the calling task, leaving out this function and the two that report an exception.
std::uint32_t backtrace(std::uint32_t* addresses, std::uint32_t maximum);
