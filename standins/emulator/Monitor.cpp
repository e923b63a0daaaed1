// Runs beneath the image, at exception level 2. The image has its memory to itself; each access to a register and each
// wait for an interrupt traps into here and becomes a request to the process that holds the machine. Interrupts change
// only with an answer, so a run is the same every time.

#include "standins/emulator/Exchange.h"

#define READ_SYSTEM(name)                          \
  ({                                               \
    std::uint64_t value_;                          \
    asm volatile("mrs %0, " #name : "=r"(value_)); \
    value_;                                        \
  })
#define WRITE_SYSTEM(name, value) asm volatile("msr " #name ", %0" : : "r"(std::uint64_t{value}) : "memory")

using emulator::Request;

namespace {

auto& exchange = *reinterpret_cast<emulator::Exchange*>(emulator::kExchange);

// Calls of the emulator, which reaches the process through the pipes that are its standard input and output.
struct Pipe {
  enum Operation : std::uint64_t { kOpen = 1, kWrite = 5, kRead = 6 };

  void open(const char* path, std::uint64_t length, std::uint64_t mode) {
    const std::uint64_t parameters[] = {reinterpret_cast<std::uint64_t>(path), mode, length};
    handle = call(kOpen, parameters);
  }

  void transferByte(Operation operation) const {
    char byte = 0;
    const std::uint64_t parameters[] = {handle, reinterpret_cast<std::uint64_t>(&byte), 1};
    call(operation, parameters);
  }

  static std::uint64_t call(std::uint64_t operation, const std::uint64_t* parameters) {
    register std::uint64_t number asm("x0") = operation;
    register const std::uint64_t* block asm("x1") = parameters;
    asm volatile("hlt #0xf000" : "+r"(number) : "r"(block) : "memory");
    return number;
  }

  std::uint64_t handle;
};

Pipe input;
Pipe output;

// Stage 2 of the image's address translation: 1 GiB blocks of plain memory.
constexpr std::uint64_t kBlockBytes = 1 << 30;
constexpr std::uint64_t kBlock = 1 << 10 | 3 << 8 | 3 << 6 | 0xf << 2 | 1;  // accessed, shareable, writable, cached
constexpr std::uint64_t kTranslation = 1u << 31 | 2 << 16 | 3 << 12 | 1 << 10 | 1 << 8 | 1 << 6 | 25;  // 39 bits, 4 KiB
alignas(4096) std::uint64_t memoryMap[512];

// HCR_EL2: a 64-bit image with memory of its own, whose interrupts and waits are the monitor's.
constexpr std::uint64_t kHypervisor = 1u << 31 | 1 << 13 | 1 << 4 | 1;
constexpr std::uint64_t kInterrupt = 1 << 7;
bool interruptRaised;

constexpr std::uint64_t kImageControl = 0x30d00800;  // SCTLR_EL1 after reset: caches and translation off
constexpr std::uint64_t kImageState = 0x3c5;         // exception level 1, everything masked

void setInterrupt(bool raised) {
  if (raised == interruptRaised) return;
  interruptRaised = raised;
  WRITE_SYSTEM(hcr_el2, raised ? kHypervisor | kInterrupt : kHypervisor);
}

void startImage(std::uint64_t* registers) {
  WRITE_SYSTEM(sctlr_el1, kImageControl);
  asm volatile("dsb sy\n\ttlbi vmalls12e1\n\tdsb sy\n\tisb" : : : "memory");
  registers[0] = exchange.argument;
  WRITE_SYSTEM(elr_el2, exchange.entry);
  WRITE_SYSTEM(spsr_el2, kImageState);
}

// Leaves the processor where the answer wants it.
void ask(Request request, std::uint64_t* registers) {
  exchange.request = request;
  exchange.requests.post([] { output.transferByte(Pipe::kWrite); });
  exchange.answers.await(exchange.requests.count, [] { input.transferByte(Pipe::kRead); });
  setInterrupt(exchange.interruptLine);
  if (exchange.start) startImage(registers);
}

struct Syndrome {
  enum Class : std::uint64_t { kWait = 0x01, kDataAbort = 0x24 };

  std::uint64_t value;
  std::uint64_t kind() const { return value >> 26; }
  // A single load or store of a general register, without sign extension: all that hardware/Hw.h does.
  bool plainAccess() const { return (value >> 24 & 1) && !(value >> 21 & 1); }
  std::uint32_t bytes() const { return 1u << (value >> 22 & 3); }
  unsigned transferred() const { return value >> 16 & 31; }
  bool write() const { return value >> 6 & 1; }
};

constexpr unsigned kZeroRegister = 31;

void access(bool write, std::uint32_t bytes, unsigned transferred, std::uint64_t* registers) {
  exchange.bytes = bytes;
  if (write) {
    exchange.value = transferred == kZeroRegister ? 0 : registers[transferred];
    return ask(Request::kWrite, registers);
  }
  ask(Request::kRead, registers);
  if (!exchange.start && transferred != kZeroRegister) registers[transferred] = exchange.result;
}

// The instruction that trapped, found through the image's own address translation. 0 if it cannot be read.
std::uint32_t trappedInstruction() {
  constexpr std::uint64_t kPageAddress = 0xffff'ffff'f000, kFailed = 1;
  const std::uint64_t imageResult = READ_SYSTEM(par_el1);
  asm volatile("at s1e1r, %0\n\tisb" : : "r"(exchange.location) : "memory");
  const std::uint64_t result = READ_SYSTEM(par_el1);
  WRITE_SYSTEM(par_el1, imageResult);
  if (result & kFailed) return 0;
  return *reinterpret_cast<const std::uint32_t*>((result & kPageAddress) | (exchange.location & 0xfff));
}

// The syndrome doesn't describe a paired access, so the instruction is decoded: LDP or STP of two 64-bit registers
// without an offset, as in hardware/HwPair.h. Returns false for any other.
bool accessPair(std::uint64_t* registers) {
  constexpr std::uint32_t kMask = 0xffbf'8000, kPair = 0xa900'0000, kLoad = 1 << 22;
  const std::uint32_t instruction = trappedInstruction();
  if ((instruction & kMask) != kPair) return false;
  const bool write = !(instruction & kLoad);
  exchange.address &= ~std::uint64_t{15};
  access(write, 8, instruction & 31, registers);
  if (exchange.start) return true;
  exchange.address += 8;
  access(write, 8, instruction >> 10 & 31, registers);
  return true;
}

}  // namespace

extern "C" void monitorStart(std::uint64_t* registers) {
  for (std::uint64_t base = 0; base < emulator::kRamBytes; base += kBlockBytes)
    memoryMap[base / kBlockBytes] = base | kBlock;
  WRITE_SYSTEM(vtcr_el2, kTranslation);
  WRITE_SYSTEM(vttbr_el2, reinterpret_cast<std::uint64_t>(memoryMap));
  WRITE_SYSTEM(cptr_el2, 0x33ff);  // floating point is the image's
  WRITE_SYSTEM(cnthctl_el2, 0);    // the emulator's clock is not: time is the machine's
  WRITE_SYSTEM(vpidr_el2, READ_SYSTEM(midr_el1));
  WRITE_SYSTEM(vmpidr_el2, READ_SYSTEM(mpidr_el1));
  WRITE_SYSTEM(hcr_el2, kHypervisor);

  input.open("/dev/stdin", 10, 0);
  output.open("/dev/stdout", 11, 4);
  ask(Request::kReady, registers);
}

extern "C" void monitorTrap(std::uint64_t* registers) {
  const Syndrome syndrome{READ_SYSTEM(esr_el2)};
  exchange.location = READ_SYSTEM(elr_el2);
  exchange.caller = registers[30];
  exchange.address = READ_SYSTEM(hpfar_el2) >> 4 << 12 | (READ_SYSTEM(far_el2) & 0xfff);
  WRITE_SYSTEM(elr_el2, exchange.location + 4);

  if (syndrome.kind() == Syndrome::kWait) return ask(Request::kWait, registers);
  if (syndrome.kind() == Syndrome::kDataAbort && syndrome.plainAccess())
    return access(syndrome.write(), syndrome.bytes(), syndrome.transferred(), registers);
  if (syndrome.kind() == Syndrome::kDataAbort && accessPair(registers)) return;
  exchange.value = syndrome.value;
  ask(Request::kFault, registers);
}
