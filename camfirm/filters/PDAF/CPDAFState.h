/*
 * Keeps what the phase detection filter remembers between frames and defines the commands that
 * change it. Each command type carries a numeric code, and the posted table has a row for each
 * code and a column for each channel. Results start at a channel's output: ResultsPost() asks
 * Behavior() whether to send one channel or all enabled ones together, and both ways end in
 * postOutputToCAF() and RegionsRecord(). The large nodes and outputs are members that are reused
 * from frame to frame, so their old contents have to be reset or overwritten before use.
 */
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"
#include "camfirm/filters/PDAF/CPDAF.h"
#include "camfirm/filters/PDAF/Channel.h"
#include "camfirm/service/RoiRecords.h"

namespace PDAF {

// Adding 500 before the division rounds to the nearest pixel: 500 thousandths of 1921 give (960500
// + 500) / 1000 = 961. The arithmetic is unsigned, so a negative coordinate would wrap to a huge
// one; Channel::getOutput() therefore raises x and y to at least 0.
inline sBTRect PixelsOf(const Rect& thousandths, sRectSize size) {
  const auto pixels = [](std::uint32_t value, std::uint32_t full) { return (value * full + 500) / 1000; };
  return {pixels(thousandths.x, size.width), pixels(thousandths.y, size.height), pixels(thousandths.w, size.width),
          pixels(thousandths.h, size.height)};
}

}  // namespace PDAF

namespace PDAFCmd {

using PropertyWrite = PropertyCmd<0>;
using PropertyRead = PropertyCmd<1>;
using RPCSetupChanged = PlainCmd<2>;
using SetMultiCamBehavior = ValueCmd<3, PDAFMultiCamBehavior>;
using Configure = ValueCmd<4, PDAF::Sensor>;
struct SetUserDefinedROI {
  static constexpr std::int32_t kCode = 5;
  PDAF::Rect rect;  // thousandths of the read-out
  PDAF::RoiType type{};
};
using SetVisibleRect = ValueCmd<6, sCIspRectNormalized>;
using FocusHint = PlainCmd<7>;
using FocusNow = ValueCmd<8, sCIspCmdVorteChAFFocusNow>;
using Control = ValueCmd<9, std::array<std::uint8_t, 36>>;
struct SetDebug {
  static constexpr std::int32_t kCode = 10;
  std::uint32_t mask{};
  bool set{};
};
// Sizes the first dimension of posted, so it has to stay one above the highest code, which is 10
// for SetDebug.
inline constexpr std::size_t kCommands = 11;

}  // namespace PDAFCmd

// The filter's inside. Apart from the lock and the posted commands, only its task touches it.
class CPDAF::State : public ffwAllocated {
 public:
  // kTasks sizes both the task pool and the triggers, which keeps their numbers equal.
  static constexpr std::size_t kChannels = 4, kTasks = 3;

  explicit State(CPDAF& filter) : filter_(filter) {}
  ~State() { Stop(); }

  void Stop();
  void ChannelStart(std::size_t channel);
  void ChannelStop(std::size_t channel);
  // The range is tested before the array is read and the pointer before it is followed, so
  // out-of-range numbers and channels that do not exist simply count as disabled.
  bool IsEnabled(std::uint64_t channel) const {
    return channel < kChannels && channels_[channel] && channels_[channel]->IsEnabled();
  }
  bool Logs(std::uint32_t bits) const { return logMask_ & bits; }

  // The command handlers.
  void CmdPropertyWrite(std::size_t channel, const PDAFCmd::PropertyWrite& property);
  void CmdRPCSetupChanged(std::size_t, const PDAFCmd::RPCSetupChanged&);
  void CmdSetMultiCamBehavior(std::size_t, const PDAFCmd::SetMultiCamBehavior& command) { behavior_ = command.value; }
  void CmdConfigure(std::size_t channel, const PDAFCmd::Configure& command);
  void CmdSetUserDefinedROI(std::size_t channel, const PDAFCmd::SetUserDefinedROI& roi);
  void CmdSetVisibleRect(std::size_t channel, const PDAFCmd::SetVisibleRect& command) {
    visible_[channel] = command.value;
  }
  void CmdFocusHint(std::size_t channel, const PDAFCmd::FocusHint&);
  void CmdFocusNow(std::size_t channel, const PDAFCmd::FocusNow& command);
  void CmdSetDebug(std::size_t channel, const PDAFCmd::SetDebug& bits);

  void FrameProcess(std::size_t channel, eInput pin, std::span<CBuffer* const> buffers);
  int SignalServe(SemaphoreId signal);

  CPooledLock commandLock;
  sCIOObjectCmd posted[PDAFCmd::kCommands][kChannels];
  PDAF::PixelEngine::TaskPool pool{kTasks, PDAF::PixelEngine::REMOTE_NON_BLOCKING};
  SemaphoreId triggers[kTasks] = {};

 private:
  struct Input;

  // An override other than UNSET wins over the commanded value: MASTER_ONLY with an override of
  // ALL yields ALL. If both are UNSET, ResultsPost() sends nothing.
  PDAFMultiCamBehavior Behavior() const {
    return behaviorOverride_ != PDAFMultiCamBehavior::UNSET ? behaviorOverride_ : behavior_;
  }
  void ChannelPropertyWrite(std::size_t channel, std::uint32_t id, std::int32_t value);
  void CategoryStateSet(std::uint32_t value);
  void CategoriesForce(PDAF::ROIManager& rois) const;
  void IntentOverrideSet(std::uint8_t value);
  void IntentOverrideApply(std::size_t channel);

  void prepareChannel(const sMetaData& meta, PDAF::Channel& channel);
  void applyMultiCamBehavior(PDAF::Channel& channel, const sMetaData& meta);
  void fetchObjects(const sMetaData& meta, PDAF::Channel& channel);
  bool NodeFetch(std::uint32_t camera);

  void RegionMessagePost(const PDAF::Channel& channel);
  void ResultsPost(PDAF::Channel& channel);
  void postOutputMultiCam();
  void postOutputToCAF(const PDAF::Channel& channel, bool mute, const PDAF::Output& output);
  void RegionsRecord(std::size_t channel, const PDAF::Output& output);
  void UpdateReport(const PDAF::Channel& channel);
  void DroppedLog(const PDAF::Channel& channel, const sMetaData* meta) const;
  void printTraces(const PDAF::Channel& channel, std::uint32_t mask);

  CPDAF& filter_;
  const bool enabled_ = PDAF::PixelEngine::TaskPool::isSupported();
  std::uint32_t logMask_ = 0;
  std::uint32_t debugMasks_[kChannels] = {};
  std::uint32_t traceMasks_[kChannels] = {};
  PDAFMultiCamBehavior behavior_ = PDAFMultiCamBehavior::MASTER_ONLY;
  PDAFMultiCamBehavior behaviorOverride_ = PDAFMultiCamBehavior::UNSET;
  // Zero keeps RegionsRecord() from sending anything; bit 0 adds the focus rectangles.
  std::uint32_t recordedRois_ = 0;
  std::int32_t histoIirOverride_ = -1;
  PDAF::ROIManager rois_[kChannels];
  // Starts with all bits set, because postOutputMultiCam() only takes bits away.
  std::uint32_t stableMask_ = ~0u;                       // the channels that have stayed in focus since their last hint
  std::uint32_t hintCounts_[kChannels] = {};             // the hints that they got meanwhile
  PDAF::FlashState flashState_ = PDAF::FlashState::OFF;  // of the master's last frame
  sCIspRectNormalized visible_[kChannels];
  std::int8_t intentOverride_ = -1;                           // negative: the requests decide
  std::int8_t categoryStates_[PDAF::kObjectCategories] = {};  // 0: the requests decide; positive: on; negative: off
  PDAF::Channel* channels_[kChannels] = {};
  PDAF::Trace::Channel* trace_ = nullptr;

  // Too large for the stack.
  sROIInfoNode node_;
  sROIDisplayNode display_;
  // Refreshed by postOutputMultiCam() for enabled channels only. The entry of a disabled channel
  // may be old, so test IsEnabled() before reading one.
  PDAF::Output outputs_[kChannels];
};
