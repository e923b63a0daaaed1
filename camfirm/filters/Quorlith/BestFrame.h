#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct sMetaData;

namespace quorlith {

struct Candidate {
  const sMetaData* meta;
  std::uint32_t age;  // frames
};

// Returns the index of the frame that would make the best still. The candidates are in order, the newest last.
std::size_t PickBestQuorlithFrame(std::span<const Candidate> candidates);

}  // namespace quorlith
