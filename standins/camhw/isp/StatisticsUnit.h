#pragma once

#include <random>

#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/Optics.h"

namespace camhw {

// Measures the frames that are routed to one of the two front-end statistics units. Sums are of 8-bit linear samples,
// one for every 16 pixels, and every pixel filter passes all of them.
// Not modelled: local histograms, of which only the interrupt comes.
class StatisticsUnit {
 public:
  StatisticsUnit(machine::Machine& machine, TopLevel& top, unsigned unit) : machine_(machine), top_(top), unit_(unit) {}

  void measure(const TopLevel::Go& go, const Frame& frame);
  // A frame from memory, or a part of one.
  void measure(const TopLevel::Go& go, const RawGrid& stored, const Frame::Steps& steps, const Region& view);

 private:
  bool isFedBy(const TopLevel::Go& go) const;

  machine::Machine& machine_;
  TopLevel& top_;
  const unsigned unit_;
  std::minstd_rand noise_;
};

}  // namespace camhw
