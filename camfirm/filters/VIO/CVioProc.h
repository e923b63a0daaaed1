#pragma once

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eVioPin : std::uint32_t { VIO_INPUT_PIN_0 = 0, VIO_OUTPUT_PIN_0 = 0, VIO_POOL_0 = 0 };
enum eCIspVioConfigType : std::uint32_t { CISP_VIO_CONFIG_ACTIONS = 0, CISP_VIO_CONFIG_OPERATIONS = 1 };

// Both go to the host with every frame. All ones leaves a parameter as it is.
struct sVioParameters {
  static constexpr std::uint32_t kNone = 0xffff'ffff;

  std::uint32_t frameRate = 6;
  std::uint32_t threshold = kNone;  // replaces the thresholds of all operations
};

namespace VioCmd {

struct SetConfig {
  static constexpr std::int32_t kCode = 0;
  eCIspVioConfigType type;
  std::uint32_t size;
  const std::uint8_t* data;
};
using SetParameters = ValueCmd<1, sVioParameters>;
using PropertyWrite = PropertyCmd<2>;
using SetEnable = ValueCmd<3, std::uint32_t>;

}  // namespace VioCmd

// Prepares the images and key points for the host's visual-inertial odometry. Each operation is a command to its task,
// and waits until that is done.
class CVioProc : public CMultiFilter {
 public:
  CVioProc(const char* name, CObject* parent, int priority, std::uint64_t channels)
      : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {}

  // The list is copied.
  int SetConfig(std::uint64_t channel, eCIspVioConfigType type, const std::uint8_t* data, std::uint32_t size) {
    return CChannelCmd::Send(*this, channel, VioCmd::SetConfig{type, size, data});
  }
  int SetParameters(std::uint64_t channel, const sVioParameters& parameters) {
    return CChannelCmd::Send(*this, channel, VioCmd::SetParameters{parameters});
  }
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
    return CChannelCmd::Send(*this, channel, VioCmd::PropertyWrite{id, value});
  }
  // The filter holds the engine only while a channel is enabled.
  int SetEnable(std::uint64_t channel, std::uint32_t enable) {
    return CChannelCmd::Send(*this, channel, VioCmd::SetEnable{enable});
  }

  virtual std::uint32_t EnableGet(std::uint64_t channel) = 0;
};
