#pragma once

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "camfirm/filters/DIDuv/cvsrc/AcAttrV1.h"
#include "camfirm/filters/DIDuv/cvsrc/AcDetV1.h"
#include "camfirm/filters/DIDuv/cvsrc/AcTrkV1.h"

// Where a network's outputs lie in its output buffer.
struct sCIspSymbolBuffer {
  struct Symbol {
    std::uint32_t size;
    std::uint32_t offset;
  };

  std::uint64_t base;
  std::uint32_t size;
  std::uint32_t count;
  Symbol symbols[kAcDetOutputs];
};

// A tracker's state, as the replay metadata holds it.
struct sCIspKelboDebugTrkExtState {
  struct Region {
    std::uint32_t offset;  // Within `data`.
    std::uint32_t size;
  };

  std::uint32_t count;
  Region regions[8];
  std::uint8_t data[0x5a000];
};
static_assert(sizeof(sCIspKelboDebugTrkExtState) == 368708);

// Owns one channel's detection, tracking and attribute nodes. Operations return the node's status and log a failure.
class AcV1AlgorithmContainer : public ffwAllocated {
 public:
  explicit AcV1AlgorithmContainer(bool associationOnly);
  ~AcV1AlgorithmContainer();
  AcV1AlgorithmContainer(const AcV1AlgorithmContainer&) = delete;
  AcV1AlgorithmContainer& operator=(const AcV1AlgorithmContainer&) = delete;

  eAcV1Status StartDet();
  eAcV1Status StopDet();
  void SetOffset(const sCIspSymbolBuffer& table);
  eAcV1Status PostProcess(const AcDetV1Control& control, AcV1Result& result, const sCIspSymbolBuffer& table);

  eAcV1Status StartTrk();
  eAcV1Status RestartTrk();
  eAcV1Status StopTrk();
  eAcV1Status TrkGetDetScheduleInfo(AcTrkV1DetScheduleInfo& info);
  eAcV1Status TrkSaveExtState(sCIspKelboDebugTrkExtState* record);
  // A record that is not a tracker's state is refused, and changes nothing.
  eAcV1Status TrkRestoreExtState(const sCIspKelboDebugTrkExtState* record);
  eAcV1Status TrkPreProcess(const AcTrkV1Control& control, const AcV1Result& result,
                            AcTrkV1NetInputCropControls& crops);
  eAcV1Status TrkPostProcess(const AcTrkV1Control& control, AcV1Result& result);

  eAcV1Status StartAttr();
  eAcV1Status StopAttr();  // It destroys the node.
  void AttrSetOffset(const sCIspSymbolBuffer& table);
  eAcV1Status AttrPreProcess(const AcAttrV1Control& control, const AcV1Result& result,
                             AcAttrV1NetInputCropControls& crops);
  eAcV1Status AttrPostProcess(const AcAttrV1Control& control, AcV1Result& result);  // It only logs a failure.

  // Starting a node sets the sizes of its buffers; the owner then supplies the addresses.
  AcTrkV1NetBuffers trkBuffers;
  AcAttrV1NetBuffers attrBuffers;
  AcTrkV1NetInputCropControls trkCrops = {};
  AcAttrV1NetInputCropControls attrCrops = {};
  AcDetV1Params detParams = {};
  int logLevel = 20;

 private:
  eAcV1Status Logged(const char* call, eAcV1Status status);

  eAcV1Status lastStatus_ = kAcOk;
  AcDetV1Node* det_ = nullptr;
  AcDetV1NodeState detState_ = {};
  std::uint32_t detOffsets_[kAcDetOutputs] = {};
  AcTrkV1Node* trk_ = nullptr;
  AcTrkV1NodeState trkState_ = {};
  AcTrkV1NodeState trkStateRead_ = {};  // A state to be restored, while it is checked.
  AcTrkV1Params trkParams_ = {};
  AcAttrV1Node* attr_ = nullptr;
  AcAttrV1NodeState attrState_ = {};
  AcAttrV1Params attrParams_ = {};
};
