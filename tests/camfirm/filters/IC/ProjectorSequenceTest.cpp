/*
 * Checks how projector modes become a table with one entry for each frame. Slot stores modes with
 * their repeats, Build expands them, and Walk steps through the table and writes down each frame's
 * mode as a digit.
 */
#include "camfirm/filters/IC/ProjectorSequence.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/camfirm/NativeHeap.h"

namespace ic {
namespace {

// Each mode's first current is its index.
class ProjectorSequenceTest : public testing::Test {
 protected:
  void Slot(std::uint32_t mode, std::uint16_t repeat, std::uint32_t attributes = 0) {
    sequence.Update(mode,
                    {.widthMarker = ProjectorMode::kWritesSlot | attributes, .pulseWidth = slots++, .groups = {{mode}}},
                    1000, repeat);
  }
  static std::string Walk(ProjectorTable& table, int frames) {
    std::string modes;
    for (; frames > 0; --frames, table.Advance()) modes += std::to_string(table.Current().mode.groups[0].current);
    return modes;
  }

  ProjectorSequence sequence;
  std::uint32_t slots = 0;
};

TEST_F(ProjectorSequenceTest, RepeatsAndInterleaves) {
  Slot(2, 3);
  Slot(5, 0);
  Slot(4, 1);
  ProjectorTable table = sequence.Build(1);
  // Mode 0 comes before each frame of the others, and mode 5 is left out since its repeat is 0.
  // StartWith shows it once and then begins the table anew.
  EXPECT_EQ(Walk(table, 10), "0202020402");
  table.StartWith(sequence.modes[5]);
  EXPECT_EQ(Walk(table, 11), "50202020402");
}

TEST_F(ProjectorSequenceTest, ALoopRunsItsCountOnEveryPass) {
  Slot(1, 1);
  Slot(8, 1, ProjectorMode::kLoopStart);
  Slot(2, 1);
  Slot(3, 1);
  Slot(9, 3, ProjectorMode::kLoopEnd);
  ProjectorTable table = sequence.Build(0);
  // The markers 8 and 9 take no frames of their own. The end marker's repeat sets the three rounds
  // of 2 and 3, and they start afresh when the table wraps.
  EXPECT_EQ(Walk(table, 15), "123232312323231");
}

TEST_F(ProjectorSequenceTest, ATableBeyondTheMemoryIsEmpty) {
  for (std::uint32_t i = 0; i < ProjectorSequence::kModes; ++i) Slot(1, 0xFFFF);
  EXPECT_FALSE(sequence.Build(255));
}

TEST_F(ProjectorSequenceTest, PlaceholdersTakeTheModulesValuesOfTheirOwnOutput) {
  const ProjectorSpec spec = {
      .maxCurrent = {1800, 1500, 1900}, .calibratedCurrent = {0, 0, 1754}, .calibratedFloodWidth = 2500};
  ProjectorMode mode = {.groups = {{0xCA1B, 0, 0xCA1B}, {0xCA1B}, {0xCAFE, 7, 0xCA1C}}};
  EXPECT_TRUE(ProjectorSequence::PlaceholdersResolve(mode, spec));
  // Group 0 takes the second limit and group 1 the first. 1250 is half of the calibrated flood
  // width. Group 3 has no value in the spec, so resolving it fails.
  EXPECT_EQ(mode, (ProjectorMode{.groups = {{1500}, {1800}, {1754, 7, 1250}}}));
  mode.groups[3].current = 0xCA1B;
  EXPECT_FALSE(ProjectorSequence::PlaceholdersResolve(mode, spec));
}

}  // namespace
}  // namespace ic
