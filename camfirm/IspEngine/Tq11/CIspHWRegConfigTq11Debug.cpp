// Dumps, comparisons and the self-test of the table windows.
#include <cstdio>
#include <cstring>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspHWRegConfigTq11";

// Pauses that let a bus trace or the log keep up.
constexpr Ticks kDumpPause = 2;
constexpr Ticks kMismatchPause = 1;

bool Matches(std::uint32_t a, std::uint32_t b) {
  if (a != b) KS_delay(0, kMismatchPause);
  return a == b;
}

}  // namespace

void CIspHWRegConfigTq11::DumpConfig(CBundle* bundle) {
  constexpr std::uint32_t kDumpedBytes = 0x1'0000;
  if (!bundle) bundle = DumpBundle();
  const std::uint32_t directory = bundle->CreateDir("Tq11Config", std::strlen("Tq11Config"), 0);
  const std::uint32_t registers = bundle->CreateFile("Bank", std::strlen("Bank"), kDumpedBytes, directory, 0);
  for (std::uint32_t offset = 0; offset < kDumpedBytes; offset += 4) {
    const std::uint32_t value = Load(offset);
    bundle->WriteFile(registers, sizeof value, &value, offset, false);
  }

  for (std::uint32_t table = 0; table < kIspTables; ++table) {
    const sIspTableDesc& description = kIspTableMap[table];
    char name[kNameBytes];
    const int length = std::snprintf(name, sizeof name, "Table_%d", static_cast<int>(table));
    const std::uint32_t file = bundle->CreateFile(name, length, description.Bytes(), directory, 0);
    std::uint32_t position = 0;
    for (std::uint32_t component = 0; component < description.components; ++component) {
      for (std::uint32_t i = 0; i < description.entries; ++i, position += 4) {
        const std::uint32_t value = TableEntryRead(table, component, i);
        bundle->WriteFile(file, sizeof value, &value, position, false);
      }
    }
    const std::uint32_t tags[] = {table, description.components, description.entries, description.window,
                                  description.result};
    for (std::uint32_t tag = 0; tag < std::size(tags); ++tag) bundle->SetTag(file, tag, tags[tag]);
  }
  bundle->FlushAll();
}

std::uint32_t CIspHWRegConfigTq11::TableEntryRead(std::uint32_t table, std::uint32_t component, std::uint32_t index) {
  if (!isBank_) return ComponentData(table, component)[index];
  const sIspTableDesc& description = TableDesc(table);
  Store(description.window, ControlWord(description, component) | IspTableWindow::kIndex.Of(index));
  return Load(description.DataPort());
}

// The two dumps only read: the values are meant for a trace of the bus.
void CIspHWRegConfigTq11::DumpSectionRegister(std::uint32_t section) {
  constexpr std::uint32_t kRegistersDumped = 20;
  const sIspSectionDesc& description = IspRegMap::Section(section);
  std::uint32_t count = 0, value = 0;
  for (const sIspRegRange& segment : description.segments) {
    for (std::uint32_t offset = segment.first; offset < segment.End(); offset += 4) {
      ReadRegValue(offset, value);
      KS_delay(0, kDumpPause);
      if (++count == kRegistersDumped) return;
    }
  }
  for (const std::uint8_t table : description.tables) DumpTableRegister(table);
}

void CIspHWRegConfigTq11::DumpTableRegister(std::uint32_t table) {
  const sIspTableDesc& description = TableDesc(table);
  const std::uint32_t reads = (description.entries * description.components + 3u) / 4;
  for (std::uint32_t component = 0; component < description.components; ++component) {
    WriteRegValue(description.window, ControlWord(description, component));
    for (std::uint32_t i = 0, value = 0; i < reads; ++i) {
      ReadRegValue(description.DataPort(), value);
      KS_delay(0, kDumpPause);
    }
  }
}

bool CIspHWRegConfigTq11::CmpTableFrom(CIspHWRegConfig* other, std::uint32_t table) {
  const sIspTableDesc& description = TableDesc(table);
  bool equal = true;
  for (std::uint32_t component = 0; component < description.components; ++component)
    for (std::uint32_t i = 0; i < description.entries; ++i)
      equal &= Matches(TableEntryRead(table, component, i), Image(other).TableEntryRead(table, component, i));
  return equal;
}

bool CIspHWRegConfigTq11::CmpSegmentFrom(CIspHWRegConfig* other, std::uint32_t block) {
  FFW_ASSERT(block < IspRegMap::Blocks().size());
  if (isBank_ || other->IsBank()) return true;
  const sIspRegRange range = IspRegMap::Blocks()[block].range;
  bool equal = true;
  for (std::uint32_t offset = range.first; offset < range.End(); offset += 4)
    equal &= Matches(Register(offset), Image(other).Register(offset));
  return equal;
}

bool CIspHWRegConfigTq11::CmpSectionFrom(CIspHWRegConfig* other, std::uint32_t section, bool withResultTables) {
  bool equal = true;
  for (std::uint32_t block = 0; block < IspRegMap::Blocks().size(); ++block)
    if (IspRegMap::Blocks()[block].section == section) equal &= CmpSegmentFrom(other, block);
  for (const std::uint8_t table : IspRegMap::Section(section).tables)
    if (withResultTables || !TableDesc(table).result) equal &= CmpTableFrom(other, table);
  return equal;
}

void CIspHWRegConfigTq11::CheckTableInfo() {
  for (std::uint32_t table = 0; table < kIspTables; ++table) {
    if (kIspTableMap[table].result) continue;
    for (std::uint32_t component = 0; component < kIspTableMap[table].components; ++component)
      TableCheck(table, component);
    if (isBank_) tables_[table].version = VersionTake();  // the next commit must restore it
  }
}

// Fills one component through its window and reads it back, then again with one entry too many, which must wrap around
// to entry 0.
void CIspHWRegConfigTq11::TableCheck(std::uint32_t table, std::uint32_t component) {
  constexpr std::uint32_t kExtraEntry = 165;
  const sIspTableDesc& description = kIspTableMap[table];
  const auto pattern = [](std::uint32_t i) { return i * i & 255; };
  for (const bool extra : {false, true}) {
    WriteRegValue(description.window, ControlWord(description, component));
    for (std::uint32_t i = 0; i < description.entries; ++i) WriteRegValue(description.DataPort(), pattern(i));
    if (extra) WriteRegValue(description.DataPort(), kExtraEntry);

    WriteRegValue(description.window, ControlWord(description, component));
    for (std::uint32_t i = 0, value = 0; i < description.entries; ++i) {
      ReadRegValue(description.DataPort(), value);
      const std::uint32_t expected = extra && i == 0 ? kExtraEntry : pattern(i);
      if (value == expected) continue;
      if (extra)
        CLogger::Log("Extra : table %d Comp %d item %d (0x%x 0x%x)\n", table, component, i, value, expected);
      else
        CLogger::Log("table %d comp %d item %d (0x%x 0x%x)\n", table, component, i, value, expected);
      KS_delay(0, kDumpPause);
    }
  }
}
