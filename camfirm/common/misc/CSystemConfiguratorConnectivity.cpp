// The configurator's view of how the cameras are wired and grouped.
#include <cstdio>

#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CISRManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "common/misc/CSystemConfiguratorConnectivity";

constexpr int kExternalInterruptSource = 5;

}  // namespace

constinit sVirtualChannelRecord CSystemConfigurator::vcList[sBoard::kMaxChannels];
constinit std::uint32_t CSystemConfigurator::totVCs = 0;
constinit sMultiChannelGroup CSystemConfigurator::multiChannelList[sBoard::kMaxGroups];
constinit std::uint32_t CSystemConfigurator::totMultiChannels = 0;

void CSystemConfigurator::ChannelMappingInit() {
  const sBoard& board = ThisBoard();
  if (board.selectsExternalInterrupt) CISRManager::instance->SetExtIntSource(kExternalInterruptSource);
  totVCs = static_cast<std::uint32_t>(board.channels.size());
  for (std::uint32_t channel = 0; channel < totVCs; ++channel)
    vcList[channel] = {.vc = static_cast<std::int32_t>(channel), .connectivity = board.channels[channel]};
  totMultiChannels = static_cast<std::uint32_t>(board.groups.size());
  for (std::uint32_t index = 0; index < totMultiChannels; ++index) {
    const sMultiChannelGroup& group = multiChannelList[index] = board.groups[index];
    for (const std::int32_t member : std::span(group.members, group.tot))
      vcList[member].MultiC = static_cast<std::int32_t>(index);
  }
}

const sConnectivity* CSystemConfigurator::ConnectivitiesGet(std::uint64_t channel) {
  return channel < totVCs ? &vcList[channel].connectivity : nullptr;
}

sConnectivity& CSystemConfigurator::ConnectivityChange(std::uint64_t channel) { return vcList[channel].connectivity; }

void CSystemConfigurator::SifInterfaceUpdate(std::uint64_t channel, std::int32_t sif) {
  if (channel < totVCs) ConnectivityChange(channel).SIF = sif;
}

sMultiChannelGroup* CSystemConfigurator::GroupOf(std::uint64_t channel) {
  const bool grouped = channel < totVCs && vcList[channel].MultiC != sConnectivity::kNone;
  return grouped ? &multiChannelList[vcList[channel].MultiC] : nullptr;
}

std::uint32_t CSystemConfigurator::MasterChannelGet(std::uint64_t channel) const {
  const sMultiChannelGroup* group = GroupOf(channel);
  return static_cast<std::uint32_t>(group && group->Master != sConnectivity::kNone ? group->Master : channel);
}

void CSystemConfigurator::MasterChannelSet(std::uint64_t channel, std::uint32_t master) {
  if (sMultiChannelGroup* group = GroupOf(channel)) group->Master = static_cast<std::int32_t>(master);
}

void CSystemConfigurator::Master3AChannelSet(std::uint64_t channel, std::uint32_t master) {
  if (sMultiChannelGroup* group = GroupOf(channel)) group->Master3A = static_cast<std::int32_t>(master);
}

void CSystemConfigurator::GetDeviceSMBRegisterMap(std::uint64_t bus, sSMBSetupRegs* setup) {
  FFW_ASSERT(bus < sBoard::kBuses);
  *setup = ThisBoard().buses[bus];
}

std::uint32_t CSystemConfigurator::GetDeviceSensorResetMap(std::uint64_t camera) {
  FFW_ASSERT(camera < sBoard::kCameras);
  return ThisBoard().resetLines[camera];
}

std::uint32_t CSystemConfigurator::GetDeviceSensorClockMap(std::uint64_t camera) {
  FFW_ASSERT(camera < sBoard::kCameras);
  return ThisBoard().clockLines[camera];
}

std::uint32_t CSystemConfigurator::GetDeviceStrobeNTCVoltageMap() { return ThisBoard().strobeNtcMillivolts; }

std::uint32_t CSystemConfigurator::GetDeviceStrobeIVFMVoltageMap() { return ThisBoard().strobeIvfmMillivolts; }

void CSystemConfigurator::ChannelsInfo() const {
  for (const auto& [vc, group, wiring] : std::span(vcList, totVCs))
    outputter_("   VC (%d) %-12sI2C(sensor %2d focus %2d strobeA %2d strobeB %2d), MultiC %2d, SIF %2d, MIPI %2d\n", vc,
               wiring.name, wiring.sensor, wiring.focus, wiring.strobeA, wiring.strobeB, group, wiring.SIF,
               wiring.MIPI);
  for (std::size_t index = 0; index < totMultiChannels; ++index) {
    const sMultiChannelGroup& group = multiChannelList[index];
    char line[256];
    int length = std::snprintf(line, sizeof line, "MultiC (#%zu): tot %zu, Master %d Master3A %d ( ", index, group.tot,
                               group.Master, group.Master3A);
    for (const std::int32_t member : std::span(group.members, group.tot))
      length += std::snprintf(line + length, sizeof line - length, "%d, ", member);
    std::snprintf(line + length, sizeof line - length, ")\n");
    outputter_("   %s", line);
  }
}
