#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eVioPin : std::uint32_t { VIO_INPUT_PIN_0 = 0, VIO_OUTPUT_PIN_0 = 0, VIO_POOL_0 = 0 };

// Prepares the images and key points for the host's visual-inertial odometry.
// UNBUILT: the filter releases its inputs and produces nothing.
class CVioProcTq11 : public CMultiFilter {
 public:
  CVioProcTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth, std::uint64_t channels);

  virtual std::uint32_t EnableGet(std::uint64_t channel);
  int SetEnable(std::uint64_t channel, std::uint32_t enable);
  int SetConfig(std::uint64_t channel, std::uint32_t type, const void* config, std::uint32_t size);
  int SetParameters(std::uint64_t channel, std::uint32_t frameRate, std::uint32_t threshold);
  int SetBlobSize(std::uint64_t channel, std::uint32_t size);
  int SetReserveSize(std::uint64_t channel, std::uint32_t metaData, std::uint32_t dump);
  std::uint32_t GetOutputSize(std::uint64_t channel);
};
