#include "camfirm/drivers/FE/CPDPDrvTq11.h"

#include <cstring>
#include <iterator>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/drivers/FE/RegisterBlock.h"

namespace {

constexpr std::uint32_t kControl = 0x000;
constexpr RegisterField kBypass = FieldBit(0);
constexpr std::uint32_t kOffsets = 0x024;  // added before the gain, then after it, then two more
constexpr RegisterField kOffset = FieldBits(0, 16);
constexpr std::uint32_t kTableAddress = 0x034;
constexpr std::uint32_t kTableData = 0x038;
constexpr std::uint32_t kTableSpacing = 1024;
constexpr std::uint32_t kAux0 = 0x03C;
constexpr std::uint32_t kAux1 = 0x040;
constexpr std::uint32_t kWindowGrids = 0x044;
constexpr std::uint32_t kWindowStarts = 0x084;
constexpr unsigned kStartBits = 13;
constexpr std::uint32_t kWindowCounts = 0x0C4;
constexpr std::uint32_t kNodeStepX = 0x104;
constexpr std::uint32_t kNodeStepY = 0x108;
constexpr std::uint32_t kNodeOrigin = 0x10C;

}  // namespace

void CPDPDrvTq11::PDPBypass(bool bypass) { RegisterBlock{registerBase_}.Set(kControl, kBypass, bypass); }

void CPDPDrvTq11::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) {
  generated_.Gen(sensor, input);
  PDPSetParams(generated_, 0, 0);
}

void CPDPDrvTq11::PDPSetParams(const PDAF::ISP::PDP& params, int dx, int dy) {
  const RegisterBlock registers{registerBase_};
  registers.Write(kControl, params.control);
  for (std::uint32_t i = 0; i < PDAF::ISP::PDP::kWindows; ++i) {
    registers.Write(kWindowGrids + 4 * i, params.windowA[i]);
    registers.Write(kWindowCounts + 4 * i, params.windowC[i]);
    registers.SetPair(kWindowStarts + 4 * i, kStartBits, PairX(params.windowB[i]) + dx, PairY(params.windowB[i]) + dy);
  }
  for (std::uint32_t i = 0; i < std::size(params.offsets); ++i) registers.Write(kOffsets + 4 * i, params.offsets[i]);
  registers.Write(kAux0, params.aux0);
  registers.Write(kAux1, params.aux1);
  registers.Write(kNodeStepX, params.nodeStepX);
  registers.Write(kNodeStepY, params.nodeStepY);
  registers.Write(kNodeOrigin, params.nodeOrigin);
  GainsLoad(params);
}

// The gains seldom change from frame to frame, and each write waits for the bus.
void CPDPDrvTq11::GainsLoad(const PDAF::ISP::PDP& params) {
  std::uint32_t* const version = CIspHWRegConfigTq11::BankTableVersion(registerBase_ + kTableAddress);
  if (version && *version == gainsVersion_ && std::memcmp(gains_, params.gainTables, sizeof gains_) == 0) return;

  const RegisterBlock registers{registerBase_};
  for (std::uint32_t slot = 0; slot < PDAF::ISP::PDP::kGainSlots; ++slot) {
    registers.Write(kTableAddress, slot * kTableSpacing);
    for (const std::uint32_t gains : params.gainTables[slot]) registers.Write(kTableData, gains);
  }
  std::memcpy(gains_, params.gainTables, sizeof gains_);
  if (version) *version = gainsVersion_ = CIspHWRegConfigTq11::VersionTake();
}

void CPDPDrvTq11::PDPSetBlackLevel(std::int16_t level) {
  const RegisterBlock registers{registerBase_};
  registers.Set(kOffsets, kOffset, -level);
  registers.Set(kOffsets + 4, kOffset, level);
}
