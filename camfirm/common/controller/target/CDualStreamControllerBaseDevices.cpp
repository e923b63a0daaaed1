// The global commands about the rings to other processors, the power bus, the motion data, and the sessions of several
// cameras.

#include <algorithm>

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/CDualStreamControllerBase.h"
#include "camfirm/common/controller/target/ControllerEvents.h"
#include "camfirm/common/controller/target/commands/SessionRecords.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/SPMI/CSpmiController.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"
#include "camfirm/filters/ozul/COzulClient.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDualStreamControllerBase";

// The rings to another processor, and the register and value that tell it of new items.
struct sEndpointRings {
  struct Ring {
    std::uint32_t address;
    std::uint32_t length;

    // No length, no ring. Both processors write there, so it must be where the host shares its memory.
    bool IsSound() const { return length == 0 || InSharedWindow(address, length); }
  };
  Ring read;
  Ring write;
  std::uint32_t notifier;
  std::uint32_t value;

  bool AreSound() const { return read.IsSound() && write.IsSound(); }
  void Wire() const {
    for (const Ring& ring : {read, write}) CMMU::instance->WireShared(ring.address, ring.length, 0);
  }
  void Unwire() const {
    for (const Ring& ring : {read, write}) CMMU::instance->UnwireShared(ring.address, ring.length, 0);
  }
};
static_assert(sizeof(sEndpointRings) == 24);

struct sSpmiTransfer {
  static constexpr std::uint32_t kAddressMax = 2;
  static constexpr std::uint32_t kDataMax = 4;
  static constexpr std::uint32_t kMilliseconds = 10;

  std::uint16_t bus;
  std::uint8_t slave;
  std::uint8_t unused;
  std::uint16_t address;
  std::uint8_t addressLength;
  std::uint8_t unused2;
  std::uint32_t data;
  std::uint8_t dataLength;
  std::uint8_t unused3[3];
  std::uint32_t result;

  bool IsSound() const { return addressLength <= kAddressMax && dataLength <= kDataMax; }
};
static_assert(sizeof(sSpmiTransfer) == 20);

// The bus takes the high byte first.
void ToBytes(std::uint32_t value, std::uint8_t* bytes, std::uint32_t length) {
  for (std::uint32_t i = length; i-- > 0; value >>= 8) bytes[i] = static_cast<std::uint8_t>(value);
}

std::uint32_t FromBytes(const std::uint8_t* bytes, std::uint32_t length) {
  std::uint32_t value = 0;
  for (std::uint32_t i = 0; i < length; ++i) value = value << 8 | bytes[i];
  return value;
}

struct sCIspCmdIpcEndpointSet {
  sCIspControllerCmdHdr header;
  std::uint32_t endpoint;
  sEndpointRings rings;
};
static_assert(sizeof(sCIspCmdIpcEndpointSet) == 36);

struct sCIspCmdMotionEndpointSet {
  sCIspControllerCmdHdr header;
  std::uint32_t endpoint;
  std::uint32_t reserved12[2];
  sEndpointRings rings;
};
static_assert(offsetof(sCIspCmdMotionEndpointSet, rings) == 20 && sizeof(sCIspCmdMotionEndpointSet) == 44);

struct sCIspCmdSpmiBaseSet {
  sCIspControllerCmdHdr header;
  std::uint64_t configurationBase;
  std::uint32_t reserved16;
  std::uint32_t buses;
  std::uint64_t busBase[CSystemConfigurator::kSpmiBuses];
};
static_assert(offsetof(sCIspCmdSpmiBaseSet, busBase) == 24);

struct sCIspCmdDsidClearRegistersSet {
  sCIspControllerCmdHdr header;
  std::uint32_t registers[4];
  std::uint32_t reserved24[4];
};
static_assert(sizeof(sCIspCmdDsidClearRegistersSet) == 40);

struct sCIspCmdAccelerateSet {
  sCIspControllerCmdHdr header;
  std::uint64_t time;
  std::int32_t axis[3];
};
static_assert(offsetof(sCIspCmdAccelerateSet, axis) == 16);

}  // namespace

struct CDualStreamControllerBase::DeviceCommands {
  using Controller = CDualStreamControllerBase;

  static void Echo(Controller& c) { c.Print("[%s]  CMD = %#04x [%s]\n", c.Name(), c.Code(), c.CodeName()); }

  static void Echo(Controller& c, const sEndpointRings& rings) {
    c.Print("[%s] CMD = %#04x readRingBuffer Addr 0x%x len 0x%x\n", c.Name(), c.Code(), rings.read.address,
            rings.read.length);
    c.Print("[%s] CMD = %#04x writeRingBuffer Addr 0x%x len 0x%x\n", c.Name(), c.Code(), rings.write.address,
            rings.write.length);
    c.Print("[%s] CMD = %#04x mappedWriteNogtifierRegiterAddr 0x%x value %x\n", c.Name(), c.Code(), rings.notifier,
            rings.value);
  }

  static int IpcEndpointSet(Controller& c, CHostCommand& command) {
    constexpr std::uint32_t kInterrupt = 0x66;
    constexpr std::uint64_t kAcknowledgeRegister = 0x2'2b40'098c;
    constexpr std::uint32_t kAcknowledge = 0x40;
    const sEndpointRings rings = command.Read<sCIspCmdIpcEndpointSet>().rings;
    CLogger::Log("IPC: Endpoint Config Set\n");
    if (!rings.AreSound()) return kFailed;
    rings.Wire();
    Echo(c, rings);
    if (COzulClient::instance)
      COzulClient::instance->IpcEndpointSet(0, rings.read.address, rings.read.length, rings.write.address,
                                            rings.write.length, rings.notifier, rings.value, kInterrupt,
                                            kAcknowledgeRegister, kAcknowledge);
    return 0;
  }

  static int IpcEndpointUnset(Controller& c, CHostCommand& command) {
    const auto [header, endpoint, rings] = command.Read<sCIspCmdIpcEndpointSet>();
    CLogger::Log("IPC: Endpoint Config Unset **********\n");
    Echo(c, rings);
    if (endpoint >= COzulClient::kEndpoints) return kFailed;
    if (COzulClient::instance) COzulClient::instance->IpcEndpointUnset(endpoint);
    rings.Unwire();
    return 0;
  }

  static int MotionEndpointSet(Controller& c, CHostCommand& command) {
    const auto [header, endpoint, reserved, rings] = command.Read<sCIspCmdMotionEndpointSet>();
    CLogger::Log("XWQ: Endpoint Config\n");
    if (!rings.AreSound()) return kFailed;
    rings.Wire();
    c.Print("[%s] CMD = %#04x endPointId %d\n", c.Name(), c.Code(), static_cast<int>(endpoint));
    Echo(c, rings);
    if (CMotionCaptureBase::instance)
      CMotionCaptureBase::instance->XWQRingBufferSet(rings.read.address, rings.read.length, rings.write.address,
                                                     rings.write.length, rings.notifier, rings.value, endpoint);
    return 0;
  }

  static CSpmiController* Bus(const Controller& c, std::uint32_t bus) {
    CSystemConfigurator* board = c.Board();
    if (!board) return nullptr;
    CSpmiController* controller = bus < CSystemConfigurator::kSpmiBuses ? board->SpmiInstanceGet(bus) : nullptr;
    if (!controller && c.LogsErrors()) FFW_ERROR("SPMI controller %u does not exisit!", bus);
    return controller;
  }

  static int SpmiRead(Controller& c, CHostCommand& command) {
    auto transfer = command.Payload<sSpmiTransfer>();
    c.Print("[%s]  CMD = %#04x [%s] : BUS = 0x%x\n", c.Name(), c.Code(), c.CodeName(), transfer.bus);
    c.Print("SPMI read slave 0x%x, addr 0x%04x, addrLen %u, dataLen %u\n", transfer.slave, transfer.address,
            transfer.addressLength, transfer.dataLength);
    if (!transfer.IsSound()) return kFailed;

    std::uint8_t address[sSpmiTransfer::kAddressMax];
    std::uint8_t data[sSpmiTransfer::kDataMax] = {};
    ToBytes(transfer.address, address, transfer.addressLength);
    CSpmiController* bus = Bus(c, transfer.bus);
    transfer.result = bus ? bus->Read(transfer.slave, address, transfer.addressLength, data, transfer.dataLength,
                                      sSpmiTransfer::kMilliseconds)
                          : 1;
    transfer.data = transfer.result == 0 ? FromBytes(data, transfer.dataLength) : 0;
    command.SetPayload<sSpmiTransfer>(transfer);
    return 0;
  }

  static int SpmiWrite(Controller& c, CHostCommand& command) {
    auto transfer = command.Payload<sSpmiTransfer>();
    c.Print("[%s]  CMD = %#04x [%s] : BUS = 0x%x\n", c.Name(), c.Code(), c.CodeName(), transfer.bus);
    c.Print("SPMI write slave 0x%x, addr 0x%04x, addrLen %u, data 0x%08x dataLen %u\n", transfer.slave,
            transfer.address, transfer.addressLength, transfer.data, transfer.dataLength);
    if (!transfer.IsSound()) return kFailed;

    std::uint8_t address[sSpmiTransfer::kAddressMax];
    std::uint8_t data[sSpmiTransfer::kDataMax];
    ToBytes(transfer.address, address, transfer.addressLength);
    ToBytes(transfer.data, data, transfer.dataLength);
    CSpmiController* bus = Bus(c, transfer.bus);
    transfer.result = bus ? bus->Write(transfer.slave, address, transfer.addressLength, data, transfer.dataLength,
                                       sSpmiTransfer::kMilliseconds)
                          : 1;
    command.SetPayload<sSpmiTransfer>(transfer);
    return 0;
  }

  static int SpmiBaseShow(Controller& c, CHostCommand& command) {
    const auto request = command.Read<sCIspCmdSpmiBaseSet>();
    c.Print("SPMI conf base %p\n", reinterpret_cast<void*>(request.configurationBase));
    for (std::uint32_t bus = 0; bus < std::min(request.buses, CSystemConfigurator::kSpmiBuses); ++bus)
      c.Print("SPMI bus %u base %p\n", bus, reinterpret_cast<void*>(request.busBase[bus]));
    return 0;
  }

  static int DsidRegistersSet(Controller&, CHostCommand& command) {
    const auto request = command.Read<sCIspCmdDsidClearRegistersSet>();
    if (command.Length() == sizeof request && CSystemConfigurator::instance)
      CSystemConfigurator::instance->DsidClearRegistersSet(request.registers);
    return 0;
  }

  static int SessionCreate(Controller& c, CHostCommand& command) {
    Echo(c);
    return c.MultiSessionCreate(command);
  }

  static int SessionDestroy(Controller& c, CHostCommand&) {
    c.MultiSessionDestroy();
    return 0;
  }

  static int SessionZoom(Controller& c, CHostCommand& command) {
    using Record = sCIspCmdMultiCamZoom;
    constexpr double kOne = 1024;
    const auto request = command.Read<Record>();
    const std::uint32_t entries = std::min<std::uint32_t>(request.count, Record::kEntries);
    if (!command.Holds(offsetof(Record, entry) + entries * sizeof(Record::Entry))) return kFailed;
    bool reconfigure[Record::kEntries] = {};
    for (std::uint32_t i = 0; i < entries; ++i) {
      const Record::Entry& entry = request.entry[i];
      if (entry.channel >= c.channels_) return kFailed;
      c.Print("ch %d BES = %fx [%d] AUX = %fx [%d] YCC = %fx [%d]\n", entry.channel, entry.backEndScaler / kOne,
              entry.backEndScaler, entry.auxiliary / kOne, entry.auxiliary, entry.ycc / kOne, entry.ycc);
      const int state = CFSM::instance->Get(c.channel_[entry.channel].fsm);
      reconfigure[i] = state != CHANNEL_STREAMING && state != CHANNEL_STANDBY;
    }
    c.generation_->ProcessMulitCamZoomCommand(command, reconfigure);
    return 0;
  }

  static int SessionStatusGet(Controller& c, CHostCommand& command) {
    c.generation_->ProcessMultiCamSessionStatusCommand(command);
    return 0;
  }

  static int AccelerationSet(Controller&, CHostCommand& command) {
    const auto [header, time, axis] = command.Read<sCIspCmdAccelerateSet>();
    if (CMotionCaptureBase::instance) CMotionCaptureBase::instance->AccelerateSet(time, axis[0], axis[1], axis[2]);
    return 0;
  }

  // The host no longer sends it, and expects no answer.
  static int MotionInfoSet(Controller& c, CHostCommand&) {
    if (c.LogsErrors()) FFW_ERROR("Obsolete CMD that should not occur: CISP_CMD_CH_MC_XWQ_ISP_INFO_SET");
    c.current_.record = nullptr;
    return 0;
  }

  static int MotionRateSet(Controller&, CHostCommand& command) {
    std::uint32_t rate = command.Word(0);
    return CMotionCaptureBase::instance ? CMotionCaptureBase::instance->motionDataRateSet(&rate) : 0;
  }

  static int MotionRateGet(Controller&, CHostCommand& command) {
    std::uint32_t rate = command.Word(0);
    const int result = CMotionCaptureBase::instance ? CMotionCaptureBase::instance->motionDataRateGet(&rate) : 0;
    if (result == 0) command.SetWord(0, rate);
    return result;
  }
};

CmdResult CDualStreamControllerBase::DeviceCommand(CHostCommand& command) {
  using D = DeviceCommands;
  static constexpr CmdRow<CDualStreamControllerBase, CHostCommand> kCommands[] = {
      {CISP_CMD_IPC_ENDPOINT_SET, sizeof(sCIspCmdIpcEndpointSet), D::IpcEndpointSet},
      {CISP_CMD_IPC_ENDPOINT_UNSET, sizeof(sCIspCmdIpcEndpointSet), D::IpcEndpointUnset},
      {CISP_CMD_SPMI_READ, kGlobalPayloadOf<sSpmiTransfer>, D::SpmiRead},
      {CISP_CMD_SPMI_WRITE, kGlobalPayloadOf<sSpmiTransfer>, D::SpmiWrite},
      {CISP_CMD_SET_ISP_SPMI_BASE, offsetof(sCIspCmdSpmiBaseSet, busBase), D::SpmiBaseShow},
      {CISP_CMD_SET_DSID_CLR_REG_BASE, kGlobalCommand, D::DsidRegistersSet},
      {CISP_CMD_MULTICAM_SESSION_CREATE, offsetof(sCIspCmdMultiCamSessionCreate, group), D::SessionCreate},
      {CISP_CMD_MULTICAM_SESSION_DESTROY, kGlobalCommand, D::SessionDestroy},
      {CISP_CMD_MULTICAM_ZOOM, offsetof(sCIspCmdMultiCamZoom, entry), D::SessionZoom},
      {CISP_CMD_MULTICAM_SESSION_STATUS, kGlobalCommand, D::SessionStatusGet},
      {CISP_CMD_CH_MC_ACCELERATE_SET, offsetof(sCIspCmdAccelerateSet, axis) + sizeof(sCIspCmdAccelerateSet::axis),
       D::AccelerationSet},
      {CISP_CMD_CH_MC_XWQ_ISP_INFO_SET, 0, D::MotionInfoSet},
      {CISP_CMD_CH_MC_XWQ_ISP_ENDPOINT_INFO_SET, sizeof(sCIspCmdMotionEndpointSet), D::MotionEndpointSet},
      {CISP_CMD_CH_MC_DATARATE_SET, kGlobalPayloadOf<std::uint32_t>, D::MotionRateSet},
      {CISP_CMD_CH_MC_DATARATE_GET, kGlobalPayloadOf<std::uint32_t>, D::MotionRateGet},
  };
  return RunCommand(kCommands, *this, command);
}

int CDualStreamControllerBase::MultiSessionCreate(CHostCommand& command) {
  using Record = sCIspCmdMultiCamSessionCreate;
  const auto request = command.Read<Record>();
  const std::uint16_t channelMask = request.channelMask;
  const std::uint32_t described = std::min<std::uint32_t>(request.groups, sDSCSession::kGroups);
  if (!command.Holds(offsetof(Record, group) + described * sizeof(Record::Group))) return kFailed;
  Print("[%s] Create Session numCh %d, chMask %x numGrps %d\n", Name(), request.channels, channelMask, request.groups);
  for (const Record::Group& group : std::span(request.group, described)) {
    Print("[%s] numChInGrp %u, chMaskInGrp %x, syncType %u\n", Name(), group.channels, group.channelMask,
          group.syncType);
  }

  std::uint64_t rates[kChannelsMax];
  generation_->MaxDataRateGet(channelMask, request.channels, rates);
  generation_->EnableMultiCamSession(true, &command);
  for (std::uint32_t channel = 0; channel < channels_; ++channel)
    if (channelMask >> channel & 1) generation_->SetMultiCamBit(channel, channelMask, true);
  return 0;
}

void CDualStreamControllerBase::MultiSessionDestroy() {
  CLogger::Log("[%s] Destroy Session\n", Name());
  for (std::uint32_t channel = 0; channel < channels_; ++channel) generation_->SetMultiCamBit(channel, 0, false);
  generation_->EnableMultiCamSession(false, nullptr);
}
