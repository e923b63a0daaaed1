// Commands of earlier hosts that are still accepted, and have no effect.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/protocol/HostCommands.h"

// Answers commands that no longer do anything with success, so that a host which still sends them
// does not see an error.
CmdResult CDSControllerBase::ObsoleteCommands(CmdContext& command) {
  // A row needs no handler of its own, since kAccept stands in for it, and no payload is asked for
  // because none is read. A command that gets an effect again must leave this table.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_CAPTURE_MODE_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_APS_BETA_OVERWRITE, kNoPayload, kAccept},
      {CISP_CMD_CH_BPC_START, kNoPayload, kAccept},
      {CISP_CMD_CH_BPC_STOP, kNoPayload, kAccept},
      {CISP_CMD_CH_TONE_CURVE_CUSTOM_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_COLOR_LSC_START, kNoPayload, kAccept},
      {CISP_CMD_CH_COLOR_LSC_STOP, kNoPayload, kAccept},
      {CISP_CMD_CH_TONE_CURVE_CUSTOM_BRACKETING_SET, kNoPayload, kAccept},
      {CISP_CMD_VORTE_CH_COLOR_LSC_IDEAL_TABLE_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_COLOR_LSC_IDEAL_TABLE_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_MANUAL_BPC_GAIN_THRESHOLD_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_ALS2_PROFILE_SET, kNoPayload, kAccept},
      {CISP_CMD_CH_FACE_DETECTION_MODE_SET, kNoPayload, kAccept},
  };
  return RunCommand(kCommands, *this, command);
}
