// What the two kernels cost, in instructions: runs the images of rtxc.cpp and mvk.cpp in the emulator, whose plug-in
// counts. Run build/native/benchmarks.kernels.

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <span>
#include <stdexcept>
#include <string>

#include "benchmarks/InstructionCounts.h"
#include "standins/machine/EmulatedProcessor.h"
#include "standins/senshost/Host.h"

namespace {

// Shared with the emulator's plug-in, which finds it through this process.
class Counts {
 public:
  Counts() {
    const int file = memfd_create("instruction counts", MFD_CLOEXEC);
    if (file < 0 || ftruncate(file, benchmark::kCountsBytes) != 0) throw std::runtime_error("no memory for the counts");
    void* memory = mmap(nullptr, benchmark::kCountsBytes, PROT_READ, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) throw std::runtime_error("no memory for the counts");
    counts_ = {static_cast<const std::uint64_t*>(memory), benchmark::kCountedWords};
    const std::string path = "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(file);
    setenv("EMULATOR_PLUGIN", (COUNTER ",counts=" + path).c_str(), 1);
  }

  std::uint64_t sum() const { return std::reduce(counts_.begin(), counts_.end()); }

 private:
  std::span<const std::uint64_t> counts_;
};

class Measurements : public machine::Device {
 public:
  Measurements(machine::Machine& machine, const Counts& counts) : machine_(machine), counts_(counts) {
    machine.bus.attach(benchmark::kRegisters, benchmark::kRegisterBytes, *this);
  }

  std::uint64_t read(std::uint64_t, unsigned) override { return 0; }

  void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
    if (offset == benchmark::kBegin) begin_ = counts_.sum();
    if (offset == benchmark::kEnd) report(reinterpret_cast<const char*>(machine_.memory.at(value, 1)));
    if (offset == benchmark::kDone) done = true;
  }

  bool done = false;

 private:
  void report(const char* name) {
    const std::uint64_t instructions = counts_.sum() - begin_;
    if (*name)
      std::printf("  %-20s %5d instructions\n", name, static_cast<int>(instructions - overhead_));
    else
      overhead_ = instructions;
  }

  machine::Machine& machine_;
  const Counts& counts_;
  std::uint64_t begin_ = 0;
  std::uint64_t overhead_ = 0;
};

void run(const char* title, const std::string& image, const Counts& counts) {
  std::puts(title);
  machine::Machine machine(machine::EmulatedProcessor::createMemory());
  const senshost::Host host(machine);
  Measurements measurements(machine, counts);
  machine::EmulatedProcessor processor(machine, image);
  machine.attach(processor);
  machine.run(machine::Clock::kHz, [&] { return measurements.done; });
}

}  // namespace

int main() {
  const Counts counts;
  run("Camera kernel", IMAGES_DIR "/benchmark-rtxc.elf", counts);
  run("Sensor kernel", IMAGES_DIR "/benchmark-mvk.elf", counts);
}
