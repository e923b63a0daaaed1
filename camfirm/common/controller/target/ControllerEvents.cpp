#include "camfirm/common/controller/target/ControllerEvents.h"

#include "camfirm/common/controller/target/CodeRange.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr CodeRange kAnyTime[] = {
    {CISP_CMD_CH_BUFFER_RETURN, CISP_CMD_CH_CAMERA_CONFIG_GET},
    {CISP_CMD_CH_I2C_READ, CISP_CMD_CH_BUFFER_RECYCLE_STOP},
    {CISP_CMD_CH_BUFFER_POOL_CONFIG_GET, CISP_CMD_CH_DATA_FILE_LOAD},
    CISP_CMD_CH_DATA_FILE_MULTIPLE_LOAD,
    CISP_CMD_CH_HW_INFO_GET,
    CISP_CMD_CH_SENSOR_INSTALL,
    CISP_CMD_CH_SENSOR_CONFIGURATION_CREATE,
};

constexpr CodeRange kBeforeStart[] = {
    CISP_CMD_CH_CAMERA_CONFIG_SELECT,
    CISP_CMD_CH_EDGE_MAP_CONFIG_GET,
    {CISP_CMD_CH_CROP_GET, CISP_CMD_CH_CROP_SET},
    {CISP_CMD_CH_CROP_SCL1_GET, CISP_CMD_CH_CROP_SCL1_SET},
    {CISP_CMD_CH_OUTPUT_CONFIG_GET, CISP_CMD_CH_OUTPUT_CONFIG_SET},
    {CISP_CMD_CH_OUTPUT_CONFIG_SCL1_GET, CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET},
};

constexpr CodeRange kOnlyStreaming[] = {CISP_CMD_CH_AE_INTEGRATION_TIME_SET, CISP_CMD_CH_FOCUS_POSITION_SET};

// A configuration resets the channel, so it is refused like a reset.
constexpr CodeRange kNeverStreaming[] = {CISP_CMD_CH_CAMERA_CONFIG_SELECT, CISP_CMD_CH_SENSOR_NVM_GET,
                                         CISP_CMD_CH_SENSOR_NVM_RELOAD, CISP_CMD_VORTE_CH_LOCAL_HISTOGRAM_ENABLE};

}  // namespace

std::optional<eChannelEvent> EventWhenStarted(std::uint16_t code, bool toStandby, int channelState) {
  switch (code) {
    case CISP_CMD_CH_START:
      return CHANNEL_START;
    case CISP_CMD_CH_STOP:
      return CHANNEL_STOP;
    case CISP_CMD_CH_RESET:
      return CHANNEL_RESET;
    case CISP_CMD_CH_STANDBY:
      return toStandby ? CHANNEL_TO_STANDBY : CHANNEL_START;
  }
  const bool streaming = channelState == CHANNEL_STREAMING;
  if (streaming ? Contains(kNeverStreaming, code) : Contains(kOnlyStreaming, code)) return std::nullopt;
  return Contains(kAnyTime, code) ? CHANNEL_COMMAND_ANY_TIME : CHANNEL_COMMAND;
}

std::optional<eChannelEvent> EventWhenPowered(std::uint16_t code) {
  if (Contains(kBeforeStart, code)) return CHANNEL_COMMAND;
  if (Contains(kAnyTime, code)) return CHANNEL_COMMAND_ANY_TIME;
  return std::nullopt;
}
