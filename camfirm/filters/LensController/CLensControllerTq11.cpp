#include "camfirm/filters/LensController/CLensControllerTq11.h"

#include "camfirm/common/framework/TracePoint.h"

namespace {

constexpr sDynamicVoltageConfig kParvo = {{{14, 14, 16}, {0.07f, 0.216f, 0.202f, 0.104f, 0.114f}},
                                          {{13.131f, 13.988f, 13.338f}, {0.033f, 0.108f, 0.101f, 0.083f, 0.056f}},
                                          0.101f};
constexpr sDynamicVoltageConfig kHemko = {
    {{14, 14, 16}, {0.033f, 0.163f, 0.115f, 0.083f, 0.115f}}, {{14, 14, 16}}, 0.086f};

}  // namespace

CLensControllerTq11::CLensControllerTq11(const char* name, CObject* parent, int priority, std::uint32_t reserved,
                                         std::uint64_t channels)
    : CLensControllerTq10(name, parent, priority, reserved, channels, kInputs, 0, 0) {
  Initialization();
  TracePoint(KTRACE_EVENT_LC_CREATED);
}

std::span<const CLensControllerTq10::Board> CLensControllerTq11::Boards() const {
  static constexpr Board kBoards[] = {
      {eBoard::Parvo, &kParvo}, {eBoard::Hemko, &kHemko}, {eBoard::Kopri, nullptr}, {eBoard::Belqo, nullptr}};
  return kBoards;
}
