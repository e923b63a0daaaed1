#include "camfirm/IspEngine/agent/CIspEngineAgentTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/agent/CIspEngineAgentBesTq11.h"
#include "camfirm/IspEngine/agent/CIspEngineAgentVisionTq11.h"
#include "camfirm/bases/GeneralProcess.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineAgentTq11";
constexpr std::uint64_t kStackBytes = 16384;
constexpr int kAgentPriorityOffset = 5;
constexpr int kPipeDepth = 4;
constexpr const char* kPipeNames[kEngineAgentInputs] = {"UserAgentBESPipe", "UserAgentVISIONPipe"};

}  // namespace

CIspEngineAgentTq11::CIspEngineAgentTq11(const char* name, CObject* parent, int priority, std::uint32_t,
                                         std::uint64_t channels)
    : CIspEngineAgent(name, parent, priority, channels),
      channels_(channels),
      bes_(std::make_unique<CIspEngineAgentBesTq11>("BesUserAgent", this, priority + kAgentPriorityOffset, channels)),
      vision_(std::make_unique<CIspEngineAgentVisionTq11>("VisionUserAgent", this, priority + kAgentPriorityOffset,
                                                          channels)),
      requests_(std::make_unique<sRequestStatistics>()) {
  FFW_ASSERT(channels <= kChannelsMax);
  Spawn(kStackBytes, 0, nullptr, true);
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    for (std::uint32_t input = 0; input < kEngineAgentInputs; ++input) {
      pipes_[channel][input] = std::make_unique<CPipe>(kPipeNames[input], this, kPipeDepth);
      PipeConnect(channel, input, pipes_[channel][input].get());
    }
  }
}

CIspEngineAgentTq11::~CIspEngineAgentTq11() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    for (std::uint32_t input = 0; input < kEngineAgentInputs; ++input) PipeConnect(channel, input, nullptr);
}

CMultiFilter& CIspEngineAgentTq11::AgentOf(std::uint32_t input) const {
  if (input == CISPENGINEAGENT_INPUT_STRIP) return *bes_;
  return *vision_;
}

void CIspEngineAgentTq11::PipeConnect(std::uint64_t channel, std::uint32_t input, CPipe* pipe) {
  BindOutput(channel, 0, 1 + input, pipe);
  AgentOf(input).BindInput(channel, 0, 0, pipe);
}

int CIspEngineAgentTq11::Consumers(std::uint64_t index, CPipe* pipe) {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    if (index != OutputIndexGet(channel, 0, CISPENGINEAGENT_OUTPUT_FRAME)) continue;
    bes_->BindOutput(channel, 0, 0, pipe);
    vision_->BindOutput(channel, 0, 0, pipe);
  }
  return CIspEngineAgent::Consumers(index, pipe);
}

void CIspEngineAgentTq11::Started() {
  bes_->Start();
  vision_->Start();
}

void CIspEngineAgentTq11::Stopped() {
  bes_->Stop();
  vision_->Stop();
}

void CIspEngineAgentTq11::ChannelStarted(std::uint64_t channel) {
  CIspEngineAgent::ChannelStarted(channel);
  bes_->ChannelStart(channel);
  vision_->ChannelStart(channel);
}

void CIspEngineAgentTq11::ChannelStopped(std::uint64_t channel) {
  CIspEngineAgent::ChannelStopped(channel);
  bes_->ChannelStop(channel, kForEver);
  vision_->ChannelStop(channel, kForEver);
}

void CIspEngineAgentTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                          std::uint64_t contextLength, void* context) {
  const std::uint64_t channel = PinChannelGet(pin);
  TracePoint(KTRACE_EVENT_CBESBUFFERIN);
  requests_->Begin();
  if (pin == PinIndexGet(channel, 0, CISPENGINEAGENT_INPUT_STRIP)) {
    CBuffer* strip[StripSlot::kCount] = {};
    std::copy_n(buffers, std::min<std::uint64_t>(count, std::size(strip)), strip);
    BuffersPost(OutputIndexGet(channel, 0, 1 + CISPENGINEAGENT_INPUT_STRIP), strip, context, contextLength, kForEver);
  } else if (auto* request = BufferRecord<sGeneralProcessInfo>(count ? buffers[0] : nullptr)) {
    request->receivedAt = IspTimeCodeGet();
    BuffersPost(OutputIndexGet(channel, 0, 1 + CISPENGINEAGENT_INPUT_VISION), {buffers[0]}, nullptr, 0, kForEver);
  }
  BuffersRelease({buffers, count});
  requests_->End();
}

int CIspEngineAgentTq11::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd command(data);
  switch (code) {
    case EngineAgentCmd::PropertyWrite::kCode: {
      const auto property = command.Get<EngineAgentCmd::PropertyWrite>();
      CmdPropertyWrite(property.id, property.value);
      return 0;
    }
    case EngineAgentCmd::StripProcessingFrameCntGet::kCode:
      command.Reply(EngineAgentCmd::StripProcessingFrameCntGet{bes_->stripProcessingFrameCnt()});
      return 0;
    case EngineAgentCmd::StripProcessingCompressConfigSet::kCode:
      bes_->CompressConfigSet(command.Get<EngineAgentCmd::StripProcessingCompressConfigSet>().value);
      return 0;
    default:
      return code >= 0 && code <= EngineAgentCmd::ScalerSharpnessKnobGet::kCode ? 0 : kFailed;
  }
}

void CIspEngineAgentTq11::CmdPropertyWrite(std::uint32_t id, std::uint32_t value) {
  if (id == kVisionDualBank) vision_->SetDualBank(value != 0);
  if (id == kStatistics && value) requests_->Info();
  if (id == kStatistics && !value) *requests_ = {};
  if (id == kSelfTest) ResizeAndKeySelfTest(this);
}
