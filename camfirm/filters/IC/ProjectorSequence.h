#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "camfirm/bases/ProjectorRecords.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

class CStrobeDriver;

// What the projector does in one frame, or the end of a loop of such entries.
struct IRProjectorControl : ffwAllocated {
  enum eFlag : std::uint32_t { kFired = 1 << 0, kInserted = 1 << 1, kValid = 1 << 4 };
  static constexpr std::uint32_t kForEver = 0xFFFF'FFFF;

  bool IsLoop() const { return mode.widthMarker == ProjectorMode::kLoopEnd; }

  std::uint32_t flags = 0;
  std::uint32_t repeat = 0;  // Of a loop, the passes that are left. In another entry kForEver leads back to the start.
  std::uint32_t index = 0;   // Of a loop, its first entry. Otherwise the position within a repeated group.
  std::uint32_t exposureUs = 0;
  std::uint32_t frameCounter = 0;
  std::uint32_t passes = 0;  // of a loop, each time that it is entered
  ProjectorMode mode;
};

namespace ic {

// The entries that the projector walks through, one for each frame and round and round.
class ProjectorTable {
 public:
  ProjectorTable() = default;
  explicit ProjectorTable(std::uint64_t capacity);  // Without memory it stays empty and takes no entries.

  explicit operator bool() const { return count_ != 0; }
  std::span<const IRProjectorControl> Entries() const { return {entries_.get(), count_}; }
  void Append(const IRProjectorControl& entry);
  void LoopAppend(std::uint32_t start, std::uint32_t passes);

  // These need a table that is not empty.
  const IRProjectorControl& Current() const { return entries_[position_]; }
  void Advance();
  void StartWith(const IRProjectorControl& lead);  // The entry runs once, before the first one.

  void Rewind() { position_ = 0; }

 private:
  std::unique_ptr<IRProjectorControl[]> entries_;  // with room for the lead behind the last
  std::uint32_t capacity_ = 0;
  std::uint32_t count_ = 0;
  std::uint32_t position_ = 0;
};

// The host's modes, and the sequence of modes and repeat counts from which a table is built.
class ProjectorSequence : public ffwAllocated {
 public:
  static constexpr std::uint32_t kModes = 64;  // also the number of slots; as a slot's mode it ends the sequence

  struct Slot {
    std::uint16_t mode = kModes;
    std::uint16_t repeat = 0;
  };

  // Replaces the placeholders for currents and widths. Returns false if a maximum current was asked for that is not
  // known.
  static bool PlaceholdersResolve(ProjectorMode& mode, const ProjectorSpec& spec);

  // Changes what the mode's flags ask for. The index is below kModes.
  void Update(std::uint32_t index, const ProjectorMode& mode, std::uint32_t exposureUs, std::uint16_t repeat);

  // Each frame of a slot is preceded by `interleave` frames of the dark entry. Loop markers are counted like any slot.
  std::uint64_t FrameCount(std::uint32_t interleave) const;
  ProjectorTable Build(std::uint32_t interleave) const;

  IRProjectorControl modes[kModes];
  IRProjectorControl dark;
  Slot slots[kModes];

 private:
  std::span<const Slot> UsedSlots() const;
};

// One frame of a test script for the sensor.
struct MiscScriptStep : ffwAllocated {
  std::uint16_t frameRate = 0;  // 8.8; 0 keeps it
  std::uint16_t gain = 0;       // 8.8; 0 keeps it
  std::uint16_t values[4] = {};
  std::uint16_t number = 0;
};

// Scripts end in a zero, and have an entry for each line of at least two numbers.
std::uint32_t ScriptLineCount(const char* text);
bool IsMiscScript(const char* text);
ProjectorTable ProjectorScriptParse(const char* text, const CStrobeDriver& projector);
std::uint32_t MiscScriptParse(const char* text, MiscScriptStep* steps);  // `steps` has room for every line.

}  // namespace ic
