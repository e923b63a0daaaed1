// Writes an exception into the log, and leaves a core dump for the host.

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "camfirm/ffw64_rtxc/board/Backtrace.h"
#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/Exceptions.h"
#include "camfirm/ffw64_rtxc/board/ImageSections.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CRealChannel.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "ffw64_rtxc/ffw/rtxc/CEnvironment";

// What the host finds at the end of the RAM, in front of zeros.
struct CoreDump {
  std::uint64_t x[30];
  std::uint64_t lr;
  std::uint64_t sp;
  std::uint64_t pc;
  std::uint64_t spsr;
  std::uint64_t constants[4];
};
static_assert(sizeof(CoreDump) == 38 * sizeof(std::uint64_t));

constexpr std::uint64_t kFrameRecordBytes = 16;  // the stack began so far below the frame pointer

}  // namespace

void CEnvironment::InstallExceptionPrinter() { BSP_exception_register(ExceptionPrinter); }

void CEnvironment::PrintExceptionType(int type) {
  CLogger::Print("Exception:\n");
  CLogger::Print("  Type: %d (%s)\n", type, ARM_GetExceptionString(type));
}

void CEnvironment::PrintExceptionFrame(const std::uint64_t* frame) {
  for (std::uint64_t i = 0; const char* name = ARM_GetContextString(i); ++i)
    CLogger::Print("  %4s: 0x%016zX\n", name, frame[i]);
}

const char* CEnvironment::CurrentTaskLabel() {
  const char* label = CTaskPool::instance->AbsoluteLabelGet(KS_inqtask());
  return label ? label : "";
}

std::uintptr_t CEnvironment::ExtraHeap() const { return boot_.extraHeapSize ? boot_.extraHeapBase | kCachedView : 0; }

// It calls backtrace() itself, which leaves out this function.
int CEnvironment::ExceptionPrinter(int type, std::uint64_t* frame) {
  PrintExceptionType(type);
  instance->Prepare4Coredump(true, frame, true);
  PrintExceptionFrame(frame);
  FFW_ERROR("Possible Exception TASK = %s, PC: 0x%08zX\n", CurrentTaskLabel(), frame[ExceptionFrame::Lr]);

  heapbot = instance->ExtraHeap();
  heaptop = heapbot + instance->boot_.extraHeapSize;
  std::uint32_t callers[64];
  const std::uint32_t count = backtrace(callers, std::size(callers));
  CLogger::Print("Backtrace:: \n");
  CLogger::Print("  Physical memory base : %p \n", reinterpret_cast<void*>(__bsp_physical_base));
  char program[16];
  std::snprintf(program, sizeof program, "%s [%s]", GetApplication(), GetCompileMode());
  for (std::uint32_t i = 0; i < count; ++i)
    CLogger::Print("%4.4d%16s\t%p %31s\n", i, program, reinterpret_cast<void*>(std::uintptr_t{callers[i]}), "");
  return 0;
}

int CEnvironment::Prepare4Coredump(bool verbose, const std::uint64_t* frame, bool ringDebug) {
  if (verbose) CLogger::Print("CD: Prepare4Coredump:\n");
  auto* ram = reinterpret_cast<std::uint8_t*>(CoreDumpBase());
  std::fill_n(ram, kCoreDumpBytes, 0);
  auto& dump = *reinterpret_cast<CoreDump*>(ram);
  if (frame) {
    std::copy_n(frame + ExceptionFrame::X0, std::size(dump.x), dump.x);
    dump.lr = dump.pc = frame[ExceptionFrame::Lr];
    dump.sp = dump.x[29] - kFrameRecordBytes;
    dump.spsr = frame[ExceptionFrame::Spsr];
  }
  dump.constants[1] = 0x1'0000'0000;

  const std::uintptr_t data = ImageSections().dataStart;
  WriteBackDataCacheRange(reinterpret_cast<void*>(data), CoreDumpBase() + kCoreDumpBytes - data);
  WriteBackDataCacheRange(reinterpret_cast<void*>(ExtraHeap()), boot_.extraHeapSize);
  LogToGPR(HostHandshake::kReadyWord, GPR_CORE_DUMP);
  if (ringDebug) CRealChannel::DoorBellRing(static_cast<CRealChannel*>(ChannelManagerGet("DEBUG")));
  return 1;
}
