#pragma once

#include "camfirm/bases/CAlgorithmFrontEnd.h"

// The base of the algorithm filters that serve a group of channels: exposure and white balance.
class CAMFBase : public CAlgorithmFrontEnd {
 public:
  using CAlgorithmFrontEnd::CAlgorithmFrontEnd;

  virtual int ProcessFreqSet(std::uint64_t channel, std::uint16_t frequency, bool now);
  virtual bool ChannelInMF(std::uint64_t channel) const = 0;  // whether the channel belongs to this filter

 protected:
  // Drops the flags from a command's channel word, limits it to the last channel and writes it back for the handler.
  std::uint64_t CommandChannelClamp(void* data) const;

  std::uint16_t processFrequency_ = 1;  // every n-th frame is processed
};
