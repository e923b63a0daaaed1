#pragma once

#include "camfirm/filters/FESTAT/CFEStatTq6.h"

// The front-end statistics filter of one channel. Channels 0 and 3 share statistics unit 0, channels 1 and 2 unit 1.
class CFEStatTq11 : public CFEStatTq6 {
 public:
  CFEStatTq11(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channel);
  ~CFEStatTq11() override;

  void Stopped() override;

 private:
  static constexpr std::uint32_t kInterruptHandles = 9;

  // Interrupts, and the hand-over of each category.
  static int ISRStatIRQ(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int ISRStatDMAIRQ(void* filter, std::uint32_t status, eAispInterruptSource source);
  static int ISRPipeIRQ(void* filter, std::uint32_t status, eAispInterruptSource source);
  void Collect(festat::eCategory category, std::uint64_t bits);
  void InterruptsMask() override;
  void InterruptsUnmask() override;
  void StatInterruptSelect() override;
  void AEStatsProcess() override;
  void AFStatsProcess() override;
  void AWBStatsProcess() override;
  const _FE_3A_Stats_Tq11& CurrentHeader() const;
  void AEAWBRecordsFill(festat::eCategory category);
  void AFRecordsFill();

  // The set-up for each frame.
  void StatHdrBufferFill() override;
  void ConfigRTDMAs(const FrameSlot& frame) override;
  void MetaDataProcess(const FrameSlot& frame) override;
  void MetaDataProcessAFBayerYFilter(const sMetaData& meta) override;
  void InputProcessPDP(const sMetaData& meta, const sFrameExtraInfo& info) override;
  void UpdateHostMetaAFWindow(const FrameSlot& frame) override;

  // Geometry.
  void GeometryClear();
  void SetDefaultPreISPCrop(const sBTRect& crop) override;
  void DecimationProcess(const FrameSlot& frame) override;
  void DecimationAndCropUpdate();
  void RegionUpdate(eCFEStatComponent component, const sBTRect& request);
  void ConfigDenseAFTile(const sBTRegion& region, std::uint32_t bottomLimit) override;
  void MapAFRoi2DenseAFTileGrid(std::uint32_t roi, sBTRegion region, std::uint32_t across, std::uint32_t down) override;
  // The frame cycle uses the dense grid instead of these two: one tile over the newest face, and a regular grid.
  virtual void ConfigAFTile(const sMetaData& meta);
  virtual void ConfigAFTile(const sBTRegion& region, bool integralMode);
  void AFTileAreaSet(const sBTRect& area, sRectSize grid);

  int interruptHandles_[kInterruptHandles] = {};
  sBTRect latchedWindows_[kFEStatsAFWindows];  // the focus windows of the last frame whose set-up was held
};
