#pragma once

#include "camfirm/bases/CAWBBase.h"

struct sAWBMetaData;
struct sMetaData;

struct sFEStatCSCConfig;
struct sFEStatColorHistConfig;

// The channels that one white-balance filter serves.
enum eAWBMultiChUseCase : std::uint32_t {
  AWB_USECASE_SINGLE = 0,
  AWB_USECASE_FRONT_RGB = 1,
  AWB_USECASE_REAR = 2,
  AWB_USECASE_REAR_PAIR = 3,
  AWB_USECASE_REAR_THREE = 4,
};

// Auto-white-balance. UNBUILT: the filter releases its inputs and produces nothing.
//
// Calibration values come in fours: low and high colour temperature, each R/G and B/G.
class CAWBVorte : public CAWBBase {
 public:
  static constexpr std::uint32_t kCurvePoints = 8;  // at most
  using Calibration = std::uint16_t[4];

  CAWBVorte(const char* name, CObject* parent, int priority, eAWBMultiChUseCase useCase);

  // Gives a slave camera's frame the setting that the master's result holds for it. Returns false if it holds none.
  static bool SetStatsSlaveCameraAWBSetting(sMetaData* frame, const sAWBMetaData* masterResult);

  virtual int SensorCalBiasSet(std::uint64_t channel, const Calibration& bias, bool now);
  virtual int SensorCalBiasChannelSet(std::uint64_t channel, const Calibration& bias, bool now);
  virtual int SensorCalIdealChannelSet(std::uint64_t channel, const Calibration& ideal, bool now);
  virtual int MultiSensorColorCalAbsSet(std::uint64_t channel, const Calibration& ratio, bool now);
  virtual int SensorClockFreqSet(std::uint64_t channel, std::uint32_t frequency, bool now);
  virtual int CCMDesatThresholdSet(std::uint64_t channel, const std::uint16_t (&threshold)[3], bool now);
  virtual int PFMixThresholdSet(std::uint64_t channel, const std::uint16_t (&threshold)[2], bool now);
  virtual int FDAWBEnableSet(std::uint64_t channel, bool on, bool now);
  virtual int SpatialCCMEnableSet(std::uint64_t channel, bool on, bool now);
  virtual int FlickerAWBEnableSet(std::uint64_t channel, bool on, bool now);
  virtual int UnlockWPEnableSet(std::uint64_t channel, bool on, bool now);
  virtual int LowLightWPBlendingSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                                    const std::uint32_t* y, bool now);
  virtual int CCMStrengthTuningTableSet(std::uint64_t channel, std::uint32_t points, const std::uint32_t* x,
                                        const std::uint32_t* y, bool now);
  virtual int CCMDesatForSkinEnableSet(std::uint64_t channel, bool on, std::uint16_t strength, bool now);
  virtual int CSCConfigUpdate(std::uint64_t channel, const sFEStatCSCConfig* config, bool now);
  virtual int ColorHistConfigUpdate(std::uint64_t channel, const sFEStatColorHistConfig* config, bool now);
  virtual int SetFileVersionUpdate(std::uint64_t channel, std::uint32_t identifier, std::uint32_t version, bool now);
};
