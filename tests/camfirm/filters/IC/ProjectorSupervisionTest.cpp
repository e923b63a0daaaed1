/*
 * Checks the supervision that stops a projector when a hazard is reported or flood pulses come too
 * close or too often. Emitter plays the driver, with its answers set by the test. Check turns a
 * verdict for each frame into a letter, and Fire runs frames through the pulse check and records
 * what was fired. Both return strings, so a test compares a whole sequence at once. The
 * supervision keeps its counts between calls, so the order of steps matters.
 */
#include "camfirm/filters/IC/ProjectorSupervision.h"

#include <gtest/gtest.h>

#include <string>

#include "camfirm/bases/CStrobeDriver.h"
#include "standins/machine/Machine.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

struct Emitter : CStrobeDriver {
  Emitter() : CStrobeDriver("Emitter", nullptr, 0, nullptr, 0x55) {}
  void PowerOff() override {}
  void SetStrobe(std::uint32_t) override {}
  void DurationGet(std::uint32_t*, std::uint32_t*) const override {}
  int GetProjectorSpec(ProjectorSpec* spec) override {
    spec->flood = {.pulses = 3, .window = 0, .minInterval = 10'000};
    return 0;
  }
  bool ProjectorIsFiring(std::uint32_t, bool* flood, std::uint32_t* pulses) override {
    *flood = firesFlood;
    *pulses = firesFlood ? 2 : 4;
    return fires;
  }
  // Returns the new state, so a switch to protection gives 1 and a switch back gives 0.
  int EnterProtectionMode(bool on, std::uint32_t) override { return isProtected = on; }
  bool IsInProtectionMode() const override { return isProtected; }

  bool fires = true;
  bool firesFlood = false;
  bool isProtected = false;
};

class ProjectorSupervisionTest : public testing::Test {
 protected:
  ProjectorSupervisionTest() { supervision.SpecRead(emitter); }

  // One letter for each frame: safe, dark, counted, or switched off.
  std::string Check(int frames) {
    std::string verdicts;
    // The verdict's number is the index into these letters, so they have to follow the order of
    // the enumeration.
    for (; frames > 0; --frames) verdicts += "sdco"[static_cast<int>(supervision.Check(emitter, 30 << 8))];
    return verdicts;
  }

  // Fires flood (F), dots (D) or nothing (.) at this interval. In the answer, "!" is a pulse that would come too soon,
  // and "#" one too many.
  std::string Fire(std::string frames, std::uint32_t intervalUs) {
    for (char& light : frames) {
      now += intervalUs;
      // The check comes before the pulse is recorded. A refused pulse is marked in the string and
      // so goes into the record below as a dark frame.
      const std::uint8_t faults = light == 'F' ? supervision.FloodPulseCheck(now) : 0;
      EXPECT_EQ(supervision.IsPulseRefused(), faults != 0);
      if (faults) light = faults & ProjectorSupervision::kTooSoon ? '!' : '#';
      supervision.EmitterArmed();
      const std::uint16_t pattern = light == 'F' ? PATTERN_FLOOD : light == 'D' ? PATTERN_DENSE : PATTERN_NONE;
      supervision.PulseRecord({.strobeTime = now, .leadUs = intervalUs, .pattern = pattern});
    }
    return frames;
  }

  machine::Machine machine;
  Emitter emitter;
  ProjectorSupervision supervision;
  unsigned long long now = 1'000'000;
};

TEST_F(ProjectorSupervisionTest, AHazardLetsNoMorePulsesFireThanTheLimit) {
  for (const bool byRadar : {true, false}) {
    const auto report = [&](bool hazard) {
      byRadar ? supervision.RadarReport(hazard, 1) : supervision.DepthReport(hazard, PATTERN_DENSE, 1);
    };
    report(true);
    EXPECT_EQ(Check(2), "cc");
    emitter.fires = false;
    EXPECT_EQ(Check(2), "dd");
    emitter.fires = true;
    // The dark frames were not counted, so this is the third pulse; the fourth switches the
    // projector off. The last frame is dark although fires is still true, because the emitter is
    // protected by then.
    EXPECT_EQ(Check(3), "cod");
    EXPECT_TRUE(emitter.isProtected);
    report(false);
    EXPECT_EQ(Check(2), "ss");
    EXPECT_FALSE(emitter.isProtected);
  }

  // Flood has a limit of its own, and a source that takes its hazard back doesn't speak for the other.
  emitter.firesFlood = true;
  supervision.RadarReport(true, 1);
  supervision.DepthReport(1, PATTERN_FLOOD, 1);
  EXPECT_EQ(Check(1), "c");
  supervision.RadarReport(false, 0);
  // The depth hazard still stands after the radar's has gone, and the earlier pulse still counts,
  // so the second flood pulse is already too many.
  EXPECT_EQ(Check(1), "o");
}

TEST_F(ProjectorSupervisionTest, ANewStreamGivesAHazardNoNewPulses) {
  supervision.RadarReport(true, 1);
  EXPECT_EQ(Check(4), "ccco");
  supervision.StreamEnd(emitter);
  EXPECT_FALSE(emitter.isProtected);
  supervision.StreamBegin();
  // Ending the stream lifts the protection, but the count survives it, so the first check of the
  // new stream switches off again.
  EXPECT_EQ(Check(2), "od");
}

TEST_F(ProjectorSupervisionTest, FloodPulsesKeepTheirDistanceAndNumber) {
  // The spec allows three flood pulses in a run, and the refused fourth is itself the dark frame
  // that lets the next three fire. An interval of exactly 10 ms, the minimum, is still too soon;
  // the frame after a refusal is 20 ms from the last pulse and fires.
  const struct {
    std::uint32_t intervalUs;
    const char* wanted;
    const char* fired;
  } cases[] = {
      {16'000, "FFFFFFFF", "FFF#FFF#"},  // The dark frame ends the run.
      {16'000, "FFDFFF.FFF", "FFDFFF.FFF"},
      {17'650, "FFFFFFFF", "FFFFFFFF"},  // Pulses that are so far apart don't add up.
      {10'000, "FFF", "F!F"},
  };
  for (const auto& each : cases) {
    supervision.StreamBegin();
    EXPECT_EQ(Fire(each.wanted, each.intervalUs), each.fired) << each.intervalUs;
  }
}

TEST_F(ProjectorSupervisionTest, ACheckIsOffOnlyWhileItsFlagSaysSo) {
  using Supervision = ProjectorSupervision;
  // Gives four letters: the verdict on a radar hazard, the verdict on a depth hazard, and two
  // flood frames 10 ms apart.
  const auto outcome = [&] {
    supervision.RadarReport(true, 1);
    std::string all = Check(1);
    supervision.RadarReport(false, 0);
    supervision.DepthReport(1, PATTERN_DENSE, 1);
    all += Check(1);
    supervision.DepthReport(0, 0, 0);
    // The result is not needed; this check sees the hazard withdrawn, so that the next call of
    // outcome starts without old counts.
    Check(1);
    supervision.StreamBegin();
    return all + Fire("FF", 10'000);
  };
  // The flags differ in sense: kFloodChecks turns its check on, while the other two turn theirs
  // off. With 0, both hazards are therefore still counted, but the second flood pulse is let
  // through.
  const struct {
    std::uint32_t flags;
    const char* outcome;
  } cases[] = {{Supervision::kFloodChecks | Supervision::kRadarSupervisionOff, "scF!"},
               {Supervision::kFloodChecks | Supervision::kDepthSupervisionOff, "csF!"},
               {0, "ccFF"}};
  EXPECT_EQ(outcome(), "ccF!");
  for (const auto& each : cases) {
    supervision.DebugFlagsSet(each.flags);
    EXPECT_EQ(outcome(), each.outcome) << each.flags;
  }
  // Reset brings back the default flags, so the outcome is the same as before any flags were set.
  supervision.Reset();
  supervision.SpecRead(emitter);
  EXPECT_EQ(outcome(), "ccF!");
}

}  // namespace
