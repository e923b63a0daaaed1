#include "camfirm/ffw64_rtxc/ffw/CMultiSink.h"

CMultiSink::CMultiSink(const char* name, CObject* parent, int priority, std::uint64_t channels, std::uint64_t ports,
                       std::uint64_t inputsPerPort)
    : CIOObject(name, parent, priority, channels * ports * inputsPerPort, 0, 0),
      inputPins_{channels, ports, inputsPerPort} {
  InputsClose();
}

int CMultiSink::BindInput(std::uint64_t channel, std::uint64_t port, std::uint64_t pin, CPipe* pipe) {
  return Bind(kBindInput, inputPins_.Index(channel, port, pin), inputs_, pipe);
}

int CMultiSink::Info() const {
  CIOObject::Info();
  outputter_("  IN Channels = %zu\n", inputPins_.channels);
  outputter_("    Max ports = %zu\n", inputPins_.ports);
  outputter_("    Max inputs = %zu\n", inputPins_.pins);
  return 0;
}
