/*
 * Runs position loops as discrete state-space systems with constant matrices. Each constructor
 * hands a description and one table to CApsControllerFixed, whose run() computes the output from
 * the state before the step and then advances the state. The base keeps a reference to the table,
 * so a table must outlive its controllers; these have static storage. The 85 Hz variant also has
 * init(), which preloads the state for a lens at rest and sets an offset that its run() subtracts.
 */
#include "camfirm/drivers/FOCUS/aps/FixedControllers.h"

namespace {

// The last three rows use neither the measured position nor the first four states, so the
// reference alone drives them. The measured position enters only the first four rows. Besides
// terms from the reference, the third state accumulates 1.889 times the measured position minus
// the first state, because its own weight is 1. The nonzero D lets the reference reach the output
// in the same step.
constexpr aps::StateSpace<7> kV01 = {
    .A = {{-1.04796f, 0.00094991f, 0.10797726f, 0.10797726f, -2.3797557f, -22.6804f, 0},
          {-1206.7654f, 0.86516476f, 210.94191f, 210.94191f, -1221.5658f, -11642.204f, 0},
          {-1.8894384f, 0, 1, 0, -2.3177536f, -22.089485f, 0},
          {0.9212981f, -0.00068459f, -1, 0, 0.02412432f, 0.2299182f, 0},
          {0, 0, 0, 0, 0.62337434f, -0.15333614f, 0},
          {0, 0, 0, 0, 0.20779191f, 0.98037297f, 0},
          {0, 0, 0, 0, 1226.6891f, 11691.032f, 0}},
    .B = {{-0.019038046f, 1.9399828f},
          {-9.772526f, 995.8234f},
          {-0.018542029f, 1.8894384f},
          {1.9299452e-05f, -0.019666202f},
          {0.012986994f, 0},
          {0.0016623352f, 0},
          {9.813513f, 0}},
    .C = {0.9016319f, -0.00068459f, -1, 0, 3.7460406f, 35.70186f, -0.00205378f},
    .D = {0.029968331f, 0}};

constexpr aps::StateSpace<6> kV03 = {.A = {{-0.41158956f, 0.00094991f, 0.10797726f, 0, 0, 0},
                                           {-451.49704f, 0.86516476f, 210.94191f, 0, 0, 0},
                                           {0.02758386f, -0.0040356f, -0.8080103f, 3.7698026f, -4.436019f, 23.769226f},
                                           {0, 0, 0, 0.6827997f, 0, 0},
                                           {0, 0, 0, 0.01393982f, 0.9014366f, 0.08789286f},
                                           {0, 0, 0, 0.31720027f, 0, 1}},
                                     .B = {{0, 1.3036122f},
                                           {0, 240.55513f},
                                           {0.9369721f, -0.22335427f},
                                           {0.0134624f, 0},
                                           {0.00011152f, -0.00070314f},
                                           {0.0025376f, -0.016f}},
                                     .C = {-0.0056166f, -0.0040356f, -0.8080103f, 3.7698026f, -4.436019f, 23.769226f},
                                     .D = {0.93697208f, -0.19015381f}};

// The third row equals C, so the output returns as the third state in the next step; change the
// two together. At rest at position 1 the first row holds the estimate: 0.7333 + 0.1080 + 0.1587 =
// 1.
constexpr aps::StateSpace<4> kV04 = {.A = {{0.7333442f, 0.00094991003f, 0.10797726f, 0},
                                           {-188.95549f, 0.86516476f, 210.94191f, 0},
                                           {-2.3747482f, -0.0083862497f, -1.6282707f, 634.46466f},
                                           {0, 0, 0, 1}},
                                     .B = {{0, 0.15867856f}, {0, -21.986433f}, {0, 0}, {0.001f, -0.001f}},
                                     .C = {-2.3747482f, -0.0083862497f, -1.6282707f, 634.46466f}};

// Has the layout of kV04, but weighs the measured position more (0.349 against 0.159 in the first
// row) and the integral too (811 against 634).
constexpr aps::StateSpace<4> kHighFrequency = {.A = {{0.51369965f, 0.00093803002f, 0.13778943f, 0},
                                                     {-233.23552f, 0.83215225f, 267.55466f, 0},
                                                     {-2.1436517f, -0.0067787599f, -1.6851569f, 810.849f},
                                                     {0, 0, 0, 1}},
                                               .B = {{0, 0.34851095f}, {0, -34.319145f}, {0, 0}, {0.001f, -0.001f}},
                                               .C = {-2.1436517f, -0.0067787599f, -1.6851569f, 810.849f}};

// The third row is the command before the notches, so it differs from C. The command first passes
// the section in the last two states, whose result feeds the sixth row, and then the section in
// the fifth and sixth. C adds 0.823 of the command itself. Together the sections pass a constant
// command with a gain of 1.
constexpr aps::StateSpace<8> kNotch75 = {
    .A = {{0.6371717f, 0.00094991f, 0.10797726f, 0, 0, 0, 0, 0},
          {-188.7297f, 0.86516476f, 210.94191f, 0, 0, 0, 0, 0},
          {-0.03861836f, -0.00520751f, -1.1517801f, 236.72017f, 0, 0, 0, 0},
          {0, 0, 0, 1, 0, 0, 0, 0},
          {0, 0, 0, 0, 0.52284616f, 1, 0, 0},
          {-0.0170995f, -0.00230579f, -0.50998694f, 104.815315f, -0.42122796f, 0.52284616f, 0.04727248f, -0.20736533f},
          {0, 0, 0, 0, 0, 0, 0.46905243f, 1},
          {-0.01854992f, -0.00250137f, -0.5532453f, 113.70601f, 0, 0, -0.51962894f, 0.46905243f}},
    .B = {{0, 0.25485104f}, {0, -22.212206f}, {0, 0}, {0.001f, -0.001f}, {0, 0}, {0, 0}, {0, 0}, {0, 0}},
    .C = {-0.03178175f, -0.00428562f, -0.94788045f, 194.8136f, 0.3535679f, 0.088171f, 0.08786237f, -0.38541684f}};

// At rest at 1, the integral supplies what the other feedback lacks: 0.367 - 1.090 + 186.5 *
// 0.00924 = 1. The values in kNotch85AtRest follow from this table in that way, so a change here
// needs new ones there.
constexpr aps::StateSpace<8> kNotch85 = {
    .A = {{0.5834804f, 0.00093803f, 0.13778943f, 0, 0, 0, 0, 0},
          {-230.01515f, 0.83215225f, 267.55466f, 0, 0, 0, 0, 0},
          {0.36687285f, -0.00366417f, -1.0901774f, 186.5059f, 0, 0, 0, 0},
          {0, 0, 0, 1, 0, 0, 0, 0},
          {0, 0, 0, 0, 0.49947587f, 1, 0, 0},
          {0.24488625f, -0.00244582f, -0.72768927f, 124.49199f, -0.43644604f, 0.49947587f, 0.04077298f, -0.46013233f},
          {0, 0, 0, 0, 0, 0, 0.3182402f, 1},
          {0.25389135f, -0.00253576f, -0.7544483f, 129.06989f, 0, 0, -0.5976973f, 0.3182402f}},
    .B = {{0, 0.27873018f}, {0, -37.539524f}, {0, 0}, {0.001f, -0.001f}, {0, 0}, {0, 0}, {0, 0}, {0, 0}},
    .C = {0.2968663f, -0.00296497f, -0.88215005f, 150.9169f, 0.37577608f, 0.38797826f, 0.04942753f, -0.55780095f}};

// The state of a lens that rests at position 1.
constexpr float kNotch85AtRest[] = {0.99996042f, -0.011521918f, 0.99995875f, 0.0092393346f,
                                    0.7128526f,  0.35679993f,   0.65131038f, 0.44403726f};

}  // namespace

CApsControllerPositionStabilizationv01::CApsControllerPositionStabilizationv01()
    : CApsControllerFixed("ApsControllerNV", kV01) {}

CApsControllerPositionStabilizationv03::CApsControllerPositionStabilizationv03()
    : CApsControllerFixed("ApsControllerUT", kV03) {}

CApsControllerPositionStabilizationv04::CApsControllerPositionStabilizationv04()
    : CApsControllerFixed("ApsControllerUTv04", kV04) {}

CApsControllerPositionStabilizationHighFreq::CApsControllerPositionStabilizationHighFreq()
    : CApsControllerFixed("APS_NV_HighFreq", kHighFrequency) {}

CApsControllerPositionStabilization75HzNotch145_160::CApsControllerPositionStabilization75HzNotch145_160()
    : CApsControllerFixed("75hz notch 145 160", kNotch75) {}

CApsControllerPositionStabilization85HzNotch150_190::CApsControllerPositionStabilization85HzNotch150_190()
    : CApsControllerFixed("85hz notch 150 190", kNotch85) {}

float CApsControllerPositionStabilization85HzNotch150_190::run(float reference, float measured) {
  // Only the returned value is shifted. The third state keeps the unshifted command, so the offset
  // does not enter the feedback.
  return CApsControllerFixed::run(reference, measured) - outputOffset_;
}

void CApsControllerPositionStabilization85HzNotch150_190::reset() {
  CApsControllerFixed::reset();
  // Otherwise the offset of an earlier init() would go on shifting a loop that starts again from
  // zero.
  outputOffset_ = 0;
}

void CApsControllerPositionStabilization85HzNotch150_190::init(float position) {
  // The system is linear, so the state at rest scales with the position. Every state is
  // overwritten, so no reset() is needed before; one afterwards undoes this.
  for (std::size_t i = 0; i < x_.size(); ++i) x_[i] = position * kNotch85AtRest[i];
  // x_[0] is already scaled here: a position of 100 gives 0.29687 * 99.996 = 29.69.
  outputOffset_ = model_.C[0] * x_[0];
}
