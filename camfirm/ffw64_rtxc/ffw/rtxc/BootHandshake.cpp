#include "camfirm/ffw64_rtxc/ffw/rtxc/BootHandshake.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/ChannelDirectory.h"
#include "camfirm/ffw64_rtxc/ffw/ChannelTable.h"
#include "camfirm/ffw64_rtxc/ffw/IOProcessor.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"

namespace {

int ChannelInterruptLock(void*) { return ArmDisableInterrupts(); }

void ChannelInterruptUnlock(void*, int wereEnabled) {
  if (wereEnabled) ArmEnableInterrupts();
}

void Introduce(std::uint64_t channels, std::uint64_t tableBytes, std::uint32_t extraHeapRequest, bool option) {
  CGPIOManager& registers = *CGPIOManager::instance;
  registers.Write(GPR_CHANNELS, static_cast<std::uint32_t>(channels));
  registers.Write(GPR_TABLE_BYTES, static_cast<std::uint32_t>(tableBytes));
  registers.Write(GPR_DESCRIPTOR_BYTES, sizeof(sChannelDescriptor));
  registers.Write(GPR_EXTRA_HEAP, extraHeapRequest);
  registers.Write(GPR_OPTION, option);
  registers.Write(GPR_READY, HostHandshake::kReadyWord);
  while (registers.Read(GPR_READY) != HostHandshake::kAcknowledgement) {
  }
}

// False when the block isn't in memory that both share.
bool ReadInformation(std::uint64_t address, sBootInformation* boot, std::uint32_t* bootArgs, std::uint64_t room) {
  const std::uint64_t bytes = sizeof *boot + room * sizeof *bootArgs;
  if (!InSharedWindow(address, bytes)) return false;
  CMMU::instance->WireShared(address, bytes, CMMU::kBaseRegion);
  const auto* block = reinterpret_cast<const std::uint8_t*>(address);
  std::memcpy(boot, block, sizeof *boot);
  boot->arguments = static_cast<std::uint32_t>(std::min<std::uint64_t>(boot->arguments, room));
  std::copy_n(block + sizeof *boot, boot->arguments * sizeof *bootArgs, reinterpret_cast<std::uint8_t*>(bootArgs));
  CMMU::instance->UnwireShared(address, bytes, CMMU::kBaseRegion);
  return true;
}

void DropUnusable(std::uint32_t& address, std::uint32_t& size) {
  if (!size || !InSharedWindow(address, size)) address = size = 0;
}

void DropUnusable(sBootInformation& boot, std::uint32_t tableBytes) {
  DropUnusable(boot.extraHeapBase, boot.extraHeapSize);
  DropUnusable(boot.logBuffer, boot.logBufferSize);
  if (!InSharedWindow(boot.channelMemory, boot.channelMemorySize)) boot.channelMemorySize = 0;
  boot.channelMemorySize = std::max(boot.channelMemorySize, tableBytes);
}

void Wire(std::uint64_t address, std::uint64_t size) {
  if (size) CMMU::instance->WireShared(address, size, CMMU::kBaseRegion);
}

}  // namespace

void RealChannelCreateTarget(CObject* parent, int priority, std::uint32_t extraHeapRequest, bool option,
                             sBootInformation* boot, std::uint32_t* bootArgs, std::uint64_t room) {
  IOProcessorInit(_ffwCalloc, _ffwFree, ChannelInterruptLock, ChannelInterruptUnlock, nullptr, nullptr, nullptr);
  std::uint64_t channels;
  const auto tableBytes = static_cast<std::uint32_t>(ChannelTableSizeGet(&channels));
  Introduce(channels, tableBytes, extraHeapRequest, option);

  CGPIOManager& registers = *CGPIOManager::instance;
  while (!ReadInformation(registers.Read(GPR_INFORMATION), boot, bootArgs, room) ||
         !InSharedWindow(boot->channelMemory, tableBytes)) {
  }
  DropUnusable(*boot, tableBytes);
  bsp_physical_base_set(boot->imageBase);
  Wire(boot->logBuffer, boot->logBufferSize);
  Wire(boot->channelMemory, boot->channelMemorySize);
  Wire(boot->extraHeapBase, boot->extraHeapSize);

  void* table = ChannelTableCreate(reinterpret_cast<void*>(std::uintptr_t{boot->channelMemory}));
  RealChannelCreate(parent, channels, table, false, priority);
  registers.Write(GPR_TABLE, static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(table)));
  registers.Write(GPR_READY, HostHandshake::kReadyWord);
}
