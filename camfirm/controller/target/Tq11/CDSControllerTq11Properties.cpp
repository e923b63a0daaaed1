// The properties of the processing back end, which generation 11 adds.

#include <algorithm>

#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"
#include "camfirm/common/controller/target/PropertyRoutes.h"
#include "camfirm/common/framework/CRPCClient.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/Algorithm/BlurM/CBlurM.h"
#include "camfirm/filters/DCN/AttentionProperties.h"
#include "camfirm/filters/DCN/CDcnAttnTq11.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/DIDuv/kelbo1/CAICamProcKelbo1.h"
#include "camfirm/filters/DIDuv/kelbo1/DIDuvProperties.h"
#include "camfirm/filters/Keypoint/CKeypoint.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/filters/VIO/Tq11/CVioProcTq11.h"
#include "camfirm/filters/VisionProc/CVisionResize.h"
#include "camfirm/filters/ozul/COzulClient.h"
#include "camfirm/service/CROIService.h"

namespace {

enum eGroup : std::uint32_t {
  kGroupDisplay = 0x1300,
  kGroupBackChannel = 0x1600,
  // GroupPropertyWrite reports writes to this group and to kGroupAccepted as handled but does
  // nothing with them, so they don't reach the base class.
  kGroupUnused = 0x1700,
  kGroupFaceNetwork = 0x1800,
  kGroupAttentionNetwork = 0x1900,
  kGroupVisionResize = 0x1a00,
  kGroupDIDuv = 0x1b00,
  kGroupDepth = 0x4000,
  kGroupUserAgent = 0x5200,
  kGroupAccepted = 0x5400,
  kGroupOdometry = 0x6200,
  kGroupNeuralEngine = 0x6300,
  kGroupDebug = 0x6400,
  kGroupBlur = 0x6700,
};

enum eProperty : std::uint32_t {
  kDisplaySelect = 0x1301,
  kKelbo = 0x1420,
  // This range lies inside the face network's group. Its writes go to the attention network as
  // well.
  kBothNetworksFirst = 0x18b0,
  kBothNetworksLast = 0x18bf,
};

enum eDebugRequest : std::uint32_t { kDebugClear = 0, kDebugSleep = 2, kDebugMark = 3 };
constexpr Ticks kDebugSleepTicks = 10000;

// These belong to key-point detection, which the host doesn't steer.
bool IsIgnored(std::uint32_t id) {
  // Writes to these return success without effect, and reads return success and leave the caller's
  // value untouched.
  constexpr std::uint32_t kIgnored[] = {ISP_PROPERTY_KEYPOINT_DUMP,
                                        ISP_PROPERTY_KEYPOINT_RESET_THRESH,
                                        ISP_PROPERTY_KEYPOINT_RESPONSE_SHIFT,
                                        ISP_PROPERTY_KEYPOINT_KEY_OUT_SHIFT,
                                        ISP_PROPERTY_KEYPOINT_FIXED_THRESHOLD,
                                        ISP_PROPERTY_KEYPOINT_DISPLAY,
                                        ISP_PROPERTY_KEYPOINT_ADAPTIVE,
                                        ISP_PROPERTY_KEYPOINT_ADAPT_KEY_OUT_SHIFT};
  return std::ranges::count(kIgnored, id) != 0;
}

// Unpacks one word: bits 0 to 19 are the enable mask, followed by three fields of four bits.
// 0x21300005 gives enable 5, filter 3, a second rectangle and key 2.
void DisplaySelect(sROIDisplayControl& control, std::uint32_t value) {
  control.enable = value & 0xfffff;
  control.filter = PropertyField(value, 20, 4);
  control.secondRect = PropertyField(value, 24, 4) != 0;
  control.key = PropertyField(value, 28, 4);
}

}  // namespace

int CDSControllerTq11::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  // The checks below need the channel's entry, so a number out of range goes straight to the base
  // class before Channel is called.
  if (channel >= channels_) return CDSControllerTq8::PropertyWrite(channel, id, value);
  sDSCChannelInfo& info = Channel(channel);
  // What the filters answer to a group write is dropped, and the caller gets 0 even if the filter
  // doesn't exist.
  if (GroupPropertyWrite(info, id, value) || IsIgnored(id)) return 0;
  // The caller gets the filter's answer to these two.
  if (id == AF_PROPERTY_MULTI_CAM_BEHAVIOR || id == AF_PROPERTY_PAIR_FOCUS_REPORT)
    return info.af ? info.af->PropertyWrite(channel, id, value, kForEver) : 0;
  if (id != kKelbo) return CDSControllerTq8::PropertyWrite(channel, id, value);

  // An explicit write ends the automatic choice of network. Bit 0 alone drives the pyramid
  // property and the flow, while diduv_ gets the whole value.
  info.faceDetection.autoNetwork = false;
  const int result = CDSControllerTq8::PropertyWrite(channel, kPropertyPyramid, value & 1);
  if (backEndExists_) flow_->ConfigKelbo(value & 1, channel);
  if (diduv_) diduv_->PropertyWrite(channel, DIDUV_PROPERTY_ATTRIBUTE_TEST, value);
  return result;
}

// Returns true if the group belongs to this class, whether or not its filter exists, and false to
// let PropertyWrite try the remaining routes. Most filters are optional here, hence the null
// checks.
bool CDSControllerTq11::GroupPropertyWrite(const sDSCChannelInfo& info, std::uint32_t id, std::uint32_t value) {
  CVisionResize* resize = Extension(info).visionResize;
  switch (PropertyGroup(id)) {
    case kGroupDisplay:
      if (id == kDisplaySelect && CROIService::instance) DisplaySelect(CROIService::instance->displayControl, value);
      return true;
    case kGroupBackChannel:
      if (CRPCClient::instance) CRPCClient::instance->PropertyAccess(CRPCClient::kPropertyWrite, id, value);
      return true;
    case kGroupFaceNetwork:
      if (faceNetwork_) faceNetwork_->PropertyWrite(info.channel, id, value);
      if (attentionNetwork_ && id >= kBothNetworksFirst && id <= kBothNetworksLast)
        attentionNetwork_->PropertyWrite(info.channel, id, value);
      return true;
    case kGroupAttentionNetwork:
      if (attentionNetwork_) attentionNetwork_->PropertyWrite(info.channel, id, value);
      // This one property concerns two filters: the attention network gets the value itself, and
      // the resizer only whether it is nonzero.
      if (resize && id == ATTENTION_PROPERTY_PDP) resize->PDPEnable(value != 0);
      return true;
    case kGroupVisionResize:
      if (resize) resize->PropertyWrite(info.channel, id, value);
      return true;
    case kGroupNeuralEngine:
      neuralEngine_->PropertyWrite(id, value);
      return true;
    case kGroupDIDuv:
      if (diduv_) diduv_->PropertyWrite(info.channel, id, value);
      // The write comes first, so the pool is configured with the output size that flow_ reports
      // once the new options are in place.
      if (diduv_ && id == DIDUV_PROPERTY_DEBUG_OPTIONS)
        info.PoolConfigure(POOL_FACE_DETECTION, 1, flow_->FDBufferOutputSize());
      return true;
    case kGroupDebug:
      if (value == kDebugClear) debugWord_ = 0;
      // Holds up the calling task for this long before the write returns. Values other than the
      // three requests change nothing.
      if (value == kDebugSleep) KS_delay(0, kDebugSleepTicks);
      if (value == kDebugMark) debugWord_ |= 1;
      return true;
    case kGroupBlur:
      if (CBlurM* blur = flow_->BlurMGet(info.channel)) blur->PropertyWrite(id, value, kForEver);
      return true;
    case kGroupUserAgent:
      if (userAgent_) userAgent_->PropertyWrite(info.channel, id, value);
      return true;
    case kGroupOdometry:
      // Odometry is always addressed as channel 0, whichever channel the write names.
      if (odometry_) odometry_->PropertyWrite(0, id, value);
      return true;
    case kGroupDepth:
      if (depth_) depth_->PropertyWrite(info.channel, id, value);
      return true;
  }
  // Every case above returns, so only groups without a case get here.
  return PropertyGroup(id) == kGroupUnused || PropertyGroup(id) == kGroupAccepted;
}

// Takes the groups that need their own route and leaves the rest to the base class. Where a filter
// is missing, the result is 0 and `value` keeps what the caller put there, so success alone
// doesn't prove that something was read.
int CDSControllerTq11::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  switch (PropertyGroup(id)) {
    case kGroupDisplay:
      return 0;
    case kGroupBackChannel:
      // The value goes both ways: the caller's content is sent along with the request and then
      // replaced by the reply.
      if (CRPCClient::instance) *value = CRPCClient::instance->PropertyAccess(CRPCClient::kPropertyRead, id, *value);
      return 0;
    case kPropertyGroupAlgoControl:
      return algoControl_ ? algoControl_->PropertyRead(channel, id, value) : 0;
    case kGroupBlur:
      return flow_->BlurMGet(channel) ? flow_->BlurMGet(channel)->PropertyRead(id, value) : 0;
    case kGroupNeuralEngine:
      return neuralEngine_->PropertyRead(id, *value);
  }
  if (IsIgnored(id)) return 0;
  // The same two properties that PropertyWrite sends directly to the focus filter are also read
  // from it, so both directions meet the same object.
  if (id != AF_PROPERTY_MULTI_CAM_BEHAVIOR && id != AF_PROPERTY_PAIR_FOCUS_REPORT)
    return CDSControllerTq8::PropertyRead(channel, id, value);
  CAFVorte* focus = Channel(channel).af;
  return focus ? focus->PropertyRead(channel, id, value) : 0;
}
