#include "camfirm/drivers/LPDP/CLPDPTq11.h"

#include <algorithm>
#include <iterator>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CSideBandDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace LPDPRegisters;

namespace {

constexpr char kLogSource[] = "drivers/LPDP/CLPDPTq11";

constexpr int kPhyStaysInReset = 2;
constexpr Ticks kPowerTimeout = 1000;
constexpr std::uint32_t kLogicalLanes = 4;
constexpr std::uint32_t kAllLanesOff = 63;
constexpr std::uint64_t kLowestCodedRate = 1'000'000'000;  // Hz
constexpr std::uint64_t kRateCodeUnit = 270'000'000;

// The error counter's control register.
constexpr std::uint32_t kCount = 1, kCounterEnabled = 2, kLatch = 4;

constexpr struct {
  std::uint32_t maxMHz;
  std::uint32_t code;
} kRateCodes[] = {{760, 7},  {870, 6},  {1100, 7}, {1300, 6}, {1400, 5}, {1700, 7}, {2000, 6}, {2400, 5},
                  {2650, 6}, {3250, 7}, {3900, 6}, {4500, 7}, {4800, 5}, {5400, 6}, {10000, 5}};

bool HasLink(const sConnectivity* wiring) {
  return wiring && static_cast<std::uint32_t>(wiring->link) < kLinks &&
         static_cast<std::uint32_t>(wiring->backEnd) < kBackEnds;
}

}  // namespace

CLPDPTq11::CLPDPTq11(const char* name, CObject* parent, std::uint64_t registers, int) : CLPDP(name, parent, registers) {
  for (std::uint32_t unit = 0; unit < kSideBandUnits; ++unit) {
    sideBandIn_[unit] = new CSideBandInDrvTq11("SideBandIn", this, unit);
    sideBandOut_[unit] = new CSideBandOutDrvTq11("SideBandOut", this, eSBDataDestination{unit});
  }
  Reset();
}

int CLPDPTq11::Reset() {
  equalization_ = {};
  readsCoefficients_ = false;
  usesBoardEqualization_ = true;
  for (std::uint32_t unit = 0; unit < kSideBandUnits; ++unit) {
    sideBandIn_[unit]->Reset();
    sideBandOut_[unit]->Reset();
  }
  for (std::uint32_t lane = 0; lane < kLanes; ++lane) {
    DPRX_PHY_ErrorCounterEnable(lane);
    DPRX_PHY_ErrorCounterReset(lane);
  }
  rateOverride_ = 0;
  return 0;
}

const sConnectivity* CLPDPTq11::Wiring(std::uint64_t channel) {
  return CSystemConfigurator::instance ? CSystemConfigurator::instance->ConnectivitiesGet(channel) : nullptr;
}

void CLPDPTq11::ResolSet(std::uint32_t width, std::uint32_t height) {
  width_ = width;
  height_ = height;
}

void CLPDPTq11::sendWR(std::uint32_t count, const sLPDPLaneConfig* writes) {
  for (std::uint32_t i = 0; i < count; ++i) Receiver().Write(writes[i].offset, writes[i].value);
}

void CLPDPTq11::InterruptEnable(std::uint32_t bits) { Receiver().Modify(kInterruptEnable, 0, bits ? bits : ~0u); }

void CLPDPTq11::InterruptDisable(std::uint32_t bits) { Receiver().Modify(kInterruptEnable, bits ? bits : ~0u, 0); }

// Training

int CLPDPTq11::LinkTraining(std::uint64_t channel, std::uint16_t configuration, int) {
  const CResourceLock locked(lock_);
  const sConnectivity* wiring = Wiring(channel);
  if (wiring && usesBoardEqualization_) {
    equalization_.mode = wiring->linkTraining[0];
    equalization_.b = wiring->linkTraining[1];
    equalization_.a = wiring->linkTraining[2];
    equalization_.dfeMode = wiring->linkTraining[3];
  }
  if (const int error = PowerOnOff(true, channel, configuration)) {
    if (LogsErrors()) FFW_ERROR("%s: LPDP power on failed", __func__);
    return error;
  }
  if (poweredChannels_ == 0)
    for (std::uint32_t link = 0; link < kLinks; ++link) LinkBlock(link).Write(kLaneDisable, kAllLanesOff);
  poweredChannels_ |= 1u << channel;

  const std::uint32_t link = wiring->link, backEnd = wiring->backEnd;
  BackEndLinkSelect(backEnd, link);
  if (wiring->AUX != kNoGroup) PhyLinkSelect(wiring->AUX, link);
  PHYLaneConfig(wiring->lpdpLanes, wiring->AUX, link, rateOverride_ ? rateOverride_ : wiring->linkRate);
  LinkLaneEnable(wiring->lpdpLanes, link);
  if (wiring->linkRate > kLowestCodedRate)
    LinkBlock(link).Write(kLinkRate, static_cast<std::uint32_t>(wiring->linkRate / kRateCodeUnit));
  LaneCountWrite(*wiring);
  LinkReset(link);
  BEProgramming(backEnd);
  LinkBackEndSelect(link, backEnd);
  LinkBlock(link).Modify(kTrainingControl, 0, 0x22);
  MainLinkProgramming(backEnd);
  AlpmConfig(link, 1);
  return 0;
}

// A link with a lane group learns its lane count from the sensor, over that group's auxiliary channel.
void CLPDPTq11::LaneCountWrite(const sConnectivity& wiring) {
  constexpr std::uint32_t kEnhancedFraming = 0x80, kAuxiliaryChannelOn = 0x4'0001;
  if (wiring.AUX != kNoGroup) {
    if (static_cast<std::uint32_t>(wiring.AUX) < kLanes) LaneBlock(wiring.AUX).Write(kLaneGroup, kAuxiliaryChannelOn);
    return;
  }
  std::uint32_t count = 0;
  ForEachLane(wiring.lpdpLanes, [&](std::uint32_t) { ++count; });
  if (count >= 1 && count <= kLogicalLanes) LinkBlock(wiring.link).Write(kLaneCount, count | kEnhancedFraming);
}

void CLPDPTq11::BackEndLinkSelect(std::uint32_t backEnd, std::uint32_t link) {
  if (backEnd < kBackEnds) Receiver().Set(kBackEndLinks, MuxField(backEnd), link);
}

void CLPDPTq11::PhyLinkSelect(std::uint32_t group, std::uint32_t link) {
  if (group < kLanes) Receiver().Set(kGroupLinks, MuxField(group), link);
}

void CLPDPTq11::PHYLaneConfig(const Lanes& lanes, std::int32_t group, std::uint32_t link, std::uint64_t rate) {
  const RegisterBlock receiver = Receiver();
  std::uint32_t map = 0;
  for (std::uint32_t i = 0; i < kLogicalLanes; ++i)
    if (lanes[i] != sConnectivity::kNone) map |= MuxField(i).Of(lanes[i]);
  receiver.Write(LaneMap(link), map);
  ForEachLane(lanes, [&](std::uint32_t lane) { receiver.Set(kLaneLinks, MuxField(lane), link); });
  ForEachLane(lanes, [&](std::uint32_t lane) { receiver.Set(PowerOf(lane).control, kLaneRequest, 0); });

  const std::uint64_t megahertz = rate / 1'000'000;
  const auto* row = std::ranges::find_if(kRateCodes, [&](const auto& each) { return megahertz <= each.maxMHz; });
  if (row == std::end(kRateCodes)) {
    if (LogsErrors()) FFW_ERROR("%s: %d MHz: out of range", __func__, static_cast<int>(megahertz));
    return;
  }
  ForEachLane(lanes, [&](std::uint32_t lane) {
    LaneBlock(lane).Write(kLaneRate, FieldBits(1, 3).Of(row->code + 3) | 1);
    LaneBlock(lane).Modify(0x254, 0, 0x3C);
  });
  ForEachLane(lanes, [&](std::uint32_t lane) {
    const RegisterBlock phy = LaneBlock(lane);
    phy.SetInPlace(0x274, FieldBits(4, 31), 0x5337'6050);
    phy.Set(0x284, FieldBits(0, 9), 0x11C);
    phy.Modify(0x41C, 0, 0x3'3000);
    phy.Modify(kEqualizerTaps, 0, 0x0303'0303);
  });

  ForEachLane(lanes, [&](std::uint32_t lane) { receiver.Set(PowerOf(lane).control, kLaneRequest, 1); });
  KS_delay(0, 1);
  bool acknowledged = true;
  ForEachLane(lanes, [&](std::uint32_t lane) {
    acknowledged = acknowledged && AwaitBits(PowerOf(lane).status, kLaneAcknowledge.Mask());
  });
  if (!acknowledged) {
    if (LogsErrors()) FFW_ERROR("%s: IRQ ACK_STS not triggered on time", __func__);
    return;
  }

  if (static_cast<std::uint32_t>(group) < kLanes) LaneBlock(group).Modify(kLaneGroup, 0, 1);
  ForEachLane(lanes, [&](std::uint32_t lane) {
    const RegisterBlock phy = LaneBlock(lane);
    const std::uint32_t running = phy.Read(kErrorControl) | kCounterEnabled | kCount;
    phy.Write(kErrorControl, running);
    phy.Write(kErrorControl, running & ~(kLatch | kCount));
    phy.Write(kErrorControl, running & ~kLatch);
    phy.Set(0x284, FieldBits(12, 14), 1);
    receiver.Write(PowerOf(lane).timing, 0x3C);
  });
}

void CLPDPTq11::LinkLaneEnable(const Lanes& lanes, std::uint32_t link) {
  const auto used = std::find(lanes, lanes + kLogicalLanes, sConnectivity::kNone) - lanes;
  LinkBlock(link).Write(kLaneDisable, 0xF << used & 0xF);
  LinkRestart(link, 7, kLaneStatusClear);
}

void CLPDPTq11::LinkReset(std::uint32_t link) { LinkRestart(link, 3, kLinkStatusClear); }

void CLPDPTq11::LinkRestart(std::uint32_t link, std::uint32_t resets, std::uint32_t statusClear) {
  const RegisterBlock registers = LinkBlock(link);
  registers.Write(kLinkReset, resets);
  registers.Write(kLinkReset, 0);
  registers.Write(statusClear, 0xFF);
  registers.Write(kTrainingPattern, 0);
  registers.Write(kLinkPower, 1);
  registers.Write(kLinkStart, 1);
}

void CLPDPTq11::LinkBackEndSelect(std::uint32_t link, std::uint32_t backEnd) {
  LinkBlock(link).Write(kBackEndSelect, 1u << backEnd);
}

void CLPDPTq11::LinkDefaultsSet(std::uint32_t link) {
  LinkBlock(link).Write(kTrainingPattern, 0x40);
  for (std::uint32_t i = 0; i < kLogicalLanes; ++i) LinkBlock(link).Write(kLaneDrive + 4 * i, 2);
}

void CLPDPTq11::BEProgramming(std::uint32_t backEnd) { BackEndBlock(backEnd).Write(kBackEndControl, 0x10F); }

void CLPDPTq11::MainLinkProgramming(std::uint32_t backEnd) {
  const sRegisterSetting settings[] = {
      {kWidth, width_ >> 8},      {kWidth + 4, width_ & 0xFF},   {kHeight, height_ >> 8}, {kHeight + 4, height_ & 0xFF},
      {kStreamAttributes, 0x82},  {kStreamAttributes + 4, 0x80}, {kBackEndTiming, 0},     {kBackEndTiming + 4, 0x7F},
      {kBackEndTiming + 8, 0xFF}, {kBackEndTiming + 12, 3},
  };
  RegisterSettingsLoad(BackEndBlock(backEnd).base, settings, sizeof settings);
}

void CLPDPTq11::AlpmConfig(std::uint32_t link, std::uint32_t value) { LinkBlock(link).Write(kAlpm, value); }

// Power

int CLPDPTq11::PowerOnOff(bool on, std::uint64_t channel, std::uint16_t) {
  const CResourceLock locked(lock_);
  const sConnectivity* wiring = Wiring(channel);
  if (!HasLink(wiring)) return on ? kFailed : 0;
  if (!on) {
    PowerOff(channel, *wiring);
    return 0;
  }
  const int error = PowerOn(*wiring);
  if (error && LogsErrors()) FFW_ERROR("%s: PowerCtrl APB_RESET_N_STS not triggered on time", __func__);
  return error;
}

int CLPDPTq11::PowerOn(const sConnectivity& wiring) {
  const bool isFirst = poweredChannels_ == 0, hasGroup = wiring.AUX != kNoGroup;
  if (isFirst) {
    Receiver().Write(kPowerControl, kResetReleased);
    KS_delay(0, 2);
  }
  ForEachLane(wiring.lpdpLanes, [&](std::uint32_t lane) {
    Receiver().Modify(PowerOf(lane).control, kLaneWithoutGroup.Mask(),
                      kLaneHold.Mask() | kLaneWithoutGroup.Of(!hasGroup));
  });
  if (isFirst && !PhyPowerUp()) return kPhyStaysInReset;
  DPRX_PHY_Tunables(wiring.lpdpLanes);
  ForEachLane(wiring.lpdpLanes, [&](std::uint32_t lane) { LaneBringUp(lane, hasGroup); });
  KS_delay(0, 1);
  return 0;
}

bool CLPDPTq11::PhyPowerUp() {
  const RegisterBlock receiver = Receiver();
  receiver.Modify(kPowerControl, 0, kPowerRequest);
  KS_delay(0, 1);
  if (!AwaitBits(kPowerControl, kResetReleased)) return false;
  receiver.Set(0x14'8008, FieldBits(0, 3), 7);
  receiver.Set(0x14'8400, FieldBits(11, 14), 0xA);
  receiver.Set(0x14'840C, FieldBits(5, 6), 2);
  receiver.Set(0x14'840C, FieldBits(20, 23), 0xC);
  receiver.Modify(kPowerControl, 0, kPowerReady | kPowerRequest);
  return true;
}

void CLPDPTq11::LaneBringUp(std::uint32_t lane, bool hasGroup) {
  const RegisterBlock phy = LaneBlock(lane);
  Receiver().Set(PowerOf(lane).control, kLaneHold, 0);
  phy.Set(0x414, FieldBits(9, 13), 0x11);
  phy.Set(0x414, FieldBits(21, 25), 0x11);
  phy.Modify(0x690, ~0u, 0xF0);
  phy.Modify(0x238, 0, 8);
  phy.Set(kEqualizerTunables, FieldBits(21, 26), 0x20);
  phy.Set(kEqualizerControl, FieldBit(29), 0);
  phy.Modify(kLaneControl, ~0xC1E0'0FFFu, 0x0202'E000 | FieldBit(12).Of(hasGroup));
  phy.Modify(0x048, 0, FieldBits(4, 8).Mask());
}

void CLPDPTq11::PowerOff(std::uint64_t channel, const sConnectivity& wiring) {
  if (!(poweredChannels_ >> channel & 1)) return;
  if (readsCoefficients_) ReadAdaptationEqualizationCoefficients(wiring.lpdpLanes);
  poweredChannels_ &= ~(1u << channel);
  ForEachLane(wiring.lpdpLanes, [&](std::uint32_t lane) {
    Receiver().Modify(PowerOf(lane).control, kLaneRequest.Mask(), kLanePowerDown.Mask() | kLaneWithoutGroup.Mask());
  });
  if (poweredChannels_ == 0) {
    Receiver().Write(kPowerControl, kResetReleased | kPowerRequest);
    Receiver().Write(kPowerControl, kResetReleased);
  }
  rateOverride_ = 0;
}

bool CLPDPTq11::AwaitBits(std::uint32_t offset, std::uint32_t bits) const {
  for (Ticks waited = 0; waited < kPowerTimeout; ++waited) {
    if (Receiver().Read(offset) & bits) return true;
    KS_delay(0, 1);
  }
  return false;
}

// Error counters

void CLPDPTq11::DPRX_PHY_ErrorCounterEnable(std::uint32_t lane) {
  LaneBlock(lane).Write(kErrorControl, kCounterEnabled | kCount);
}

void CLPDPTq11::DPRX_PHY_ErrorCounterReset(std::uint32_t lane) {
  LaneBlock(lane).Write(kErrorControl, kCounterEnabled);
  DPRX_PHY_ErrorCounterEnable(lane);
}

std::uint32_t CLPDPTq11::DPRX_PHY_ErrorCounterRead(std::uint32_t lane) {
  LaneBlock(lane).Write(kErrorControl, kLatch | kCounterEnabled | kCount);
  DPRX_PHY_ErrorCounterEnable(lane);
  return LaneBlock(lane).Read(kErrorCount, FieldBits(0, 15));
}

std::uint32_t CLPDPTq11::ErrorCheck(std::uint64_t channel, std::uint16_t, int) {
  std::uint32_t errors = 0;
  if (const sConnectivity* wiring = Wiring(channel))
    ForEachLane(wiring->lpdpLanes, [&](std::uint32_t lane) { errors += DPRX_PHY_ErrorCounterRead(lane); });
  return errors;
}

// Embedded data

CLPDPTq11::SideBandRoute CLPDPTq11::RouteOf(std::uint64_t channel, eImageSensorSideBandDataType type) const {
  const sConnectivity* wiring = Wiring(channel);
  if (!wiring || type >= std::size(wiring->sideBandOut)) return {};
  const std::uint32_t input = wiring->sideBandIn, output = wiring->sideBandOut[type];
  if (input >= kSideBandUnits || output >= kSideBandUnits) return {};
  return {sideBandIn_[input], sideBandOut_[output], eSBDataDestination{output}};
}

void CLPDPTq11::SidebandDataConfigure(std::uint64_t channel, int, eImageSensorSideBandDataType type, std::uint16_t id,
                                      bool enable) {
  const SideBandRoute route = RouteOf(channel, type);
  if (!route.input) return;
  route.input->Destination(route.destination);
  route.input->StreamIDSelect(true, static_cast<std::uint8_t>(type), static_cast<std::uint8_t>(id), route.destination);
  route.input->Enable(enable);
  route.output->Enable(enable);
}

void CLPDPTq11::SidebandDataConfigure(std::uint64_t channel, bool enable, eImageSensorSideBandDataType type,
                                      const sStreamIDSel* streams, int count) {
  const SideBandRoute route = RouteOf(channel, type);
  if (!route.input) return;
  route.input->Destination(route.destination);
  for (int i = 0; i < count; ++i) {
    const sStreamIDSel& stream = streams[i];
    route.input->StreamIDSelect(stream.enable != 0, stream.slot, stream.id, route.destination);
    CLogger::Log("%s: en %d inx %d id %x, dst %x\n", Name(), stream.enable, stream.slot, stream.id,
                 static_cast<unsigned>(route.destination));
  }
  route.input->Enable(enable);
  route.output->Enable(enable);
}

eSBDataDestination CLPDPTq11::SidebandDMAConfig(std::uint64_t channel, int, eImageSensorSideBandDataType type,
                                                std::uint64_t bytes, const void* address, std::uint32_t queue,
                                                std::uint32_t bandwidthA, std::uint32_t bandwidthB) {
  const SideBandRoute route = RouteOf(channel, type);
  if (CSideBandOutDrv* output = route.output) {
    output->OutputDMAConfig(address, static_cast<std::uint32_t>(bytes));
    output->StreamSize(bytes);
    output->UpdateBandwidth(bandwidthA, bandwidthB);
    output->QChainSet(queue);
  }
  return route.destination;
}

void CLPDPTq11::SidebandDMAEnable(std::uint64_t channel, eImageSensorSideBandDataType type, bool on) {
  if (CSideBandOutDrv* output = RouteOf(channel, type).output) output->OutputDMAEnable(on);
}

void CLPDPTq11::SidebandDataGo(std::uint64_t channel, int) {
  const sConnectivity* wiring = Wiring(channel);
  if (wiring && static_cast<std::uint32_t>(wiring->sideBandIn) < kSideBandUnits) sideBandIn_[wiring->sideBandIn]->Go();
}
