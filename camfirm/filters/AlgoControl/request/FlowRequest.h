#pragma once

#include <initializer_list>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/filters/AlgoControl/request/FlowRequestRecords.h"
#include "camfirm/filters/Flow/CFlowBase.h"

namespace algoctl {

// What the requests to the video flow and to the still flow have in common. The flow executes each operation while the
// filter waits, so it gets them in this order and before the frame's buffers. No result is examined.
class FlowRequest {
 public:
  FlowRequest(const Frame& frame, eAlgoControlFlowType type);

  // The two flows select their streams in the same way for these step modes.
  void StepOutputsSelect();
  // Sends the DMA switches of the frame that differ from what the flow has.
  void DmaSwitchesSend();
  void SyncOutputSend(bool requested, bool& applied);
  // A grid that came with a frame from the host serves only that frame.
  void HostGridRelease();
  void WarpSend();

 protected:
  static constexpr bool kOn = true, kOff = false;
  static constexpr bool kToSink = true;

  void SectionsCopy(CIspHWRegConfigTq11& shadow, std::initializer_list<std::uint32_t> sections);
  void LastSectionCopy(CIspHWRegConfigTq11& shadow);
  bool IsHueMapStep() const { return HasHueMapStep(ch_.msInfo.mode) && ch_.msInfo.step == STEP_HUE_MAP; }
  bool IsLastStep() const { return algoctl::IsLastStep(ch_.msInfo.mode, ch_.msInfo.step); }
  bool IsRawThrough() const { return meta_.IsFromIRCamera(); }
  bool HasPrescaleOutput() const { return IsRawThrough() && !ch_.defects.rawOutputSuppressed; }
  bool Changed(Dma dma) const { return dma_[dma] != applied_.dmaEnableByFlow[dma]; }
  bool VisionChanged() const {
    return Changed(kDmaVisionImage) || Changed(kDmaVisionResponse) || Changed(kDmaKeyPoints);
  }
  std::uint32_t RawSource() const;

  // Fills what the set-up records of both flows share.
  sFlowBaseSetupInfo SetupInfo(const sFlowBaseInputConfig& input, SemaphoreId flowAck) const;
  void Start(const sFlowBaseAlgDataInfo& data);
  void AlgDataUpdate(const sFlowBaseAlgDataInfo& data);
  void InputUpdate(const sFlowBaseInputConfig& input) { flow_.UpdateInputConfig(&input, channel_); }
  void HueMapInputTake(sFlowBaseInputConfig& input);
  void VisionOutputsSend(bool rawResize);
  void StreamConfigure(eFlowBaseOutStrmSelect stream, const sFlowBaseOutStrmConfig& config);
  void Select(eFlowBaseOutStrmSelect stream, bool on, bool toSink = kToSink, std::uint32_t set = 0);
  void StreamSwitch(eFlowBaseOutStrmSelect stream, const sFlowBaseOutStrmConfig& config, bool on);
  void ScalerOutputsSelect();
  void AllDeselect(std::uint32_t set);

  bool ModesChanged() const;
  void ModesSend();  // those of the frame, which become the applied ones
  void AppliedModesSend();
  eMultiStepMode StepMode() const { return ch_.frame.multiStepActive ? StepModeOf(meta_) : MULTI_STEP_NONE; }

  struct DmaBit {
    eFlowBaseDmaGroup group;
    std::uint32_t bit;
  };
  void SwitchSend(bool on, bool& applied, DmaBit dma);

  const Frame& frame_;
  sAlgoControlChDescr& ch_;
  const sMetaData& meta_;
  const std::uint64_t channel_;
  const eAlgoControlFlowType type_;
  CFlowBase& flow_;
  Applied& applied_;
  CIspHWRegConfigTq11& request_;
  const DmaSwitches& dma_;
  const std::uint32_t destinations_;
};

// Stores `value` as the applied one, and returns whether that changed it.
template <typename T>
bool Apply(T& applied, const T& value) {
  return std::exchange(applied, value) != value;
}

}  // namespace algoctl
