#pragma once

#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "standins/camhw/isp/StatisticsUnit.h"
#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// The ISP's processing blocks, as far as they decide a picture's brightness, colour, crop and size: it reads a part of
// a raw frame, applies the gains, matrix, gamma and colour conversion of the job's bank to each cell, and scales what
// each scaler takes of the result into the output and into the levels of the image pyramid. It measures the statistics
// for tone mapping, and applies the local tone curves, but not shading. The statistics units that a job feeds measure
// the part that was read.
//
// A job may run as several sources, each with its own bank. A picture waits in memory between them, and each block acts
// in the first source that feeds it.
class Engine {
 public:
  Engine(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks, std::span<StatisticsUnit> statistics);

  // Starts what a go word names. The raw inputs 1 to 3 come here only if they don't replay a frame to a sensor
  // interface.
  void start(const TopLevel::Go& go);

  // Takes each raw frame that a job reads.
  std::function<void(const TopLevel::Go&, const RawGrid&)> onRaw;

  // While it is silent no source finishes. Those that were due do so afterwards, unless the blocks were reset.
  enum class Silence { None, UntilReset, Lasting };
  void setSilent(Silence silence);
  // Ends a source with the last of its work.
  void finish(eDataSource source, std::function<void()> work);

  std::uint64_t sourceTicks = machine::Clock::kHz / 1000;  // that a source takes

 private:
  struct Picture {
    Grid<float> grid;  // 65535 is full scale
    std::size_t stagesDone = 0;
    std::uint32_t address = 0;  // where it waits for a later source
  };

  void run(const TopLevel::Go& go);
  void resample(unsigned bank);  // the picture in memory from which a pyramid is made
  void read(const TopLevel::Go& go, _eISPHWTq11DMAId dma);
  bool readFinished(const TopLevel::Go& go);             // false if the source doesn't read one
  std::uint32_t leavesAt(const TopLevel::Go& go) const;  // the address of an unfinished picture, or 0 if nobody goes on
  std::uint32_t readsFrom(const TopLevel::Go& go) const;  // that of the one to go on with, or 0
  void write(unsigned bank, const Grid<float>& grid);
  void writeColour(unsigned bank, const Grid<float>& grid);
  void writePyramid(unsigned bank, const Grid<float>& grid);

  machine::Machine& machine_;
  TopLevel& top_;
  std::span<TableMemory> banks_;
  std::span<StatisticsUnit> statistics_;
  std::deque<Picture> waiting_;
  unsigned resets_ = 0;
  Silence silence_ = Silence::None;
  std::vector<std::pair<eDataSource, std::function<void()>>> unfinished_;
};

}  // namespace camhw
