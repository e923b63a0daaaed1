#pragma once

#include <cstdint>

#include "camfirm/common/misc/SensorConfigMode.h"
#include "camfirm/common/misc/sSensorNoiseModel.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/NoiseTables.h"

// The standard deviation of each channel's pixel noise by signal level and gain. It takes no lock: a model is set while
// its channel is configured. A channel that does not exist is a programming error.
class CNoiseModel : public CObject {
 public:
  CNoiseModel(const char* name, CObject* parent, std::uint8_t channels);
  ~CNoiseModel() override;

  // Sets the channel's first model (A), or with `second` its model B. The precomputed tables of model A follow only a
  // model of SENSOR_MODE_FULL.
  void SensorNoiseModelSet(std::uint8_t channel, std::uint32_t sensorId, const sSensorNoiseModel* model,
                           eCIspCameraConfigModeEnum mode, bool second);
  // Returns model A, which is all zero until it is set. Model B follows it.
  const sSensorNoiseModel* SensorNoiseModelGet(std::uint8_t channel) const;

  // Writes the deviation at each of `count` signal levels (0 to 1024), in 16.16 fixed point of the 16-bit range.
  void GetStdTable(std::uint8_t channel, const sNoiseTableRequest& request, const std::uint16_t* levels,
                   std::uint8_t count, std::uint32_t* deviations);
  // The same for the first channel whose requested model is of that sensor, or else one with the other model, or else
  // channel 0.
  void GetStdTableByID(std::uint32_t sensorId, const sNoiseTableRequest& request, const std::uint16_t* levels,
                       std::uint8_t count, std::uint32_t* deviations);

  static CNoiseModel* instance;

 private:
  static constexpr std::uint32_t kNoSensor = ~0u;
  // A frame's users ask under three different conditions, which stay the same while its gains do.
  static constexpr std::uint32_t kAnswers = 4;

  struct Answer {
    sNoiseTableRequest request;
    noise::Deviations table;
  };

  struct Channel : ffwAllocated {
    sSensorNoiseModel models[2];  // A and B
    bool nonMonotonic = false;
    noise::GainTables currentA = {};
    noise::GainTables stagedA = {};
    noise::GainTables tablesB = {};
    std::uint32_t sensorIds[2] = {kNoSensor, kNoSensor};  // of the two models
    Answer answers[kAnswers] = {};                        // the latest, in a ring
    std::uint32_t answered = 0;                           // since the last model
  };

  Channel& ChannelGet(std::uint8_t channel) const;
  static bool CachedGet(const Channel& channel, const sNoiseTableRequest& request, noise::Deviations& table);
  static noise::Deviations Compute(const Channel& channel, const sNoiseTableRequest& request);

  const std::uint8_t channelCount_;
  Channel* const channels_;
};
