#include "camfirm/common/controller/target/SensorQuirks.h"

namespace {

constexpr sSensorQuirks kNoQuirks;
constexpr sSensorQuirks kQuirks[] = {
    {.sensorId = 0x149, .hasTransitionPoint = true},
    {.sensorId = 0x164, .slowExposure = {9}, .switchesContexts = true},
    {.sensorId = 0x190, .quadra = {3}, .flow = {{1, 2, 3}, 1}},
    {.sensorId = 0x229, .flow = {{2}, 1}},
    {.sensorId = 0x237, .flow = {{0, 1, 10}, 1, 3}, .wantsRateClass = true, .noBackEndZoom = {5, 7, 13}},
    {.sensorId = 0x247, .flow = {{0, 4, 5, 9, 11}, 3, 1}, .correctsLowLight = true, .noBackEndZoom = {5}},
    {.sensorId = 0x303, .readsTwice = {7}, .limitsSideBySideZoom = true},
    {.sensorId = 0x313, .readsTwice = {7}, .limitsSideBySideZoom = true},
    {.sensorId = 0x1190, .fixedFrameSize = true},
    {.sensorId = 0xbeef, .simulated = true, .flow = {{}, 3, 3}},
};

}  // namespace

const sSensorQuirks& QuirksOf(std::uint32_t sensorId) {
  for (const sSensorQuirks& quirks : kQuirks)
    if (quirks.sensorId == sensorId) return quirks;
  return kNoQuirks;
}
