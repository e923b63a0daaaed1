#include "sensfirm/Audio/amplifiers/CS35L27TypeDefs.h"

#include "sensfirm/Audio/graph/AudioLog.h"

namespace CS35L27Helper {
namespace {

constexpr AudioLog kLog("CS35L27TypeDefs");

VnxStatus checkChannel(Direction direction, std::uint32_t channel) {
  if (channel < (direction == kInput ? kCS35L27NumberOfRxChannels : kCS35L27NumberOfTxChannels)) return VNX_ST_OK;
  return kLog.assertion(
      direction == kInput ? "inChannel < kCS35L27NumberOfRxChannels" : "inChannel < kCS35L27NumberOfTxChannels",
      VNX_ST_BAD_ARGUMENT);
}

}  // namespace

VnxStatus updateASPChannelWidthRegValue(Direction direction, std::uint32_t channel, std::uint32_t width,
                                        CS35L27Field* field) {
  AUDIO_PASS(checkChannel(direction, channel));
  if (width < 8 || width > 24 || width % 4) return kLog.refusal(VNX_ST_BAD_ARGUMENT);
  field->reg = direction == kInput ? CS35L27_ASP_ASP_RX_CH_WIDTH : CS35L27_ASP_ASP_TX_CH_WIDTH;
  field->mask |= 7u << 4 * channel;
  field->value |= (width - 8) / 4 << 4 * channel;
  return VNX_ST_OK;
}

VnxStatus updateASPChannelEnableRegValue(Direction direction, std::uint32_t channel, bool enable, CS35L27Field* field) {
  AUDIO_PASS(checkChannel(direction, channel));
  const std::uint32_t bit = (direction == kInput ? 0x10000u : 1u) << channel;
  *field = {CS35L27_ASP_ASP_CHANNEL_ENABLES, bit, enable ? bit : 0};
  return VNX_ST_OK;
}

VnxStatus updateASPChannelLocationRegValue(Direction direction, std::uint32_t channel, std::uint8_t location,
                                           CS35L27Field* field) {
  AUDIO_PASS(checkChannel(direction, channel));
  const std::uint32_t shift = 16 * (channel % 2);
  *field = {direction == kInput ? CS35L27_ASP_ASP_RX_CH_LOCATION : CS35L27_ASP_ASP_TX_CH_LOCATION, 0xffu << shift,
            std::uint32_t{location} << shift};
  field->reg.address += kRegisterSizeInBytes * (channel / 2);
  return VNX_ST_OK;
}

}  // namespace CS35L27Helper
