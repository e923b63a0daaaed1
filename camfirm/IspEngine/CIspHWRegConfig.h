#pragma once

#include <cstdint>

#include "camfirm/IspEngine/SectionCopy.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CBundle;

// The ISP's registers and tables, by register offset and table number: either a shadow image in memory, which a frame
// is programmed into, or one of the two hardware banks. An image has no lock and belongs to one task at a time.
//
// Sections, tables and banks that do not exist are programming errors and stop the firmware.
class CIspHWRegConfig : public CObject {
 public:
  CIspHWRegConfig(const char* name, CObject* parent, std::uint32_t bankId, bool isBank)
      : CObject(name, parent), isBank_(isBank), bankId_(bankId) {}

  bool IsBank() const { return isBank_; }
  bool IsOperation() const { return isOperation_; }

  // Makes the window registers of a table, or of all tables of a section, name the first entry. A commit writes these
  // registers with the rest of the section, and so must not disturb the table.
  virtual void SyncTableValueToRegSpace(std::uint32_t table) = 0;
  virtual void SyncWholeSectionTableValueToRegSpace(std::uint32_t section) = 0;
  virtual std::uint64_t GetTableBaseAddress(std::uint32_t table) = 0;
  virtual std::uint32_t GetSectionIdFromOffset(std::uint32_t offset) = 0;  // 0xFFFFFFFF if none holds it

  // Copies a section into this image, as the eSectionCopy bits of `how` say. Shadow images share their tables until one
  // of them writes. Copies to and from a bank go by PIO-DMA and block the caller.
  virtual void CopySectionFrom(CIspHWRegConfig* source, std::uint32_t section, std::uint32_t how) = 0;
  virtual void CopyTableFrom(CIspHWRegConfig* source, std::uint32_t table, std::uint32_t how) = 0;

  // Reads or writes the first `count` entries of a table, at most as many as it has. Components count from 1; 0 writes
  // all of them and reads the first. `start` is not used. Returns 0, or kFailed for a component that the table lacks.
  virtual int AccessTable(std::uint32_t table, std::uint32_t* data, std::uint32_t count, std::uint32_t start,
                          std::uint32_t component, bool write) = 0;
  virtual int AccessTable(std::uint32_t table, std::uint16_t* data, std::uint32_t count, std::uint32_t start,
                          std::uint32_t component, bool write) = 0;
  virtual int AccessTable(std::uint32_t table, std::uint8_t* data, std::uint32_t count, std::uint32_t start,
                          std::uint32_t component, bool write) = 0;

  // One register. Table windows behave in a shadow image as they do in the hardware. An offset outside the bank is not
  // written and reads 0.
  virtual void WriteRegValue(std::uint32_t offset, std::uint32_t value) = 0;
  virtual void ReadRegValue(std::uint32_t offset, std::uint32_t& value) = 0;
  virtual bool IsMemConfigReg(std::uint32_t offset) = 0;  // the control word of a table window
  virtual bool CheckRegValue(std::uint32_t offset, std::uint32_t value);

  // Gives the parts of a section that were written since the last call a new version.
  virtual void UpdatePartVer(std::uint32_t section) = 0;
  virtual void LoadRegisterSettings(const std::uint32_t* offsetValuePairs, std::uint32_t bytes) = 0;
  virtual void ResetSection(std::uint32_t section) = 0;  // to the defaults, except for its DMA ports
  virtual void ResetTableCfg(std::uint32_t section) = 0;
  // Writes the section's selection registers, which lie in the top-level block, into a bank.
  virtual void WritePipeSelToHW(std::uint32_t section, std::uint32_t bank) = 0;

  // For debugging.
  virtual void DumpSectionRegister(std::uint32_t section) = 0;
  virtual void DumpTableRegister(std::uint32_t table) = 0;
  virtual bool CmpTableFrom(CIspHWRegConfig* other, std::uint32_t table) = 0;  // true when equal
  virtual bool CmpSegmentFrom(CIspHWRegConfig* other, std::uint32_t block) = 0;
  virtual bool CmpSectionFrom(CIspHWRegConfig* other, std::uint32_t section, bool withResultTables) = 0;
  virtual void DumpConfig(CBundle* /*bundle*/) {}
  virtual void CheckTableInfo() {}

  // For a bank: executes PIO packets that lie in shared memory, and waits until they are done.
  virtual void WriteRegisterFromPIOPackets(const std::uint32_t* /*packets*/, std::uint32_t /*words*/) {}
  // For an on-demand operation: fetches the results of its run.
  virtual void ReadAllResultFromHW(std::uint32_t /*bank*/, void* /*context*/) {}

  // For a bank: the hardware has lost the section's contents, or has its power again.
  virtual void PowerOffSection(std::uint32_t section) = 0;
  virtual void PowerOnSection(std::uint32_t section) = 0;

  // These exist while the engine does.
  inline static constinit CIspHWRegConfig* pHWBank[kIspBanks] = {};
  inline static constinit CIspHWRegConfig* pDefaultHWRegValue = nullptr;  // what every new image starts from

 protected:
  const bool isBank_;
  const std::uint32_t bankId_;
  bool isOperation_ = false;  // it has neither registers nor tables of its own
};
