// Prints what the firmware runs on, how it was started and built, and how much memory it has.

#include <algorithm>

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/ImageSections.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

namespace {

constexpr int kMegabyteShift = 20;
constexpr std::uint64_t kMegabyteMask = (1 << kMegabyteShift) - 1;

void* Pointer(std::uint64_t address) { return reinterpret_cast<void*>(address); }
unsigned Word(std::uint64_t value) { return static_cast<unsigned>(value); }

void PrintSize(CObject::Outputter to, std::uint64_t size) {
  to("                  size : %zu [%#08x] [%zu.%zu MB]\n", size, Word(size), size >> kMegabyteShift,
     (size & kMegabyteMask) * 100 >> kMegabyteShift);
}

void PrintSections(CObject::Outputter to) {
  const sImageSections image = ImageSections();
  const std::uint64_t text = image.text + image.cstring + image.constants;
  const std::uint64_t data = image.data + image.bss + image.common + image.noinit;
  to("  TEXT : %zu [%#x] - text %zu, cstring  %zu, const %zu\n", text, Word(text), image.text, image.cstring,
     image.constants);
  to("  DATA : %zu [%#x] - data %zu, bss %zu, common %zu, noinit %zu\n", data, Word(data), image.data, image.bss,
     image.common, image.noinit);
}

void PrintHeap(CObject::Outputter to) {
  const std::uint64_t free = heap_space_free();
  const std::uint64_t allocated = heap_space_allocated();
  to("  Heap free space : %zu [%#08x]\n", free, Word(free));
  to("  Heap allocated space : %zu [%#08x]\n", allocated, Word(allocated));
}

void PrintBuild(CObject::Outputter to) {
  to("  Disclaimer : %s\n", GetDisclaimer());
  to("  Application : %s [%s]\n", GetApplication(), GetCompileMode());
  to("  Release : %s\n", GetRelease());
  to("  Device : %s\n", GetDeviceName());
  to("  Linked on : %s - %s\n", GetLinkDate(), GetLinkTime());
  const char* name;
  const char* version;
  for (int i = 0; GetRepositoryInfo(i, &name, &version) == 0; ++i) to("  %s : %s\n", name, version);
  to("  Tool-chain : %s - %s [%s]\n", GetToolchainName(), GetToolchainVersion(), GetToolchainType());
}

}  // namespace

void CEnvironment::Configuration(Outputter to, bool delimit) const {
  if (!to) return;
  if (delimit) StringDelimiter(to, Name());
  LocalInfo(to);
  if (delimit) StringDelimiter(to, nullptr);
}

int CEnvironment::Info() const {
  LocalInfo(outputter_);
  return 0;
}

void CEnvironment::LocalInfo(Outputter to) const {
  PrintProcessor(to);
  PrintBootArguments(to);
  PrintMemory(to);
  heap_stats(to);
  PrintSections(to);
  PrintHeap(to);
  PrintBuild(to);
}

void CEnvironment::PrintProcessor(Outputter to) const {
  to("  Restart count : %d\n", RestartCounter());
  to("  Platform : mode = %s, ID = %#08x, HW = %08x.%08x\n", "TARGET", PlatformIdGet(), hardwareIds_[0],
     hardwareIds_[1]);
  to("  System Clock : %zu Hz\n", SystemClockGet());
  to("  Processor mode : %s\n", BSP_processorMode());
  to("  Cache architecture type : %s\n", BSP_cacheArchitectureType());
  to("  Cache type : %s\n", BSP_cacheType());
  const std::uint64_t line = ArmDataCacheLineLength();
  to("  Data Cache Line Size: %zu [%#zx]\n", line, line);
  to("  Data Cache Size: %zu \n", ArmDataCacheSize());
  to("  Instruction Cache Line Size: %zu \n", ArmInstructionCacheLineLength());
  to("  Instruction Cache Size: %zu \n", ArmInstructionCacheSize());
}

void CEnvironment::PrintBootArguments(Outputter to) const {
  constexpr std::uint64_t kPerLine = 6;
  const std::uint64_t total = boot_.arguments;
  to("  Boot arguments entries : %zu\n", total);
  std::uint64_t i = 0;
  for (; i + kPerLine <= total; i += kPerLine) {
    const std::uint32_t* line = bootArgs_ + i;
    to("    %04zu: %#08x %#08x %#08x %#08x %#08x %#08x\n", i, line[0], line[1], line[2], line[3], line[4], line[5]);
  }
  if (i == total) return;
  to("    %04zu:", i);
  for (; i < total; ++i) to(" %#0x", bootArgs_[i]);
  to("\n");
}

void CEnvironment::PrintMemory(Outputter to) const {
  to("  Physical memory base : %p [TLB base %p]\n", Pointer(__bsp_physical_base),
     Pointer(ArmGetTranslationTableBaseAddress()));
  to("  Main memory :   base : %p\n", Pointer(buildInformation.sys_ram_base));
  PrintSize(to, buildInformation.sys_ram_size);
  if (boot_.extraHeapSize) {
    to("  Extra heap :    base : %p [phy = %p]\n", Pointer(ExtraHeap()), Pointer(boot_.extraHeapBase));
    PrintSize(to, boot_.extraHeapSize);
  }
  PrintSharedWindow(to);
}

void CEnvironment::PrintSharedWindow(Outputter to) const {
  const bool wiring = CMMU::instance->IsWiringEnabled();
  to("  Shared window : base : %p [%s wiring]\n", Pointer(buildInformation.sys_shared_base),
     wiring ? "dynamic" : "static");
  PrintSize(to, buildInformation.sys_shared_size);
  if (wiring) return;
  to("  Shared memory : base : %p\n", Pointer(boot_.windowBase));
  PrintSize(to, boot_.windowSize);
}
