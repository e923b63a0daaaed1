#include "camfirm/service/CROIService.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "service/CROIService";

}  // namespace

constinit CROIService* CROIService::instance = nullptr;
constinit std::uint8_t CROIService::dumpDrawBufferY = 0;

CROIService::CROIService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard)
    : CObject(name, parent) {
  for (Channel& channel : channels_)
    for (auto& list : channel.lists) list.Create(capacity, guard);
  instance = this;
}

CROIService::~CROIService() { instance = nullptr; }

void CROIService::CheckRange(std::uint32_t channel, _eROIIndex list, eDisplayID display) {
  FFW_ASSERT(channel < kServiceChannels && list < ROI_LISTS && display < DISPLAY_IDS);
}

int CROIService::AddROI(_eROIIndex list, const _sROIInfoNode* node) {
  CheckRange(node->channel, list);
  const CResourceLock lock(lock_);
  return channels_[node->channel].lists[list].AppendIfLater(*node);
}

int CROIService::GetByIndex(_eROIIndex list, std::uint64_t index, _sROIInfoNode* node, std::uint32_t channel,
                            bool checkChannel) const {
  CheckRange(channel, list);
  const CResourceLock lock(lock_);
  const _sROIInfoNode* stored = channels_[channel].lists[list].At(index);
  if (!stored || (checkChannel && stored->sourceChannel != channel)) return kFailed;
  *node = *stored;
  return 0;
}

int CROIService::GetIndexByTs(_eROIIndex list, std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi,
                              bool& extrapolate, std::uint32_t channel) const {
  CheckRange(channel, list);
  const CResourceLock lock(lock_);
  return channels_[channel].lists[list].Find(time, lo, hi, extrapolate, eLoneRecord::kExtrapolates);
}

int CROIService::GetLatest(_eROIIndex list, _sROIInfoNode* node, std::uint32_t channel, bool checkChannel) const {
  CheckRange(channel, list);
  const CResourceLock lock(lock_);
  return GetByIndex(list, channels_[channel].lists[list].NewestIndex(), node, channel, checkChannel);
}

void CROIService::ResetROIByChannel(std::uint32_t channel) {
  CheckRange(channel);
  const CResourceLock lock(lock_);
  for (auto& list : channels_[channel].lists) list.Reset();
}

void CROIService::DisplaySetNode(std::uint32_t channel, eDisplayID display, const sROIDisplayNode& node) {
  CheckRange(channel, {}, display);
  const CResourceLock lock(lock_);
  channels_[channel].displays[display] = node;
}

void CROIService::DisplayEnable(eDisplayID display, bool enable) {
  CheckRange(0, {}, display);
  const CResourceLock lock(lock_);
  const std::uint32_t bit = 1u << (sROIDisplayControl::kFirstDisplayBit + display);
  displayControl.enable = enable ? displayControl.enable | bit : displayControl.enable & ~bit;
}

void CROIService::SaliencySetNode(std::uint32_t channel, const sROISaliencyNode& node) {
  CheckRange(channel);
  const CResourceLock lock(lock_);
  channels_[channel].saliency = node;
}

void CROIService::SaliencyGetNode(std::uint32_t channel, sROISaliencyNode* node) const {
  CheckRange(channel);
  const CResourceLock lock(lock_);
  *node = channels_[channel].saliency;
}
