#pragma once

#include <cstdint>
#include <optional>

#include "camfirm/IspEngine/CIspHWRegConfig.h"
#include "camfirm/IspEngine/IspRegMap.h"
#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

class CBuffer;
struct PacketSlots;

// The register image of generation 11.
//
// A shadow image owns a register space of 512 KB and a reference to one buffer for each table. Copying a table between
// shadow images shares its buffer, and the first write makes it private again. Register groups and tables carry version
// identifiers, so that copies skip what has not changed.
//
// Block drivers write with RegisterStore and FieldStore, and their tables with AccessTable.
class CIspHWRegConfigTq11 : public CIspHWRegConfig {
 public:
  // Creates the PIO-DMA drivers, the memory of all images, the bank images and the defaults. The counts limit how many
  // shadow images exist at once, the defaults included; the constructor of one more waits for ever. Returns kFailed,
  // and leaves nothing behind, when the host grants no memory.
  static int Init(std::uint32_t buffersPerTable, std::uint32_t registerSpaces);
  static void Destroy();  // waits until all other images are deleted

  static CIspHWRegConfigTq11& Bank(std::uint32_t bank);
  static std::uint32_t VersionTake();

  // A shadow image starts as a copy of the defaults. `noRegisterMemory` is for on-demand operations.
  CIspHWRegConfigTq11(const char* name, CObject* parent, std::uint32_t bankId, bool isBank,
                      bool noRegisterMemory = false);
  ~CIspHWRegConfigTq11() override;

  // Plain registers of a shadow image. Their groups get new versions when the section is next copied.
  std::uint32_t Register(std::uint32_t offset) const { return *RegisterWindow(offset); }
  void RegisterStore(std::uint32_t offset, std::uint32_t value);
  void FieldStore(std::uint32_t offset, RegisterField field, std::uint32_t value) {
    RegisterStore(offset, field.With(Register(offset), value));
  }
  // The words of a shadow image from `offset` on. What is written through this pointer is copied only by force, or
  // after DirtyRangeWiden.
  std::uint32_t* RegisterWindow(std::uint32_t offset) const;
  void DirtyRangeWiden(std::uint32_t section, std::uint32_t offset);

  // The value that a selection register gets when a job starts, by its index in kPipeSelOffsets.
  std::uint32_t PipeSelGet(std::uint32_t index) const;
  void PipeSelSet(std::uint32_t index, std::uint32_t value);

  void SyncTableValueToRegSpace(std::uint32_t table) override;
  void SyncWholeSectionTableValueToRegSpace(std::uint32_t section) override;
  std::uint64_t GetTableBaseAddress(std::uint32_t table) override;
  std::uint32_t GetSectionIdFromOffset(std::uint32_t offset) override { return IspRegMap::SectionOf(offset); }
  void CopySectionFrom(CIspHWRegConfig* source, std::uint32_t section, std::uint32_t how) override;
  void CopyTableFrom(CIspHWRegConfig* source, std::uint32_t table, std::uint32_t how) override;
  int AccessTable(std::uint32_t table, std::uint32_t* data, std::uint32_t count, std::uint32_t start,
                  std::uint32_t component, bool write) override;
  int AccessTable(std::uint32_t table, std::uint16_t* data, std::uint32_t count, std::uint32_t start,
                  std::uint32_t component, bool write) override;
  int AccessTable(std::uint32_t table, std::uint8_t* data, std::uint32_t count, std::uint32_t start,
                  std::uint32_t component, bool write) override;
  void WriteRegValue(std::uint32_t offset, std::uint32_t value) override;
  void ReadRegValue(std::uint32_t offset, std::uint32_t& value) override;
  bool IsMemConfigReg(std::uint32_t offset) override;
  void UpdatePartVer(std::uint32_t section) override;
  void LoadRegisterSettings(const std::uint32_t* offsetValuePairs, std::uint32_t bytes) override;
  void ResetSection(std::uint32_t section) override;
  void ResetTableCfg(std::uint32_t section) override { SyncWholeSectionTableValueToRegSpace(section); }
  void WritePipeSelToHW(std::uint32_t section, std::uint32_t bank) override;
  void DumpSectionRegister(std::uint32_t section) override;
  void DumpTableRegister(std::uint32_t table) override;
  bool CmpTableFrom(CIspHWRegConfig* other, std::uint32_t table) override;
  bool CmpSegmentFrom(CIspHWRegConfig* other, std::uint32_t block) override;
  bool CmpSectionFrom(CIspHWRegConfig* other, std::uint32_t section, bool withResultTables) override;
  void DumpConfig(CBundle* bundle) override;  // null: into the bundle "Config"
  void CheckTableInfo() override;
  void WriteRegisterFromPIOPackets(const std::uint32_t* packets, std::uint32_t words) override;
  void PowerOffSection(std::uint32_t section) override;
  void PowerOnSection(std::uint32_t section) override;

  // Writes classic PIO packets for bank 0 that carry a table, or a section with its tables. They stop before the first
  // packet that does not fit into `room` bytes, and return the bytes written. Only the second resets `packetCount`.
  virtual std::uint32_t GenTablePIOCfg(std::uint32_t table, std::uint32_t& packetCount, void* out, std::uint32_t room);
  virtual std::uint32_t GenSectionPIOCfg(std::uint32_t section, std::uint32_t& packetCount, void* out,
                                         std::uint32_t room);

  // For a bank whose section somebody else has written: the next commit of the section writes all of its tables.
  void SectionForget(std::uint32_t section);
  // The version of the table in a bank whose window is at that address; null without such a table, or without an
  // engine. It changes whenever the engine or a suspension may have changed the table. A driver that writes into a bank
  // itself gives the table a new one, and can tell by it later that the bank still holds what it wrote.
  static std::uint32_t* BankTableVersion(std::uint64_t window);
  // The same for the registers of the section in a bank that has one at that address.
  static std::uint32_t* BankSectionVersion(std::uint64_t address);
  // For a bank: stores the critical-path registers of `source`, if the section has them.
  void HWCriticalPathCopy(CIspHWRegConfig* source, std::uint32_t section);
  // For a shadow image: fetches the registers and tables that the hardware has filled.
  void ReadResultFromHW(std::uint32_t section, std::uint32_t bank);

  // Completion callbacks of the PIO-DMA, in interrupt context.
  static void PIOCompleteNotify(void* image);
  static void PIOCompleteNotify2(void* image);

 private:
  struct Section {
    std::uint32_t version = 0;
    std::uint32_t dirtyLow = ~0u;
    std::uint32_t dirtyHigh = 0;
  };
  struct Table {
    CBuffer* buffer = nullptr;  // null in banks and operations
    std::uint32_t control = 0;  // the window's control word
    std::uint32_t version = 0;
  };

  // Every component of a table's buffer follows a header that stays zero.
  static constexpr std::uint32_t kComponentHeaderBytes = 16;
  static constexpr std::uint32_t ComponentBytes(const sIspTableDesc& table) {
    return kComponentHeaderBytes + 4u * table.entries;
  }
  static const sIspTableDesc& TableDesc(std::uint32_t table);
  static std::uint32_t ControlWord(const sIspTableDesc& table, std::uint32_t component);  // counted from 0
  static CIspHWRegConfigTq11* BankAt(std::uint64_t address);
  static CIspHWRegConfigTq11& Image(CIspHWRegConfig* image) { return *static_cast<CIspHWRegConfigTq11*>(image); }
  static void TunablesApply();
  static CBuffer* TableBufferTake(std::uint32_t table);
  static CBundle* DumpBundle();

  // A register as it stands in the bank or in memory, without the emulation of table windows.
  std::uint32_t Load(std::uint32_t offset) const;
  void Store(std::uint32_t offset, std::uint32_t value);

  std::uint32_t* ComponentData(std::uint32_t table, std::uint32_t component) const;  // counted from 0
  void TableShare(const CIspHWRegConfigTq11& source, std::uint32_t table);
  void TableWritePrepare(std::uint32_t table);
  void DataPortWrite(std::uint32_t table, std::uint32_t value);
  std::uint32_t DataPortRead(std::uint32_t table);
  void DataPortAdvance(std::uint32_t table);
  template <typename Element>
  int TableAccess(std::uint32_t table, Element* data, std::uint32_t count, std::uint32_t component, bool write);

  void RangeCopy(const CIspHWRegConfigTq11& source, sIspRegRange range);
  void GroupsCopy(CIspHWRegConfigTq11& source, std::uint32_t section, bool force);
  void SectionCommit(CIspHWRegConfigTq11& source, std::uint32_t section);
  void TableCommit(const CIspHWRegConfigTq11& source, std::uint32_t table);
  void TableReadBack(CIspHWRegConfigTq11& bank, std::uint32_t table);
  // Has the first PIO-DMA engine execute packets in shared memory, and waits until it has.
  void PIOWrite(const void* packets, std::uint32_t words);
  // A bank lists what to write into it, and then has the engine execute the list.
  void TableAdd(const CIspHWRegConfigTq11& source, std::uint32_t table);
  void PacketAdd(const void* memory, std::uint32_t offset, std::uint32_t bytes, bool increment);
  void PacketsRun();
  std::uint32_t PIOOffset(std::uint32_t offset) const;
  std::uint32_t TableEntryRead(std::uint32_t table, std::uint32_t component, std::uint32_t index);
  void TableCheck(std::uint32_t table, std::uint32_t component);

  std::uint64_t space_ = 0;  // the bank's address, or that of the shadow registers
  CBuffer* spaceBuffer_ = nullptr;
  CBuffer* slotBuffer_ = nullptr;
  PacketSlots* slots_ = nullptr;
  std::uint32_t packets_ = 0;  // listed in the slots
  Section sections_[kIspSections];
  Table tables_[kIspTables];
  std::uint32_t groupVersions_[kIspRegGroups] = {};
  std::uint32_t pipeSels_[kPipeSels] = {};
  // An operation has none, since a host may define hundreds of them. The bank that it is replayed into waits for it.
  std::optional<CPooledSemaphore> writeDone_;
  std::optional<CPooledSemaphore> readbackDone_;
  // Only banks have it. After a suspension the controller restores them while the engine server may go on with its
  // jobs.
  std::optional<CPooledLock> transferLock_;
};
