#pragma once

#include <memory>

#include "camfirm/IspEngine/agent/CIspEngineAgent.h"

class CIspEngineAgentBesTq11;
class CIspEngineAgentVisionTq11;
struct sRequestStatistics;

// Hands strip requests to the scaler's agent and operation lists to the vision agent, each of which has a task of its
// own and delivers straight into this filter's output. The settings of earlier generations are accepted and have no
// effect.
class CIspEngineAgentTq11 : public CIspEngineAgent {
 public:
  enum eProperty : std::uint32_t { kVisionDualBank = 0x5201, kStatistics = 0x5202, kSelfTest = 0x5203 };

  CIspEngineAgentTq11(const char* name, CObject* parent, int priority, std::uint32_t queueDepth,
                      std::uint64_t channels);
  ~CIspEngineAgentTq11() override;

  int Consumers(std::uint64_t index, CPipe* pipe) override;
  void Started() override;
  void Stopped() override;
  void ChannelStarted(std::uint64_t channel) override;
  void ChannelStopped(std::uint64_t channel) override;
  void BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t contextLength,
                       void* context) override;
  int CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) override;

 private:
  static constexpr std::uint64_t kChannelsMax = 8;

  CMultiFilter& AgentOf(std::uint32_t input) const;
  void PipeConnect(std::uint64_t channel, std::uint32_t input, CPipe* pipe);
  void CmdPropertyWrite(std::uint32_t id, std::uint32_t value);

  const std::uint64_t channels_;
  std::unique_ptr<CPipe> pipes_[kChannelsMax][kEngineAgentInputs];
  const std::unique_ptr<CIspEngineAgentBesTq11> bes_;
  const std::unique_ptr<CIspEngineAgentVisionTq11> vision_;
  const std::unique_ptr<sRequestStatistics> requests_;
};

// Runs the first action of lists that are files of the host, on buffers that are files too, and saves them all below
// "ref/".
void ResizeAndKeySelfTest(CObject* owner);
