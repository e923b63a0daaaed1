#include "camfirm/drivers/FE/FEStatsImage.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"
#include "hardware/Hw.h"

using namespace StatsRegisters;

namespace {

struct Table {
  std::uint32_t port;
  std::uint32_t first;  // component in the image
  std::uint32_t components;
};
constexpr Table kTables[] = {
    {kLinearisationPort, 0, 4}, {kGammaPort, 4, 1}, {kAfLutPort, 5, 1}, {kLocalGainPort, 6, 1}};

const Table& TableAt(std::uint32_t port) { return *std::ranges::find(kTables, port, &Table::port); }

std::uint64_t UnitAddress(std::uint32_t unit, std::uint32_t bank) { return IspBankAddress(bank) + kUnit[unit]; }

// The front part and the back part of a unit are sections of their own.
std::uint32_t* SectionVersion(std::uint32_t unit, std::uint32_t bank, std::uint32_t section) {
  return CIspHWRegConfigTq11::BankSectionVersion(UnitAddress(unit, bank) + section * kBackFrameSize);
}

}  // namespace

// Without the ports of the tables, the registers that the hardware writes, and the phase-pixel block, which each frame
// sets up anew.
constexpr FEStatsImage::Registers FEStatsImage::kSetUp = [] {
  Registers all;
  const auto add = [&all](std::uint32_t first, std::uint32_t last) {
    for (std::uint32_t i = first / 4; i <= last / 4; ++i) all.bits[i / 64] |= std::uint64_t{1} << i % 64;
  };
  for (std::uint32_t control : {kLinearisationControl, kDefectControl, kShading, kAfInput}) add(control, control);
  for (std::uint32_t stage : {kBlackLevel, kAfInverseBlackLevel, kInverseBlackLevel}) {
    add(stage, stage);
    add(stage + GocRegisters::kRegionStart, stage + GocRegisters::kHighClip + 12);
  }
  add(kShading + LscRegisters::kRegionStart, kShading + LscRegisters::kOffsetY);
  add(kFrameSize, kFirstPixel);
  add(kDecimationControl, kDecimationRegion + 8);
  add(kBackFrameSize, kBackFirstPixel);
  add(kCcm, kGammaControl);
  add(kCscControl, kColorHistPanY);
  add(kFilterControl, kAfLutControl);
  add(kAfHorizontal, kHist0.region + 4);
  add(kHist0B.control, kHist0B.region + 4);
  add(kAfHorizontalClips, kLocalAfter + 8);
  add(kLocalLumaWeights, kLocalLumaWeights + 8);
  add(kThumbnailControl, kLocalHistBlock);
  return all;
}();

std::uint32_t RegisterBlock::ImageRead(std::uint32_t offset) const {
  return image->Register(image->OffsetOf(base + offset));
}
void RegisterBlock::ImageWrite(std::uint32_t offset, std::uint32_t value) const {
  image->RegisterStore(image->OffsetOf(base + offset), value);
}

void FEStatsImage::TableWrite(std::uint32_t port, std::uint32_t component, std::uint32_t start,
                              std::span<const std::uint32_t> data) {
  const Table& table = TableAt(port);
  const auto entries = data.first(std::min<std::size_t>(data.size(), kEntries - std::min(start, kEntries)));
  for (std::uint32_t i = 0; i < table.components; ++i) {
    std::uint32_t* stored = tables_[table.first + i] + start;
    if ((component && component != i + 1) || std::ranges::equal(entries, std::span(stored, entries.size()))) continue;
    std::ranges::copy(entries, stored);
    for (Pending& bank : pending_) bank.components |= 1u << (table.first + i);
  }
}

void FEStatsImage::TableRead(std::uint32_t port, std::uint32_t component, std::uint32_t start,
                             std::span<std::uint32_t> data) const {
  const Table& table = TableAt(port);
  const std::uint32_t* stored = tables_[table.first + (component && component <= table.components ? component - 1 : 0)];
  for (std::uint32_t i = 0; i < data.size() && start + i < kEntries; ++i) data[i] = kWideValue.Of(stored[start + i]);
}

bool FEStatsImage::IsShown(std::uint32_t bank) const {
  for (std::uint32_t section = 0; section < kSections; ++section) {
    const std::uint32_t* version = SectionVersion(unit_, bank, section);
    if (!version || *version != pending_[bank].versions[section]) return false;
  }
  return true;
}

void FEStatsImage::Forget(std::uint32_t unit, std::uint32_t bank) {
  for (std::uint32_t section = 0; section < kSections; ++section)
    if (std::uint32_t* version = SectionVersion(unit, bank, section)) *version = CIspHWRegConfigTq11::VersionTake();
}

void FEStatsImage::Show(std::uint32_t bank) {
  Pending& pending = pending_[bank];
  if (!IsShown(bank)) {
    Forget(unit_, bank);
    for (std::uint32_t section = 0; section < kSections; ++section)
      if (const std::uint32_t* version = SectionVersion(unit_, bank, section)) pending.versions[section] = *version;
    pending.registers = kSetUp;
    pending.components = (1u << kComponents) - 1;
  }
  const std::uint64_t unit = UnitAddress(unit_, bank);
  TablesShow(unit, std::exchange(pending.components, 0));
  for (std::uint32_t i = 0; i < std::size(pending.registers.bits); ++i) {
    for (std::uint64_t rest = std::exchange(pending.registers.bits[i], 0); rest; rest &= rest - 1) {
      const std::uint32_t word = 64 * i + std::countr_zero(rest);
      HwWrite32(unit + 4 * word, words_[word]);
    }
  }
}

void FEStatsImage::TablesShow(std::uint64_t unit, std::uint32_t pending) const {
  const auto write = [&](const Table& table, std::uint32_t select, std::uint32_t component) {
    HwWrite32(unit + table.port, IspTableWindow::kIncrement.Mask() | IspTableWindow::kComponent.Of(select));
    for (std::uint32_t entry : tables_[component]) HwWrite32(unit + table.port + 4, kWideValue.Of(entry));
  };
  for (const Table& table : kTables) {
    const std::span components(tables_ + table.first, table.components);
    const std::uint32_t all = ((1u << table.components) - 1) << table.first;
    const auto isLikeFirst = [&](const auto& each) { return std::ranges::equal(each, components[0]); };
    if (!(pending & all)) continue;
    if (std::ranges::all_of(components.subspan(1), isLikeFirst)) {
      write(table, 0, table.first);
      continue;
    }
    for (std::uint32_t i = 0; i < table.components; ++i)
      if (pending >> (table.first + i) & 1) write(table, i + 1, table.first + i);
  }
}
