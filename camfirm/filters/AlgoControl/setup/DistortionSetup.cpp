// The lens model with which a channel's pictures are corrected. It comes from the calibration that the drivers of the
// camera pairs keep.

#include <algorithm>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Distortion/CDistDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/AlgoControlLog.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "CAlgoControlTq11";

// A camera as one lens of a pair. Without a driver there is no such pair.
struct PairedLens {
  const CDistDrv* driver = nullptr;
  eDistLens lens = DIST_LENS_DESTINATION;
};

PairedLens PairedLensOf(const CDistMultiDrv& all, eDistMultiDrvCam camera) {
  for (const eDistLens lens : {DIST_LENS_DESTINATION, DIST_LENS_SOURCE}) {
    const std::uint32_t pair = all.GetFirstPairByCamLensType(camera, lens, true);
    if (pair != CDistMultiDrv::kNoPair) return {all.drivers[pair], lens};
  }
  return {};
}

// Modules that record a strength do so in the polynomial layout. The others' lenses are corrected in full.
float StrengthOf(const sDistortionCalData& record) {
  const bool isRecorded = record.version == sDistortionCalData::kPolynomialVersion && record.polynomial.pixelScale > 0;
  return isRecorded ? static_cast<float>(record.polynomial.pixelScale) : 1.0f;
}

// An empty record gives a model without distortion.
sGdcCfg GdcConfigOf(const sDistortionCalData& record) {
  constexpr double kObject = 1000;  // mm
  sGdcCfg config;
  if (!LensModel::Knows(record.version)) return config;
  const LensModel lens = LensModel::Of(record);
  config.centreX = static_cast<float>(lens.distortionCentre[0]);
  config.centreY = static_cast<float>(lens.distortionCentre[1]);
  std::ranges::copy(lens.inverse.base, config.model[0].polynomial[0]);
  std::ranges::copy(lens.forward.base, config.model[0].polynomial[1]);
  std::ranges::copy(lens.inverse.dynamic, config.model[1].polynomial[0]);
  std::ranges::copy(lens.forward.dynamic, config.model[1].polynomial[1]);
  config.pitch = static_cast<float>(lens.pixelSizeUm);
  config.strength = StrengthOf(record);
  config.weight = static_cast<float>(Quotient(lens.efl * kObject, kObject - lens.efl));
  if (record.version == sDistortionCalData::kPolynomialVersion) {
    const auto& polynomial = record.polynomial;
    std::ranges::copy(polynomial.basePolynomialOrder, config.model[0].flags);
    std::ranges::copy(polynomial.dynPolynomialOrder, config.model[1].flags);
    config.further[0] = static_cast<float>(polynomial.focusPFLChartMin);
    config.further[1] = static_cast<float>(polynomial.focusPFLChartMax);
  }
  return config;
}

}  // namespace

// Without a lens that is known there are no distortion drivers, and nothing is corrected.
void CAlgoControlTq11::WideLensLoad() {
  const bool isKnown = wideSensor && wideSensor->DistCalDataGet(&wideLens_) == 0 && LensModel::Knows(wideLens_.version);
  lenses_.defaultRecords[DIST_CAM_WIDE] = isKnown ? &wideLens_ : nullptr;
  if (isKnown)
    CDistMultiDrv::ms_distMultiDrv = &lenses_;
  else if (CDistMultiDrv::ms_distMultiDrv == &lenses_)
    CDistMultiDrv::ms_distMultiDrv = nullptr;
}

// What the host has said of the strength stays while there are drivers.
void CAlgoControlTq11::DistortionInit(Channel& ch) {
  if (ch.channel == kWideChannel) WideLensLoad();
  const CDistMultiDrv* all = CDistMultiDrv::ms_distMultiDrv;
  float strength = 1;
  if (all && (ch.channel == kWideChannel || ch.channel == kSuperWideChannel)) {
    if (GetDistortionStaticByCam(*all, CDistMultiDrv::ChannelToDistCamIdx(ch.channel), &distortionWork_) != 0) {
      ALGO_ERROR("%s: %s: Distortion static get fail on ch %zu", Name(), "ChannelInit", ch.channel);
      RecordClear(distortionWork_);
    }
    const sDistortionCalData& record = distortionWork_.cal;
    ch.gdc.gdcCfg = GdcConfigOf(record);
    strength = ch.gdc.gdcCfg.strength;
    ch.vision.pdeDistortionScale = record.version ? static_cast<float>(LensModel::Of(record).radius) : 0;
  } else if (ch.channel == kWideChannel) {
    ch.gdc.gdcCfg = {};
  } else if (ch.channel == kSuperWideChannel) {
    ALGO_ERROR("%s: %s: No CDistMultiDrv found!", Name(), "ChannelInit");
  }
  if (!all || !ch.gdc.tileGdcStrengthSet) ch.gdc.gdcStrength = {strength, strength};
}

int CAlgoControlTq11::GetDistortionStaticByCam(const CDistMultiDrv& all, eDistMultiDrvCam camera, sDistStatic* record) {
  if (camera > DIST_CAM_FOURTH || !record) {
    if (all.LogsErrors())
      FFW_ERROR("%s: %s: Invalid param cam %u data %p", all.Name(), "GetDistortionStaticByCam", camera,
                static_cast<void*>(record));
    return 1;
  }
  record->extrinsicValid = 0;
  const auto [driver, lens] = PairedLensOf(all, camera);
  if (driver) {
    const int result = driver->GetDistortionStatic(lens, record);
    if (result != 0 && all.LogsErrors()) FFW_ERROR("Get param failed");
    return result;
  }
  const sDistortionCalData* own = all.defaultRecords[camera];
  if (!own) return 1;
  CDistDrv::InitalizeDistortionData(own, record, nullptr, nullptr, nullptr);
  return 0;
}

bool CAlgoControlTq11::GetGDCConfig(const Channel& ch, sGdcCfg* config) {
  const CDistMultiDrv* all = CDistMultiDrv::ms_distMultiDrv;
  const eDistMultiDrvCam camera = CDistMultiDrv::ChannelToDistCamIdx(ch.channel);
  if (!all || camera == DIST_CAM_NONE) return false;
  RecordClear(distortionWork_);
  if (!PairedLensOf(*all, camera).driver && !all->defaultRecords[camera])
    ALGO_ERROR("%s: %s: No pair with source or destination vc %zu", Name(), "GetGDCConfig", ch.channel);
  else
    GetDistortionStaticByCam(*all, camera, &distortionWork_);
  *config = GdcConfigOf(distortionWork_.cal);
  return true;
}

void CAlgoControlTq11::SetSWideDistCalFromSensor(CImageSensor* sensor) {
  if (!sensor) {
    ALGO_ERROR("%s: %s: SWIDE sensor handle missing!\n", Name(), "SetSWideDistCalFromSensor");
    return;
  }
  sDistortionCalData& record = distortionWork_.cal;
  Channel* superWide = ChannelAt(kSuperWideChannel);
  if (sensor->DistCalDataGet(&record) != 0 || !LensModel::Knows(record.version)) {
    ALGO_ERROR("%s: %s: DistCal data get fail", Name(), "SetSWideDistCalFromSensor");
    return;
  }
  if (!superWide) return;
  superWide->gdc.gdcCfg = GdcConfigOf(record);
  superWide->vision.pdeDistortionScale = static_cast<float>(LensModel::Of(record).radius);
}
