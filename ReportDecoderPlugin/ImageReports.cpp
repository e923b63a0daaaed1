// Decodes the input reports, which the module sends by itself: the samples of a frame, and packets of an ADC dump.

#include "ReportDecoderPlugin/MivraReports.h"
#include "ReportDecoderPlugin/ReportDecoderPlugin.h"
#include "standins/hostrt/Format.h"

namespace {

using hostrt::cformat;
using hostrt::Value;

Value::Array imageLines(const MivraImageReport& image, const char* sampleFormat) {
  Value::Array lines = {
      cformat("[Frame # = %u]", image.frameNumber),
      cformat("[Frame Params = 0x%08x]", image.frameParams),
      cformat("[Timestamp = %u ms]", image.timestampMs),
      cformat("[TMON = %f degC]", image.tmonDegC),
      cformat("[TMON Params = 0x%08x]", image.tmonParams),
      cformat("[Cookie = 0x%02x]", image.cookie),
      cformat("[Flags = 0x%04x]", image.flags),
      "",
  };
  const std::pair<const char*, const std::int32_t*> scans[] = {
      {"[D-SCAN I]", image.dScanI},
      {"[D-SCAN Q]", image.dScanQ},
      {"[P-SCAN I]", image.pScanI},
      {"[P-SCAN Q]", image.pScanQ},
  };
  for (const auto& [title, samples] : scans) {
    lines.push_back(title);
    ReportDecoderPlugin::addArrayInt32(lines, samples, kMivraChannels, sampleFormat);
    lines.push_back("");
  }
  return lines;
}

Value::Array packetLines(const AdcDumpPacketReport& packet) {
  Value::Array lines = {
      cformat("[ADC Packet #    = %u]", packet.packetID),
      cformat("[Magic Value     = 0x%02x%02x%02x]", packet.magic[0], packet.magic[1], packet.magic[2]),
      cformat("[Payload Size    = %u]", packet.payloadSize),
      cformat("[Total Dump Size = %u]", packet.totalDumpSize),
      "",
      "[Packet Payload Data]",
  };
  ReportDecoderPlugin::addArrayUint32(lines, packet.payload, std::size(packet.payload), "%08x ");
  return lines;
}

}  // namespace

Value ReportDecoderPlugin::parseMivraImage() const {
  if (!isExactly(sizeof(MivraImageReport))) return {};
  const auto image = read<MivraImageReport>(0);
  if (useStrings_) return Value::array(imageLines(image, sampleFormat()));
  return Value::dict({
      {"FRAME_NUMBER", image.frameNumber},
      {"FRAME_PARAMS", image.frameParams},
      {"TIMESTAMP_MS", image.timestampMs},
      {"TMON_DEG_C", image.tmonDegC},
      {"TMON_PARAMS", image.tmonParams},
      {"COOKIE", image.cookie},
      {"FLAGS", image.flags},
      {"D_SCAN_I", arrayWithInt32Array(image.dScanI, kMivraChannels)},
      {"D_SCAN_Q", arrayWithInt32Array(image.dScanQ, kMivraChannels)},
      {"P_SCAN_I", arrayWithInt32Array(image.pScanI, kMivraChannels)},
      {"P_SCAN_Q", arrayWithInt32Array(image.pScanQ, kMivraChannels)},
  });
}

Value ReportDecoderPlugin::parseAdcDumpPacket() const {
  if (!isExactly(sizeof(AdcDumpPacketReport))) return {};
  const auto packet = read<AdcDumpPacketReport>(0);
  if (useStrings_) return Value::array(packetLines(packet));
  return Value::dict({
      {"PACKET_ID", packet.packetID},
      {"MAGIC_VALUE", packet.magic[0] << 16 | packet.magic[1] << 8 | packet.magic[2]},
      {"PAYLOAD_SIZE", packet.payloadSize},
      {"TOTAL_DUMP_SIZE", packet.totalDumpSize},
      {"PAYLOAD_DATA", arrayWithUint32Array(packet.payload, std::size(packet.payload))},
  });
}
