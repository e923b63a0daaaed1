#pragma once

#include "camfirm/drivers/Distortion/CDistMultiDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

class CImageSensor;
class CIspFDRegConfigTq11;
class CIspHWRegConfigTq11;
struct sProcWindowRect;
struct sProcWindowSize;
namespace algoctl {
struct FinishedJob;
}

// Algorithm control for generation 11: its drivers, the order and the setups of its blocks, and its flow requests.
class CAlgoControlTq11 : public CAlgoControl {
 public:
  CAlgoControlTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth,
                   std::uint64_t channelCount);
  ~CAlgoControlTq11() override;
  using CObject::Info;
  int Info() const override { return CAlgoControl::Info(); }
  // Takes the super-wide camera's distortion from its own module. The sensor may be null.
  void SetSWideDistCalFromSensor(CImageSensor* sensor);

 protected:
  // A channel's shadow register images. They belong to its engine client.
  struct RegConfigs {
    CIspHWRegConfigTq11* main;
    CIspFDRegConfigTq11* faceDetection;
  };
  RegConfigs& RegConfigsOf(const Channel& ch) const;

  // ---- CAlgoControlTq11.cpp.
  void ParamReset(Channel& ch) override;
  void GetResource(Channel& ch) override;
  void ReturnIspClientReq(Channel& ch, std::uint32_t index) override;

  // ---- ChannelSetup.cpp.
  void CreateHWDriver(Channel& ch) override;
  void ProcessingPipeInit(Channel& ch) override;
  void ChannelInit(Channel& ch) override;

  // ---- commands/ComponentCommands.cpp.
  void EnableComponent(Channel& ch, int component, bool on) override;
  void SetComponentRegion(Channel& ch, int component, const sBTRect* region) override;
  void GetComponentRegion(Channel& ch, int component, sBTRect* region) override;

  // ---- ChannelProcess.cpp, MultiStep.cpp and Destinations.cpp.
  void ChannelProcess(const Frame& frame) override;
  void ChannelMultiStepProcess(const Frame& frame) override;
  void MainProcessingDestSetup(const Frame& frame) override;
  void UpdateProcWindow(const Frame& frame) override;

  // ---- setup/FEStatSetup.cpp.
  void FEStatSetup(const Frame& frame) override;
  void StatUnitSetup(const StatUnit& unit, const Frame& frame);

  // ---- setup/BlackLevelSetup.cpp.
  void FPNRSetup(const Frame& frame) override;
  void RsclCropMergeSetup(const Frame& frame) override;
  void BLCSetup(const Frame& frame) override;
  void FHSSetup(const Frame& frame) override;

  // ---- setup/PhasePixelSetup.cpp, setup/DefectSetup.cpp and setup/FocusPixelSetup.cpp.
  void PDPSetup(const Frame& frame) override;
  void PDCSetup(const Frame& frame) override;
  virtual void PrepareStaticDPCBuffer(const Frame& frame);
  void FocusPixelSetup(const Frame& frame);

  // ---- setup/RawNoiseSetup.cpp.
  void RNFSetup(const Frame& frame) override;
  void RVFSetup(const Frame& frame) override;
  void HRDSetup(const Frame& frame) override;
  void ComputeRNFRadialGain(Channel& ch) override;

  // ---- setup/ShadingSetup.cpp and setup/WhiteBalanceSetup.cpp.
  void LSCSetup(const Frame& frame) override;
  void WBGSetup(const Frame& frame) override;
  void AdjustAWBForHR(Channel& ch, sMetaData& meta) override;

  // ---- setup/DemosaicSetup.cpp.
  void HRSetup(const Frame& frame) override;
  void HueMapSetup(const Frame& frame) override;
  void DemosaicSetup(const Frame& frame) override;
  void CCFSetup(const Frame& frame) override;
  void FSCLSetup(const Frame& frame) override;

  // ---- setup/MBNRSetup.cpp, setup/NoiseSetup.cpp and setup/MotionTables.cpp.
  void MBNRSetup(const Frame& frame) override;
  void CTFSetup(const Frame& frame) override;
  void NFSetup(const Frame& frame) override;
  float MakeMotiontable(std::span<std::uint16_t> table, const Frame& frame, float scale, const float sigma[5]) override;

  // ---- setup/ColourSetup.cpp.
  void CCMSetup(const Frame& frame) override;
  void GOCSetup(const Frame& frame) override;
  void LCESetup(const Frame& frame) override;
  void ToneCurveSetup(const Frame& frame) override;
  void YSHSetup(const Frame& frame) override;
  void ColorRangeSetup(const Frame& frame) override;
  void SBMSetup(const Frame& frame) override;

  // ---- setup/LTMSetup.cpp and setup/LTMGridAlignment.cpp.
  void LTMSetup(const Frame& frame) override;
  void ComputeSlaveStillLTMSizeGridInfo(const Channel& master, Channel& slave, const sMetaData& meta, sBTRect& rect,
                                        algoctl::LtmGrid& grid) override;
  void AdjustMasterStillLTMSizeAndGrid(Channel& ch, const sMetaData& meta, sBTRect& rect) override;
  void AdjustSlavePreviewLTMSizeAndGrid(Channel& ch, const sMetaData& meta) override;

  // ---- setup/VisionSetup.cpp, setup/DepthInputSetup.cpp, setup/KeyPointSetup.cpp and setup/FaceDetectionSetup.cpp.
  void VisionSetup(const Frame& frame) override;
  virtual void VisionRawResize(const Frame& frame);
  // Makes the depth engine's input from a picture of size `source`, and enters its windows into `crops` and `sizes`.
  // Returns true if it has configured the vision pipe.
  virtual bool PDESetup(const Frame& frame, sRectSize source, bool fromScaler, sProcWindowRect& crops,
                        sProcWindowSize& sizes);
  virtual void DPMSetup(const Frame& frame);  // this generation has no depth map, and switches it off
  // `isProcessed`: the frame reaches the back end.
  void KeyPointSetup(const Frame& frame, bool isProcessed);
  void FDSetup(const Frame& frame) override;

  // ---- setup/BESSetup.cpp and setup/WarpMesh.cpp.
  void BESSetup(const Frame& frame) override;
  bool AuxPyramidSizeCheck(const Channel& ch, const sMetaData& meta) override;

  // ---- setup/DistortionSetup.cpp.
  bool GetGDCConfig(const Channel& ch, sGdcCfg* config) override;

  // ---- stats/StatIntake.cpp. KeyPointsProcess hands a job's key points to their filter, and VisionResizeProcess the
  // host's infrared frames to the face network.
  void ChannelStatProcess(Channel& ch, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& job) override;
  void ChannelStatStillProcess(Channel& ch, Buffers buffers, sEntry& record, const sFlowAlgDataInfo& job) override;
  void StatsBuffFree(Buffers buffers) override;
  void CompressedSizeProcess(Channel& ch, sEntry& record) override;
  using FinishedJob = algoctl::FinishedJob;
  using BufferPair = std::array<CBuffer*, 2>;  // by unit; either may be null
  void FEStatProcess(const FinishedJob& job, BufferPair statistics);
  void FEStatDistribute(const FinishedJob& job, const algoctl::StatInstance& stat, CBuffer* statistics);
  virtual void AFEStatProcess(const FinishedJob& job, BufferPair fpc, BufferPair afe);
  void DPCStatProcess(const FinishedJob& job, BufferPair defects);
  void TFDoneProcess(const FinishedJob& job);
  void FDProcess(const FinishedJob& job, CBuffer& maps);
  void KeyPointsProcess(const FinishedJob& job, CBuffer& keyPoints);
  void VisionResizeProcess(const FinishedJob& job, CBuffer& resized);

  // ---- stats/ToneStatIntake.cpp.
  virtual void HITHStatProcess(const FinishedJob& job, CBuffer& buffer, const sFlowAlgDataInfo& info);
  virtual void RGBHistProcess(const FinishedJob& job);
  virtual void BHistProcess(const FinishedJob& job);

  // ---- stats/StatLayout.cpp and stats/AFTileGrid.cpp.
  void StatHdrBufferFill(Channel& ch, std::uint8_t instance) override;
  virtual void ConfigAFTile(const StatUnit& unit, const sBTRegion& region, bool integral);
  void ConfigDenseAFTile(const StatUnit& unit, const sBTRegion& region, std::uint32_t bottomLimit) override;
  // Divides a region into cells of whole tiles. ConfigDenseAFTile must have run.
  void MapAFRoi2DenseAFTileGrid(const StatUnit& unit, std::uint32_t roi, const sBTRegion& region, std::uint32_t columns,
                                std::uint32_t rows) override;
  // Pulls every enabled window back into the frame.
  virtual void ValidateFloatingWindow(const StatUnit& unit);

  // ---- stats/StatDecimation.cpp. The instance must be 0 or 1.
  // Runs DecimationAndCropUpdate if the frame changes the decimation or the input window of the instance.
  virtual void StatDecimationProcess(Channel& ch, std::uint8_t instance, const sMetaData& meta);
  // Programs every window and region of the instance anew, in decimated coordinates.
  virtual void DecimationAndCropUpdate(Channel& ch, std::uint8_t instance);

  // ---- request/.
  void SendReqToFlow(const Frame& frame) override;
  void SendReqToStillFlow(const Frame& frame) override;
  virtual void UpdateMultiPassConfig(const Frame& frame, eAlgoControlFlowType type);

 private:
  static void GenerationDefaultsSet(Channel& ch);
  void DistortionInit(Channel& ch);
  void WideLensLoad();
  int GetDistortionStaticByCam(const CDistMultiDrv& drivers, eDistMultiDrvCam camera, sDistStatic* record);
  static void DriversDelete(Channel& ch);
  void FrontRawSetup(const Frame& frame);
  void NoiseRawSetup(const Frame& frame);
  void RgbSetup(const Frame& frame);
  void YccSetup(const Frame& frame);
  void MultiScaleRoute(Channel& ch, bool through);
  float MotionTableUpdate(const Frame& frame);
  const std::uint16_t* ToneCurveChoose(const Frame& frame);
  void GainGridUpdate(const Frame& frame);
  void MeshUpdate(const Frame& frame);
  bool StaticMeshMake(Channel& ch);
  bool StabilisingMeshMake(const Frame& frame);
  void DepthFromVisionSet(const Frame& frame, sRectSize source, const sBTRect& crop, sRectSize size);
  void DepthFromScalerSet(const Frame& frame, const sBTRect& crop, sRectSize size);
  bool DepthMeshMake(const Frame& frame, const sBTRect& crop, sRectSize size);
  void HueMapStep(const Frame& frame);
  void MainStep(const Frame& frame);
  void PyramidStep(const Frame& frame);
  void VideoFlowTearDownIfNeeded(Channel& ch);

  RegConfigs* regConfigs_;  // by channel
  CDistMultiDrv lenses_{"Lenses", this};
  sDistortionCalData wideLens_ = {};
  sDistStatic distortionWork_;  // too large for the stack
};
