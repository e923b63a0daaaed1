// The class-wide objects, and the making of an image.
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <utility>

#include "camfirm/IspEngine/CIspUUId.h"
#include "camfirm/IspEngine/CSharedPools.h"
#include "camfirm/IspEngine/DefaultImageTune.h"
#include "camfirm/IspEngine/Tq11/PacketSlots.h"
#include "camfirm/IspEngine/driver/CPIODMA.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CBundle.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspHWRegConfigTq11";

constexpr std::uint64_t kSpareBankAddress = 0x2'2BA0'0000;  // of a bank image whose number is neither 0 nor 1

// The tunables for a system without a tunable manager. A row with mask 0 stands for a register whose reset value needs
// no tuning.
constexpr auto mTunableTableDefault = [] {
  std::array<sTunable, 313> table{};
  // The rows lie 4 bytes apart, so the last of the 313 is at 0x7'8000 + 4 * 312 = 0x7'84E0. Row 1
  // is then replaced by one with a mask.
  for (std::uint32_t row = 0; row < table.size(); ++row) table[row].offset = 0x7'8000 + 4 * row;
  table[1] = {0x7'8004, 0x07FF'07FF, 0x17};
  return table;
}();

struct ClassWide {
  CIspUUId* versions = nullptr;
  CSharedPools* memory = nullptr;  // owns the pools
  // One pool for each table, because the buffer size depends on the table's entries and
  // components.
  CBufferPool* tablePools[kIspTables] = {};
  CBufferPool* spacePool = nullptr;
  CBufferPool* slotPool = nullptr;
  CBundle* dump = nullptr;
};
constinit ClassWide shared;

}  // namespace

int CIspHWRegConfigTq11::Init(std::uint32_t buffersPerTable, std::uint32_t registerSpaces) {
  if (shared.memory) return 0;
  // Every component brings its own header: 3 components of 256 entries need (16 + 4 * 256) * 3 =
  // 3120 bytes.
  const auto bufferBytes = [](const sIspTableDesc& table) { return ComponentBytes(table) * table.components; };
  // Banks need packet slots as well, but no register space, since theirs is the hardware.
  const std::uint32_t slots = registerSpaces + kIspBanks;
  // This sum has to cover exactly the pools that are added further down. A new pool needs a term
  // here and an Add there.
  std::uint64_t bytes =
      CSharedPools::Bytes(registerSpaces, kIspBankBytes) + CSharedPools::Bytes(slots, sizeof(PacketSlots));
  std::uint32_t tableBytes = 0;
  for (const sIspTableDesc& table : kIspTableMap) {
    bytes += CSharedPools::Bytes(buffersPerTable, bufferBytes(table));
    // A separate sum for the dump bundle, which holds each table once rather than once per buffer.
    tableBytes += table.Bytes();
  }
  shared.memory = CSharedPools::Create("IspTq11Pools", SharedMemoryTag("CONF"), bytes);
  if (!shared.memory) return kFailed;

  // The pointers are not kept here; Destroy reaches both drivers through the static members of
  // CPIODMA.
  new CPIODMA("myPIODMA", nullptr, PIODMARegisters::Engine(0));
  new CPIODMA("myPIODMA2", nullptr, PIODMARegisters::Engine(1));
  // Has to exist before the first image, whose constructor takes versions from it.
  shared.versions = new CIspUUId("IspTq11UUId", nullptr);
  for (std::uint32_t i = 0; i < kIspTables; ++i) {
    char name[kNameBytes];
    std::snprintf(name, sizeof name, "%s_%03d", "IspTq11TablePool", static_cast<int>(i));
    shared.tablePools[i] = shared.memory->Add(name, buffersPerTable, bufferBytes(kIspTableMap[i]));
  }
  shared.spacePool = shared.memory->Add("IspTq11RegPool", registerSpaces, kIspBankBytes);
  shared.slotPool = shared.memory->Add("IspTq11PacketPool", slots, sizeof(PacketSlots));
  shared.dump = new CBundle(1, 1 + kIspTables, kIspBankBytes + tableBytes, "Config", sizeof "Config" - 1);

  pHWBank[0] = new CIspHWRegConfigTq11("DefaultTq11HWBank0", nullptr, 0, true);
  pHWBank[1] = new CIspHWRegConfigTq11("DefaultTq11HWBank1", nullptr, 1, true);
  // While the next constructor runs, its section copies find bank 0 here and read the hardware.
  // Later images find the finished defaults.
  pDefaultHWRegValue = pHWBank[0];  // so that the defaults start as what the hardware holds now
  pDefaultHWRegValue = new CIspHWRegConfigTq11("DefaultTq11HWRegValue", nullptr, 0, false);
  // Comes after the defaults exist and before Init returns, so that images made by clients start
  // from tuned values.
  TunablesApply();
  return 0;
}

void CIspHWRegConfigTq11::Destroy() {
  if (!shared.memory) return;
  // Images go before the memory, since their destructors release buffers into its pools. The
  // version generator outlives them too.
  delete std::exchange(pDefaultHWRegValue, nullptr);
  for (CIspHWRegConfig*& bank : pHWBank) delete std::exchange(bank, nullptr);
  delete shared.memory;
  delete shared.dump;
  delete shared.versions;
  delete CPIODMA::pInstance;
  delete CPIODMA::pInstance2;
  // Clears the mark that Init checks, so that Init can build everything anew.
  shared = {};
}

void CIspHWRegConfigTq11::TunablesApply() {
  // The manager is asked for only if a system configurator exists. The built-in table steps in
  // when there is no manager or its table has a null pointer; the number of rows is not looked at.
  TunableManager* manager = CSystemConfigurator::instance ? TunableManager::GetInstance() : nullptr;
  std::span<const sTunable> table;
  if (manager) table = manager->GetTunableTable(TUNABLE_DEFAULT);
  if (!table.data()) table = mTunableTableDefault;
  DefaultImageTune(table);
}

CIspHWRegConfigTq11& CIspHWRegConfigTq11::Bank(std::uint32_t bank) {
  FFW_ASSERT(bank < kIspBanks && pHWBank[bank]);
  return Image(pHWBank[bank]);
}

// Register images and face-detection images draw from this one generator.
std::uint32_t CIspHWRegConfigTq11::VersionTake() { return shared.versions->Take(); }

CBundle* CIspHWRegConfigTq11::DumpBundle() { return shared.dump; }

CBuffer* CIspHWRegConfigTq11::TableBufferTake(std::uint32_t table) { return shared.tablePools[table]->Get(kForEver); }

CIspHWRegConfigTq11::CIspHWRegConfigTq11(const char* name, CObject* parent, std::uint32_t bankId, bool isBank,
                                         bool noRegisterMemory)
    : CIspHWRegConfig(name, parent, bankId, isBank) {
  FFW_ASSERT(shared.memory);
  isOperation_ = noRegisterMemory;
  // Fresh versions match those of no other image, so the first copy into this one is not skipped
  // as unchanged.
  for (Section& section : sections_) section.version = VersionTake();
  for (Table& table : tables_) table.version = VersionTake();
  for (std::uint32_t& version : groupVersions_) version = VersionTake();
  // An operation ends here with space_ still 0, so nothing that reads or writes registers in
  // memory may be used on it.
  if (isOperation_) return;

  writeDone_.emplace();
  readbackDone_.emplace();
  slotBuffer_ = shared.slotPool->Get(kForEver);
  slots_ = reinterpret_cast<PacketSlots*>(slotBuffer_->address[0]);
  // A bank works directly on the hardware address, while a shadow image takes a buffer and may
  // wait here for one to come back.
  if (isBank) {
    transferLock_.emplace();
    space_ = bankId < kIspBanks ? IspBankAddress(bankId) : kSpareBankAddress;
  } else {
    spaceBuffer_ = shared.spacePool->Get(kForEver);
    spaceBuffer_->PayloadSet(kIspBankBytes);
    space_ = spaceBuffer_->address[0];
    // Just the mapped blocks are cleared; the gaps between them keep whatever the buffer held.
    for (const sIspRegBlockDesc& block : IspRegMap::Blocks())
      std::memset(RegisterWindow(block.range.first), 0, block.range.bytes);
    // The image has no table buffers yet: each copy shares that of the defaults, or reads a bank into a new one.
    for (std::uint32_t section = 0; section < kIspSections; ++section)
      CopySectionFrom(pDefaultHWRegValue, section, kCopyWhole);
  }
  // Has to follow the copies above, because Load reads the space that they have filled. In a bank
  // it reads the registers themselves.
  for (std::uint32_t section = 0; section < kIspSections; ++section)
    for (const std::uint8_t index : IspRegMap::Section(section).pipeSels)
      pipeSels_[index] = Load(kPipeSelOffsets[index]);
}

CIspHWRegConfigTq11::~CIspHWRegConfigTq11() {
  // Another image may share the buffer, so this gives up one reference and does not necessarily
  // free it. Banks and operations have none.
  for (const Table& table : tables_)
    if (table.buffer) table.buffer->Release();
  for (CBuffer* buffer : {spaceBuffer_, slotBuffer_})
    if (buffer) buffer->Release();
}
