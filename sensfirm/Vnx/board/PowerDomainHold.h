#pragma once

#include <cstdint>

// A power domain that has power while somebody holds it. The caller's lock protects it.
class PowerDomainHold {
 public:
  constexpr explicit PowerDomainHold(std::uint32_t domain) : domain_(domain) {}

  void hold();
  void release();

 private:
  std::uint32_t users_ = 0;
  std::uint32_t domain_;
};
