#pragma once

#include "camfirm/drivers/Distortion/LensPairRecords.h"
#include "camfirm/filters/IC/CImageCapturePair.h"

class CAMSAFWrapper;
class CDistDrv;
struct sCICCmdDistortionData;
struct sCICCmdDistortionInfo;
struct sCImageSensorConfig;
struct sMetaData;

// The rear pair: the wide and the tele camera. While they run in step, only the leading camera runs its exposure loop.
// The other one's exposure, white balance and focus hint are derived from the leader's.
class CImageCaptureTq11DualPrime : public CImageCapturePair {
 public:
  CImageCaptureTq11DualPrime(const char* name, CObject* parent, int priority, std::uint64_t baseChannel,
                             std::uint64_t cameras);
  ~CImageCaptureTq11DualPrime() override;

  void GetSensorHandles(CImageSensor** first, CImageSensor** second) const;  // Either may be null.
  CDistDrv* DistortionDriverGet() const { return distortion_; }

  bool QueuesExposures() const override { return IsSynchronised() && slavePart_ != eSlavePart::Alone; }
  bool HoldsUpdates(std::uint64_t index) const override;
  void ChannelStarted(std::uint64_t index) override;
  void BufferProcessor(std::uint64_t input, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;
  int SignalProcessor(SemaphoreId semaphore) override;

 protected:
  const char* CameraName(std::uint64_t index, const sConnectivity& connectivity) const override;
  void AllChannelsReady() override;
  bool PropertyWrite(std::uint32_t index, std::uint32_t id, std::uint32_t& value) override;
  void SyncControl(std::uint32_t control) override;
  void SyncStop() override;
  void LeadBegin() override;
  void StepEnd() override { HeldSlaveSignalsRun(); }
  void FSMMasterSyncProcessFrame() override;

 private:
  static constexpr std::uint16_t kDefaultInterval = 3;
  static const sCFSMElem MasterFSMDefinition[];
  static const sCFSMElem SlaveFSMDefinition[];

  // Synchronisation: CImageCaptureTq11DualPrime.cpp.
  bool SlaveSignalHold(SemaphoreId semaphore);
  bool MasterFrameEndPair();
  bool HasSlaveMissedFrame() const;
  int HeldSlaveSignalsRun();
  bool HasStatisticsMaster() const;
  std::uint32_t RunningInsteadOf(std::uint32_t wanted) const;
  std::uint32_t Leader() const;
  void FrameSkippingUpdate(std::uint32_t index);
  void SlaveAWBMatching(sMetaData* slave, const sMetaData* reference);
  std::uint32_t MasterSlaveSynchronousUpdate(std::uint32_t leader);
  void SlaveStart(std::uint32_t leader);
  void FrameLengthFit(std::uint32_t leader);
  void LeaderUpdate(std::uint32_t leader);
  void SeriesAwait(std::uint32_t index);  // Called before the camera's part of the pending series is queued.
  void LeaderBracketsUpdate(std::uint32_t leader, sAEMetaDataExt& request);
  void FollowerUpdate(std::uint32_t leader);

  // Exposure: CImageCaptureTq11DualPrimeExposure.cpp. `slave` is the camera that does not lead.
  float RatioFrom(std::uint32_t leader) const;
  std::uint32_t AdjustSlaveTiming(std::uint32_t leader, std::uint32_t slave, sAEMetaData& ae);
  void ExposureMatching(std::uint32_t leader, std::uint32_t slave, const sAEMetaData& source, sAEMetaData& destination,
                        bool queue, float ratio);
  void SecondExposureMatch(std::uint32_t leader, const sAEMetaData& source, sAEMetaData& destination,
                           std::uint32_t flicker);
  void AdjustSlaveExposure(std::uint32_t leader, std::uint32_t slave, sAEMetaData& ae);
  void ProcessBracketingRequest(std::uint32_t leader, std::uint32_t slave, const sAEMetaDataExt& request);

  // Focus: CImageCaptureTq11DualPrimeFocus.cpp.
  struct LensReading;
  void EstimatorDefaultsRead();
  void EstimatorStart();
  void MasterSlaveSyncForAF(std::uint32_t leader);
  LensReading LensRead(std::uint32_t index) const;
  int FocusWordGet(std::uint32_t index) const;
  void EstimatorRecordAppend(std::uint32_t index, const LensReading& leader, const LensReading& other);

  // Distortion: CImageCaptureTq11DualPrimeDistortion.cpp.
  void DistortionCreate();
  void DistortionReset();
  void DistortionSizeSet(std::uint32_t index, const sCImageSensorConfig& mode);
  void CalibrationLoad(std::uint32_t index, bool withPose);
  void DistortionFrameUpdate();
  void OpticsReport(std::uint32_t index);
  void CropWindowsUpdate();
  void PrincipalOffsetTake(const void* context, std::uint64_t length);
  void DistortionInfoGet(std::uint32_t index, sCICCmdDistortionInfo* info);
  int DistortionDataGet(std::uint32_t index, sCICCmdDistortionData* data);

  float exposureRatio_ = 2.8286f;     // The light that the tele camera needs over the wide one's.
  float secondExposureRatio_ = 1.0f;  // The most of that ratio which goes into the exposure time.
  std::int32_t sifrSkipRatio_ = 0;    // The leader's last.

  // 1 after a frame end of the master's, while the slave's frame of the same moment has yet to end. That end is served
  // at once. Any other one waits for the master's, unless the master has fallen silent.
  std::uint8_t pairingCount_ = 0;
  bool hasFollower_ = false;  // Both sensors streamed at the last frame.
  bool slaveFrameEndHeld_ = false;
  bool slaveFrameDoneHeld_ = false;

  CAMSAFWrapper* estimator_ = nullptr;
  float defaultSlope_ = 0;
  float defaultOffset_ = 0;
  std::uint64_t estimatorStartTime_ = 0;  // A time code.
  float estimatorSeconds_ = 0;

  CDistDrv* distortion_ = nullptr;
  sDistStatic opticsWork_;  // Too large for the stack.
};
