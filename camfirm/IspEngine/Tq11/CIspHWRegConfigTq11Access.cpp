// Reading and writing registers and tables.
#include <algorithm>
#include <cstring>
#include <functional>
#include <iterator>
#include <ranges>
#include <utility>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/drivers/FE/TopLevelRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace IspTableWindow;

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspHWRegConfigTq11";

// Registers are 32 bits wide, so an offset counts only if it lies inside one bank and is a
// multiple of 4.
constexpr bool IsRegister(std::uint32_t offset) { return offset < kIspBankBytes && offset % 4 == 0; }

// The components, counted from 0, that a component select stands for. Empty if the table has no such component.
struct Components {
  // A half-open range: `first` is included, `end` is not. Callers recognise a missing component by
  // an `end` of 0.
  std::uint32_t first;
  std::uint32_t end;
};
// A select counts from 1, and 0 means all components. With three components, 0 gives {0, 3}, 2
// gives {1, 2} and 4 gives {0, 0}. A table with a single component ignores the select and gives
// {0, 1}.
Components Selected(const sIspTableDesc& table, std::uint32_t select) {
  if (select == 0 || table.components == 1) return {0, table.components};
  return select <= table.components ? Components{select - 1, select} : Components{0, 0};
}

// Without an early end, so that the compiler compares several entries at a time.
template <typename Element>
bool IsEqual(const Element* data, const std::uint32_t* entries, std::uint32_t count) {
  // Collects the differing bits of all entries. Narrow elements are widened with zeros, so an
  // entry with bits above the element's width counts as different. A count of 0 compares as equal.
  std::uint32_t difference = 0;
  for (std::uint32_t i = 0; i < count; ++i) difference |= data[i] ^ entries[i];
  return difference == 0;
}

}  // namespace

// Registers

std::uint32_t* CIspHWRegConfigTq11::RegisterWindow(std::uint32_t offset) const {
  // The result points straight into the image's memory, so the image must have a register space of
  // its own.
  FFW_ASSERT(spaceBuffer_ && IsRegister(offset));
  return reinterpret_cast<std::uint32_t*>(space_ + offset);
}

std::uint32_t CIspHWRegConfigTq11::Load(std::uint32_t offset) const {
  return isBank_ ? HwRead32(space_ + offset) : Register(offset);
}

// The raw write: it neither marks registers as dirty nor treats a table window specially. Table
// code uses it to set the window registers without setting off another data port write.
void CIspHWRegConfigTq11::Store(std::uint32_t offset, std::uint32_t value) {
  if (isBank_)
    HwWrite32(space_ + offset, value);
  else
    *RegisterWindow(offset) = value;
}

// Most registers get the same value for every frame. A selection may differ from its register.
void CIspHWRegConfigTq11::RegisterStore(std::uint32_t offset, std::uint32_t value) {
  // Up to kLastPipeSel the comparison is skipped, because PipeSelSet and CopySectionFrom change
  // pipeSels_ without touching the register. An equal register therefore doesn't prove that the
  // selection is equal.
  if (offset <= kLastPipeSel || Register(offset) != value) WriteRegValue(offset, value);
}

void CIspHWRegConfigTq11::WriteRegValue(std::uint32_t offset, std::uint32_t value) {
  // Offsets outside the bank or not aligned to 4 are dropped silently.
  if (!IsRegister(offset)) return;
  if (isBank_) return Store(offset, value);

  // In a shadow image the table windows are emulated. A write to the data port goes into the
  // table's buffer, and a write to the control word sets the index, increment and component for
  // the accesses that follow.
  const std::uint32_t table = IspRegMap::TableAt(offset);
  if (table != kIspTables) {
    if (offset == kIspTableMap[table].DataPort()) return DataPortWrite(table, value);
    tables_[table].control = value & (kIndex.Mask() | kIncrement.Mask() | kComponent.Mask());
    return;
  }

  // A selection is kept twice, in pipeSels_ and in the register below. WritePipeSelToHW later
  // takes it from pipeSels_.
  if (offset <= kLastPipeSel && offset != IspTopLevel::kIdentity) {
    const std::uint32_t* pipeSel = std::ranges::find(kPipeSelOffsets, offset);
    if (pipeSel != std::end(kPipeSelOffsets)) pipeSels_[pipeSel - kPipeSelOffsets] = value;
  }
  std::uint32_t& stored = *RegisterWindow(offset);
  // Writing the value that is already there leaves the dirty range alone, so the group keeps its
  // version and isn't copied again.
  if (std::exchange(stored, value) == value) return;
  if (const std::uint32_t section = IspRegMap::SectionOf(offset); section != kNoSection)
    DirtyRangeWiden(section, offset);
}

// Reading the data port of a shadow image moves its index on, so two reads in a row return
// neighbouring entries. An invalid offset reads as 0.
void CIspHWRegConfigTq11::ReadRegValue(std::uint32_t offset, std::uint32_t& value) {
  const std::uint32_t table = isBank_ ? kIspTables : IspRegMap::TableAt(offset);
  if (table == kIspTables)
    value = IsRegister(offset) ? Load(offset) : 0;
  else
    value = offset == kIspTableMap[table].window ? tables_[table].control : DataPortRead(table);
}

bool CIspHWRegConfigTq11::IsMemConfigReg(std::uint32_t offset) {
  // True for the control word of a table window, but not for its data port.
  const std::uint32_t table = IspRegMap::TableAt(offset);
  return table != kIspTables && offset == kIspTableMap[table].window;
}

void CIspHWRegConfigTq11::LoadRegisterSettings(const std::uint32_t* offsetValuePairs, std::uint32_t bytes) {
  // A pair takes 8 bytes, and an incomplete pair at the end is ignored: 20 bytes give two pairs.
  // The order matters, since a control word decides where the data port writes after it go.
  for (std::uint32_t i = 0; i < bytes / 8; ++i) WriteRegValue(offsetValuePairs[2 * i], offsetValuePairs[2 * i + 1]);
}

std::uint32_t CIspHWRegConfigTq11::PipeSelGet(std::uint32_t index) const {
  FFW_ASSERT(index < kPipeSels);
  return pipeSels_[index];
}

// Changes the selection only. The register keeps its old value.
void CIspHWRegConfigTq11::PipeSelSet(std::uint32_t index, std::uint32_t value) {
  FFW_ASSERT(index < kPipeSels);
  pipeSels_[index] = value;
}

// Versions

void CIspHWRegConfigTq11::DirtyRangeWiden(std::uint32_t section, std::uint32_t offset) {
  FFW_ASSERT(section < kIspSections);
  // One range covers all writes to the section. Writes at 0x100 and 0x180 also mark what lies
  // between them, which may give an untouched group a new version and cost a needless copy, but
  // never hides a change.
  sections_[section].dirtyLow = std::min(sections_[section].dirtyLow, offset);
  sections_[section].dirtyHigh = std::max(sections_[section].dirtyHigh, offset);
}

// Turns the dirty range into new group versions. It has to run before group versions are compared,
// as GroupsCopy does, or recent writes would go unnoticed.
void CIspHWRegConfigTq11::UpdatePartVer(std::uint32_t section) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  Section& state = sections_[section];
  // An upper end below the lower one means that nothing was written since the last call.
  if (state.dirtyHigh < state.dirtyLow) return;
  const auto isDirty = [&](sIspRegRange range) {
    // Tests for overlap. Writes from 0x40 to 0x48 touch a segment that starts at 0x48, but not one
    // that ends at 0x40.
    return state.dirtyHigh >= range.first && state.dirtyLow < range.End();
  };
  for (const std::uint8_t group : description.groups)
    if (std::ranges::any_of(IspRegMap::Group(group).segments, isDirty)) groupVersions_[group] = VersionTake();
  // Keeps the section's version and puts the dirty range back to its initial state.
  state = {state.version};
}

void CIspHWRegConfigTq11::SectionForget(std::uint32_t section) {
  // With new versions the tables no longer match those of any source, so the next SectionCommit
  // sends them again, except for result tables.
  sections_[section].version = VersionTake();
  for (const std::uint8_t table : IspRegMap::Section(section).tables) tables_[table].version = VersionTake();
}

// Null without an engine.
CIspHWRegConfigTq11* CIspHWRegConfigTq11::BankAt(std::uint64_t address) {
  // An address below the base wraps around to a huge number and so fails the range check, just
  // like one behind the last bank.
  const std::uint64_t bank = (address - kIspRegisterBase) / kIspBankStride;
  return bank < kIspBanks && pHWBank[bank] ? &Bank(bank) : nullptr;
}

// Gives access to the version itself, so a caller can change it. Null if the address lies in no
// table or its bank has no engine.
std::uint32_t* CIspHWRegConfigTq11::BankTableVersion(std::uint64_t window) {
  CIspHWRegConfigTq11* const bank = BankAt(window);
  const std::uint32_t table = IspRegMap::TableAt((window - kIspRegisterBase) % kIspBankStride);
  return bank && table < kIspTables ? &bank->tables_[table].version : nullptr;
}

std::uint32_t* CIspHWRegConfigTq11::BankSectionVersion(std::uint64_t address) {
  CIspHWRegConfigTq11* const bank = BankAt(address);
  const std::uint32_t section = IspRegMap::SectionOf((address - kIspRegisterBase) % kIspBankStride);
  return bank && section < kIspSections ? &bank->sections_[section].version : nullptr;
}

void CIspHWRegConfigTq11::PowerOffSection(std::uint32_t section) { SectionForget(section); }

void CIspHWRegConfigTq11::PowerOnSection(std::uint32_t section) {
  CLogger::Log("Section %d is Powered On now\n", section);
}

// Tables

const sIspTableDesc& CIspHWRegConfigTq11::TableDesc(std::uint32_t table) {
  FFW_ASSERT(table < kIspTables);
  return kIspTableMap[table];
}

// The index field stays 0, so an access starts at the first entry. The component field counts from
// 1: component 1 of three gives 2, while a table with a single component gets 0.
std::uint32_t CIspHWRegConfigTq11::ControlWord(const sIspTableDesc& table, std::uint32_t component) {
  return kIncrement.Mask() | kComponent.Of(table.components > 1 ? component + 1 : 0);
}

std::uint32_t* CIspHWRegConfigTq11::ComponentData(std::uint32_t table, std::uint32_t component) const {
  // Components lie one after another in the buffer, each with a header in front of its entries.
  // The table must already have a buffer.
  const std::uint32_t start = component * ComponentBytes(TableDesc(table)) + kComponentHeaderBytes;
  return reinterpret_cast<std::uint32_t*>(tables_[table].buffer->address[0] + start);
}

// For a shadow image this is a memory address. It goes stale once TableShare or TableWritePrepare
// gives the table another buffer.
std::uint64_t CIspHWRegConfigTq11::GetTableBaseAddress(std::uint32_t table) {
  return isBank_ ? space_ + TableDesc(table).window : reinterpret_cast<std::uint64_t>(ComponentData(table, 0));
}

void CIspHWRegConfigTq11::SyncTableValueToRegSpace(std::uint32_t table) {
  const sIspTableDesc& description = TableDesc(table);
  if (!spaceBuffer_) return;
  // Leaves the window registers as if the table had just been opened at entry 0 of its first
  // component, with that entry's value in the data port.
  Store(description.window, ControlWord(description, 0));
  Store(description.DataPort(), *ComponentData(table, 0));
}

void CIspHWRegConfigTq11::SyncWholeSectionTableValueToRegSpace(std::uint32_t section) {
  for (const std::uint8_t table : IspRegMap::Section(section).tables) SyncTableValueToRegSpace(table);
}

// The only place where a table becomes shared.
void CIspHWRegConfigTq11::TableShare(const CIspHWRegConfigTq11& source, std::uint32_t table) {
  // Retaining comes before releasing, so the buffer survives even if both sides already hold the
  // same one.
  source.tables_[table].buffer->Retain();
  if (tables_[table].buffer) tables_[table].buffer->Release();
  // Takes over the version as well, so a later comparison finds the two tables equal.
  tables_[table] = source.tables_[table];
  SyncTableValueToRegSpace(table);
}

// The only place where a table becomes private. It also gets a new version, since the caller is about to change it.
void CIspHWRegConfigTq11::TableWritePrepare(std::uint32_t table) {
  Table& state = tables_[table];
  state.version = VersionTake();
  CBuffer* old = state.buffer;
  // A sole owner can write in place. Otherwise the other images must keep seeing the old content,
  // so the table moves to a new buffer.
  if (old && old->GetRetain() == 1) return;
  state.buffer = TableBufferTake(table);
  void* const data = reinterpret_cast<void*>(state.buffer->address[0]);
  if (!old) {
    std::memset(data, 0, state.buffer->size[0]);
    return;
  }
  // The whole table is copied because callers may change just a few entries. Pointers from
  // ComponentData that were taken before this call no longer belong to this table.
  std::memcpy(data, reinterpret_cast<void*>(old->address[0]), old->size[0]);
  old->Release();
}

void CIspHWRegConfigTq11::DataPortWrite(std::uint32_t table, std::uint32_t value) {
  const sIspTableDesc& description = kIspTableMap[table];
  const std::uint32_t index = kIndex.Get(tables_[table].control);
  const Components selected = Selected(description, kComponent.Get(tables_[table].control));
  TableWritePrepare(table);
  // An index past the end writes nothing. With select 0 the value goes into every component.
  if (index < description.entries)
    for (std::uint32_t component = selected.first; component < selected.end; ++component)
      ComponentData(table, component)[index] = value;
  DataPortAdvance(table);
  SyncTableValueToRegSpace(table);
}

std::uint32_t CIspHWRegConfigTq11::DataPortRead(std::uint32_t table) {
  const sIspTableDesc& description = kIspTableMap[table];
  const std::uint32_t index = kIndex.Get(tables_[table].control);
  const Components selected = Selected(description, kComponent.Get(tables_[table].control));
  // Index and component were read from the control word beforehand, so advancing here doesn't
  // affect the value returned.
  DataPortAdvance(table);
  return index < description.entries && selected.end ? ComponentData(table, selected.first)[index] : 0;
}

void CIspHWRegConfigTq11::DataPortAdvance(std::uint32_t table) {
  std::uint32_t& control = tables_[table].control;
  const std::uint32_t next = kIndex.Get(control) + 1;
  // Wraps at the end of the table: with 256 entries, index 255 is followed by 0.
  control = kIndex.With(control, next < kIspTableMap[table].entries ? next : 0);
}

template <typename Element>
int CIspHWRegConfigTq11::TableAccess(std::uint32_t table, Element* data, std::uint32_t count, std::uint32_t component,
                                     bool write) {
  const sIspTableDesc& description = TableDesc(table);
  // `component` is a select as in the control word, so 0 writes all components but reads the first
  // one.
  const Components selected = Selected(description, component);
  if (selected.end == 0) return kFailed;
  // A longer request is cut to the table's size without an error. After a shorter write the
  // remaining entries keep their content.
  count = std::min<std::uint32_t>(count, description.entries);

  if (isBank_) {
    Store(description.window, kIncrement.Mask() | kComponent.Of(description.components > 1 ? component : 0));
    // The bank now holds something that no shadow image has, so its old version must not match any
    // more.
    if (write) tables_[table].version = VersionTake();
    for (std::uint32_t i = 0; i < count; ++i) {
      if (write)
        Store(description.DataPort(), data[i]);
      else
        data[i] = static_cast<Element>(Load(description.DataPort()));
    }
  } else if (write) {
    // Drivers write their tables for every frame. One that keeps its content also keeps its version, so that it isn't
    // committed again.
    const std::ranges::iota_view components(selected.first, selected.end);
    const auto isSame = [&](std::uint32_t each) { return IsEqual(data, ComponentData(table, each), count); };
    // If a single selected component differs, all selected ones are written, and the table gets
    // one new version.
    if (!std::ranges::all_of(components, isSame)) {
      TableWritePrepare(table);
      for (const std::uint32_t each : components) std::copy_n(data, count, ComponentData(table, each));
    }
  } else {
    const std::uint32_t* entries = ComponentData(table, selected.first);
    std::transform(entries, entries + count, data, [](std::uint32_t entry) { return static_cast<Element>(entry); });
  }
  SyncTableValueToRegSpace(table);
  return 0;
}

int CIspHWRegConfigTq11::AccessTable(std::uint32_t table, std::uint32_t* data, std::uint32_t count, std::uint32_t,
                                     std::uint32_t component, bool write) {
  return TableAccess(table, data, count, component, write);
}

// Entries have 32 bits. A read keeps the low 16, so 0x12345 arrives as 0x2345, and a write fills
// the upper bits with zeros.
int CIspHWRegConfigTq11::AccessTable(std::uint32_t table, std::uint16_t* data, std::uint32_t count, std::uint32_t,
                                     std::uint32_t component, bool write) {
  return TableAccess(table, data, count, component, write);
}

// As with 16 bits, but a read keeps the low 8: 0x1FF arrives as 0xFF.
int CIspHWRegConfigTq11::AccessTable(std::uint32_t table, std::uint8_t* data, std::uint32_t count, std::uint32_t,
                                     std::uint32_t component, bool write) {
  return TableAccess(table, data, count, component, write);
}
