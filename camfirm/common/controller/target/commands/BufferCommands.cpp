// The buffers that the host lends to a channel, and the sections of the metadata that come back in them.

#include <algorithm>
#include <cstddef>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/protocol/HostCommands.h"
#include "interproc/HostMetaData.h"

namespace {

constexpr std::uint32_t kPDAFDebugRecord = 1;
constexpr std::uint8_t kLensRecovers = 1;  // bit of sCICHwInfo::lensBits

// The lens controller fills these, and must know which are on.
constexpr eCISPMetaDataField kLensSections[] = {kHostMetaOisSamples,        kHostMetaApsSamples,
                                                kHostMetaApsSamplesReduced, kHostMetaOisStatistics,
                                                kHostMetaMotionStatistics,  kHostMetaApsStatistics};

struct sCIspCmdChMetaDataDebugInfoEnable {
  sCIspControllerCmdHdrCh header;
  std::uint16_t enable;
  std::uint16_t selector;  // 0: the module's memory
};
static_assert(sizeof(sCIspCmdChMetaDataDebugInfoEnable) == 16);

struct sCIspCmdChMetaDataEnable {
  sCIspControllerCmdHdrCh header;
  std::uint16_t section;
  std::uint16_t on;
  std::uint32_t metadataBytes;  // reply
};
static_assert(offsetof(sCIspCmdChMetaDataEnable, metadataBytes) == 16);

struct sCIspCmdChSetMetaDataRequired {
  sCIspControllerCmdHdrCh header;
  std::uint32_t useCase;
  std::uint16_t section;
  std::uint16_t enable;
};
static_assert(offsetof(sCIspCmdChSetMetaDataRequired, enable) == 18);

struct sCIspCmdChRawBufferCountGet {
  sCIspControllerCmdHdrCh header;
  std::uint8_t count;
  sRectSize size;
};
static_assert(offsetof(sCIspCmdChRawBufferCountGet, size) == 16 && sizeof(sCIspCmdChRawBufferCountGet) == 24);

}  // namespace

struct CDSControllerBase::BufferHandlers {
  using Controller = CDSControllerBase;

  static int Return(Controller& c, CmdContext& command) {
    c.BufferReturn(command.info);
    if (command.info.buffers.paired) c.BufferReturn(c.Partner(command.info));
    return 0;
  }

  static int RecycleModeSet(Controller& c, CmdContext& command) {
    sDSCRecycling& recycling = command.info.recycling;
    if (!recycling.active) recycling.emptyOnly = command.Value<std::uint32_t>() != 0;
    c.Print("[%s] CH = 0x%x   Dynamic Buffers Recycling Mode Set [%s] %s\n", c.Name(), command.Channel(),
            recycling.emptyOnly ? "EMPTY ONLY" : "ALL", ResultText(0));
    return 0;
  }

  static int RecycleStart(Controller& c, CmdContext& command) {
    c.BufferRecycleStart(command.info);
    return 0;
  }

  static int RecycleStop(Controller& c, CmdContext& command) {
    c.BufferRecycleStop(command.info);
    return 0;
  }

  static int PoolConfigGet(Controller& c, CmdContext& command) {
    command.SetValue<std::uint32_t>(c.BufferPoolInfoGet(command.info, command));
    return 0;
  }

  // Only a pool or a number of planes that does not exist fails.
  static int PoolConfigSet(Controller& c, CmdContext& command) { return c.BufferPoolConfig(command.info, command); }

  static int PoolReturn(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto number = command.Value<std::uint32_t>();
    const std::uint32_t kind = number % kPoolStride;
    c.Print("[%s] CH = 0x%x   Return pool %d\n", c.Name(), command.Channel(), kind);
    if (CBufferPoolDynamic* pool = info.pool[kind]) {
      c.poolManager_->Recycle(number, eRecycleMode::GiveBack);
      for (auto queued = pool->BufferInPoolGet(); queued > 0; --queued)
        if (CBuffer* buffer = pool->Get(0)) buffer->Release();
      c.poolManager_->Recycle(number, info.recycling.emptyOnly ? eRecycleMode::KeepEmpty : eRecycleMode::KeepAll);
    }

    if (!c.lensController_) return 0;
    sCICHwInfo hardware;
    info.capture->HwInfoGet(info.channel, &hardware, true);
    const bool hasOutput =
        info.output[OUTPUT_MAIN].configured || info.output[OUTPUT_SCL1].configured || info.ycc.configured;
    if (!hasOutput && (hardware.lensBits & kLensRecovers)) c.lensController_->Recover(info.channel);
    return 0;
  }

  static int LocalRawEnable(Controller&, CmdContext& command) {
    command.info.buffers.localRawMode = command.Value<std::uint16_t>() != 0;
    return 0;
  }

  static int RawBufferCountGet(Controller& c, CmdContext& command) {
    auto reply = command.Read<sCIspCmdChRawBufferCountGet>();
    reply.count = static_cast<std::uint8_t>(c.LocalStreamingBufferCountGet(command.info, false));
    reply.size = command.info.RawBufferSize();
    command.Write(reply);
    c.Print("[%s] CH = 0x%x rawWidth %d, rawHeight %d\n", c.Name(), command.Channel(), reply.size.width,
            reply.size.height);
    return 0;
  }

  static int MetaDataDebugInfoEnable(Controller&, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChMetaDataDebugInfoEnable>();
    return request.selector != 0 ? 0
                                 : command.info.capture->MetaDataNVMEnable(command.info.channel, request.enable != 0);
  }

  static int MetaDataEnable(Controller& c, CmdContext& command) {
    auto record = command.Read<sCIspCmdChMetaDataEnable>();
    if (record.section >= kHostMetaSectionCount) return kFailed;
    const sDSCChannelInfo& info = command.info;
    const auto section = static_cast<eCISPMetaDataField>(record.section);
    const bool on = record.on != 0;

    std::uint32_t state = section;
    info.capture->PropertyRead(info.channel, IC_PROPERTY_METADATA_SECTION, &state);
    if ((state != 0) != on) {
      info.capture->PropertyWrite(info.channel, IC_PROPERTY_METADATA_SECTION, section);
      if (c.lensController_ && std::ranges::count(kLensSections, section))
        c.lensController_->HostMetaDataEnable(info.channel, section, on);
    }
    record.metadataBytes = info.MetaDataBytes();
    command.Write(record);
    if (section == kHostMetaPdaf && c.pdaf_) c.pdaf_->setDebug(info.channel, kPDAFDebugRecord, on);
    c.Print("[%s] CH = %zu Meta Data [%d] On [%d], size %d\n", c.Name(), info.channel, record.section, record.on,
            record.metadataBytes);
    return 0;
  }

  static int MetaDataRequiredSet(Controller& c, CmdContext& command) {
    const auto request = command.Read<sCIspCmdChSetMetaDataRequired>();
    const std::uint64_t channel = command.info.channel;
    c.algoControl_->SetMetaDataRequired(channel, request.section, request.enable != 0,
                                        static_cast<eCIspMetaDataUseCase>(request.useCase));
    c.Print("[%s] CH = %zu Set Meta Data Required %#x, en=%d, %d\n", c.Name(), channel, request.section, request.enable,
            request.useCase);
    return 0;
  }

  static int MetaDataSectionsReset(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    info.capture->PropertyWrite(info.channel, IC_PROPERTY_METADATA_SECTIONS_RESET, 0);
    if (!c.lensController_) return 0;
    for (const eCISPMetaDataField section : kLensSections)
      c.lensController_->HostMetaDataEnable(info.channel, section, false);
    return 0;
  }
};

CmdResult CDSControllerBase::BufferCommands(CmdContext& command) {
  using H = BufferHandlers;
  constexpr std::uint16_t kOnePlanePool = 24;  // the kind, and the first plane's size and stride
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_BUFFER_RETURN, kNoPayload, H::Return},
      {CISP_CMD_CH_BUFFER_RECYCLE_MODE_SET, kPayloadOf<std::uint32_t>, H::RecycleModeSet},
      {CISP_CMD_CH_BUFFER_RECYCLE_START, kNoPayload, H::RecycleStart},
      {CISP_CMD_CH_BUFFER_RECYCLE_STOP, kNoPayload, H::RecycleStop},
      {CISP_CMD_CH_BUFFER_POOL_CONFIG_GET, kPayloadOf<std::uint32_t>, H::PoolConfigGet},
      {CISP_CMD_CH_BUFFER_POOL_CONFIG_SET, kOnePlanePool, H::PoolConfigSet},
      {CISP_CMD_CH_META_DATA_DEBUG_INFO_ENABLE, sizeof(sCIspCmdChMetaDataDebugInfoEnable), H::MetaDataDebugInfoEnable},
      {CISP_CMD_CH_LOCAL_RAW_BUFFER_ENABLE, kPayloadOf<std::uint16_t>, H::LocalRawEnable},
      {CISP_CMD_CH_META_DATA_ENABLE, sizeof(sCIspCmdChMetaDataEnable), H::MetaDataEnable},
      {CISP_CMD_CH_SET_META_DATA_REQUIRED, sizeof(sCIspCmdChSetMetaDataRequired), H::MetaDataRequiredSet},
      {CISP_CMD_CH_RAW_BUFFER_COUNT_GET, sizeof(sCIspCmdChRawBufferCountGet), H::RawBufferCountGet},
      {CISP_CMD_CH_META_DATA_SECTION_RESET, kNoPayload, H::MetaDataSectionsReset},
      {CISP_CMD_CH_BUFFER_POOL_RETURN, kPayloadOf<std::uint32_t>, H::PoolReturn},
  };
  return RunCommand(kCommands, *this, command);
}
