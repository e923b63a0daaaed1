#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CHistoryRing.h"
#include "camfirm/service/CServiceResource.h"
#include "camfirm/service/LensRecords.h"

// Where each channel's lens has been, along the optical axis (Z) and across it (XY), and how its module responds to the
// focus actuator. Times are ISP time codes. Every history refuses, with kFailed, a record that is not later than its
// newest one; look-ups by time are those of CHistoryRing::Find. A channel above 3 is a programming error unless the
// operation says otherwise.
class CLensService : public CObject {
 public:
  static constexpr int kEmptyWindow = -8;
  static constexpr std::uint32_t kApsChannels = 2;

  CLensService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard);
  ~CLensService() override;
  using CObject::Info;
  int Info() const override;

  int AddLenZPos(const _sLenPositionZ* record, std::uint64_t channel);
  int GetLenZByIndex(std::uint64_t index, _sLenPositionZ* record, std::uint64_t channel) const;
  int GetLenZIndexByTs(std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate,
                       std::uint64_t channel) const;
  // Computes the time-weighted mean focus position. Returns kFailed if the window starts before the history or ends
  // exactly at a record, and kEmptyWindow if it has no length.
  int GetAvgZPos(std::uint64_t start, std::uint64_t end, std::uint64_t channel, float* position) const;
  // Fills an sLensServiceDebugInfo with the Z records added since the last call. Ignores a null or short buffer.
  void GetLenServiceDebugInfo(void* buffer, std::uint32_t size, std::uint64_t channel);

  int AddLenXYPos(std::uint64_t channel, const _sLenPositionXY* position);
  int GetLenXYByIndex(std::uint64_t channel, std::uint64_t index, _sLenPositionXY* position) const;
  // Returns kFailed and writes nothing while the channel has no sample.
  int GetLatestLenXY(std::uint64_t channel, _sLenPositionXY* position) const;
  int GetLenXYIndexByTs(std::uint64_t channel, std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi,
                        bool& extrapolate) const;
  // Computes the mean lens shift. Returns kFailed and zeros if a time lies before the history.
  int GetAvgXYPos(std::uint64_t channel, std::uint64_t start, std::uint64_t end, float& x, float& y) const;
  void ResetLenXY();

  // The APS history exists for the first kApsChannels; other channels get kFailed, as does reading an empty history.
  int AddApsSample(std::uint64_t channel, const sLensApsSample& sample);
  int GetLatestApsSample(std::uint64_t channel, sLensApsSample* sample) const;
  int AddLensTemperature(std::uint64_t channel, const sLensTemperatureSample& sample);
  int GetLatestLensTemperature(std::uint64_t channel, sLensTemperatureSample* sample) const;
  void SetOisNeutralPosition(std::uint64_t channel, float x, float y);
  void GetOisNeutralPosition(std::uint64_t channel, float& x, float& y) const;

  // These two setters ignore a channel above 3.
  void SetApsRunMode(std::uint64_t channel, eLCAbsolutePositionSystemMode mode);
  void SetLogicalOLPosFromDAC(std::uint64_t channel, std::uint16_t position);
  eLCAbsolutePositionSystemMode GetApsRunMode(std::uint64_t channel) const;
  eLensApsType GetApsType(std::uint64_t channel) const;
  std::uint16_t GetLogicalOLPosFromDAC(std::uint64_t channel) const;

  // Records the channel's module and looks up its characterisation. Ignores a channel above 3.
  void SetSensorModuleInfo(std::uint64_t channel, std::uint32_t sensorId, std::uint32_t lensId,
                           std::uint32_t actuatorId, std::uint32_t integratorId);
  // Keeps the host's entry for modules that are not known yet, or applies it to the channel's uncharacterised module.
  void SetLensCalibrationInfo(std::uint64_t channel, const sCIspCmdChSensorLensCalibrationDataSet* command);
  void GetLensCalibrationInfo(std::uint64_t channel, sCIspCmdChSensorLensCalibrationDataGet* command) const;
  // Returns a default for a module without characterisation, and null for a channel above 3.
  const sLensCharacterization* GetLenCharacterizationData(std::uint64_t channel) const;
  // Converts a DAC code, under `gravity` g along the optical axis. Returns kFailed without a characterisation.
  int GetLenPosition(float* position, std::uint64_t channel, std::uint32_t dac, float gravity) const;

  static CLensService* instance;

 private:
  static constexpr std::uint32_t kHostEntriesMax = 10;

  // The integral of a lens shift over time, in micrometres times 2^-18 s, as two sums that only grow.
  struct Travel {
    std::uint64_t positive = 0;
    std::uint64_t negative = 0;

    Travel Plus(float shift, std::uint64_t interval) const;
    std::int64_t Since(const Travel& earlier) const;
  };
  struct XYEntry : _sLenPositionXY {
    Travel travelX;
    Travel travelY;
  };
  struct Module {
    bool known = false;
    std::uint32_t sensorId = 0;
    std::uint32_t lensId = 0;
    std::uint32_t actuatorId = 0;
    std::uint32_t integratorId = 0;

    // Compares the sensor exactly, and the other identifiers in the bits of `partMask`.
    bool Matches(const sLensSetFileEntry& entry, std::uint32_t partMask) const;
  };
  struct Channel {
    CHistoryRing<_sLenPositionZ> z;
    CHistoryRing<XYEntry> xy;
    CHistoryRing<sLensTemperatureSample> temperature;
    std::uint64_t debugCursor = 0;  // the next Z record to report
    eLCAbsolutePositionSystemMode apsRunMode = LC_APS_MODE_OFF;
    std::uint16_t logicalOpenLoopPosition = 0;
    float oisNeutralX = 0;
    float oisNeutralY = 0;
    Module module;
    bool characterized = false;
    sLensSetFileEntry entry;
  };

  Channel& ChannelGet(std::uint64_t channel);
  const Channel& ChannelGet(std::uint64_t channel) const;

  CServiceResource lock_;
  Channel channels_[kServiceChannels];
  CHistoryRing<sLensApsSample> aps_[kApsChannels];
  sLensSetFileEntry hostEntries_[kHostEntriesMax];
  std::uint32_t hostEntryCount_ = 0;
};
