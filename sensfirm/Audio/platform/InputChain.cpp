#include "sensfirm/Audio/platform/InputChain.h"

namespace {
constexpr AudioLog kLog("platform");
}

VnxStatus InputChain::setChannelControl(const XWQChannelControl& control) {
  if (control.historyChannels != channelControl.historyChannels) {
    AUDIO_LOG("InputChain::setChannelControl:historyChannels = %d", channelControl.historyChannels);
    return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  }
  channelControl = control;
  return VNX_ST_OK;
}

VnxStatus InputChain::getChannelControl(XWQChannelControl* control) {
  *control = channelControl;
  return VNX_ST_OK;
}
