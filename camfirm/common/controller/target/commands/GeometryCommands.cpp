// What the host's own vision work needs: the lenses' distortion, the platform's state, and a pause of odometry.

#include <array>
#include <cstring>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/bases/DistortionRecords.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ProjectorTemperatures.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

using Data = sCICCmdDistortionData;
using Lens = sCICCmdDistortionInfo;

// The blocks of the distortion data lie in the order A, C, B.
constexpr std::uint32_t kBlockA = kNoPayload;
constexpr std::uint32_t kBlockC = kBlockA + Data::kBytesA;
constexpr std::uint32_t kBlockB = kBlockC + Data::kBytesC;
constexpr std::uint16_t kDistortionDataBytes = kBlockB + Data::kBytesB;
constexpr std::uint32_t kTracedFormats[] = {0x6550, 0x9010, 0x9020, 0x9030, 0xc300};

enum ePlatformInfo : std::uint32_t { kProjectorTemperatures = 0, kPowerSupply = 1 };
constexpr std::uint16_t kPlatformInfo = kPayloadOf<ePlatformInfo>;  // where the answer starts

struct [[gnu::packed]] PowerSupplyReply {
  std::uint32_t request;
  std::uint32_t temperatures[4];  // hundredths
  std::uint32_t levels[4];        // ten-thousandths
  std::uint8_t state;
};

}  // namespace

struct CDSControllerBase::GeometryHandlers {
  using Controller = CDSControllerBase;

  static int OdometrySuspend(Controller& c, CmdContext& command) {
    if (!c.algoControl_) return kFailed;
    const std::uint64_t channel = command.info.channel;
    const auto suspend = command.Value<std::uint32_t>();
    c.algoControl_->VIOEnable(channel, !suspend);
    if (suspend) {
      c.flow_->UnbindVFlowOutputVio(channel);
    } else {
      c.flow_->BindVFlowOutputVio(channel);
    }
    c.Print("[%s] CH = 0x%zx VIO set suspend: %d\n", c.Name(), channel, suspend);
    return 0;
  }

  static void LensTrace(const Controller& c, const Lens& lens) {
    const std::pair<const char*, std::int32_t> values[] = {{"efl", lens.efl},
                                                           {"radius", lens.radius},
                                                           {"oc_X", lens.oc_X},
                                                           {"oc_Y", lens.oc_Y},
                                                           {"dis_oc_x", lens.dis_oc_x},
                                                           {"dis_oc_y", lens.dis_oc_y},
                                                           {"temperature", lens.temperature}};
    for (const auto& [name, value] : values) c.Print("        %s = %f\n", name, value / Lens::kUnit);
    const std::pair<const char*, const std::int32_t*> polynomials[] = {
        {"base_inverse_order", lens.base_inverse_order},
        {"dynamic_inverse_order", lens.dynamic_inverse_order},
        {"base_order", lens.base_order},
        {"dynamic_order", lens.dynamic_order}};
    for (const auto& [name, terms] : polynomials) {
      for (std::uint32_t i = 0; i < Lens::kOrders; ++i)
        c.Print("        %s_%u = %f\n", name, 2 * i, terms[i] / Lens::kUnit);
    }
    for (const auto& row : lens.extrinsicMatrix) {
      c.Print("        extrinsicMatrix = %f %f %f %f\n", row[0] / Lens::kUnit, row[1] / Lens::kUnit,
              row[2] / Lens::kUnit, row[3] / Lens::kUnit);
    }
  }

  static int DistortionInfoGet(Controller& c, CmdContext& command) {
    Lens lens = {};
    const int result = command.info.capture->DistortionInfoGet(command.info.channel, &lens);
    command.SetValue<Lens>(lens);
    c.Print("[%s] CH = 0x%x, %s. Distortion Info:\n", c.Name(), command.ChannelWord(), ResultText(result));
    LensTrace(c, lens);
    return result;
  }

  static void BlockTrace(const Controller& c, const CmdContext& command, std::uint32_t offset, std::uint32_t bytes) {
    using Line = std::array<std::uint32_t, 4>;
    for (std::uint32_t at = 0; at < bytes; at += sizeof(Line)) {
      Line words = {};
      const std::size_t length = std::min<std::size_t>(sizeof words, bytes - at);
      std::memcpy(words.data(), command.At(offset + at, length), length);
      c.Print("        %4u: %08x %08x %08x %08x\n", offset + at, words[0], words[1], words[2], words[3]);
    }
  }

  static int DistortionDataGet(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kBlocksBytes = kDistortionDataBytes - kBlockA;
    std::memset(command.At(kBlockA, kBlocksBytes), 0, kBlocksBytes);
    Data data = {command.At(kBlockA, Data::kBytesA), command.At(kBlockB, Data::kBytesB),
                 command.At(kBlockC, Data::kBytesC)};
    if (const int result = command.info.capture->DistortionDataGet(command.info.channel, &data)) return result;

    const auto firstA = command.Get<std::uint32_t>(kBlockA), firstB = command.Get<std::uint32_t>(kBlockB);
    if (firstA == 0 || firstB == 0) {
      if (c.LogsErrors())
        FFW_ERROR("error CIC_CMD_DISTORTION_DATA_GET ch %zu %d %d", command.info.channel, firstA, firstB);
      return kFailed;
    }
    if (std::ranges::count(kTracedFormats, command.Get<std::uint32_t>(kBlockC)))
      BlockTrace(c, command, kBlockA, kBlocksBytes);
    return 0;
  }

  static int PowerSupplyGet(CmdContext& command) {
    auto reply = command.Get<PowerSupplyReply>(kPlatformInfo);
    sCICPowerSupplyInfo supply = {.request = reply.request};
    const int result = command.info.capture->PowerSupplyInfoGet(command.info.channel, &supply);
    for (std::size_t i = 0; i < std::size(supply.levels); ++i) {
      reply.temperatures[i] = Saturate<std::uint32_t>(supply.temperatures[i] * 100);
      reply.levels[i] = Saturate<std::uint32_t>(supply.levels[i] * 10000);
    }
    reply.state = static_cast<std::uint8_t>(supply.state);
    command.Set<PowerSupplyReply>(kPlatformInfo, reply);
    return result;
  }

  static int PlatformInfoGet(Controller& c, CmdContext& command) {
    switch (command.Value<ePlatformInfo>()) {
      case kProjectorTemperatures:
        if (!command.Holds(kPlatformInfo + sizeof(dsc::ProjectorTemperatures))) return kFailed;
        return dsc::ProjectorTemperaturesReply(c, command, kPlatformInfo);
      case kPowerSupply:
        return command.Holds(kPlatformInfo + sizeof(PowerSupplyReply)) ? PowerSupplyGet(command) : kFailed;
    }
    return 0;
  }
};

CmdResult CDSControllerBase::GeometryCommands(CmdContext& command) {
  using H = GeometryHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_VIO_SET_SUSPEND_RESUME, kPayloadOf<std::uint32_t>, H::OdometrySuspend},
      {CISP_CMD_CH_SPD_ENABLE, kNoPayload, kAccept},
      {CISP_CMD_CH_DISTORTION_INFO_GET, kPayloadOf<Lens>, H::DistortionInfoGet},
      {CISP_CMD_CH_DISTORTION_DATA_GET, kDistortionDataBytes, H::DistortionDataGet},
      {CISP_CMD_CH_PLATFORM_INFO_GET, kPlatformInfo, H::PlatformInfoGet},
  };
  return RunCommand(kCommands, *this, command);
}
