#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "interproc/OzulMessage.h"
#include "standins/camhost/Coprocessor.h"
#include "standins/camhost/Host.h"
#include "standins/script/Interpreter.h"

namespace camhost {

// The coprocessor with its built-in programs. Those without a function leave their outputs as they are.
class NeuralEngine {
 public:
  using Buffers = std::vector<std::span<std::uint8_t>>;  // Inputs, then the output, then the shared buffer.
  struct Program {
    std::vector<std::uint32_t> inputBytes;
    std::uint32_t outputBytes;
    std::function<void(const Buffers&, const sOzulMessage&)> run = nullptr;
  };

  NeuralEngine(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window);

  Coprocessor link;
  std::map<std::uint32_t, Program> programs;
  std::uint64_t latency = 2000 * machine::Clock::kTicksPerMicrosecond;
  bool silent = false;                 // Requests are taken and never answered.
  std::vector<sOzulMessage> requests;  // All so far.

 private:
  void receive(const Coprocessor::Message& message);
  void serve(sCDMediaBusManagerEndPointSendBufMsgCmd envelope, sOzulMessage request);

  machine::Machine& machine_;
  SharedWindow& window_;
};

void addNeuralEngineCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host);

}  // namespace camhost
