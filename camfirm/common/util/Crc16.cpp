#include "camfirm/common/util/Crc16.h"

#include <algorithm>

std::uint16_t CRC16Truncated(const std::uint32_t* words, std::uint32_t length, std::uint32_t limit) {
  const std::uint32_t count = std::min(length, limit) / sizeof(*words);
  std::uint32_t sum = 0;
  for (std::uint32_t i = 0; i < count; ++i) sum ^= words[i];
  return sum ^ sum >> 16;
}
