#pragma once

#include <array>
#include <cstdint>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

inline constexpr std::uint32_t kWholeTable = 0;
inline constexpr std::uint32_t kBayerPhases = 4;
inline constexpr std::uint32_t kRadialGains = 257;
inline constexpr std::uint32_t kRnfRadialGainTable = 56;

// A table's segments count from 1. An index that is no Bayer phase selects the whole table.
constexpr std::uint32_t SegmentOf(std::uint32_t phase) { return phase < kBayerPhases ? phase + 1 : kWholeTable; }

template <typename T>
int TableAccess(const BlockRegisters& regs, std::uint32_t table, T* data, std::uint32_t count, bool write,
                std::uint32_t segment = kWholeTable) {
  return regs.Image().AccessTable(table, data, count, 0, segment, write);
}
template <typename T>
int TableWrite(const BlockRegisters& regs, std::uint32_t table, const T* data, std::uint32_t count,
               std::uint32_t segment = kWholeTable) {
  return TableAccess(regs, table, const_cast<T*>(data), count, true, segment);
}
template <typename T>
int TableRead(const BlockRegisters& regs, std::uint32_t table, T* data, std::uint32_t count,
              std::uint32_t segment = kWholeTable) {
  return TableAccess(regs, table, data, count, false, segment);
}

// Writes or reads consecutive registers that hold one value each.
template <typename T>
void BankAccess(const BlockRegisters& regs, std::uint32_t offset, T* data, std::uint32_t count, RegisterField field,
                bool write) {
  if (write) return regs.ArraySet(offset, data, count, field);
  regs.ArrayGet(offset, data, count, field);
}

// Multi-band noise reduction uses the raw noise filter's radial gains.
inline void RadialGainsCopy(const BlockRegisters& regs, std::uint32_t table) {
  std::uint16_t gains[kRadialGains] = {};
  TableRead(regs, kRnfRadialGainTable, gains, kRadialGains);
  TableWrite(regs, table, gains, kRadialGains);
}
