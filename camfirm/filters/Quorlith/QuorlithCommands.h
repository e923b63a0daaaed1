/*
 * Defines the messages that control the frame history, each a type with its own code from 0 to 20.
 * Simple ones are aliases of shared templates, while those with several fields or a reply are
 * structs that carry their own kCode. Codes must stay distinct. BracketingTuning holds just a
 * pointer, so the record behind it must stay valid until it has been read.
 */
#pragma once

#include "camfirm/bases/CaptureParams.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"

// The commands of the frame history. Those that concern no channel are sent with channel 0.
namespace QuorlithCmd {

inline constexpr std::uint64_t kChannelBits = 0xffff;
inline constexpr int kRefused = 1;

using Reset = PlainCmd<0>;
using PropertyWrite = PropertyCmd<1>;
using PropertyRead = PropertyCmd<2>;
using BankOpMode = ValueCmd<3, eBankOpMode>;
struct Depth {
  static constexpr std::int32_t kCode = 4;
  std::uint16_t depth{};
  eQuorlithSelection selection{};
};
// The status starts as kRefused, so a request that nobody answers reads as a refusal.
struct SnapShot {
  static constexpr std::int32_t kCode = 5;
  sQuorlithSnapShot request;
  int status = kRefused;  // reply
};
// Both reply fields start out as a failure: the status is kFailed and the session 0xffff until
// they are overwritten.
struct SessionStart {
  static constexpr std::int32_t kCode = 6;
  eGeneralProcessingType type{};
  std::uint16_t session = 0xffff;  // reply
  int status = kFailed;            // reply
};
struct SessionStop {
  static constexpr std::int32_t kCode = 7;
  std::uint16_t session{};
  std::uint16_t active{};  // reply
  int status = kFailed;    // reply
};
using Flush = PlainCmd<8>;
using CaptureMode = ValueCmd<9, eQuorlithCaptureMode>;
using FlushSyncFrames = PlainCmd<10>;
using MSControl = ValueCmd<11, std::uint32_t>;  // the channels of the one group
using Suspend = ValueCmd<12, std::uint16_t>;
struct PTSRange {
  static constexpr std::int32_t kCode = 13;
  std::uint64_t first{};  // reply
  std::uint64_t last{};   // reply
};
using LockLTM = ValueCmd<14, bool>;
using ReleaseInternalBuffers = PlainCmd<15>;
using SlaveProcMode = ValueCmd<16, eQuorlithSlaveCamProcMode>;
using BracketingTuning = ValueCmd<17, const sCIspBracketingTuningInfo*>;
using PDEEnable = ValueCmd<18, bool>;
using EnqueueFrames = ValueCmd<19, bool>;
// One array is indexed by channel and the other by group, with sizes taken from CQuorlith's
// limits. Unset entries are zero, which puts a channel in group 0.
struct MultiCamSessions {
  static constexpr std::int32_t kCode = 20;
  bool enable{};
  std::uint32_t count{};
  std::uint8_t groupOfChannel[CQuorlith::kChannels]{};
  std::uint32_t channelsOfGroup[CQuorlith::kGroupsMax]{};
};

}  // namespace QuorlithCmd
