#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/PDE/RegsUpdateImpl.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace DSIFixedPoint;

namespace {

constexpr char kLogSource[] = "drivers/PDE/RegsUpdate";
constexpr unsigned kFirstRgsIsOutputBit = 20;

using Producer = int (RegsUpdateImpl::*)();

int ProducersRun(RegsUpdateImpl& impl, std::initializer_list<Producer> producers) {
  for (const Producer producer : producers)
    if (const int result = (impl.*producer)()) return result;
  return 0;
}

}  // namespace

RegsUpdateImpl::RegsUpdateImpl() : regs(new tolvinRegs_t) {
  FFW_ASSERT(regs != nullptr);
  for (Camera* camera : {&cam[0], &cam[1], &cam[2], &cam[3], &outCam}) {
    AllocCamParams(*camera);
    FFW_ASSERT(camera->undistortedRadii && camera->distortedRadii);
  }
  tolvinResetValues(regs);
}

RegsUpdateImpl::~RegsUpdateImpl() {
  delete regs;
  for (Camera* camera : {&cam[0], &cam[1], &cam[2], &cam[3], &outCam}) FreeCamParams(*camera);
}

int RegsUpdateImpl::CreateRegistersList(const Calibration& calibration, const PCEDepthConfig& config) {
  using Self = RegsUpdateImpl;
  cfg = &config;
  PresetQirano(regs);
  if (config.IsRearPair()) {
    ProduceRearSDoFConfig();
    ProduceRearSDoFDmaConfig();
    return 0;
  }

  calib = calibration;
  int result = CamerasBuild(calib);
  if (config.presetId == PRESET_STEREO_RGB)
    return result
               ? result
               : ProducersRun(*this, {&Self::ProduceExtractedPreset, &Self::ProduceDmaConfig, &Self::ProduceDrConfig});

  if (result == 0)
    result = ProducersRun(*this, {&Self::ProduceBaseConfig, &Self::ProduceExtractedPreset, &Self::ProduceDrConfig,
                                  &Self::ProducePredictionConfig, &Self::ProduceRgConfig, &Self::ProduceGmsConfig,
                                  &Self::ProduceDscConfig, &Self::ProduceDxcConfig});
  const Area first = regs->At(kRgs[0]);
  if (config.skipFirstRgs) {
    first.Set(Rgs::kControl, kEnable, 0);
    CopyCamParams(rgsPair[1].A, rgsPair[0].A);
  } else if (result == 0) {
    result = ProduceRgsRfvConfig(rgsPair[0].A, rgsPair[0].B, RGS_TO_REFERENCE, first);
  }
  if (config.skipSecondRgs || result == 0) first.SetBit(Rgs::kControl, kFirstRgsIsOutputBit, config.skipSecondRgs);
  result = SecondRgsProduce(result);
  if (result == 0) result = ProducersRun(*this, {&Self::ProduceS2dConfig, &Self::ProduceDmaConfig});
  if (result) return result;

  SideMarkSet();
  if (config.IsStereoIr()) LinesReadLimit();
  return ProducePsbConfig();
}

int RegsUpdateImpl::UpdateRegistersForTargetCamera(const Calibration& calibration, const PCEDepthConfig& config) {
  cfg = &config;
  if (const int result = SecondRgsProduce(CamerasBuild(calibration))) return result;
  SideMarkSet();
  return ProducePsbConfig();
}

// The engine's map has half the grid's resolution, and can be magnified twice at most.
int RegsUpdateImpl::CamerasBuild(const Calibration& calibration) {
  if (const int result = ProduceDefaultChipConfig(calibration)) return result;
  if (!cfg->resizeOutput || !cfg->cropGiven) return 0;
  const auto tooLarge = [this](double output, int first, int last) {
    return output / (cfg->scale * (last - first + 1) * 0.5) > 2.0;
  };
  const bool refused =
      tooLarge(cfg->outWidth, cfg->cropX0, cfg->cropX1) || tooLarge(cfg->outHeight, cfg->cropY0, cfg->cropY1);
  return refused ? RegsUpdate::kOutputTooLarge : 0;
}

// An area that is skipped is switched off even after an earlier failure, which is `result`.
int RegsUpdateImpl::SecondRgsProduce(int result) {
  const Area area = regs->At(kRgs[1]);
  if (cfg->skipSecondRgs) area.Set(Rgs::kControl, kEnable, 0);
  if (cfg->skipSecondRgs || result) return result;
  return ProduceRgsRfvConfig(rgsPair[1].A, rgsPair[1].B, RGS_TO_OUTPUT, area);
}

void RegsUpdateImpl::SideMarkSet() { regs->At(kS2d).Set(0x48, FieldBits(12, 13), cfg->swapSides ? 2 : 0); }

// The IR image is taller than the RGB image. Only the lines that the search can reach are read.
void RegsUpdateImpl::LinesReadLimit() {
  constexpr std::uint32_t kFilterLines = 4;
  const Area block = regs->At(), scaler = regs->At(kScaler[0]);
  const std::uint32_t gridLines = (cam[0].height + SignExtend<11>(block[kRgLookAhead]) + 7) & ~7u;
  const double step = std::ldexp(FieldBits(0, 17).Get(scaler[Scaler::kStep + 4]), -17);
  const std::uint32_t lines = Saturate<std::uint32_t>(std::ceil(step * gridLines) + kFilterLines);
  if (lines >= cam[1].fullHeight) return;
  block.Set(kRgRows, FieldBits(16, 26), gridLines - 1);
  scaler.Set(Scaler::kOutputSize, Scaler::kOutputHeight, gridLines - 1);
  block.SetHalf(kReadSize[0] + 2, lines);
  scaler.Set(Scaler::kInputSize, Scaler::kInputHeight, lines - 1);
  scaler.Set(Scaler::kInputRows, Scaler::kInputHeight, lines - 1);
  block.Set(ReadDescriptor(0) + Read::kSize, kDmaHeight, lines);
}

void RegsUpdateImpl::GetNormalizedDxToCanoncialDisparity(double* offset, double* scale) const {
  constexpr double kRearOffset = -4.518248175182481, kRearScale = 0.07664233576642335;
  constexpr double kFixedPointUnit = 1.0 / 32;
  const bool rear = cfg && cfg->IsRearPair();
  *offset = rear ? kRearOffset : 1000 * dxToDispOffset;
  *scale = (rear ? kRearScale : 1000 * dxToDispScale) * (fp16Output ? 1 : kFixedPointUnit);
}

RegsUpdate::RegsUpdate() : impl_(new RegsUpdateImpl) { FFW_ASSERT(impl_ != nullptr); }
RegsUpdate::~RegsUpdate() { delete impl_; }

int RegsUpdate::CreateRegistersList(const sCIspCmdChTolvinCalibration& calibration, const PCEDepthConfig& config) {
  return impl_->CreateRegistersList(calibration, config);
}

int RegsUpdate::UpdateRegistersForTargetCamera(const sCIspCmdChTolvinCalibration& calibration,
                                               const PCEDepthConfig& config) {
  return impl_->UpdateRegistersForTargetCamera(calibration, config);
}

void RegsUpdate::CopyToRegs(std::uint64_t window, bool update) const { impl_->CopyToRegs(window, update); }

void RegsUpdate::SetPackMode(int bits, bool packed, bool altCode, int stride) {
  impl_->inputBits = bits;
  impl_->inputPacked = packed;
  impl_->inputAltCode = altCode;
  impl_->inputStride = stride;
}

void RegsUpdate::SetFp16(bool enable) { impl_->fp16Output = enable; }

void RegsUpdate::GetNormalizedDxToCanoncialDisparity(double* offset, double* scale) const {
  impl_->GetNormalizedDxToCanoncialDisparity(offset, scale);
}

sShiftParams RegsUpdate::getShiftParams() const {
  return {impl_->predOffsetX, impl_->predOffsetY, impl_->engineScale, impl_->s2dOffset, impl_->s2dScale};
}
