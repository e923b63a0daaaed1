#include "standins/camhost/NeuralEngine.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "standins/camhost/AttentionNetworks.h"
#include "standins/camhost/FaceNetworks.h"
#include "standins/script/CoreCommands.h"

namespace camhost {
namespace {

constexpr std::uint32_t kSharedBytes = 4096;

using Envelope = sCDMediaBusManagerEndPointSendBufMsgCmd;

void describe(std::uint32_t id, const NeuralEngine::Program& program, sOzulProgramDescription& description) {
  description = {};
  description.contractVersion = kOzulModelContracts::versions[id];
  const auto add = [&](eOzulBufferType type, std::uint32_t size) {
    auto& buffer = description.buffers[description.bufferCount++];
    buffer.type = type;
    buffer.size = size;
  };
  for (const std::uint32_t size : program.inputBytes) add(OZUL_BUFFER_INPUT, size);
  add(OZUL_BUFFER_OUTPUT, program.outputBytes);
  add(OZUL_BUFFER_SHARED, kSharedBytes);
}

}  // namespace

NeuralEngine::NeuralEngine(machine::Machine& machine, InterruptController& interrupts, SharedWindow& window)
    : link(machine, interrupts, window), machine_(machine), window_(window) {
  constexpr std::uint32_t kKernelBytes = 5 * 49 * 128;
  programs[OZUL_PROGRAM_IR_FACES] = {{65536}, 65536, findIRFace};
  programs[OZUL_PROGRAM_ATTENTION] = {{16384}, 256, judgeAttention};
  programs[OZUL_PROGRAM_LANDMARKS] = {{16384}, 8192, findLandmarks};
  programs[OZUL_PROGRAM_DETECTOR] = {{1089536}, 807296, findFace};
  programs[OZUL_PROGRAM_EXEMPLAR] = {{81920}, kKernelBytes, learnFaces};
  programs[OZUL_PROGRAM_CORRELATION] = {{327680, kKernelBytes}, 7360, followFaces};
  programs[OZUL_PROGRAM_ATTRIBUTES] = {{655360}, 104704};
  programs[OZUL_PROGRAM_OBJECTS] = {{16384}, 2048, findObjects};
  link.listener = [this](const Coprocessor::Message& message) { receive(message); };
}

void NeuralEngine::receive(const Coprocessor::Message& message) {
  Envelope envelope;
  sOzulMessage request;
  if (message.size() < sizeof envelope + sOzulMessage::kRequestBytes) return;
  std::memcpy(&envelope, message.data(), sizeof envelope);
  std::memcpy(&request, message.data() + sizeof envelope, std::min(sizeof request, message.size() - sizeof envelope));
  requests.push_back(request);
  if (!silent) machine_.clock.after(latency, [=, this] { serve(envelope, request); });
}

void NeuralEngine::serve(Envelope envelope, sOzulMessage request) {
  Buffers buffers;
  for (std::uint32_t i = 0; i < envelope.count; ++i) {
    const std::uint32_t region = envelope.handle[i] * SharedWindow::kPageBytes;
    const std::uint64_t length = envelope.length[i];
    if (envelope.offset[i] + length > window_.sizeOf(region)) return;
    buffers.emplace_back(window_.at(region + envelope.offset[i], length), length);
  }
  const auto found = programs.find(request.programId);
  if (found == programs.end() || buffers.empty()) return;
  const Program& program = found->second;
  auto& slot = *reinterpret_cast<sOzulProgramSlot*>(buffers[0].data());
  if (request.command == OZUL_GET_DESCRIPTION) describe(request.programId, program, slot.description);
  if (request.command == OZUL_LOAD_PROGRAM) slot.context.handle = request.programId;
  if (request.command == OZUL_CALL_PROCEDURE && program.run) program.run({buffers.begin() + 1, buffers.end()}, request);

  request.command = static_cast<eOzulCommand>(request.command + OZUL_DESCRIPTION_READY);
  request.completion = latency;
  std::uint8_t reply[sizeof envelope + sizeof request];
  envelope.header.identifier = sMediaBusHeader::kNoResponse;
  envelope.header.length = sizeof reply;
  std::memcpy(reply, &envelope, sizeof envelope);
  std::memcpy(reply + sizeof envelope, &request, sizeof request);
  link.send(reply, sizeof reply);
}

void addNeuralEngineCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  const auto peer = [&machine, &host, slot = std::make_shared<std::optional<NeuralEngine>>()]() -> NeuralEngine& {
    if (!*slot) slot->emplace(machine, host.chip.interrupts, host.window);
    return **slot;
  };
  interpreter.add({"neuralsilent", "ON", "While ON is not 0, the neural engine answers no request.",
                   [=](script::Arguments& arguments) { peer().silent = arguments.number() != 0; }});
  interpreter.scope.set("neuralringsize", std::uint64_t{Coprocessor::kRingBytes});
  interpreter.scope.set("neuraldoorbell", std::uint64_t{Coprocessor::kDoorbell});
  interpreter.scope.add({"neuralin", "", "The address of the ring that the neural engine writes.",
                         [=](const script::Values&) { return std::uint64_t{peer().link.toFirmware()}; }});
  interpreter.scope.add({"neuralout", "", "The address of the ring that the neural engine reads.",
                         [=](const script::Values&) { return std::uint64_t{peer().link.fromFirmware()}; }});
}

}  // namespace camhost
