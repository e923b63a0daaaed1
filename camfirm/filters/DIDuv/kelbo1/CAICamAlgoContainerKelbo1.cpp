#include "camfirm/filters/DIDuv/kelbo1/CAICamAlgoContainerKelbo1.h"
#include <algorithm>

#include <cstring>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

namespace {

constexpr char kLogSource[] = "filters/DIDuv/kelbo1/CAICamAlgoContainerKelbo1";

}  // namespace

#define NODE_CALL(operation, ...) Logged(#operation, operation(__VA_ARGS__))

eAcV1Status AcV1AlgorithmContainer::Logged(const char* call, eAcV1Status status) {
  if (status != kAcOk && logLevel >= CObject::kDbgErrors) FFW_ERROR("%s failed (%d)!\n", call, status);
  return lastStatus_ = status;
}

AcV1AlgorithmContainer::AcV1AlgorithmContainer(bool associationOnly) {
  NODE_CALL(AcDetV1Create, det_, nullptr, detState_);
  NODE_CALL(AcTrkV1Create, trk_, associationOnly, trkState_);
  FFW_ASSERT(trk_);
  NODE_CALL(AcAttrV1Create, attr_, attrState_);
  FFW_ASSERT(attr_);
}

AcV1AlgorithmContainer::~AcV1AlgorithmContainer() {
  NODE_CALL(AcDetV1Destroy, det_);
  NODE_CALL(AcTrkV1Destroy, trk_);
  if (attr_) StopAttr();
}

eAcV1Status AcV1AlgorithmContainer::StartDet() {
  if (const eAcV1Status status = NODE_CALL(AcDetV1GetParams, det_, detState_, detParams)) return status;
  return NODE_CALL(AcDetV1Start, det_, detState_);
}

eAcV1Status AcV1AlgorithmContainer::StopDet() { return NODE_CALL(AcDetV1Stop, det_, detState_); }

void AcV1AlgorithmContainer::SetOffset(const sCIspSymbolBuffer& table) {
  for (std::uint32_t i = 0; i < std::min(table.count, kAcDetOutputs); ++i) detOffsets_[i] = table.symbols[i].offset;
}

eAcV1Status AcV1AlgorithmContainer::PostProcess(const AcDetV1Control& control, AcV1Result& result,
                                                const sCIspSymbolBuffer& table) {
  return NODE_CALL(AcDetV1PostProcess, det_, control, {table.base, table.size}, {detOffsets_, table.count}, detState_,
                   result);
}

eAcV1Status AcV1AlgorithmContainer::StartTrk() {
  if (const eAcV1Status status = NODE_CALL(AcTrkV1GetParams, trk_, trkState_, trkParams_)) return status;
  trkBuffers = trkParams_.buffers;
  return RestartTrk();
}

eAcV1Status AcV1AlgorithmContainer::RestartTrk() {
  AcTrkV1Stop(trk_, trkState_);
  return lastStatus_ = AcTrkV1Start(trk_, trkState_);
}

eAcV1Status AcV1AlgorithmContainer::StopTrk() { return NODE_CALL(AcTrkV1Stop, trk_, trkState_); }

eAcV1Status AcV1AlgorithmContainer::TrkGetDetScheduleInfo(AcTrkV1DetScheduleInfo& info) {
  return lastStatus_ = AcTrkV1GetDetScheduleInfo(trk_, trkState_, info);
}

eAcV1Status AcV1AlgorithmContainer::TrkSaveExtState(sCIspKelboDebugTrkExtState* record) {
  if (!record) return kAcInvalid;
  AcTrkV1ExtState regions;
  if (const eAcV1Status status = NODE_CALL(AcTrkV1GetExtState, trk_, trkState_, trkBuffers, regions)) return status;
  std::memset(record, 0, offsetof(sCIspKelboDebugTrkExtState, data));
  std::uint32_t offset = 0;
  for (std::size_t i = 0; i < regions.size(); ++i) {
    const auto size = static_cast<std::uint32_t>(regions[i].size);
    if (size > sizeof record->data - offset) return kAcInvalid;
    std::memcpy(record->data + offset, reinterpret_cast<const void*>(regions[i].address), size);
    record->regions[i] = {offset, size};
    offset += size;
  }
  record->count = regions.size();
  return kAcOk;
}

eAcV1Status AcV1AlgorithmContainer::TrkRestoreExtState(const sCIspKelboDebugTrkExtState* record) {
  if (!record) return kAcInvalid;
  AcTrkV1ExtState regions;
  if (const eAcV1Status status = NODE_CALL(AcTrkV1GetExtState, trk_, trkStateRead_ = trkState_, trkBuffers, regions))
    return status;
  if (record->count != regions.size()) return kAcInvalid;
  std::uint32_t offsets[regions.size()];
  for (std::size_t i = 0; i < regions.size(); ++i) {
    offsets[i] = record->regions[i].offset;
    if (record->regions[i].size != regions[i].size || offsets[i] + regions[i].size > sizeof record->data)
      return kAcInvalid;
  }
  for (std::size_t i = 0; i < regions.size(); ++i) {
    std::memcpy(reinterpret_cast<void*>(regions[i].address), record->data + offsets[i], regions[i].size);
    if (!trkStateRead_.IsSound()) return kAcInvalid;
  }
  trkState_ = trkStateRead_;
  return kAcOk;
}

eAcV1Status AcV1AlgorithmContainer::TrkPreProcess(const AcTrkV1Control& control, const AcV1Result& result,
                                                  AcTrkV1NetInputCropControls& crops) {
  return NODE_CALL(AcTrkV1PreProcess, trk_, control, result, trkState_, trkBuffers, crops);
}

eAcV1Status AcV1AlgorithmContainer::TrkPostProcess(const AcTrkV1Control& control, AcV1Result& result) {
  return lastStatus_ = AcTrkV1PostProcess(trk_, control, trkBuffers, trkState_, result);
}

eAcV1Status AcV1AlgorithmContainer::StartAttr() {
  lastStatus_ = AcAttrV1GetParams(attr_, attrState_, attrParams_);
  attrBuffers.input.size = attrParams_.inputBatchBytes;
  attrBuffers.output.size = attrParams_.outputBatchesBytes;
  return lastStatus_;
}

eAcV1Status AcV1AlgorithmContainer::StopAttr() {
  return Logged("AcStopAttr", AcAttrV1Destroy(std::exchange(attr_, nullptr)));
}

void AcV1AlgorithmContainer::AttrSetOffset(const sCIspSymbolBuffer& table) {
  for (std::uint32_t i = 0; i < kAcAttrOutputs; ++i) attrBuffers.offsets[i] = table.symbols[i].offset;
}

eAcV1Status AcV1AlgorithmContainer::AttrPreProcess(const AcAttrV1Control& control, const AcV1Result& result,
                                                   AcAttrV1NetInputCropControls& crops) {
  return NODE_CALL(AcAttrV1PreProcess, attr_, control, result, attrState_, attrBuffers, crops);
}

eAcV1Status AcV1AlgorithmContainer::AttrPostProcess(const AcAttrV1Control&, AcV1Result& result) {
  NODE_CALL(AcAttrV1PostProcess, attr_, attrBuffers, attrState_, result);
  return kAcOk;
}
