// Sessions of face identification ("VUK") on the IR camera, and the networks that serve them.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/DCN/AttentionProperties.h"
#include "camfirm/filters/DCN/CDcnAttnTq11.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/DCN/FDProperties.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/filters/PDE/PDEProperties.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kIdentificationFeatures = 0x1703;  // a property without an owner

constexpr const char* kModeNames[] = {"AUTHENTICATION", "ENROLLMENT", "ATTENTION", "AUTH_W_COACHING_3DOD"};

struct Session {
  std::uint8_t mode;
  std::uint32_t frameRate;  // 8.8; 0 keeps the channel's
  std::uint32_t retries;
  std::uint32_t id;
};

// The tuning follows if it is enabled.
struct CustomAttention {
  std::uint32_t enable;
  std::uint32_t length;
};

struct AttentionTuning {
  std::uint32_t version;
  float thresholdScale;
  float distanceScale;
  float distanceOffset;
};

}  // namespace

struct CDSControllerTq11::FaceIdHandlers {
  using Controller = CDSControllerTq11;

  static void FrameRateFix(Controller& c, sDSCChannelInfo& info, std::uint32_t rate) {
    if (c.AEMinMaxFrameRateSet(info, rate, false) != 0 || c.AEMinMaxFrameRateSet(info, rate, true) != 0 ||
        info.capture->InitFrameRateSet(info.channel, rate) != 0)
      return;
    info.configuration.frameRate = static_cast<std::uint16_t>(rate);
    c.SlaveCameraFrameSkippingControl(info);
    c.PipelineFrequencyRequest(info);
  }

  // The networks are told even of a mode that does not exist.
  static int Start(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto session = command.Value<Session>();
    if (session.frameRate && info.IsConfigured()) FrameRateFix(c, info, session.frameRate);
    const bool isValid = session.mode < std::size(kModeNames);
    const int result =
        isValid ? info.ae->VUKStart(info.channel, session.mode, session.frameRate, session.retries, session.id)
                : kFailed;
    if (c.faceNetwork_) c.faceNetwork_->PropertyWrite(info.channel, FD_PROPERTY_FLOW_TYPE, session.mode);
    if (c.attentionNetwork_) {
      c.attentionNetwork_->PropertyWrite(info.channel, ATTENTION_PROPERTY_SESSION_START, session.mode);
      c.attentionNetwork_->PropertyWrite(info.channel, ATTENTION_PROPERTY_RETRY_TYPE, session.retries);
    }
    if (c.depth_) c.depth_->PropertyWrite(info.channel, PDE_PROPERTY_SAFETY_MODE, session.retries);
    CLogger::Log("[%s] CH = 0x%zx  VUK (%s), fps %.3f, sessionID %u, reTry %u %s\n", c.Name(), info.channel,
                 isValid ? kModeNames[session.mode] : "INVALID", session.frameRate / 256.0, session.id, session.retries,
                 ResultText(result));
    return result;
  }

  static int Stop(Controller& c, CmdContext& command) {
    const std::uint64_t channel = command.info.channel;
    const int result = command.info.ae->VUKStop(channel);
    if (c.faceNetwork_) c.faceNetwork_->PropertyWrite(channel, FD_PROPERTY_FLOW_STOP, 0);
    if (c.attentionNetwork_) c.attentionNetwork_->PropertyWrite(channel, ATTENTION_PROPERTY_SESSION_STOP, 0);
    c.Print("[%s] CH = 0x%zx VUKStop\n", c.Name(), channel);
    return result;
  }

  static int FeaturesSet(Controller& c, CmdContext& command) {
    const auto features = command.Value<std::uint16_t>();
    c.Print("[%s] CH = 0x%x  VUK ARGS set feature %d\n", c.Name(), command.ChannelWord(), features);
    c.PropertyWrite(CIMAGEFLOW_FCAM_IR, kIdentificationFeatures, features);
    return 0;
  }

  static int AttributesSet(Controller& c, CmdContext& command) {
    const auto attributes = command.Value<std::uint16_t>();
    c.Print("[%s] CH = 0x%x FD ARGS set attr %d\n", c.Name(), command.ChannelWord(), attributes);
    c.PropertyWrite(CIMAGEFLOW_FCAM_IR, ATTENTION_PROPERTY_OUTPUT_MODE, attributes);
    return 0;
  }

  static int AttentionEnable(Controller& c, CmdContext& command) {
    const auto enable = command.Value<std::uint8_t>();
    if (c.attentionNetwork_) {
      c.attentionNetwork_->PropertyWrite(command.info.channel, ATTENTION_PROPERTY_ATTENTION_ENABLE, enable);
      c.Print("[%s] CH = 0x%x Attn Enable %d\n", c.Name(), command.ChannelWord(), enable);
    } else {
      c.Print("[%s] CH = 0x%x Attn not avaiable \n", c.Name(), command.ChannelWord());
    }
    return 0;
  }

  // The tuning is only traced.
  static int AttentionCustomise(Controller& c, CmdContext& command) {
    const auto request = command.Value<CustomAttention>();
    const auto tuning = request.enable ? command.Get<AttentionTuning>(kPayloadOf<CustomAttention>) : AttentionTuning{};
    c.Print("[%s] CH = 0x%x FD/MT Online Custom. Enable %d L %d\n", c.Name(), command.ChannelWord(), request.enable,
            request.length);
    c.Print(" \t version %d attenThreshScale %.1f irDistScale %.1f irDistOffset %.1f \n", tuning.version,
            double{tuning.thresholdScale}, double{tuning.distanceScale}, double{tuning.distanceOffset});
    return 0;
  }
};

CmdResult CDSControllerTq11::FaceIdCommands(CmdContext& command) {
  using H = FaceIdHandlers;
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_VUK_START, kPayloadOf<Session>, H::Start},
      {CISP_CMD_CH_VUK_STOP, kNoPayload, H::Stop},
      {CISP_CMD_CH_VUK_ALGO_ARGS_SET, kPayloadOf<std::uint16_t>, H::FeaturesSet},
      {CISP_CMD_CH_FD_ALGO_ARGS_SET, kPayloadOf<std::uint16_t>, H::AttributesSet},
      {CISP_CMD_CH_VUK_ENABLE, kNoPayload, kAccept},
      {CISP_CMD_CH_ATTN_ENABLE, kFlagPayload, H::AttentionEnable},
      {CISP_CMD_CH_ATTN_ONLINE_CUSTOM, kPayloadOf<CustomAttention>, H::AttentionCustomise},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
