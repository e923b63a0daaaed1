/*
 * Programs one PDP stage, found by its base register, from a parameter set that is either computed
 * here or handed in. PDPSet generates the parameters into params_ and passes them on with no
 * shift, while PDPSetParams writes any given set and can move the windows. A full write also
 * replaces the control word and the offsets, so bypass and black level changes made earlier do not
 * survive it.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPPDPDrvTq11.h"

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"

namespace {

constexpr std::uint32_t kControl = 0x00, kOffsets = 0x24, kAux = 0x3C, kWindowModes = 0x44, kWindowOrigins = 0x84,
                        kWindowCounts = 0xC4, kNodes = 0x104;
constexpr RegisterField kBypass = FieldBit(0), kSignedLevel = FieldBits(0, 16);

// Maps the base offset of a stage to the number of its gain table. A new stage needs a row here,
// or its gains are never loaded.
constexpr struct {
  std::uint32_t base;
  std::uint32_t table;
} kGainTables[] = {{0x1'C094, 1}, {0x2'8094, 13}, {0x3'00EC, 28}, {0x3'40EC, 44}, {0x5'C02C, 118}, {0x6'002C, 120}};

}  // namespace

int CISPPDPDrvTq11::Reset() { return 0; }
int CISPPDPDrvTq11::Standby(bool) { return 0; }
void CISPPDPDrvTq11::PDPBypass(bool bypass) { regs_.Set(kControl, kBypass, bypass); }
bool CISPPDPDrvTq11::IsPDPBypass() { return regs_.Get(kControl, kBypass); }

void CISPPDPDrvTq11::PDPSetBlackLevel(std::int16_t level) {
  // The negation is done in int, so a level of -32768 becomes 32768, which a signed 16-bit value
  // could not hold but this 17-bit field can.
  regs_.Set(kOffsets, kSignedLevel, -level);
  regs_.Set(kOffsets + 4, kSignedLevel, level);
}

void CISPPDPDrvTq11::PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) {
  params_.Gen(sensor, input);
  PDPSetParams(params_, 0, 0);
}

void CISPPDPDrvTq11::PDPSetParams(const PDAF::ISP::PDP& params, int shiftX, int shiftY) {
  // This replaces the whole word, including the bit that PDPBypass sets.
  regs_.Set(kControl, params.control);
  for (int i = 0; i < params.kWindows; ++i) {
    regs_.Set(kWindowModes + 4 * i, params.windowA[i]);
    // The low half of windowB is x and the high half y. With 0x0020'0010 and shifts of 4 and 8,
    // the origin becomes x 0x14 and y 0x28.
    regs_.PairSet(kWindowOrigins + 4 * i, params.windowB[i] + shiftX, (params.windowB[i] >> 16) + shiftY);
    regs_.Set(kWindowCounts + 4 * i, params.windowC[i]);
  }
  // Starts at the register PDPSetBlackLevel writes first, so a separate black level has to be set
  // after this call.
  regs_.ArraySet(kOffsets, params.offsets, std::size(params.offsets), BlockRegisters::kWord);
  regs_.Set(kAux, params.aux0);
  regs_.Set(kAux + 4, params.aux1);
  regs_.Set(kNodes, params.nodeStepX);
  regs_.Set(kNodes + 4, params.nodeStepY);
  regs_.Set(kNodes + 8, params.nodeOrigin);
  // The tables go out as one run of 32-bit words. A base without a row writes no gains and reports
  // nothing.
  for (const auto& [base, table] : kGainTables)
    if (base == regs_.Base())
      regs_.Image().AccessTable(table, const_cast<std::uint32_t*>(params.gainTables[0]), sizeof params.gainTables / 4,
                                0, 0, true);
}
