/*
 * Answers bus accesses to one register bank, where most offsets are plain words and some are data
 * ports of tables. portOf_ tells the two apart for each word. For a port, the table's window
 * register selects component and entry, and the access itself may move the entry on, so software
 * sets the window first and then streams values. The models go through word and table, which leave
 * the window as it is.
 */
#include "standins/camhw/isp/TableMemory.h"

#include <algorithm>
#include <utility>

using namespace IspTableWindow;

namespace camhw {
namespace {

constexpr sIspRegRange kProcessingBlocks = {0x3'0000, 0x4'8000};  // without their DMAs

// The sensor interfaces and the statistics units have resets of their own.
bool isProcessing(std::uint32_t section) {
  using namespace IspSection;
  return section > SensorOutput3 && section != Stats0FrontEnd && section != Stats1FrontEnd &&
         section != Stats0BackEnd && section != Stats1BackEnd;
}

}  // namespace

TableMemory::TableMemory(machine::Machine& machine, unsigned bank)
    : words_(kIspBankBytes / 4), portOf_(kIspBankBytes / 4, kPlainRegister) {
  for (std::uint8_t i = 0; i < kIspTables; ++i) {
    portOf_[kIspTableMap[i].DataPort() / 4] = i;
    tables_[i].resize(kIspTableMap[i].Bytes() / 4);
  }
  machine.bus.attach(IspBankAddress(bank), kIspBankBytes, *this);
}

// The ranges must not overlap, since a word that is exchanged twice would be back in its own bank.
// Swapping a table exchanges the vectors' storage, so a span taken before this belongs to the
// other bank afterwards.
void TableMemory::lose(TableMemory& bank, TableMemory& other) {
  const auto exchange = [&](sIspRegRange range) {
    const auto first = bank.words_.begin() + range.first / 4;
    std::swap_ranges(first, first + range.bytes / 4, other.words_.begin() + range.first / 4);
  };
  exchange(kProcessingBlocks);
  for (const sIspDmaDesc& dma : kIspDmaMap)
    if (isProcessing(dma.section)) exchange({dma.offset, dma.bytes});
  for (unsigned i = 0; i < kIspTables; ++i)
    if (isProcessing(kIspTableMap[i].section)) std::swap(bank.tables_[i], other.tables_[i]);
}

std::span<std::uint32_t> TableMemory::table(unsigned table, unsigned component) {
  const unsigned entries = kIspTableMap[table].entries;
  return std::span(tables_[table]).subspan(component * entries, entries);
}

// The entry that an access of the data port reaches. The window moves on if it is set to.
unsigned TableMemory::nextIndex(unsigned table) {
  // An index beyond the table counts as 0, and the last entry wraps: with 4 entries, an access at
  // 3 returns 3 and leaves 0. Reads and writes share this index, and so do all components.
  const sIspTableDesc& description = kIspTableMap[table];
  std::uint32_t& control = word(description.window);
  const unsigned index = kIndex.Get(control) < description.entries ? kIndex.Get(control) : 0;
  if (kIncrement.Get(control)) control = kIndex.With(control, index + 1 < description.entries ? index + 1 : 0);
  return index;
}

std::uint64_t TableMemory::read(std::uint64_t offset, unsigned) {
  const unsigned number = portOf_[offset / 4];
  if (number == kPlainRegister) return words_[offset / 4];
  // Selections count from 1. Selection 2 reads component 1, while 0 or a number beyond the last
  // component reads component 0.
  const unsigned select = kComponent.Get(word(kIspTableMap[number].window));
  return table(number, select && select <= kIspTableMap[number].components ? select - 1 : 0)[nextIndex(number)];
}

void TableMemory::write(std::uint64_t offset, unsigned, std::uint64_t wide) {
  const auto value = static_cast<std::uint32_t>(wide);
  const unsigned number = portOf_[offset / 4];
  if (number == kPlainRegister) {
    words_[offset / 4] = value;
    return;
  }
  const unsigned components = kIspTableMap[number].components;
  const unsigned select = kComponent.Get(word(kIspTableMap[number].window));
  const unsigned index = nextIndex(number);
  // Selection 0 writes all components at once, and a table with a single component ignores the
  // selection. A selection beyond the last component stores nothing, but the index has moved on
  // all the same.
  for (unsigned component = 0; component < components; ++component)
    if (components == 1 || select == 0 || select == component + 1) table(number, component)[index] = value;
}

}  // namespace camhw
