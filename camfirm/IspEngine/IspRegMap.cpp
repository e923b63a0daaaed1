#include "camfirm/IspEngine/IspRegMap.h"

#include <algorithm>
#include <array>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

// The groups, the tables and the DMA ports are written out. Blocks and sections are derived from them at compile time.

namespace {

using namespace IspSection;

constexpr char kLogSource[] = "IspEngine/IspRegMap";

constexpr sIspRegGroupDesc kGroups[kIspRegGroups] = {
    {TopLevel, {{0x0'0000, 0x5EC}}},
    {SensorInterface0, {{0x0'8000, 0x74}, {0x0'C000, 0x158}, {0x7'85F8, 0xC0}}},
    {SensorOutput0, {{0x7'86B8, 0x1C}}},
    {SensorInterface1, {{0x0'8074, 0x74}, {0x1'0000, 0x158}, {0x7'86D4, 0xC0}}},
    {SensorOutput1, {{0x7'8794, 0x1C}}},
    {SensorInterface2, {{0x0'80E8, 0x74}, {0x1'4000, 0x158}, {0x7'87B0, 0xC0}}},
    {SensorOutput2, {{0x7'8870, 0x1C}}},
    {SensorInterface3, {{0x0'815C, 0x74}, {0x1'8000, 0x158}, {0x7'888C, 0xC0}}},
    {SensorOutput3, {{0x7'894C, 0x1C}}},
    {RawInput0, {{0x7'80E8, 0x48}}},
    {RawInput1, {{0x7'8130, 0x48}}},
    {RawInput2, {{0x7'8178, 0x24}}},
    {RawInput3, {{0x7'819C, 0x24}}},
    {BayerInput0, {{0x7'8000, 0x24}}},
    {BayerInput1, {{0x7'8024, 0x24}}},
    {RawScale0, {{0x3'0000, 0xEC}, {0x3'01FC, 0x8D0}, {0x7'8360, 0x40}, {0x7'8E28, 0xF0}}},
    {RawScale1, {{0x3'4000, 0xACC}, {0x7'83A0, 0x40}, {0x7'8F18, 0xF0}}},
    {RawMerge, {{0x0'05EC, 0x48}}},
    {Stats0FrontEnd,
     {{0x7'8968, 0xEC}, {0x1'C000, 0x660}, {0x1'C680, 0x658}, {0x7'8B48, 0x4}, {0x7'8B88, 0x20}, {0x7'81C0, 0x5C}}},
    {Stats1FrontEnd,
     {{0x7'8BC8, 0xEC}, {0x2'8000, 0x660}, {0x2'8680, 0x658}, {0x7'8DA8, 0x4}, {0x7'8DE8, 0x20}, {0x7'8290, 0x5C}}},
    {Bayer, {{0x3'8000, 0x6C4}, {0x7'83E0, 0x48}, {0x7'9008, 0x84}}},
    {Rsm, {{0x3'C000, 0xD6C}, {0x7'C000, 0x6C}, {0x7'C470, 0x78}}},
    {Noise, {{0x4'0000, 0x714}, {0x7'C06C, 0xB4}, {0x7'C4E8, 0x100}}},
    {MultiScaleAnalysis, {{0x4'4000, 0x490}, {0x7'C134, 0x24}, {0x7'C5E8, 0x134}}},
    {MultiScaleSynthesis, {{0x4'8000, 0x38}, {0x7'C158, 0x130}, {0x7'C71C, 0x34}}},
    {Color, {{0x5'0000, 0x5D8}, {0x5'4000, 0x274}, {0x7'C37C, 0xAC}, {0x7'C868, 0x40}, {0x7'C8C0, 0x118}}},
    {Bes, {{0x4'C000, 0x4F4}, {0x7'C288, 0xF4}, {0x7'C750, 0x118}}},
    {AuxScaler, {{0x5'8000, 0x53C}, {0x7'C9D8, 0x2B8}}},
    {FaceDetection, {{0x7'0000, 0x18}, {0x7'C120, 0x14}}},
    {VisionPipe0, {{0x5'C000, 0x408}, {0x7'8428, 0x40}, {0x7'908C, 0x34}}},
    {VisionPipe1, {{0x6'0000, 0x408}, {0x7'8468, 0x40}, {0x7'90C0, 0x34}}},
    {KeyDetection, {{0x6'4000, 0x14C}, {0x7'84A8, 0x24}, {0x7'90F4, 0xEC}}},
    {KeyDescriptor, {{0x6'8000, 0x9C}, {0x7'84CC, 0x40}, {0x7'91E0, 0x88}}},
    {KeyPatch, {{0x6'C000, 0xC0}, {0x7'850C, 0x80}, {0x7'9268, 0x60}}},
    {CvPipe0, {{0x2'4000, 0x128}, {0x7'8240, 0x50}, {0x7'8B14, 0x34}}},
    {CvPipe1, {{0x2'E1C0, 0x128}, {0x7'8310, 0x50}, {0x7'8D74, 0x34}}},
    {KeyMatch, {{0x7'4000, 0x34}, {0x7'858C, 0x38}, {0x7'92C8, 0x44}}},
    {HueMap, {{0x0'4000, 0x74}, {0x7'8048, 0xA0}, {0x7'85C4, 0x34}}},
    {Empty, {}},
    {RawScale0, {{0x3'00EC, 0x110}}},
    {Stats0BackEnd,
     {{0x7'8A54, 0xC0}, {0x2'0000, 0x894}, {0x2'0A00, 0x480}, {0x2'1000, 0x11C0}, {0x7'8B68, 0x20}, {0x7'821C, 0x24}}},
    {Stats1BackEnd,
     {{0x7'8CB4, 0xC0}, {0x2'C000, 0x894}, {0x2'CA00, 0x480}, {0x2'D000, 0x11C0}, {0x7'8DC8, 0x20}, {0x7'82EC, 0x24}}},
    {PyramidInput, {{0x7'C428, 0x48}}},
};

// From here on the bank holds the DMA ports.
constexpr std::uint32_t kDmaArea = 0x7'8000;

constexpr sIspRegBlockDesc kOtherBlocks[] = {
    // Committed with their section, but in none of its groups.
    {SensorOutput0, {0x1'8158, 0x9C}},
    {SensorOutput1, {0x1'81F4, 0x9C}},
    {SensorOutput2, {0x1'8290, 0x9C}},
    {SensorOutput3, {0x1'832C, 0x9C}},
    {Stats0FrontEnd, {0x1'C660, 0x20}},
    {Stats1FrontEnd, {0x2'8660, 0x20}},
    {Stats0BackEnd, {0x2'0894, 0x16C}},
    {Stats0BackEnd, {0x2'0E80, 0x180}},
    {Stats1BackEnd, {0x2'C894, 0x16C}},
    {Stats1BackEnd, {0x2'CE80, 0x180}},
    // In the DMA area, but no part of a port.
    {KeyDescriptor, {0x7'84F8, 0x14}},
    {KeyPatch, {0x7'8538, 0x14}},
    {KeyPatch, {0x7'8578, 0x14}},
    {KeyMatch, {0x7'85B0, 0x14}},
    {Stats0FrontEnd, {0x7'8B48, 0x4}},
    {Stats0BackEnd, {0x7'8B68, 0x14}},
    {Stats0FrontEnd, {0x7'8B88, 0x20}},
    {Stats1FrontEnd, {0x7'8DA8, 0x4}},
    {Stats1BackEnd, {0x7'8DC8, 0x14}},
    {Stats1FrontEnd, {0x7'8DE8, 0x20}},
    {FaceDetection, {0x7'C120, 0x14}},
    {Color, {0x7'C8A0, 0x8}},
};

constexpr struct {
  std::uint8_t section;
  BoundedList<std::uint8_t, 2> indices;
} kSectionPipeSels[] = {
    {SensorOutput0, {2}},       {SensorOutput1, {3}},   {SensorOutput2, {4}}, {SensorOutput3, {5}},
    {RawScale0, {6}},           {RawScale1, {7}},       {RawMerge, {0, 0}},   {Stats0FrontEnd, {16}},
    {Stats1FrontEnd, {17}},     {Bayer, {8}},           {Rsm, {9}},           {Noise, {10}},
    {MultiScaleAnalysis, {11}}, {Color, {12, 13}},      {Bes, {15}},          {AuxScaler, {14}},
    {VisionPipe0, {18, 0}},     {VisionPipe1, {19, 1}}, {KeyDetection, {20}}, {KeyDescriptor, {21}},
    {KeyPatch, {0, 0}},         {CvPipe0, {24}},        {CvPipe1, {25}},      {HueMap, {0, 0}},
    {Stats0BackEnd, {26}},      {Stats1BackEnd, {27}},
};

// The groups that the firmware reads; the hardware has more. The results of a statistics unit's back end are read with
// its front end.
constexpr sIspResultGroupDesc kResultGroups[] = {
    {TopLevel, {0x348, 0x8}},
    {SensorInterface0, {0x8034, 0x30}},
    {SensorOutput0, {0x7'86B8, 0x1C}},
    {SensorInterface1, {0x80A8, 0x30}},
    {SensorOutput1, {0x7'8794, 0x1C}},
    {SensorInterface2, {0x811C, 0x30}},
    {SensorOutput2, {0x7'8870, 0x1C}},
    {SensorInterface3, {0x8190, 0x30}},
    {SensorOutput3, {0x7'894C, 0x1C}},
    {RawInput0, {0x7'80E8, 0x48}},
    {RawInput1, {0x7'8130, 0x48}},
    {RawScale0, {0x3'08F8, 0x4}},  // how many defects it has corrected
    {RawScale1, {0x3'48F8, 0x4}},
    {Stats0FrontEnd, {0x1'C1C0, 0x10}},
    {Stats0FrontEnd, {0x2'0A00, 0x480}},
    {Stats0FrontEnd, {0x2'1000, 0x10C0}},
    {Stats1FrontEnd, {0x2'81C0, 0x10}},
    {Stats1FrontEnd, {0x2'CA00, 0x480}},
    {Stats1FrontEnd, {0x2'D000, 0x10C0}},
    {FaceDetection, {0x7'0014, 0x4}},
    {FaceDetection, {0x7'C124, 0x10}},
    {VisionPipe0, {0x5'C3EC, 0x18}},
    {VisionPipe1, {0x6'03EC, 0x18}},
    {KeyDetection, {0x6'4000, 0x14C}},
    {KeyPatch, {0x6'C000, 0xC0}},
    {CvPipe0, {0x2'4000, 0x128}},
    {CvPipe1, {0x2'E1C0, 0x128}},
};

constexpr auto kBlocks = [] {
  BoundedList<sIspRegBlockDesc, 288> blocks;
  for (const sIspRegGroupDesc& group : kGroups)
    for (const sIspRegRange& segment : group.segments)
      if (segment.first < kDmaArea) blocks.Add({group.section, segment});
  for (const sIspRegBlockDesc& block : kOtherBlocks) blocks.Add(block);
  for (const sIspDmaDesc& dma : kIspDmaMap) blocks.Add({dma.section, {dma.offset, dma.bytes}, true});
  std::ranges::sort(blocks, {}, [](const sIspRegBlockDesc& block) { return block.range.first; });
  return blocks;
}();

// The tables in ascending order of their windows.
constexpr auto kTables = [] {
  std::array<std::uint8_t, kIspTables> tables{};
  for (std::uint8_t i = 0; i < kIspTables; ++i) tables[i] = i;
  std::ranges::sort(tables, {}, [](std::uint8_t table) { return kIspTableMap[table].window; });
  return tables;
}();

// Where the search for a register begins. Most pages lie within one section and have no table, so they need none.
struct Page {
  std::uint16_t block;    // the first that ends behind the page's start
  std::uint8_t table;     // likewise, as an index into kTables
  std::uint8_t tableEnd;  // the first table behind the page
  std::uint32_t section;  // that of the whole page, or kSeveralSections
};
constexpr std::uint32_t kPageBytes = 256, kSeveralSections = kNoSection - 1;

constexpr std::uint32_t SectionOfPage(std::uint16_t block, sIspRegRange page) {
  const std::uint32_t section = kBlocks[block].section;
  for (std::uint32_t covered = page.first; covered < page.End(); covered = kBlocks[block++].range.End())
    if (block == kBlocks.size() || kBlocks[block].range.first > covered || kBlocks[block].section != section)
      return kSeveralSections;
  return section;
}

constexpr auto kPages = [] {
  std::array<Page, kIspBankBytes / kPageBytes> pages{};
  std::uint16_t block = 0;
  std::uint8_t table = 0;
  for (std::uint32_t i = 0; i < pages.size(); ++i) {
    const sIspRegRange range = {i * kPageBytes, kPageBytes};
    while (block < kBlocks.size() && kBlocks[block].range.End() <= range.first) ++block;
    while (table < kIspTables && kIspTableMap[kTables[table]].DataPort() < range.first) ++table;
    std::uint8_t end = table;
    while (end < kIspTables && kIspTableMap[kTables[end]].window < range.End()) ++end;
    pages[i] = {block, table, end, block < kBlocks.size() ? SectionOfPage(block, range) : kNoSection};
  }
  return pages;
}();

constexpr SegmentList Without(const SegmentList& segments, sIspRegRange hole) {
  SegmentList rest;
  for (const sIspRegRange& segment : segments) {
    if (segment.End() <= hole.first || segment.first >= hole.End()) {
      rest.Add(segment);
      continue;
    }
    if (segment.first < hole.first) rest.Add({segment.first, hole.first - segment.first});
    if (segment.End() > hole.End()) rest.Add({hole.End(), segment.End() - hole.End()});
  }
  return rest;
}

constexpr auto kSections = [] {
  std::array<sIspSectionDesc, kIspSections> sections{};
  for (std::uint8_t i = 0; i < kIspRegGroups; ++i)
    if (!kGroups[i].segments.empty()) sections[kGroups[i].section].groups.Add(i);
  for (std::uint8_t i = 0; i < kIspTables; ++i) sections[kIspTableMap[i].section].tables.Add(i);
  for (const std::uint8_t section : {Stats0BackEnd, Stats1BackEnd}) {  // their gamma table is written last
    auto& tables = sections[section].tables;
    std::rotate(tables.begin(), tables.begin() + 1, tables.end());
  }
  for (const auto& row : kSectionPipeSels) sections[row.section].pipeSels = row.indices;

  // Reading a table's data port would only move its window on.
  for (const sIspResultGroupDesc& group : kResultGroups) {
    std::uint32_t first = group.range.first;
    for (const std::uint8_t table : kTables) {
      const std::uint32_t window = kIspTableMap[table].window;
      if (!group.range.Contains(window)) continue;
      if (first < window) sections[group.section].results.Add({first, window - first});
      first = kIspTableMap[table].DataPort() + 4;
    }
    if (first < group.range.End()) sections[group.section].results.Add({first, group.range.End() - first});
  }

  for (const sIspRegBlockDesc& block : kBlocks) {
    SegmentList& segments = sections[block.section].segments;
    if (!segments.empty() && segments[segments.size() - 1].End() == block.range.first)
      segments[segments.size() - 1].bytes += block.range.bytes;
    else
      segments.Add(block.range);
  }
  for (sIspSectionDesc& section : sections) {
    section.pioSegments = Without(section.segments, kCriticalPathRegisters);
    for (const std::uint32_t control : kCriticalRegisters)
      section.pioSegments = Without(section.pioSegments, {control + 12, 20});
  }
  return sections;
}();

}  // namespace

const sIspSectionDesc& IspRegMap::Section(std::uint32_t section) {
  FFW_ASSERT(section < kIspSections);
  return kSections[section];
}

const sIspRegGroupDesc& IspRegMap::Group(std::uint32_t group) {
  FFW_ASSERT(group < kIspRegGroups);
  return kGroups[group];
}

std::span<const sIspRegBlockDesc> IspRegMap::Blocks() { return {kBlocks.begin(), kBlocks.end()}; }

std::uint32_t IspRegMap::SectionOf(std::uint32_t offset) {
  if (offset >= kIspBankBytes) return kNoSection;
  const Page& page = kPages[offset / kPageBytes];
  if (page.section != kSeveralSections) return page.section;
  const sIspRegBlockDesc* block = kBlocks.begin() + page.block;
  while (block != kBlocks.end() && block->range.End() <= offset) ++block;
  return block != kBlocks.end() && block->range.Contains(offset) ? block->section : kNoSection;
}

std::uint32_t IspRegMap::TableAt(std::uint32_t offset) {
  if (offset >= kIspBankBytes) return kIspTables;
  const Page& page = kPages[offset / kPageBytes];
  for (std::uint32_t i = page.table; i < page.tableEnd; ++i) {
    const sIspTableDesc& table = kIspTableMap[kTables[i]];
    if (offset == table.window || offset == table.DataPort()) return kTables[i];
  }
  return kIspTables;
}
