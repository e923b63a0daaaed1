#pragma once

#include "camfirm/filters/Quorlith/CQuorlith.h"

// The frame history that also synchronises the frames of cameras that run as a group.
class CQuorlithTq9 : public CQuorlith {
 public:
  CQuorlithTq9(const char* name, CObject* parent, int priority, std::uint64_t framePoolSize,
               std::uint64_t syncQueueDepth);

  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  const std::uint64_t syncQueueDepth_;
  bool syncEnabled_ = false;
  std::uint32_t stillChannelMask_ = 0;  // the channels that have yet to send their part of a group's still
  std::uint32_t stillChannelMaskRequested_ = 0;
};
