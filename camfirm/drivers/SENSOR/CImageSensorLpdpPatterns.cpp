// Test patterns: pictures that the sensor makes up, and bit sequences for measuring its link.

#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

enum Generator : std::uint16_t { kNoPattern = 0, kSolidColor = 1, kBars = 2, kNoise = 256 };

// In ticks. RegistersUpdateSlowly waits before each of its five writes, which makes 500 ticks for
// a change of PRBS7 or D10.2.
constexpr Ticks kAfterPN31 = 60, kBeforePN31 = 300, kBetweenLaneWrites = 100;

}  // namespace

int CImageSensorLpdp::TestPatternSet(std::uint32_t pattern, bool enable) {
  if (enable) {
    // PN31 has its own registers to undo, so it is switched off and given time before another
    // pattern starts.
    if (testPattern_ == kLinkPN31 && pattern != kLinkPN31) {
      TestPatternSet(0, false);
      KS_delay(0, kAfterPN31);
    }
    TestPatternStart(pattern);
  } else {
    RegOneWordUpdate(kTestPattern, kNoPattern);
    // For a picture, clearing the generator is enough, and testPattern_ keeps its value.
    if (testPattern_ < kLinkPN31 || testPattern_ > kLinkD10_2) return 0;
    if (streaming_) LinkPatternStop();
  }
  // Set last, because LinkPatternStop above still needs the old pattern to know which registers to
  // undo.
  testPattern_ = pattern;
  return 0;
}

void CImageSensorLpdp::TestPatternStart(std::uint32_t pattern) {
  if (pattern >= kLinkPN31 && pattern <= kLinkD10_2) return LinkPatternStart(TestPattern{pattern});
  // Numbers without a case below reach the register as they are. Colour bars need one, since their
  // number, 0, would mean no pattern there: 0 becomes 2, 5 becomes 256, and 1 to 4 become 1 with
  // the colour set first.
  auto generator = static_cast<std::uint16_t>(pattern);
  if (pattern == kColorBars) generator = kBars;
  if (pattern == kPseudoRandom) generator = kNoise;
  if (pattern >= kGrey && pattern <= kBlue) {
    TestColorSet(pattern);
    generator = kSolidColor;
  }
  RegOneWordUpdate(kTestPattern, generator);
}

void CImageSensorLpdp::LinkPatternStart(TestPattern pattern) {
  const bool prbs = pattern == kLinkPRBS7;
  const char* name = pattern == kLinkPN31 ? "PN31" : prbs ? "PRBS7" : "D10.2";
  if (!streaming_) {
    CLogger::Print("%s Test Pattern not available unless streaming started.\n", name);
  } else if (pattern == kLinkPN31) {
    LinkPN31Start();
  } else {
    // PRBS7 and D10.2 share one sequence and differ only in these two values.
    const std::uint16_t clock = prbs ? 0x0F : 0, lane = prbs ? 6 : 1;
    CLogger::Print("%s selected. Issue propertywrite (ch) 0x500 0\n", name);
    RegistersUpdate({{kLinkRateChange, 0}, {kLinkRateUpdate, 1}});
    RegOneWordUpdate(kTestPattern, kNoise);
    RegistersUpdate({{0xA594, 1}, {0xA707, 0}, {0xA71F, 0}, {0xA0E2, 7}, {0xA0E3, 0xE0}, {0xA509, clock}});
    // LinkPatternStop writes the same registers in the same order, so a register added here needs
    // its counterpart there.
    RegistersUpdateSlowly({{0xA543, lane}, {0xA553, lane}, {0xA703, 0}, {0xA544, 1}, {0xA554, 1}});
  }
}

void CImageSensorLpdp::LinkPN31Start() {
  CLogger::Print("PN31 selected.\n");
  KS_delay(0, kBeforePN31);
  RegistersUpdate({{0xB910, 2}, {0xB911, 1}, {0xB913, 1}, {0xB93B, 1}, {0xB93F, 1}, {0xB903, 1}});
}

void CImageSensorLpdp::LinkPatternStop() {
  if (testPattern_ == kLinkPN31) {
    CLogger::Print("PN31 deselected.\n");
    KS_delay(0, kBeforePN31);
    // Unlike the lane registers of the other two patterns, these go out without pauses after the
    // one wait.
    return RegistersUpdate({{0xB910, 0}, {0xB911, 0}, {0xB913, 0}, {0xB93B, 0}, {0xB93F, 1}, {0xB903, 0}});
  }
  CLogger::Print("PRBS7/10.2 deselected.\n");
  RegistersUpdate({{kLinkRateChange, 1}, {kLinkRateUpdate, 1}});
  RegOneWordUpdate(kTestPattern, kNoPattern);
  RegistersUpdate({{0xA594, 0}, {0xA707, 0x0F}, {0xA71F, 0x0F}, {0xA0E2, 0}, {0xA0E3, 0}, {0xA509, 0}});
  RegistersUpdateSlowly({{0xA543, 0}, {0xA553, 0}, {0xA703, 0x0F}, {0xA544, 0}, {0xA554, 0}});
}

void CImageSensorLpdp::RegistersUpdateSlowly(std::initializer_list<sSensorRegister> bytes) {
  for (const sSensorRegister& byte : bytes) {
    // The pause comes before each byte, the first included, so the lane writes also keep their
    // distance from whatever was written before the call.
    KS_delay(0, kBetweenLaneWrites);
    RegistersUpdate({byte});
  }
}
