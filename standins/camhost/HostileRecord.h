#pragma once

#include <cstdint>
#include <vector>

#include "standins/machine/SharedMemory.h"

namespace camhost {

struct HostileRecord {
  std::uint16_t code;
  std::vector<std::uint8_t> payload;  // from the record's byte 8 on
};

// A command that makes sense only by chance, and is the same whenever the number is. Consecutive numbers go through all
// codes, each time in another order. Of the host's memory, the payload names only the block `scratch`.
//
// Left out are the codes that end the firmware, have no answer, hold the firmware's doorbells back for as long as the
// host likes, or name registers for the firmware to write.
HostileRecord hostileRecord(std::uint64_t number, const machine::SharedMemory& memory, std::uint32_t scratch);

}  // namespace camhost
