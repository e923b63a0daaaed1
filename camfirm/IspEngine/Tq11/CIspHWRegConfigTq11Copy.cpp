// Copies between shadow images, into a bank, and back from it.
#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "camfirm/IspEngine/CIspFDRegConfig.h"
#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/PacketSlots.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBuffer.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

// The drivers of the front end write the tables of these into the banks themselves, so no version tells what they hold.
constexpr std::uint8_t kStatisticsSections[] = {IspSection::Stats0FrontEnd, IspSection::Stats0BackEnd,
                                                IspSection::Stats1FrontEnd, IspSection::Stats1BackEnd};

// How far these DMAs have written their compressed payload is a result of the job too.
constexpr _eISPHWTq11DMAId kCompressingOutputs[] = {kDmaClrLumaCompressed, kDmaClrChromaCompressed,
                                                    kDmaBesLumaCompressed, kDmaBesChromaCompressed,
                                                    kDmaAuxLumaCompressed, kDmaAuxChromaCompressed};

// Classic packets in a buffer of limited size. After the first packet that does not fit, none is added.
class PacketWriter {
 public:
  // The size is rounded down to whole words. The packet count belongs to the caller and is added
  // to, not reset.
  PacketWriter(void* out, std::uint32_t bytes, std::uint32_t& packetCount)
      : out_(static_cast<std::uint32_t*>(out)), room_(bytes / 4), packetCount_(packetCount) {}

  void Add(std::uint32_t offset, const std::uint32_t* data, std::uint32_t words, bool increment) {
    const std::uint32_t written =
        CPIODMA::ClassicPacketsWrite(out_ + used_, room_ - used_, data, words, offset, increment);
    if (written == 0) {
      // Giving up the remaining room makes later, smaller packets fail too, so the output has no
      // gap in its sequence. BytesLeft is 0 from then on.
      room_ = used_;
      return;
    }
    used_ += written;
    // Words written beyond the data are packet headers, one for each packet: 100 data words that
    // take 102 words count as two packets.
    packetCount_ += written - words;
  }

  std::uint32_t BytesUsed() const { return 4 * used_; }
  std::uint32_t BytesLeft() const { return 4 * (room_ - used_); }

 private:
  std::uint32_t* const out_;
  std::uint32_t room_;
  std::uint32_t used_ = 0;
  std::uint32_t& packetCount_;
};

}  // namespace

// The kinds of the two images decide the way. Shadow to bank is a commit, shadow to shadow shares
// table buffers, bank to shadow reads back, and bank to bank does nothing.
void CIspHWRegConfigTq11::CopySectionFrom(CIspHWRegConfig* from, std::uint32_t section, std::uint32_t how) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  CIspHWRegConfigTq11& source = Image(from);
  if (section == IspSection::FaceDetection && !CIspFDRegConfig::IsSupported()) return;
  if (isBank_) {
    if (!source.isBank_) SectionCommit(source, section);
    return;
  }

  // Registers are copied only for groups whose versions differ, unless the copy is forced.
  GroupsCopy(source, section, how & kCopyForced);
  for (const std::uint8_t table : description.tables) {
    if (source.isBank_)
      CopyTableFrom(from, table, how);
    else if (tables_[table].buffer != source.tables_[table].buffer &&
             (how & kCopyResultTables || !TableDesc(table).result))
      TableShare(source, table);
  }
  for (const std::uint8_t index : description.pipeSels) pipeSels_[index] = source.pipeSels_[index];
}

void CIspHWRegConfigTq11::CopyTableFrom(CIspHWRegConfig* from, std::uint32_t table, std::uint32_t how) {
  // Called just for its check of the table number, before the number is used as an index.
  TableDesc(table);
  CIspHWRegConfigTq11& source = Image(from);
  if (source.isBank_) {
    if (!isBank_) TableReadBack(source, table);
  } else if (how & kCopyForced || tables_[table].version != source.tables_[table].version) {
    isBank_ ? TableCommit(source, table) : TableShare(source, table);
  }
  SyncTableValueToRegSpace(table);
}

// Into a shadow image

void CIspHWRegConfigTq11::RangeCopy(const CIspHWRegConfigTq11& source, sIspRegRange range) {
  // The destination must be a shadow image. Memory is copied as a block, but a bank is read one
  // 32-bit register at a time.
  if (!source.isBank_) {
    std::memmove(RegisterWindow(range.first), source.RegisterWindow(range.first), range.bytes);
    return;
  }
  std::uint32_t* to = RegisterWindow(range.first);
  for (std::uint32_t offset = range.first; offset < range.End(); offset += 4) *to++ = HwRead32(source.space_ + offset);
}

void CIspHWRegConfigTq11::GroupsCopy(CIspHWRegConfigTq11& source, std::uint32_t section, bool force) {
  // What was written to either image meanwhile must not pass for the other's content.
  UpdatePartVer(section);
  // The source needs this as well: its recent writes may still be only in its dirty range, and its
  // group would look unchanged.
  source.UpdatePartVer(section);
  for (const std::uint8_t group : IspRegMap::Section(section).groups) {
    if (!force && groupVersions_[group] == source.groupVersions_[group]) continue;
    for (const sIspRegRange& segment : IspRegMap::Group(group).segments) RangeCopy(source, segment);
    // A bank changes without its versions, so what is read from it equals no other image.
    groupVersions_[group] = source.isBank_ ? VersionTake() : source.groupVersions_[group];
  }
}

void CIspHWRegConfigTq11::ResetSection(std::uint32_t section) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  // Only shadow images can be reset, and only from defaults that are a shadow image too.
  if (isBank_ || !pDefaultHWRegValue || pDefaultHWRegValue->IsBank()) return;
  const CIspHWRegConfigTq11& defaults = Image(pDefaultHWRegValue);
  for (const sIspRegBlockDesc& block : IspRegMap::Blocks())
    if (block.section == section && !block.keep) RangeCopy(defaults, block.range);
  // The groups can't take over the versions of the defaults, because blocks marked `keep` retain
  // their own registers and the content may differ.
  for (const std::uint8_t group : description.groups) groupVersions_[group] = VersionTake();
  // Tables cost no copy here. They share the buffers of the defaults until the first write makes
  // them private.
  for (const std::uint8_t table : description.tables) TableShare(defaults, table);
}

void CIspHWRegConfigTq11::TableReadBack(CIspHWRegConfigTq11& bank, std::uint32_t table) {
  const sIspTableDesc& description = TableDesc(table);
  const std::uint32_t bytes = 4u * description.entries;
  // The content is about to be replaced, so other images that share the buffer must be split off
  // first.
  TableWritePrepare(table);
  // Held over all components: setting the control word and reading the data port belong together,
  // and another transfer in between would move the index.
  const CResourceLock locked(*bank.transferLock_);
  for (std::uint32_t component = 0; component < description.components; ++component) {
    std::uint32_t* data = ComponentData(table, component);
    bank.Store(description.window, ControlWord(description, component));
    CPIODMA::GeneratebackGenericPIO(slots_->packets, CPIODMA::kFirst | CPIODMA::kToRegister, DmaAddress(data),
                                    bank.PIOOffset(description.DataPort()), bytes);
    // Done before the transfer, so that no modified cache line can be written back later over the
    // data that the engine delivers.
    WriteBackInvalidateDataCacheRange(data, bytes);
    // A result other than 0 means the request wasn't accepted, so it is repeated after a short
    // delay.
    while (CPIODMA::pInstance->ReadbackPIO(slots_->packets, CPIODMA::kGenericPacketWords, slots_->readback,
                                           std::size(slots_->readback), this, PIOCompleteNotify2, /*cleanPackets=*/true,
                                           /*invalidateReadback=*/true) != 0)
      KS_delay(0, 1);
    KS_wait(*readbackDone_);
    // Repeated after the transfer, because the processor may have loaded lines of this range into
    // the cache meanwhile.
    InvalidateDataCacheRange(data, bytes);
  }
}

void CIspHWRegConfigTq11::ReadResultFromHW(std::uint32_t section, std::uint32_t bankId) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  CIspHWRegConfigTq11& bank = Bank(bankId);
  if (!spaceBuffer_) return;

  // Fetches just what the hardware produces: the result registers, the result tables and one
  // register for each compressing output. Settings in this image stay as they are.
  for (const sIspRegRange& results : description.results) RangeCopy(bank, results);
  for (const std::uint8_t table : description.tables)
    if (TableDesc(table).result) CopyTableFrom(&bank, table, kCopyWhole);
  for (const _eISPHWTq11DMAId dma : kCompressingOutputs)
    if (kIspDmaMap[dma].section == section) RangeCopy(bank, {DmaBlockOffset(dma) + DmaRegisters::kTileOffset, 4});
}

// Into a bank

// The engine writes the registers, and then the tables, in one go.
void CIspHWRegConfigTq11::SectionCommit(CIspHWRegConfigTq11& source, std::uint32_t section) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  // Must come before the register packets are built, so that the window registers in the source's
  // space match its tables.
  source.SyncWholeSectionTableValueToRegSpace(section);
  // Packet slots and their count are shared by all commits into this bank, so the lock covers
  // everything from the first PacketAdd to the end of PacketsRun.
  const CResourceLock locked(*transferLock_);
  for (const sIspRegRange& segment : description.pioSegments)
    PacketAdd(source.RegisterWindow(segment.first), segment.first, segment.bytes, true);
  const bool force = std::ranges::count(kStatisticsSections, section) != 0;
  // Result tables are written by the hardware and are never sent from here. Others go out if their
  // version differs, or always for the statistics sections.
  for (const std::uint8_t table : description.tables)
    if (!TableDesc(table).result && (force || tables_[table].version != source.tables_[table].version))
      TableAdd(source, table);
  PacketsRun();
  sections_[section].version = VersionTake();
}

// Doesn't compare versions itself; CopyTableFrom has already decided that the table is needed.
void CIspHWRegConfigTq11::TableCommit(const CIspHWRegConfigTq11& source, std::uint32_t table) {
  const CResourceLock locked(*transferLock_);
  TableAdd(source, table);
  PacketsRun();
}

void CIspHWRegConfigTq11::TableAdd(const CIspHWRegConfigTq11& source, std::uint32_t table) {
  const sIspTableDesc& description = TableDesc(table);
  for (std::uint32_t component = 0; component < description.components; ++component) {
    const std::uint32_t word = ControlWord(description, component);
    // The engine fetches the control word from memory only when the packets run, so each component
    // needs its own slot. Three components use slots 1, 2 and 3. Several tables in one run can
    // share a slot, since the word depends on nothing but its component field.
    std::uint32_t& control = slots_->controlWords[IspTableWindow::kComponent.Get(word)] = word;
    PacketAdd(&control, description.window, sizeof control, false);
    PacketAdd(source.ComponentData(table, component), description.DataPort(), 4u * description.entries, false);
  }
  // Recorded before the transfer has happened. That holds because both callers run the packets
  // before they give up the lock.
  tables_[table].version = source.tables_[table].version;
}

void CIspHWRegConfigTq11::PacketAdd(const void* memory, std::uint32_t offset, std::uint32_t bytes, bool increment) {
  // The engine reads memory, not the cache. The memory must stay unchanged until PacketsRun
  // returns.
  WriteBackDataCacheRange(memory, bytes);
  CPIODMA::GeneratebackGenericPIO(
      &slots_->packets[packets_++],
      CPIODMA::kFirst | CPIODMA::kToRegister | (increment ? CPIODMA::kIncrements : CPIODMA::kSameAddress),
      DmaAddress(memory), PIOOffset(offset), bytes);
}

void CIspHWRegConfigTq11::PacketsRun() {
  // Resets the count, so the next batch starts at the first slot again. An empty batch ends in
  // PIOWrite without a transfer.
  PIOWrite(slots_->packets, std::exchange(packets_, 0) * CPIODMA::kGenericPacketWords);
}

std::uint32_t CIspHWRegConfigTq11::PIOOffset(std::uint32_t offset) const {
  // The engine counts from the start of all banks, not from this one: offset 0x10 in the second
  // bank becomes kIspBankStride + 0x10.
  return static_cast<std::uint32_t>(space_ + offset - kIspRegisterBase);
}

void CIspHWRegConfigTq11::HWCriticalPathCopy(CIspHWRegConfig* source, std::uint32_t section) {
  constexpr sIspRegRange kRange = kCriticalPathRegisters;
  for (const sIspRegRange& segment : IspRegMap::Section(section).segments) {
    // Copies only if one segment of the section contains the whole range, so for other sections
    // the call does nothing.
    if (segment.first > kRange.first || segment.End() < kRange.End() || source->IsOperation()) continue;
    for (std::uint32_t offset = kRange.first; offset < kRange.End(); offset += 4)
      Store(offset, Image(source).Load(offset));
  }
}

void CIspHWRegConfigTq11::WritePipeSelToHW(std::uint32_t section, std::uint32_t bank) {
  // Takes pipeSels_ rather than this image's registers, which may hold an older selection.
  for (const std::uint8_t index : IspRegMap::Section(section).pipeSels)
    Bank(bank).WriteRegValue(kPipeSelOffsets[index], pipeSels_[index]);
}

// PIO packets

void CIspHWRegConfigTq11::WriteRegisterFromPIOPackets(const std::uint32_t* packets, std::uint32_t words) {
  if (!isBank_) return;
  const CResourceLock locked(*transferLock_);
  PIOWrite(packets, words);
}

void CIspHWRegConfigTq11::PIOWrite(const void* packets, std::uint32_t words) {
  // Without a transfer no completion would be signalled, and the wait below would have nothing to
  // wake it.
  if (words == 0) return;
  while (CPIODMA::pInstance->UpdatePIO(packets, words, this, PIOCompleteNotify, true) != 0) KS_delay(0, 1);
  // Blocks until the engine is done, so the caller may reuse the packet memory on return. Callers
  // hold transferLock_, so one signal belongs to one transfer.
  KS_wait(*writeDone_);
}

void CIspHWRegConfigTq11::PIOCompleteNotify(void* image) {
  KS_ISRsignal(*static_cast<CIspHWRegConfigTq11*>(image)->writeDone_);
}

// Readbacks signal an event of their own, so the end of a write can't be taken for the end of a
// readback.
void CIspHWRegConfigTq11::PIOCompleteNotify2(void* image) {
  KS_ISRsignal(*static_cast<CIspHWRegConfigTq11*>(image)->readbackDone_);
}

// Adds to `packetCount` without resetting it, so that GenSectionPIOCfg can total several tables.
// Returns the bytes written, 0 for a table without a buffer.
std::uint32_t CIspHWRegConfigTq11::GenTablePIOCfg(std::uint32_t table, std::uint32_t& packetCount, void* out,
                                                  std::uint32_t room) {
  const sIspTableDesc& description = TableDesc(table);
  if (!tables_[table].buffer) return 0;
  PacketWriter packets(out, room, packetCount);
  for (std::uint32_t component = 0; component < description.components; ++component) {
    const std::uint32_t control = ControlWord(description, component);
    packets.Add(description.window, &control, 1, false);
    packets.Add(description.DataPort(), ComponentData(table, component), description.entries, false);
  }
  return packets.BytesUsed();
}

std::uint32_t CIspHWRegConfigTq11::GenSectionPIOCfg(std::uint32_t section, std::uint32_t& packetCount, void* out,
                                                    std::uint32_t room) {
  const sIspSectionDesc& description = IspRegMap::Section(section);
  // Reset before the check below, so the caller gets 0 packets even if the image has no register
  // space.
  packetCount = 0;
  if (!spaceBuffer_) return 0;
  PacketWriter packets(out, room, packetCount);
  for (const std::uint8_t group : description.groups)
    for (const sIspRegRange& segment : IspRegMap::Group(group).segments)
      packets.Add(segment.first, RegisterWindow(segment.first), segment.bytes / 4, true);
  std::uint32_t used = packets.BytesUsed();
  // If a register segment didn't fit, nothing is left and no table follows it. With 1024 bytes of
  // room and 600 used, tables get the remaining 424; after a refusal at 600, `end` is 600 and they
  // get 0.
  const std::uint32_t end = used + packets.BytesLeft();
  for (const std::uint8_t table : description.tables)
    used += GenTablePIOCfg(table, packetCount, static_cast<std::uint8_t*>(out) + used, end - used);
  return used;
}
