// What holds between cameras that stream together: their session, who leads, and how many of a slave's frames are left
// out. The duty cycles of the processing blocks are set here, too.

#include <bit>
#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CPipelineDecimationService.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

constexpr int kPerMille = 1000;
constexpr std::uint32_t kSlaveFrameRate = 10 << 8;  // what frame skipping leaves of a master's rate, at most

// Frames per second that each mode's duty cycles are made for; mode 0 runs every block on every frame.
constexpr std::uint32_t kModeFrameRate[] = {0, 240, 60, 120};

// Shows the preview at its own frame rate.
int PreviewDecimate(std::uint64_t channel, std::uint32_t ratio, int& group) {
  int slot = -1;
  return CPipelineDecimationService::instance->AddOrModifyOneConfig(
      CPipelineDecimationService::kPreview, static_cast<std::uint32_t>(channel), 1, ratio, slot, group);
}

}  // namespace

int CDSControllerBase::WindowParamsValidate(const sCIspRectNormalized& window) {
  const bool isEmpty = window.width == 0 || window.height == 0;
  const bool fits = window.x + window.width <= kPerMille && window.y + window.height <= kPerMille;
  return isEmpty || !fits;
}

int CDSControllerBase::MeteringWindowValidate(const sCIspRectNormalized& window) {
  const bool switchesOff = window.width == 0 || window.height == 0;
  return switchesOff ? 0 : WindowParamsValidate(window);
}

void CDSControllerBase::PipelineDutyCyclControlInit(std::uint64_t channel, const sDSCDutyCycle* table,
                                                    std::uint32_t rows, std::uint32_t mode) {
  CPipelineDecimationService* service = CPipelineDecimationService::instance;
  if (!service) return;
  int group = static_cast<int>(mode);
  for (std::uint32_t i = 0; i < rows; ++i) {
    int slot = -1;
    const int result = service->AddOrModifyOneConfig(table[i].block, static_cast<std::uint32_t>(channel), table[i].on,
                                                     table[i].period, slot, group);
    if (result != 0 && LogsErrors()) FFW_ERROR("Duty cycle control configuration failed!");
  }

  if (previewFrameRate_ == kNoFrameRate || group == 0) return;
  const std::uint32_t wanted = previewFrameRate_ >> 8;
  std::uint32_t ratio = 1;
  if (static_cast<std::uint32_t>(group) < std::size(kModeFrameRate))
    ratio = wanted ? kModeFrameRate[group] / wanted : 0;
  if (PreviewDecimate(channel, ratio, group) != 0 && LogsErrors())
    FFW_ERROR("Duty cycle control configuration failed!");
}

void CDSControllerBase::SetPreviewFrameRate(std::uint16_t rate) {
  previewFrameRate_ = rate;
  const std::uint32_t wanted = rate >> 8;
  if (!CPipelineDecimationService::instance || wanted == 0) return;
  const auto current = static_cast<std::uint32_t>(CPipelineDecimationService::instance->FrameRateGet());
  int group = -1;
  if (current > wanted) PreviewDecimate(0, current / wanted, group);
}

int CDSControllerBase::EnableMultiCamSession(bool on, CHostCommand*) {
  if (!on) session_ = {};
  session_.enabled = on;
  return 0;
}

void CDSControllerBase::SetMultiCamBit(std::uint32_t channel, std::uint32_t, bool set) {
  Channel(channel).multiCam.member = set;
  if (!set && channel < sDSCSession::kChannels) session_.group[channel] = sDSCSession::kNoGroup;
}

void CDSControllerBase::MaxDataRateGet(std::uint32_t channelMask, std::uint32_t channels, std::uint64_t* rates) {
  session_.channels = channels;
  session_.channelMask = channelMask;
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (!(channelMask >> channel & 1)) continue;
    const sDSCChannelInfo& info = Channel(channel);
    sCICHwInfo hardware;
    if (info.capture) info.capture->HwInfoGet(channel, &hardware, false);
    rates[channel] = hardware.hasSensor ? hardware.dataRate * (1 + info.configuration.answer.lanes) : 0;
    if (!hardware.hasSensor && LogsWarnings())
      FFW_WARNING("Possible error: maxDataRate[%d]= %lld sensor not detected!", static_cast<int>(channel), 0ll);
  }
}

bool CDSControllerBase::UseWideAsStats3AMaster(const sDSCChannelInfo&) const {
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  return board && board->StatsMasterModeGet() != 0 && board->StatsMasterGet() == 0 && switches_.masterSlaveSync;
}

const sDSCChannelInfo* CDSControllerBase::RearLeaderOf(std::uint64_t channel) const {
  if (!switches_.masterSlaveSync || !IsRear(channel)) return nullptr;
  const CSystemConfigurator& board = *CSystemConfigurator::instance;
  const std::uint32_t leader = board.StatsMasterModeGet() ? board.StatsMasterGet() : board.MasterChannelGet(channel);
  if (leader == channel || leader >= channels_) return nullptr;
  const sDSCChannelInfo& info = Channel(leader);
  return info.flow.streaming && !info.multiCam.independent ? &info : nullptr;
}

std::uint32_t CDSControllerBase::GetNumberOfChannelsInSync(std::uint64_t channel) {
  if (const std::uint32_t mask = session_.GroupMask(channel)) return static_cast<std::uint32_t>(std::popcount(mask));
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  return board && (board->MasterSlaveMaskGet() >> channel & 1) ? 2 : 1;
}

void CDSControllerBase::SlaveCameraFrameSkippingControl(sDSCChannelInfo& info) {
  const CSystemConfigurator* board = CSystemConfigurator::instance;
  if (!switches_.masterSlaveSync || !board) return;
  const std::uint32_t master = board->MasterChannelGet(info.channel);
  const std::uint32_t slave = master == kWideChannel   ? kTeleChannel
                              : master == kTeleChannel ? kWideChannel
                                                       : kInfraredChannel;
  const std::uint32_t timed = IsInRearPair(master) ? master : kFrontChannel;
  if (slave >= channels_ || timed >= channels_ || !Channel(slave).multiCam.skipsFrames) return;

  const std::uint32_t ratio = (Channel(timed).configuration.frameRate + kSlaveFrameRate - 1) / kSlaveFrameRate;
  Channel(slave).multiCam.skipRatio = ratio;
  if (ratio == 0 && LogsWarnings()) FFW_WARNING("skipRatio=0 ch%d\n", static_cast<int>(slave));
  Channel(slave).capture->PropertyWrite(slave, PAIR_PROPERTY_SKIP_INTERVAL, ratio);
}

void CDSControllerBase::SetStatsMaster(std::uint32_t channel, std::uint32_t) {
  Channel(channel).capture->PropertyWrite(channel, PAIR_PROPERTY_OBSOLETE, channel);
}

void CDSControllerBase::MasterChannelReset(std::uint64_t channel) {
  if (CSystemConfigurator* board = CSystemConfigurator::instance) {
    board->MasterChannelSet(channel, CSystemConfigurator::kNoChannel);
    board->Master3AChannelSet(channel, CSystemConfigurator::kNoChannel);
  }
  Channel(channel).multiCam.skipRatio = 0;
}
