#include "camfirm/IspEngine/driver/Tq11/CISPVisionStatsDrvTq11.h"

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPHueMapDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionDetKeyDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPVisionResDrvTq11.h"

namespace {

constexpr std::uint32_t kSourceSize = 0x5'C000, kInputSelect = 0x5'C004, kPdpControl = 0x5'C02C, kPreControl = 0x5'C1F8,
                        kPreOffsets = 0x5'C1FC, kLumaWeights = 0x5'C200, kLutControl = 0x5'C208, kVnfControl = 0x5'C218,
                        kMmsControl = 0x5'C3D8;
constexpr std::uint32_t kPipeResizer = 0x5'C3B0, kKeyResizer = 0x6'4124, kDetector = 0x6'4018, kHueMap = 0x4000;
constexpr std::uint32_t kLutTable = 119;
constexpr RegisterField kBypass = FieldBit(0);
constexpr BlockRegisters::Pair kSize = {FieldBits(0, 13), FieldBits(16, 28)};

}  // namespace

CISPVisionStatsDrvTq11::CISPVisionStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
    : CISPVisionStatsDrv(name, parent), regs_(image) {
  char buffer[kNameBytes];
  pipeResizer_ = new CISPVisionResDrvTq11("ProcPipe0Res", this, image, kPipeResizer);
  keyResizer_ = new CISPVisionResDrvTq11("ProcKeyRes", this, image, kKeyResizer);
  detector_ = new CISPVisionDetKeyDrvTq11(NameAppend(buffer, "DetKey"), this, image, kDetector);
  hueMap_ = new CISPHueMapDrvTq11(NameAppend(buffer, "HueMap"), this, image->RegisterWindow(kHueMap));
}

CISPVisionStatsDrvTq11::~CISPVisionStatsDrvTq11() {
  for (CObject* part : std::initializer_list<CObject*>{pipeResizer_, keyResizer_, detector_, hueMap_}) delete part;
}

int CISPVisionStatsDrvTq11::Reset() { return 0; }
void CISPVisionStatsDrvTq11::PDPEnable(bool on) { regs_.Set(kPdpControl, kBypass, !on); }
void CISPVisionStatsDrvTq11::VNFEnable(bool on) { regs_.Set(kVnfControl, kBypass, !on); }
void CISPVisionStatsDrvTq11::MMSEnable(bool on) { regs_.Set(kMmsControl, FieldBit(0), on); }
void CISPVisionStatsDrvTq11::GlobalLutConfig(bool on) { regs_.Set(kLutControl, kBypass, !on); }
int CISPVisionStatsDrvTq11::GlobalLutMemAccess(std::uint8_t* data, std::uint8_t, std::uint8_t count, bool write) {
  return TableAccess(regs_, kLutTable, data, count, write);
}
void CISPVisionStatsDrvTq11::SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) {
  regs_.Set(kSourceSize, BlockRegisters::PairOf(width, height, kSize));
}
void CISPVisionStatsDrvTq11::PreProcessingScaleFactorSet(std::uint8_t shiftX, std::uint8_t shiftY) {
  regs_.PairSet(kPreControl, shiftX, shiftY, {FieldBits(8, 9), FieldBits(10, 11)});
}
void CISPVisionStatsDrvTq11::PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) {
  regs_.PairSet(kPreOffsets, x, y, {FieldBits(0, 2), FieldBits(4, 6)});
}
void CISPVisionStatsDrvTq11::PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) {
  regs_.Set(kLumaWeights, FieldBits(0, 23), c0 | c1 << 8 | c2 << 16);
}
void CISPVisionStatsDrvTq11::PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize,
                                                 bool halveWidth) {
  regs_.Set(kPreControl, FieldBits(0, 4),
            FieldBits(0, 1).Of(static_cast<std::uint32_t>(downSize)) |
                FieldBits(2, 3).Of(static_cast<std::uint32_t>(pixelType)) | FieldBit(4).Of(halveWidth));
}
void CISPVisionStatsDrvTq11::InputConfig(const sVisionDrvIOConfig* input) {
  regs_.PairSet(kSourceSize, input->width, input->height, kSize);
  regs_.Set(kInputSelect, FieldBits(0, 1), input->inputSelect);
}
