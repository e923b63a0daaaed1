/*
 * Runs the programs of the two coprocessors on the host by giving them test doubles as template
 * arguments. The warp program takes its stream from Port::input and leaves coordinates in
 * Port::output; the sensor program works on a map of registers in Chip. Both doubles are static,
 * so their state is shared between calls, and warp therefore refills the input and empties the
 * output each time.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <deque>
#include <map>
#include <set>

#include "coprocessors/SensorProgram.h"
#include "coprocessors/WarpProgram.h"

namespace {

using testing::ElementsAre;
using Words = std::vector<std::int32_t>;

struct Port {
  static std::uint32_t Read() {
    // Reading past the end of the stream throws here, which fails the test, where operator[] would
    // be undefined.
    const std::int32_t word = input.at(0);
    input.pop_front();
    return word;
  }
  static void Write(std::uint32_t coordinate) { output.push_back(coordinate); }

  inline static std::deque<std::int32_t> input;
  inline static Words output;
};
using Warp = WarpProgram<Port>;

// The whole stream must be used up.
Words warp(int flags, int columns, int rows, int tilesPerCell, const Words& rest) {
  Port::input.assign(rest.begin(), rest.end());
  // The two header words go in front: flags, columns and rows in the first, and in the second the
  // tiles per mesh cell, the same for both directions.
  Port::input.insert(Port::input.begin(), {flags | columns << 16 | rows << 24, tilesPerCell | tilesPerCell << 8});
  Warp program = {};
  program.StreamBegin();
  for (int row = 0; row < rows; ++row) program.RowEmit();
  EXPECT_TRUE(Port::input.empty());
  return std::exchange(Port::output, {});
}

TEST(WarpProgram, InterpolatesTheMeshAndMovesDownIt) {
  // Two columns at two tiles per cell make one cell, so a mesh row has two points and an output
  // row three. The third mesh row affects no output here but must still be read.
  EXPECT_THAT(warp(0, 2, 3, 2, {0, 0, 1024, 0, 0, 1024, 1024, 1024, 100, 3000, 900, 3000}),
              ElementsAre(0, 0, 512, 0, 1024, 0, 0, 512, 512, 512, 1024, 512, 0, 1024, 512, 1024, 1024, 1024));
  EXPECT_THAT(warp(0, 2, 1, 1, {0, 7, 100, 8, 400, 9, 0, 0, 0, 0, 0, 0}), ElementsAre(0, 7, 100, 8, 400, 9));
}

TEST(WarpProgram, DividesByTheDepthAndAddsOffsets) {
  // The second point has depth 1 + 65536 / 65536 = 2, so (1024, 600) becomes (512, 300). Its
  // offset word holds x = -2 in the low half and y = 3 in the high half, which gives (510, 303).
  EXPECT_THAT(warp(Warp::kHasDepth | Warp::kHasOffsets, 1, 1, 1,
                   {1024, 600, 0, 1024, 600, 65536, 0, 0, 0, 0, 0, 0, 0, 3 << 16 | 0xFFFE}),
              ElementsAre(1024, 600, 510, 303));
}

// With these shifts an entry is for 16 pixels of radius, and in 1/16 pixel. The table pushes points outwards by 5 %.
TEST(WarpProgram, MovesPointsAlongTheirRadius) {
  constexpr int kCentre = 30000, kRadiusShift = 19, kFractionBits = 8;
  Words lens = {kCentre, kCentre, 8 | 8 << 8 | kRadiusShift << 16 | kFractionBits << 24};
  // Entry i stands for 16 * i pixels, and 5 % of that is 12.8 * i in 1/16 pixel. Two entries share
  // a word.
  for (int i = 0; i < 256; i += 2) lens.push_back(std::lround(12.8 * i) | std::lround(12.8 * (i + 1)) << 16);

  // The first point is the centre itself, where the radius is zero and must not be divided by.
  for (const auto& [dx, dy] : {std::pair{0, 0}, {300, -400}, {-7000, 100}, {20000, 15000}, {-9000, -28000}}) {
    Words stream = lens;
    stream.insert(stream.end(), {kCentre + dx, kCentre + dy, 0, 0});
    const Words point = warp(Warp::kHasDistortion | Warp::kHasTable, 0, 1, 1, stream);
    EXPECT_NEAR(point[0], kCentre + 1.05 * dx, 1.5);
    EXPECT_NEAR(point[1], kCentre + 1.05 * dy, 1.5);
  }
}

struct Chip {
  static volatile std::uint32_t& Register(std::uintptr_t address) {
    if (address == 0x4028'4038) registers[0x4000'0074] += 24;  // the only access that takes time
    // A register that nobody has written appears in the map and reads as zero.
    return registers[address];
  }
  static void InterruptEnable(unsigned number) { enabled.insert(number); }

  inline static std::map<std::uintptr_t, std::uint32_t> registers;
  inline static std::set<unsigned> enabled;
};

TEST(SensorProgram, TimesItsAccessesAndReportsTheEventsOfAPeriod) {
  auto& registers = Chip::registers;
  registers[0x4026'8040] = 4;
  SensorProgram<Chip> program;
  program.Start();
  EXPECT_EQ(registers[0x4026'8050], 0u);
  EXPECT_EQ(registers[0x4026'8054], 2132u);
  EXPECT_EQ(registers[0x4026'80C8], 10000u);
  EXPECT_EQ(registers[0x4026'80EC] - registers[0x4026'80E8], 0x28u);
  EXPECT_THAT(Chip::enabled, ElementsAre(8, 9));
  EXPECT_EQ(registers[0x5001'006C], 500u);

  // A period without events reports 0 and one with three events 0xFFFFF, so the count must start
  // again with each period.
  program.PeriodEnd();
  EXPECT_EQ(registers[0x4026'8084], 0u);
  for (int i = 0; i < 3; ++i) program.EventCount();
  program.PeriodEnd();
  EXPECT_EQ(registers[0x4026'8084], 0xF'FFFFu);
  EXPECT_EQ(registers[0x4026'80C0], 2u);
  EXPECT_EQ(registers[0x5001'0010], 0u);
}

}  // namespace
