#include "camfirm/filters/IC/ProjectorSequence.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/filters/IC/ScriptLine.h"

namespace ic {
namespace {

constexpr std::uint64_t kMaxTableBytes = 0xFFFF'FFFF;
constexpr std::uint32_t kNoLoop = 0xFFFF'FFFF;

// Placeholders in a mode.
constexpr std::uint32_t kCalibratedCurrent = 0xCAFE;
constexpr std::uint32_t kMaxCurrent = 0xCA1B;
constexpr std::uint32_t kFloodWidth = 0xCA1B;
constexpr std::uint32_t kHalfFloodWidth = 0xCA1C;

// Single bits of the loop markers.
constexpr std::uint32_t kMarkerBit = 1 << 15;
constexpr std::uint32_t kLoopStartBit = 1 << 14;
constexpr std::uint32_t kLoopEndBit = 1 << 13;

constexpr char kLineEnds[] = "\r\n";
constexpr std::uint32_t kScriptLoopStart = 0xF0;
constexpr std::uint32_t kScriptLoopEnd = 0xF1;
constexpr std::uint32_t kScriptForEver = 0xFF'FFFF;
constexpr std::uint32_t kScriptNoCurrent = 0xFFFF;
constexpr std::uint32_t kScriptFields = 12;
using ScriptFields = std::uint32_t[kScriptFields];

template <typename Visit>
void ForEachScriptLine(const char* text, Visit visit) {
  while (*text) {
    ScriptFields fields = {};
    if (ParseScriptCmd(text, fields, kScriptFields, kScriptIntegers) >= 2) visit(fields);
    text += std::strcspn(text, kLineEnds);
    text += std::strspn(text, kLineEnds);
  }
}

}  // namespace

ProjectorTable::ProjectorTable(std::uint64_t capacity) {
  if (capacity >= kMaxTableBytes / sizeof(IRProjectorControl)) return;
  entries_.reset(new IRProjectorControl[capacity + 1]);
  if (entries_) capacity_ = static_cast<std::uint32_t>(capacity);
}

void ProjectorTable::Append(const IRProjectorControl& entry) {
  if (count_ < capacity_) entries_[count_++] = entry;
}

void ProjectorTable::LoopAppend(std::uint32_t start, std::uint32_t passes) {
  IRProjectorControl loop;
  loop.repeat = loop.passes = passes;
  loop.index = start;
  loop.mode.widthMarker = ProjectorMode::kLoopEnd;
  Append(loop);
}

void ProjectorTable::StartWith(const IRProjectorControl& lead) {
  position_ = count_;
  entries_[position_] = lead;
  entries_[position_].repeat = IRProjectorControl::kForEver;
}

// The end of a loop takes no frame of its own.
void ProjectorTable::Advance() {
  position_ = Current().repeat == IRProjectorControl::kForEver ? 0 : (position_ + 1) % count_;
  IRProjectorControl& next = entries_[position_];
  if (!next.IsLoop()) return;
  if (next.repeat > 1) {
    if (next.repeat != IRProjectorControl::kForEver) --next.repeat;
    position_ = next.index;
  } else {
    next.repeat = next.passes;
    position_ = (position_ + 1) % count_;
  }
}

bool ProjectorSequence::PlaceholdersResolve(ProjectorMode& mode, const ProjectorSpec& spec) {
  bool known = true;
  for (std::uint32_t output = 0; output < ProjectorMode::kGroups; ++output) {
    ProjectorMode::Group& group = mode.groups[ProjectorMode::GroupOf(output)];
    const std::uint32_t floodWidth = output == ProjectorMode::FLOOD ? spec.calibratedFloodWidth : 0;
    if (group.pulseWidth == kFloodWidth)
      group.pulseWidth = floodWidth;
    else if (group.pulseWidth == kHalfFloodWidth)
      group.pulseWidth = floodWidth / 2;

    if (group.current == kCalibratedCurrent) {
      group.current = spec.calibratedCurrent[output];
    } else if (group.current == kMaxCurrent) {
      group.current = spec.maxCurrent[output];
      known &= group.current != 0;
    }
  }
  return known;
}

void ProjectorSequence::Update(std::uint32_t index, const ProjectorMode& mode, std::uint32_t exposureUs,
                               std::uint16_t repeat) {
  IRProjectorControl& entry = modes[index];
  const std::uint32_t flags = mode.widthMarker;
  if (!(flags & ProjectorMode::kKeepsGroups)) {
    entry.flags |= IRProjectorControl::kValid;
    entry.exposureUs = exposureUs;
    for (std::uint32_t i = 0; i < ProjectorMode::kGroups; ++i)
      for (const auto field :
           {&ProjectorMode::Group::current, &ProjectorMode::Group::delay, &ProjectorMode::Group::pulseWidth})
        if (mode.groups[i].*field != ProjectorMode::kNotGiven) entry.mode.groups[i].*field = mode.groups[i].*field;
  }
  if (!(flags & ProjectorMode::kKeepsAttributes) && (entry.flags & IRProjectorControl::kValid)) {
    entry.mode.widthMarker = flags & ProjectorMode::kAttributes;
    entry.mode.pulseWidth = entry.exposureUs;
  }
  if ((flags & ProjectorMode::kWritesSlot) && mode.pulseWidth < kModes)
    slots[mode.pulseWidth] = {static_cast<std::uint16_t>(index), repeat};
}

std::span<const ProjectorSequence::Slot> ProjectorSequence::UsedSlots() const {
  return {slots, std::ranges::find_if(slots, [](Slot slot) { return slot.mode >= kModes; })};
}

std::uint64_t ProjectorSequence::FrameCount(std::uint32_t interleave) const {
  std::uint64_t frames = 0;
  for (const Slot slot : UsedSlots()) frames += std::uint64_t{interleave + 1} * slot.repeat;
  return frames;
}

ProjectorTable ProjectorSequence::Build(std::uint32_t interleave) const {
  ProjectorTable table(FrameCount(interleave));
  std::uint32_t loopStart = kNoLoop;
  for (const Slot slot : UsedSlots()) {
    IRProjectorControl entry = modes[slot.mode];
    const std::uint32_t attributes = entry.mode.widthMarker;
    if ((attributes & kLoopStartBit) || (attributes & (kMarkerBit | kLoopEndBit)) == kMarkerBit) {
      loopStart = static_cast<std::uint32_t>(table.Entries().size());
      continue;
    }
    if (slot.repeat && loopStart != kNoLoop && (attributes & kLoopEndBit)) {
      table.LoopAppend(loopStart, slot.repeat);
      loopStart = kNoLoop;
      continue;
    }

    entry.mode.widthMarker = ProjectorMode::kExplicitWidth;
    entry.mode.pulseWidth = entry.exposureUs;
    IRProjectorControl inserted = dark;
    inserted.flags |= IRProjectorControl::kInserted;
    for (entry.index = 0; entry.index < slot.repeat; ++entry.index) {
      for (inserted.index = 0; inserted.index < interleave; ++inserted.index) table.Append(inserted);
      table.Append(entry);
      if (!table) return table;
    }
  }
  return table;
}

std::uint32_t ScriptLineCount(const char* text) {
  std::uint32_t lines = 1;
  for (; *text; ++text) lines += *text == '\r' || *text == '\n';
  return lines;
}

bool IsMiscScript(const char* text) {
  constexpr char kMark[] = "#!framelength";
  return std::strncmp(text, kMark, sizeof kMark - 1) == 0;
}

// A line is a command, the currents of the first three groups, and the delay and the width that they share.
ProjectorTable ProjectorScriptParse(const char* text, const CStrobeDriver& projector) {
  ProjectorTable table(ScriptLineCount(text));
  std::uint32_t loopStart = kNoLoop;
  ForEachScriptLine(text, [&](const ScriptFields& fields) {
    if (fields[0] == kScriptLoopStart) {
      loopStart = static_cast<std::uint32_t>(table.Entries().size());
    } else if (fields[0] == kScriptLoopEnd) {
      if (loopStart != kNoLoop)
        table.LoopAppend(loopStart, fields[1] >= kScriptForEver ? IRProjectorControl::kForEver : fields[1]);
      loopStart = kNoLoop;
    } else {
      IRProjectorControl entry;
      entry.flags = IRProjectorControl::kValid;
      entry.repeat = 1;
      for (std::uint32_t i = 0; i <= ProjectorMode::FLOOD; ++i)
        entry.mode.groups[i] = {fields[1 + i] >= kScriptNoCurrent ? 0 : fields[1 + i], fields[4], fields[5]};
      entry.exposureUs = projector.GetPrimaryPulseWidth(&entry.mode);
      table.Append(entry);
    }
  });
  return table;
}

std::uint32_t MiscScriptParse(const char* text, MiscScriptStep* steps) {
  std::uint32_t count = 0;
  ForEachScriptLine(text, [&](const ScriptFields& fields) {
    const auto field = [&](int index) { return static_cast<std::uint16_t>(fields[index]); };
    steps[count] = {
        {}, field(1), field(3), {field(7), field(9), field(11), field(5)}, static_cast<std::uint16_t>(count)};
    ++count;
  });
  return count;
}

}  // namespace ic
