// A plug-in of the emulator that counts how often each instruction of an image runs. `counts=FILE` names the file
// that InstructionCounts.h describes; counts in it are added to. Only the image is counted: the monitor beneath it lies
// elsewhere, and the models of the devices run in another process.

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "benchmarks/InstructionCounts.h"

// What the emulator offers to plug-ins, as far as it is used here. Its second interface can't add to a counter of ours
// by itself any more, and refuses plug-ins for the first one.
extern "C" {
struct qemu_plugin_tb;
struct qemu_plugin_insn;
constexpr int kAddInline = 0;
constexpr int kWithoutRegisters = 0;
std::size_t qemu_plugin_tb_n_insns(const qemu_plugin_tb* block);
qemu_plugin_insn* qemu_plugin_tb_get_insn(const qemu_plugin_tb* block, std::size_t index);
std::uint64_t qemu_plugin_insn_vaddr(const qemu_plugin_insn* instruction);
[[gnu::weak]] void qemu_plugin_register_vcpu_insn_exec_inline(qemu_plugin_insn* instruction, int operation,
                                                              void* counter, std::uint64_t value);
void qemu_plugin_register_vcpu_insn_exec_cb(qemu_plugin_insn* instruction, void (*executed)(unsigned, void*),
                                            int registers, void* argument);
void qemu_plugin_register_vcpu_tb_trans_cb(std::uint64_t plugin, void (*translated)(std::uint64_t, qemu_plugin_tb*));

extern const int qemu_plugin_version;
const int qemu_plugin_version = qemu_plugin_register_vcpu_insn_exec_inline ? 1 : 2;
int qemu_plugin_install(std::uint64_t plugin, const void* emulator, int argc, char** argv);
}

namespace {

std::uint64_t* counts = nullptr;

void countInstruction(unsigned, void* count) { ++*static_cast<std::uint64_t*>(count); }

void countBlock(std::uint64_t, qemu_plugin_tb* block) {
  for (std::size_t i = 0; i < qemu_plugin_tb_n_insns(block); ++i) {
    qemu_plugin_insn* instruction = qemu_plugin_tb_get_insn(block, i);
    const std::uint64_t word = qemu_plugin_insn_vaddr(instruction) / 4;
    if (word >= benchmark::kCountedWords) continue;
    if (qemu_plugin_register_vcpu_insn_exec_inline)
      qemu_plugin_register_vcpu_insn_exec_inline(instruction, kAddInline, &counts[word], 1);
    else
      qemu_plugin_register_vcpu_insn_exec_cb(instruction, countInstruction, kWithoutRegisters, &counts[word]);
  }
}

}  // namespace

int qemu_plugin_install(std::uint64_t plugin, const void*, int argc, char** argv) {
  constexpr char kOption[] = "counts=";
  constexpr std::size_t kOptionLength = sizeof kOption - 1;
  if (argc != 1 || std::strncmp(argv[0], kOption, kOptionLength) != 0) return EXIT_FAILURE;
  const int file = open(argv[0] + kOptionLength, O_RDWR | O_CREAT, 0600);
  if (file < 0 || ftruncate(file, benchmark::kCountsBytes) != 0) return EXIT_FAILURE;
  void* memory = mmap(nullptr, benchmark::kCountsBytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  close(file);
  if (memory == MAP_FAILED) return EXIT_FAILURE;
  counts = static_cast<std::uint64_t*>(memory);
  qemu_plugin_register_vcpu_tb_trans_cb(plugin, countBlock);
  return EXIT_SUCCESS;
}
