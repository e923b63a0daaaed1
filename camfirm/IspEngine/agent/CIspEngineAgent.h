#pragma once

#include "camfirm/IspEngine/agent/StripRequests.h"
#include "camfirm/bases/FilterCommand.h"
#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

enum eEngineAgentInput : std::uint32_t {
  CISPENGINEAGENT_INPUT_STRIP,
  CISPENGINEAGENT_INPUT_VISION,
  kEngineAgentInputs
};
// Behind the results, each input has an output to the agent that serves it.
enum eEngineAgentOutput : std::uint32_t { CISPENGINEAGENT_OUTPUT_FRAME, kEngineAgentOutputs = 1 + kEngineAgentInputs };

namespace EngineAgentCmd {

struct OutputSizeSet {
  static constexpr std::int32_t kCode = 4;
  std::uint16_t width, height, extraLines;
  std::uint32_t output;
};
using RegisterBankOpModeSet = ValueCmd<7, std::uint32_t>;
struct ScalerCropSet {
  static constexpr std::int32_t kCode = 8;
  sBTRect crop;
  std::uint32_t output;
};
struct ChromaSampleOffsetSet {
  static constexpr std::int32_t kCode = 10;
  std::uint8_t x, y;
  std::uint32_t output;
};
struct Zoom1xCropSet {
  static constexpr std::int32_t kCode = 11;
  sBTRect crop;
  std::uint8_t enable;
};
using PropertyWrite = PropertyCmd<12>;
struct VisAlgParamSet {
  static constexpr std::int32_t kCode = 14;
  int values[3];
  float factor;
};
using ScalerSharpnessKnobSet = ValueCmd<16, std::uint8_t>;
using ScalerSharpnessKnobGet = ValueCmd<17, std::uint8_t>;
using StripProcessingFrameCntGet = ValueCmd<18, std::uint32_t>;
using StripProcessingCompressConfigSet = ValueCmd<19, const sCIspCmdChGeneralProcessCompressConfig*>;

}  // namespace EngineAgentCmd

// The filter for what the host has the ISP do outside the stream, on buffers of its own. Each operation is a command to
// its task, and waits until that is done.
class CIspEngineAgent : public CMultiFilter {
 public:
  CIspEngineAgent(const char* name, CObject* parent, int priority, std::uint64_t channels)
      : CMultiFilter(name, parent, priority, channels, channels, 1, 1, kEngineAgentInputs, kEngineAgentOutputs, 1) {}

  // Whether it takes the channel's requests. It gives others back as they are.
  bool IsChannelRunning(std::uint64_t channel) const { return IsChannelStarted(channel); }

  int OutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height, std::uint16_t extraLines,
                    std::uint32_t output) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::OutputSizeSet{width, height, extraLines, output});
  }
  int RegisterBankOpModeSet(std::uint64_t channel, std::uint32_t mode) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::RegisterBankOpModeSet{mode});
  }
  int ScalerCropSet(std::uint64_t channel, const sBTRect* crop, std::uint32_t output) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::ScalerCropSet{*crop, output});
  }
  int ChromaSampleOffsetSet(std::uint64_t channel, std::uint8_t x, std::uint8_t y, std::uint32_t output) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::ChromaSampleOffsetSet{x, y, output});
  }
  int Zoom1xCropSet(std::uint64_t channel, const sBTRect* crop, std::uint8_t enable) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::Zoom1xCropSet{*crop, enable});
  }
  int VisAlgParamSet(std::uint64_t channel, int first, int second, int third, float factor) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::VisAlgParamSet{{first, second, third}, factor});
  }
  int ScalerSharpnessKnobSet(std::uint64_t channel, std::uint8_t knob) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::ScalerSharpnessKnobSet{knob});
  }
  int ScalerSharpnessKnobGet(std::uint64_t channel, std::uint8_t* knob) {
    return CChannelCmd::Fetch<EngineAgentCmd::ScalerSharpnessKnobGet>(*this, channel, knob);
  }
  int PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
    return CChannelCmd::Send(*this, channel, EngineAgentCmd::PropertyWrite{id, value});
  }
  // The number of the latest strip request that has been begun.
  int StripProcessingFrameCntGet(std::uint32_t* count) {
    return CChannelCmd::Fetch<EngineAgentCmd::StripProcessingFrameCntGet>(*this, 0, count);
  }
  int StripProcessingCompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig* config) {
    return CChannelCmd::Send(*this, 0, EngineAgentCmd::StripProcessingCompressConfigSet{config});
  }
};
