// The focus windows, the request to focus now, and the behaviour of the rear pair.

#include "camfirm/bases/sCIspCmdVorteChAFFocusNow.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr std::uint32_t kWindowColour = 5;
// Replaces a scale of 0 in the host's record.
constexpr std::uint16_t kUnityFaceScale = 4096;

// Serves the get and the set. The get keeps the index and fills in the rectangle.
struct sWindow {
  std::uint32_t index;
  sCIspRectNormalized rect;
};

struct sFaceWindow {
  std::uint16_t index;  // 0xffff: none
  std::uint16_t scale;
};

}  // namespace

// The handlers use the command channel's focus object without a test, since FocusCommands has made
// sure of it. Another channel of the group may lack one, so code that uses that channel's own
// object has to test it.
struct CDSControllerTq8::FocusHandlers {
  using Controller = CDSControllerTq8;

  static bool IsConfigured(const sDSCChannelInfo& info) { return info.configuration.selected != kNoConfiguration; }
  // The command still answers 0. The host learns of the refusal from the auxiliary code alone.
  static int Decline(CmdContext& command) {
    command.Auxiliary(AUXILIARY_WRONG_STATE);
    return 0;
  }

  // Calls `action` with the other channels that have focus, if the command is for the whole group.
  template <typename Action>
  static void ForOtherCameras(Controller& c, const CmdContext& command, Action action) {
    // Bit n of the mask stands for channel n. With a mask of 5 and a command for channel 0, the
    // action runs for channel 2, if that has focus. A command for one camera gets a mask of 0, so
    // the loop finds nothing.
    const std::uint32_t group = c.IsForMultiCam(command) ? c.GroupOrDefaultMask(command.info.channel) : 0;
    for (std::uint64_t channel = 0; channel < c.channels_; ++channel)
      if (channel != command.info.channel && group >> channel & 1 && c.Channel(channel).module.hasFocus)
        action(c.Channel(channel));
  }

  static int WindowGet(Controller& c, CmdContext& command) {
    auto window = command.Value<sWindow>();
    if (window.index >= kFocusWindows) return kFailed;
    if (!IsConfigured(command.info)) return Decline(command);
    sBTRect pixels;
    // Stays a failure if no statistics object is visited.
    int result = kFailed;
    c.ForFocusStatistics(command.info,
                         [&](CFEStat& statistics) { return result = statistics.AFWindowGet(window.index, &pixels); });
    // The statistics work in their own pixels, so the window is converted back to the host's
    // normalized coordinates before the reply.
    c.StatWindow2User(command.info, pixels, &window.rect);
    command.SetValue<sWindow>(window);
    if (c.switches_.drawFocusWindows) c.DrawAFWindows(command.info, kWindowColour, true);
    return result;
  }

  // The windows reach the statistics with the next weights.
  static int WindowSet(Controller& c, CmdContext& command) {
    const auto window = command.Value<sWindow>();
    if (window.index >= kFocusWindows) return kFailed;
    // Stores a window for one channel and tells whether it did. A bad rectangle or a channel
    // without a configuration leaves the table as it was and sets the auxiliary code.
    const auto store = [&](sDSCChannelInfo& info, const sCIspRectNormalized& rect) {
      const bool valid = WindowParamsValidate(rect) == 0 && IsConfigured(info);
      if (valid)
        info.statistics.focusWindow[window.index] = rect;
      else
        Decline(command);
      return valid;
    };
    // A command for one camera is already in that camera's coordinates and is stored without
    // mapping.
    if (!c.IsForMultiCam(command)) {
      store(command.info, window.rect);
      return 0;
    }

    const auto storeMapped = [&](sDSCChannelInfo& info) {
      sCIspRectNormalized mapped;
      // The host gives one rectangle in the reference camera's view, and each channel keeps its
      // own mapped copy, so validity is judged per channel.
      c.MapRefCamNormalizedRect2TargetCam(info.channel, window.rect, &mapped);
      const bool valid = store(info, mapped);
      // For the other cameras the property follows the outcome, true or false. For the command's
      // own channel a refused window leaves the property alone. The writes go through the command
      // channel's focus object, with the target's channel number.
      if (valid || &info != &command.info)
        command.info.af->PropertyWrite(info.channel, AF_PROPERTY_PDAF_ABORT_ON_MOVE, valid, kForEver);
    };
    storeMapped(command.info);
    ForOtherCameras(c, command, storeMapped);
    return 0;
  }

  static int WeightSet(Controller& c, CmdContext& command) {
    // The weights are handled by the controller. Drawing comes afterwards, so it takes place with
    // the new weights set.
    const int result = c.ProcessAFWindowWeightSet(command);
    if (c.switches_.drawFocusWindows) c.DrawAFWindows(command.info, kWindowColour, false);
    return result;
  }

  static int FaceWindowConfig(Controller& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    auto face = command.Value<sFaceWindow>();
    // The value for "none" is beyond the window range, so the range check below applies just when
    // a window is named.
    const bool on = face.index != kFEStatsNoWindow;
    if (on && face.index >= kFocusWindows) return kFailed;
    if (face.scale == 0) face.scale = kUnityFaceScale;
    // Written back so that the reply carries the scale in use: a request with 0 returns 4096.
    command.SetValue<sFaceWindow>(face);
    c.Extension(info).statistics->AF4FDEnableSet(on, kApplyNow);
    // The answer is the result of setting the window. The result of the enable call above is not
    // part of it.
    const int result = c.ForFocusStatistics(
        info, [&](CFEStat& statistics) { return statistics.AF4FDWindowSet(face.index, face.scale, kApplyNow); });
    // The table field is signed, so 0xffff for "none" is kept as -1.
    info.statistics.faceFocusWindow = static_cast<std::int16_t>(face.index);
    c.Print("[%s] CH = 0x%x   AF FD Config [win %u] [scale %d]\n", c.Name(), command.ChannelWord(),
            info.statistics.faceFocusWindow, face.scale);
    return result;
  }

  static int FloatingWindowConfig(Controller& c, CmdContext& command) {
    const auto mask = command.Value<std::uint16_t>();
    // The mask goes unchanged to the statistics objects used for focus.
    const int result = c.ForFocusStatistics(
        command.info, [&](CFEStat& statistics) { return statistics.AFFloatingWindowSet(mask, kApplyNow); });
    c.Print("[%s] CH = 0x%x   AF Floating Config [mask %u]\n", c.Name(), command.ChannelWord(), mask);
    return result;
  }

  static int FocusNow(Controller& c, CmdContext& command) {
    const auto focus = [&](sDSCChannelInfo& info) {
      // This also covers the group's other cameras, which may be unconfigured or have no focus
      // object. One that declines does not keep the rest from focusing.
      if (!IsConfigured(info) || !info.af) return Decline(command);
      // The multi-camera setting has to be in place before the focus request is processed.
      c.FocusMultiCamSet(info, command);
      return c.ProcessFocusNow(info, command);
    };
    // The command's channel gets the same test for focus as ForOtherCameras makes for the rest, so
    // a fixed-focus module can still pass the request on to its group.
    if (command.info.module.hasFocus) focus(command.info);
    ForOtherCameras(c, command, focus);
    // The results of the single cameras are dropped, and the command answers 0.
    return 0;
  }

  // The pair

  static int ApsFocusEnable(Controller&, CmdContext& command) {
    command.info.af->PropertyWrite(command.info.channel, AF_PROPERTY_SLAVE_SEARCH, command.Value<std::uint8_t>(),
                                   kForEver);
    return 0;
  }
  static int ContrastFocusEnable(Controller& c, CmdContext& command) {
    // Kept in the controller's switches and passed to the focus filter from the same value, so the
    // two agree. Any nonzero byte means on.
    const bool on = c.switches_.masterSlaveContrastFocus = command.Value<std::uint8_t>() != 0;
    command.info.af->PropertyWrite(command.info.channel, AF_PROPERTY_PAIR_TRIGGER, on, kForEver);
    return 0;
  }
  // The table picks the getter at compile time, so position and distance share this body. The
  // value starts at 0, and the reply is written even if the getter reports a failure.
  template <int (CAFVorte::*get)(std::uint64_t, int*)>
  static int SlaveValueGet(Controller&, CmdContext& command) {
    int value = 0;
    const int result = (command.info.af->*get)(command.info.channel, &value);
    command.SetValue<std::int32_t>(value);
    return result;
  }
  static int BehaviorSet(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kTogether = 1, kTogetherOwnPdaf = 2;
    constexpr std::uint32_t kPdafShared = 6, kPdafOwn = 7;
    const auto behavior = command.Value<std::uint32_t>();
    // Behaviours 1 and 2 both focus the pair together but differ in PDAF: 1 shares it, 2 leaves
    // each camera its own. Any other number makes the slave follow, with PDAF of its own.
    const bool together = behavior == kTogether || behavior == kTogetherOwnPdaf;
    const int result = command.info.af->FocusMultiCamBehaviorSet(
        command.info.channel, together ? CAF_MULTICAM_TOGETHER : CAF_MULTICAM_SLAVE_FOLLOWS);
    // PDAF is optional here. The answer comes from the focus filter alone.
    if (c.pdaf_) c.pdaf_->setMultiCamBehavior(behavior == kTogether ? kPdafShared : kPdafOwn);
    return result;
  }
};

CmdResult CDSControllerTq8::FocusCommands(CmdContext& command) {
  using H = FocusHandlers;
  // The weight command has no record type in its row: its length is the bare header plus one byte
  // for each focus window.
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_GET, kPayloadOf<sWindow>, H::WindowGet},
      {CISP_CMD_VORTE_CH_AF_WINDOW_PARAM_SET, kPayloadOf<sWindow>, H::WindowSet},
      {CISP_CMD_VORTE_CH_AF_WINDOW_WEIGHT_SET, kNoPayload + kFocusWindows, H::WeightSet},
      {CISP_CMD_VORTE_CH_AF_WINDOW_FD_CONFIG, kPayloadOf<sFaceWindow>, H::FaceWindowConfig},
      {CISP_CMD_VORTE_CH_AF_WINDOW_FLOATING_CONFIG, kPayloadOf<std::uint16_t>, H::FloatingWindowConfig},
      {CISP_CMD_VORTE_CH_AF_FOCUS_NOW, sizeof(sCIspCmdVorteChAFFocusNow), H::FocusNow},
      {CISP_CMD_VORTE_CH_AF_MASTER_SLAVE_APS_FOCUS_ENABLE, kPayloadOf<std::uint8_t>, H::ApsFocusEnable},
      {CISP_CMD_VORTE_CH_AF_MASTER_SLAVE_CONTRAST_FOCUS_ENABLE, kPayloadOf<std::uint8_t>, H::ContrastFocusEnable},
      {CISP_CMD_VORTE_CH_FOCUS_SLAVE_POS_GET, kPayloadOf<std::int32_t>, H::SlaveValueGet<&CAFVorte::FocusSlavePosGet>},
      {CISP_CMD_VORTE_CH_FOCUS_SLAVE_DIST_GET, kPayloadOf<std::int32_t>,
       H::SlaveValueGet<&CAFVorte::FocusSlaveDistGet>},
      {CISP_CMD_VORTE_CH_FOCUS_MULTICAM_BEHAVIOR_SET, kPayloadOf<std::uint32_t>, H::BehaviorSet},
  };
  // Without a focus object, or on a channel that is not set up, the answer is an empty result and
  // no handler runs. The handlers depend on this test.
  return command.info.af && IsSetUp(command.info.channel) ? RunCommand(kCommands, *this, command) : std::nullopt;
}
