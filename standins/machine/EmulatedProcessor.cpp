/*
 * Serves the register accesses and waits of an emulated image. The image posts a request in memory
 * shared with the emulator and stands still, while serve() carries it out on the machine and posts
 * the answer. This runs on a fibre of its own, which resume() enters and pause() leaves, perhaps
 * in the middle of a machine call. A failure is recorded on that fibre and thrown by resume() on
 * the caller's side.
 */
#include "standins/machine/EmulatedProcessor.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <sstream>
#include <stdexcept>
#include <system_error>
#include <utility>

#include "standins/machine/ImageFile.h"

using emulator::Exchange;
using emulator::Request;

namespace machine {
namespace {

const char* faultReason(std::uint64_t syndrome) {
  // The reason lies above bit 25 of the syndrome: 0x92000010 >> 26 is 0x24, a stray register
  // access.
  switch (syndrome >> 26) {
    case 0x16:
      return "it called abort()";
    case 0x20:
      return "it runs where there is no memory";
    case 0x24:
      return "it reaches a register other than through hardware/Hw.h";
    default:
      return "it may not do this";
  }
}

std::string describeFault(const Exchange& exchange) {
  std::ostringstream text;
  text << faultReason(exchange.value) << std::hex << ": at 0x" << exchange.location << ", called from 0x"
       << exchange.caller << ", address 0x" << exchange.address << ", syndrome 0x" << exchange.value;
  return text.str();
}

}  // namespace

int EmulatedProcessor::createMemory() {
  // A file without a name, so that this process and the emulator can map the same memory. The
  // descriptor passes to the caller.
  const int file = memfd_create("emulated memory", MFD_CLOEXEC);
  if (file < 0 || ftruncate(file, emulator::kRamBytes + emulator::kHiddenBytes) != 0)
    throw std::system_error(errno, std::generic_category(), "no memory for the emulator");
  return file;
}

// With a debugger the patience is a day, as an image held at a breakpoint would otherwise seem to
// compute for ever.
EmulatedProcessor::EmulatedProcessor(Machine& machine, const std::string& image, std::chrono::milliseconds patience)
    : machine_(machine),
      patience_(Emulator::debuggerPort() ? std::chrono::hours(24) : patience),
      emulator_(machine.memory.file(), std::filesystem::path(image).replace_filename("monitor.elf")) {
  // Both ranges must be mapped before the exchange is located and the image loaded into them.
  machine.memory.map(0, emulator::kRamBytes);
  machine.memory.map(emulator::kExchange, sizeof(Exchange));
  exchange_ = reinterpret_cast<Exchange*>(machine.memory.at(emulator::kExchange, sizeof(Exchange)));
  entry_ = loadImage(image, machine.memory);
  restart(0);
}

void EmulatedProcessor::resume() {
  // Noted at each call, so that pause() returns to whichever fibre resumed last.
  outside_ = &Fibre::current();
  server_->enter();
  // The failure stays set, so further calls throw again until a restart from outside.
  if (failure_ != Failure::kNone) throw std::runtime_error("the image stopped: " + describeFailure());
}

void EmulatedProcessor::pause() { outside_->enter(); }

void EmulatedProcessor::restart(std::uint64_t argument) {
  exchange_->start = true;
  exchange_->entry = entry_;
  exchange_->argument = argument;
  // A device calls this on the server's own fibre, which must not be destroyed while it runs; the
  // answer to the request under way then carries the start. From outside, a new fibre replaces the
  // old one and drops any call left half-way.
  if (&Fibre::current() == server_.get()) return;
  failure_ = Failure::kNone;
  server_ = std::make_unique<Fibre>([](void* self) { static_cast<EmulatedProcessor*>(self)->serve(); }, this);
}

// A request is open whenever this starts: the monitor's first, or the one in which the image was left.
void EmulatedProcessor::serve() {
  awaitRequest();
  answer(0);
  for (;;) {
    awaitRequest();
    // Cleared before the request is carried out, so that a restart made by a device during it
    // survives into the answer.
    exchange_->start = false;
    answer(execute());
  }
}

void EmulatedProcessor::awaitRequest() {
  // Requests run one ahead of answers: after 5 answers, this waits for request 6.
  exchange_->requests.await(exchange_->answers.count + 1, [this] {
    switch (emulator_.sleep(patience_)) {
      case Emulator::Sleep::kWoken:
        return;
      case Emulator::Sleep::kTooLong:
        // fail() doesn't return, so no case runs on into the next.
        fail(Failure::kTooLong);
      case Emulator::Sleep::kDied:
        fail(Failure::kDied);
    }
  });
}

std::uint64_t EmulatedProcessor::execute() {
  switch (exchange_->request) {
    case Request::kRead:
      return machine_.read(exchange_->address, exchange_->bytes);
    case Request::kWrite:
      machine_.write(exchange_->address, exchange_->bytes, exchange_->value);
      return 0;
    case Request::kWait:
      machine_.waitForInterrupt();
      return 0;
    default:
      fail(Failure::kFault);
  }
}

void EmulatedProcessor::answer(std::uint64_t result) {
  exchange_->result = result;
  // Read after the request is carried out, so a write that raises or clears an interrupt shows in
  // its own answer.
  exchange_->interruptLine = machine_.interruptLine();
  // Must come last, because the image may go on as soon as the answer is posted.
  exchange_->answers.post([this] { emulator_.wake(); });
}

void EmulatedProcessor::fail(Failure failure) {
  failure_ = failure;
  // A later resume() comes back into this loop and is sent out again, so the image never goes on
  // after a failure.
  for (;;) pause();
}

std::string EmulatedProcessor::describeFailure() {
  switch (failure_) {
    case Failure::kFault:
      return describeFault(*exchange_);
    case Failure::kTooLong:
      return "it computes for ever\n" + emulator_.registers();
    default:
      return "the emulator ended";
  }
}

}  // namespace machine
