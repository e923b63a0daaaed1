#include "camfirm/drivers/FE/CVisionStatsDrvTq11.h"

#include <initializer_list>
#include <iterator>

#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/drivers/FE/VisionRegisters.h"

using namespace VisionRegisters;

CVisionStatsDrvTq11::CVisionStatsDrvTq11(const char* name, CObject* parent, std::uint64_t bank0, std::uint64_t bank1)
    : CVisionStatsDrv(name, parent, bank0, bank1),
      inputDma_("ProcDMAIn", this, bank0 + kInputDma, bank1 + kInputDma),
      outputDma_("ProcDMAOut", this, bank0 + kOutputDma, bank1 + kOutputDma),
      pipe0Dma_("ProcPipe0ResOut", this, bank0 + kPipe0Dma, bank1 + kPipe0Dma),
      keyDma_("ProcKeyResOut", this, bank0 + kKeyDma, bank1 + kKeyDma),
      pipe0Res_("ProcPipe0Res", this, bank0 + kPipe0Resampler, bank1 + kPipe0Resampler),
      keyRes_("ProcKeyRes", this, bank0 + kKeyResampler, bank1 + kKeyResampler),
      pdp_("PDP", this, bank0 + kPdp, bank1 + kPdp) {}

int CVisionStatsDrvTq11::Reset() {
  inputDma_.PixelScaleOffsetConfig(0, 0, true);
  return 0;
}

void CVisionStatsDrvTq11::RegisterBankSelect(eRegisterBankSelection bank) {
  CVisionStatsDrv::RegisterBankSelect(bank);
  for (CDeviceDriver* block :
       std::initializer_list<CDeviceDriver*>{&inputDma_, &outputDma_, &pipe0Dma_, &keyDma_, &pipe0Res_, &keyRes_})
    block->RegisterBankSelect(bank);
}

void CVisionStatsDrvTq11::InputConfig(const sVisionDrvIOConfig* config, eVisionDrvConfigInSelTq11 select,
                                      std::uint8_t port) {
  inputDma_.Config(config->width, config->height, DmaFormatOf(config->pixelFormat), config->packing, DMA_COMPAND_OFF);
  Registers().Modify(kInputSize, kInputWidth.Mask() | kInputHeight.Mask(),
                     kInputWidth.Of(config->width) | kInputHeight.Of(config->height));
  Registers().Set(kInputControl, kInputMode, config->inputSelect);
  RegisterBlock{kIspRegisterBase}.Set(kInputSelects[port == 1], kInputSelect, select);
}

void CVisionStatsDrvTq11::PreProcessingConfig(eVisionDrvPreInputPixType pixelType, eVisionDrvPreDownSize downSize) {
  Registers().Modify(kPreProcessing, kPixelType.Mask() | kDownSize.Mask(),
                     kPixelType.Of(pixelType) | kDownSize.Of(downSize));
}

void CVisionStatsDrvTq11::PreProcessingSubsampleFactorSet(std::uint8_t factorX, std::uint8_t factorY, bool halveWidth) {
  Registers().Modify(kPreProcessing, kSubsampleX.Mask() | kSubsampleY.Mask() | kHalveWidth.Mask(),
                     kSubsampleX.Of(factorX) | kSubsampleY.Of(factorY) | kHalveWidth.Of(halveWidth));
}

void CVisionStatsDrvTq11::PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) {
  Registers().Modify(kPreOffsets, kPreOffsetX.Mask() | kPreOffsetY.Mask(), kPreOffsetX.Of(x) | kPreOffsetY.Of(y));
}

void CVisionStatsDrvTq11::PreProcessingLumaCoeffSet(std::uint8_t c0, std::uint8_t c1, std::uint8_t c2) {
  Registers().Set(kLumaWeights, FieldBits(0, 23), c0 | c1 << 8 | c2 << 16);
}

void CVisionStatsDrvTq11::GlobalLutConfig(bool on) { Registers().Set(kGlobalLut, kBypass, !on); }
void CVisionStatsDrvTq11::VNFEnable(bool on) { Registers().Set(kNoiseFilter, kBypass, !on); }
void CVisionStatsDrvTq11::MMSEnable(bool on) { Registers().Set(kMmsControl, kMmsEnable, on); }

void CVisionStatsDrvTq11::MMSConfig(const sBTRect& window, std::uint16_t lowest, std::uint16_t highest,
                                    std::uint16_t lineWidth) {
  const RegisterBlock registers = Registers();
  registers.Write(kMmsLineWidth, kMmsX.Of(lineWidth));
  registers.Write(kMmsWindowStart, kMmsX.Of(window.x) | kMmsY.Of(window.y));
  registers.Write(kMmsWindowSize, kMmsX.Of(window.width) | kMmsY.Of(window.height));
  registers.Write(kMmsRange, PairWord(lowest, highest));
}

sVisionMmsResults CVisionStatsDrvTq11::MMSReadBack() const {
  sVisionMmsResults mms{Registers().Read(kMmsControl), {}};
  for (std::uint32_t i = 0; i < std::size(mms.results); ++i) mms.results[i] = Registers().Read(kMmsResults + 4 * i);
  return mms;
}
