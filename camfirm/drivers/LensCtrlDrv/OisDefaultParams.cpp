#include "camfirm/drivers/LensCtrlDrv/OisDefaultParams.h"

namespace Ois {
namespace {

#include "camfirm/drivers/LensCtrlDrv/OisGainSets.inc"

constexpr DefaultParams Plain(const char* name, const sWexolLQIGainParams& gains = kPlainGains,
                              const sWexolObserverModalParams& modes = kPlainModes) {
  return {.name = name,
          .bins = {{gains, modes, {{70, 80}, {193.1f, 226.7f}}, {{4, 9}, {17.5f, 32.5f}}}},
          .binCount = 1,
          .notch = {230, 150, 0.7f},
          .plainF = 75,
          .plainQ = 6,
          .mappings = {.f = {MAP_DIRECT}, .Q = {MAP_DIRECT}, .plainQ = MAP_DIRECT}};
}

constexpr DefaultParams WithInnerLoop(const char* name) {
  return {.name = name,
          .bins = {{kDamped62Gains, kDamped62Modes, {{52, 71}}, {{2, 12}}}},
          .binCount = 1,
          .plainF = 62,
          .plainQ = 5,
          .mappings = {.plainQ = MAP_DIRECT,
                       .innerLoopF = MAP_QUADRATIC,
                       .innerLoopQ = MAP_QUADRATIC,
                       .quadraticF = {2, 1},
                       .quadraticQ = {1.25f, 0.05f}},
          .innerLoop = {.enable = 1, .gain = 3.774f, .a1 = -0.5095f, .notches = {}}};
}

constexpr DefaultParams WithFeedForward(const char* name) {
  DefaultParams params = WithInnerLoop(name);
  params.bins[0] = {kDamped56Gains, kDamped56Modes, {{52, 59}}, {{2, 12}}};
  params.bins[1] = {kDamped62Gains, kDamped62Modes, {{59, 64}}, {{2, 12}}};
  params.bins[2] = {kDamped68Gains, kDamped68Modes, {{64, 71}}, {{2, 12}}};
  params.binCount = 3;
  params.dob = {.enable = true, .gain = 0.5f, .cutOff = 35, .delay = 1, .innerLoopLead = true};
  // The reference passes a Butterworth low-pass at 50 or 100 Hz.
  params.ffw = FfwParams{.enable = true,
                         .slewLimited = true,
                         .innerLoopLead = true,
                         .temperatureModel = true,
                         .gain = 0.95f,
                         .slewLimit = 15,
                         .delay = 2,
                         .reference = {{{0.0200834f, 0.0401667f, 0.0200834f}, {1, -1.5610181f, 0.6413515f}},
                                       {{0.0674553f, 0.1349105f, 0.0674553f}, {1, -1.1429805f, 0.4128016f}}},
                         .omega = {390, -0.15f},
                         .kv = {5e-4f, -2e-6f},
                         .leadGain = {{}, {}},
                         .leadTime = {{}, {}},
                         .referenceTemperature = 30,
                         .temperatureStep = 1};
  return params;
}

constexpr DefaultParams kRecords[kDefaultRecords] = {
    Plain("VKF_ZOLVARA_ALPS_C4_X", kMeasuredXGains, kMeasuredXModes),
    Plain("VKF_ZOLVARA_ALPS_C4_Y", kMeasuredYGains, kMeasuredYModes),
    Plain("VKF_ZOLVARA_MTM_C4_X"),
    Plain("VKF_ZOLVARA_MTM_C4_Y"),
    {},
    {},
    {},
    {},
    {},
    {},
    Plain("VKF_FARDUCO_MTM_C4p2_X"),
    Plain("VKF_FARDUCO_MTM_C4p2_Y"),
    {},
    {},
    Plain("VKF_QUESSIN_ALPS_C3_X"),
    Plain("VKF_QUESSIN_ALPS_C3_Y"),
    {},
    {},
    Plain("VKF_QUESSIN_MTM_C4p2_X"),
    Plain("VKF_QUESSIN_MTM_C4p2_Y"),
    Plain("VKF_FARDUCO_ALPS_C3p1_X"),
    Plain("VKF_FARDUCO_ALPS_C3p1_Y"),
    WithInnerLoop("VKF_VIMBRO_MTM_C5p1_XY_INNERLOOP"),
    WithInnerLoop("VKF_QUESSIN_MTM_C4p1_XY_INNERLOOP"),
    WithFeedForward("VKF_KOLLIRA_C4_XY_INNERLOOP"),
    WithFeedForward("VKF_JOSKAVE_C4_XY_INNERLOOP"),
    WithFeedForward("VKF_KOLLIRA_C3p1_XY_INNERLOOP"),
    WithFeedForward("VKF_JOSKAVE_C3p1_XY_INNERLOOP"),
};

}  // namespace

const DefaultParams& DefaultParamsGet(std::uint32_t index) { return kRecords[index]; }

}  // namespace Ois
