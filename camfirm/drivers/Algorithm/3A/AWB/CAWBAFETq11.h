#pragma once

#include <optional>

#include "camfirm/bases/sAWBMetaData.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFEPhotometerAssist.h"
#include "camfirm/protocol/CameraChannels.h"

// The white-balance driver of generation 11. It lets the ambient photometer steer the estimate towards daylight,
// desaturates the CCM where skin disagrees with the scene, and matches other cameras to its result: an affine model
// maps its gains to the other sensor's, from which that sensor's own tuning gives white point, CCT and CCM.
class CAWBAFETq11 : public CAWBAFE {
 public:
  // The driver is ready for use, with the tile histogram on. The platform tells which photometer there is.
  CAWBAFETq11(const char* name, CObject* parent, std::uint32_t platform);

  void InitialReset(bool useTileHistogram) override;
  void MinimalReset() override;
  void SetFlickerDetectionResult(const sFlickerDetectionResult& result) override;
  void Process(const sMetaData& meta) override;
  void ProjectFlashWP(float strength, float ratio, eFlashLEDType type, sPerModuleLEDCalibData calibration) override;
  void GetMetaData(sAWBMetaData& record, sCIspMetaDataSharedAWB* host) override;

  // Computes the setting for another channel's sensor, and appends it to the host's list if that has room.
  void ProcessMatchSlaveAWB(std::uint64_t channel, SensorConfigAWBParams& sensor, sSlaveCameraAWBParam& out,
                            sCIspMetaDataSharedAWB* host) override;
  void SetSlaveCameraColorMatchingModel(const awb::MatchingModel& model) override;
  void SetSlaveCameraColorConfig(const sSlaveCameraColorConfig& config) override { partnerColour_ = config; }

 protected:
  bool ComputeAWBGains(std::uint16_t lux, std::uint16_t gain) override;
  void ComputeAWBGainsCore(const awb::Histogram& histogram, const awb::Polygons& points,
                           sAWBInternalParams& params) override;
  void ComputeAWBChromaHistogram(std::uint16_t lux, std::uint16_t gain) override;
  std::uint32_t ComputeChromaHistfromTile() override;

 private:
  void ActiveMapTowardsDaylight(std::uint16_t lux, float probability);
  float calculateCCMDesatFactorForSkin(float strength, std::uint16_t lux, const awb::Polygons& points) const;
  void PhotometerReport(sCIspMetaDataSharedAWB& host) const;

  // CAWBAFETq11Matching.cpp
  const Sensor& Partner() const { return sensors_[frame_.channel == kWideChannel ? kTeleChannel : kWideChannel]; }
  const awb::MatchingModel::Sensor& ModelScales(std::uint32_t sensorId) const;
  awb::Gains calculateSlaveCameraWBGain(const awb::Gains& gains, std::uint32_t sensorId) const;
  awb::Point GetBinIndicesWithConfig(const awb::Rgb& colour, eAWBStatState state,
                                     const sSlaveCameraColorConfig& config) const;
  sSlaveCameraAWBParam Match(const awb::Gains& gains, std::uint32_t sensorId, const sSlaveCameraColorConfig& config,
                             const AWBCalibration& calibration, std::uint16_t lux) const;
  std::optional<std::array<std::uint32_t, 4>> IdealGainsMatched(std::uint32_t channel, std::uint32_t sensorId) const;
  void setSlaveCameraCSensorCalGain(std::uint32_t channel);
  void setSlaveCameraCSensorCalGain(SensorConfigAWBParams& sensor) const;
  void processSlaveCameraWB(std::uint16_t lux, const awb::Gains& gains);
  void PartnerReport(sCIspMetaDataSharedAWB& host);
  void calculateSTRBkeyForTeleCamera(sPerModuleLEDCalibData& calibration) const;

  CAWBAFEPhotometerAssist photometerAssist_;
  sPhotometerAWBMetadata photometer_ = {};
  awb::MatchingModel model_ = {};

  // The other camera of the pair.
  std::optional<sSlaveCameraColorConfig> partnerColour_;  // What the host has loaded.
  AWBCalibration partnerCalibration_ = {};
  sSlaveCameraAWBParam partnerResult_ = {};
};
