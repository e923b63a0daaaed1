#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"

namespace camhw {

// The two CV pipes. Each crops a 4:2:0 image from memory, scales it by the nearest sample and converts it to rows of
// A, R, G and B bytes. They take no statistics.
class CvPipes {
 public:
  CvPipes(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks);
};

}  // namespace camhw
