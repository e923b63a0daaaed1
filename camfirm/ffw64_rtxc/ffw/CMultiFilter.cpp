#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {
constexpr char kLogSource[] = "CMultiFilter";
}

CMultiFilter::CMultiFilter(const char* name, CObject* parent, int priority, std::uint64_t inputChannels,
                           std::uint64_t outputChannels, std::uint64_t inputPorts, std::uint64_t outputPorts,
                           std::uint64_t inputsPerPort, std::uint64_t outputsPerPort, std::uint64_t poolsPerPort)
    : CIOObject(name, parent, priority, inputChannels * inputPorts * inputsPerPort,
                outputChannels * outputPorts * outputsPerPort, outputChannels * outputPorts * poolsPerPort),
      inputPins_{inputChannels, inputPorts, inputsPerPort},
      outputPins_{outputChannels, outputPorts, outputsPerPort},
      poolSlots_{outputChannels, outputPorts, poolsPerPort} {
  InputsClose();
}

std::uint64_t CMultiFilter::PinIndexGet(std::uint64_t channel, std::uint64_t port, std::uint64_t pin) {
  return inputPins_.Index(channel, port, pin);
}

std::uint64_t CMultiFilter::PinChannelGet(std::uint64_t index) { return inputPins_.Channel(index); }
std::uint64_t CMultiFilter::PinPortGet(std::uint64_t index) { return inputPins_.Port(index); }

int CMultiFilter::BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return Bind(kBindInput, PinIndexGet(channel, port, pin), inputs_, pipe);
}

int CMultiFilter::BindOutput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return Bind(kBindOutput, OutputIndexGet(channel, port, pin), outputs_, pipe);
}

int CMultiFilter::BindBufferPool(std::uint64_t channel, std::uint64_t port, std::uint64_t slot, CBufferPool* pool) {
  return Bind(kBindBufferPool, PoolIndexGet(channel, port, slot), pools_, pool);
}

int CMultiFilter::ChannelStart(std::uint64_t channel) { return ChannelCmd(kChannelStart, channel, inputPins_); }

int CMultiFilter::ChannelStop(std::uint64_t channel, int timeout) {
  const int result = ChannelCmd(kChannelStop, channel, inputPins_, timeout);
  if (result == 0 || !LogsWarnings()) return result;
  FFW_WARNING("%s [ch %zu]: ChannelStop timed out!", Name(), channel);
  Info(CLogger::Log);
  return result;
}

int CMultiFilter::Info() const {
  CIOObject::Info();
  outputter_("  IN Channels = %zu\n", inputPins_.channels);
  outputter_("    Max ports = %zu\n", inputPins_.ports);
  outputter_("    Max inputs = %zu\n", inputPins_.pins);
  outputter_("  OUT Channels = %zu\n", outputPins_.channels);
  outputter_("    Max ports = %zu\n", outputPins_.ports);
  outputter_("    Max outputs = %zu\n", outputPins_.pins);
  outputter_("    Max buffer pools = %zu\n", poolSlots_.pins);
  return 0;
}
