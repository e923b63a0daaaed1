#pragma once

#include <array>

#include "camfirm/filters/Quorlith/CQuorlith.h"

struct sMSFrameDescriptor;

// The frame history that also synchronises the frames of cameras that run as a group.
//
// A frame of a group waits until the frames with the same sync tag have arrived from the other cameras. The set is then
// stored together and sent on in a fixed order through the master's outputs, and the slaves get the white balance that
// the statistics master has matched to them. A still of the group takes the frames of one set. A channel leaves its
// group when it stops.
class CQuorlithTq9 : public CQuorlith {
 public:
  // With a `syncQueueDepth` of 0 no frame can wait, and none is synchronised.
  CQuorlithTq9(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize,
               std::uint64_t syncQueueDepth);
  ~CQuorlithTq9() override;
  using CObject::Info;
  int Info() const override;

  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  static constexpr std::uint8_t kNone = 0xff;

  struct Group {
    std::uint32_t channels = 0;
    std::uint8_t master = kNone;
    bool masterChanged = false;
  };
  struct SyncChannel;
  struct FrameSet;

  // A still of a group, while its frames are collected and sent.
  struct MultiCapture {
    bool Names(std::uint64_t channel) const { return channels == 0 || (channels >> channel & 1); }

    bool requested = false;      // The request that is being served is for the group.
    std::uint32_t channels = 0;  // the cameras that take part, or 0 for all
    std::uint8_t master = kNone;
    eCIspCaptureFrameType type = CISP_CAPTURE_FRAME_MAIN;
    sFrameDescriptor* frames[kChannels] = {};
    bool owned[kChannels] = {};    // Such a frame is in no history, and is released after its output.
    std::uint32_t loneFrames = 0;  // that the master has delivered since a set is awaited
  };

  // Groups.
  void ParamReset(std::uint64_t channel) override;
  Group* GroupOf(std::uint64_t channel);
  template <typename Action>
  void ForEachIn(const Group* group, Action action) {
    for (ChQuorlithDescr* channel : channels_)
      if (group && (group->channels >> IndexOf(*channel) & 1)) action(*channel);
  }
  static std::uint64_t IndexOf(const ChQuorlithDescr& channel);
  bool ArePartners(std::uint64_t channel, std::uint64_t other, bool still) const;
  bool HasPartner(const ChQuorlithDescr& channel, bool still = false) const;
  void GroupFlush(std::uint64_t channel);
  void GroupLeave(std::uint64_t channel);
  void GroupsSet(std::span<const std::uint32_t> channelsOfGroup, const std::uint8_t* groupOfChannel);

  // The frames of a group.
  void LastFrameLeave(ChQuorlithDescr& channel, const sMetaData& next);
  void RolesTrack(ChQuorlithDescr& channel, sMetaData& meta);
  void MasterSlaveProcess(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  sMSFrameDescriptor& FrameKeep(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  void WaitEnd(ChQuorlithDescr& channel);
  bool MeasuresStereo() const;
  void StereoFrameForward(ChQuorlithDescr& channel, Buffers buffers, const sFrameExtraInfo& info);
  void WaitingForward(ChQuorlithDescr& channel);
  void SetProcess(FrameSet& set);
  void SetMark(FrameSet& set);
  void LoneStillsSend(FrameSet& set);
  void SetStore(FrameSet& set);
  void SetStamp(FrameSet& set);
  void AssignPairedChannelsForPDE(FrameSet& set);
  void SlavesSelect(FrameSet& set);
  void SendInOrder(FrameSet& set, eCIspCaptureFrameType type, bool retain);
  void SendOneFrInSyncGroup(FrameSet& set, std::uint64_t channel, eCIspCaptureFrameType type, bool retain);
  void SlaveAWBProcess(std::uint64_t channel, sMetaData& meta) const;

  // Stills of a group.
  std::uint32_t TakersOf(std::uint64_t channel, std::uint32_t named);
  void SeriesAnnounce(std::uint64_t channel, std::uint32_t named);
  bool IsAsked(const sMetaData& meta) const override;
  int CmdGroupSnapShot(ChQuorlithDescr& channel, std::uint64_t channelWord, const sQuorlithSnapShot& request);
  int GroupCapture(ChQuorlithDescr& channel, std::uint32_t mask, const sQuorlithSnapShot& request);
  void StillMaskCheck(std::uint64_t channel, std::uint32_t mask);
  void FrameSkipped(ChQuorlithDescr& channel) override;
  void FrameSelected(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type) override;
  sFrameDescriptor* GetSlaveFrame(ChQuorlithDescr& channel, std::uint32_t syncTag);
  bool CaptureAwaitsSet() const;
  bool IsAwaited(std::uint64_t channel);  // A set with this camera would end the wait.
  bool StandsInForSet(ChQuorlithDescr& channel, sMetaData& meta);
  void AwaitedSetDeliver();
  void MultiCaptureStamp();
  void MultiCaptureSend(eCIspCaptureFrameType type, bool forceRetain);
  static int FSMCheckQueue(void* context, int);
  static int FSMOutputMultiCap(void* context, int);
  static const sCFSMElem multiCapFSMDefinition[];

  const std::uint64_t syncQueueDepth_;
  bool syncEnabled_ = false;
  std::array<Group, kGroupsMax> groups_;
  std::uint8_t groupCount_ = 0;
  SyncChannel* sync_[kChannels] = {};
  CFSM::Machine* multiCapFSM_ = nullptr;
  MultiCapture capture_;
  std::uint32_t leftOut_ = 0;  // the cameras that the host doesn't want the next flash or series from
};
