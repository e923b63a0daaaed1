#pragma once

#include <type_traits>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/HostCommands.h"

// What the handlers of the exposure commands share.
namespace dsc {

// Handlers for a payload that is one value from, or for, one operation of the filter.
template <typename T, auto operation>
int ExposureValueGet(CDSControllerBase&, CmdContext& command) {
  T value{};
  const int result = (command.info.ae->*operation)(command.info.channel, &value);
  if (result == 0) command.SetValue<T>(value);
  return result;
}

template <typename T, auto operation>
int ExposureValueSet(CDSControllerBase&, CmdContext& command) {
  if constexpr (std::is_invocable_v<decltype(operation), CAEVorte*, std::uint64_t, T>) {
    return (command.info.ae->*operation)(command.info.channel, command.Value<T>());
  } else {
    return (command.info.ae->*operation)(command.info.channel, command.Value<T>(), kApplyNow);
  }
}

// Writes a command's trace line, whose format takes the controller's name, the channel, `values` and the result's text.
// Returns the result.
template <typename... Values>
int Traced(const CDSControllerBase& controller, const CmdContext& command, int result, const char* format,
           Values... values) {
  controller.Print(format, controller.Name(), static_cast<unsigned>(command.info.channel), values...,
                   ResultText(result));
  return result;
}

template <typename T, auto operation>
int ExposureValueSetTraced(CDSControllerBase& controller, CmdContext& command, const char* format) {
  return Traced(controller, command, ExposureValueSet<T, operation>(controller, command), format, command.Value<T>());
}

// Returns true, and tells the host so, if the channel has no configuration yet.
inline bool RefusesUnconfigured(CmdContext& command) {
  if (!command.info.IsConfigured()) command.Auxiliary(AUXILIARY_WRONG_STATE);
  return !command.info.IsConfigured();
}

// Tells capture which channels the coming still is for.
inline void CaptureChannelsAnnounce(const CmdContext& command) {
  const sDSCChannelInfo& info = command.info;
  info.capture->PropertyWrite(info.channel, IC_PROPERTY_STILL_CHANNELS,
                              command.IsMultiChannel() ? command.ChannelMask() : 1u << info.channel);
}

// The period of an 8.8 frame rate in microseconds; 0 for a rate of 0.
constexpr std::uint32_t FramePeriodUs(std::uint32_t frameRate) { return frameRate ? 256'000'000 / frameRate : 0; }

inline int SelectedConfigurationGet(const sDSCChannelInfo& info, sCICConfigurationGet* answer) {
  return info.capture->ConfigurationGet(info.channel, info.configuration.selected, answer, CONTEXT_NONE);
}

}  // namespace dsc
