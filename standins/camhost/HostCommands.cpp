/*
 * Gives a script its commands and functions for playing the host: the firmware's start and
 * restart, shared registers, interrupts, debug files and readings of the board. addHostCommands
 * registers them, and the handlers keep references to the host and the machine for when the script
 * calls them. Boot words and arguments are merely stored in the Handshake, so they have to be set
 * before the step that writes the boot block. A complaint about the firmware fails the script.
 */
#include "standins/camhost/HostCommands.h"

#include <algorithm>

#include "standins/camhost/ChannelCommands.h"
#include "standins/camhost/FrameCommands.h"
#include "standins/camhost/MotionCommands.h"
#include "standins/camhost/NeuralEngine.h"
#include "standins/script/CoreCommands.h"

namespace camhost {
namespace {

using script::Arguments;
using script::below;
using script::Error;
using script::number;
using script::Values;

constexpr std::uint64_t kBootLimit = 10'000'000;  // microseconds

// offset counts bytes within sBootInformation, while Handshake::words is indexed by 32-bit words.
struct Field {
  std::string_view name;
  std::size_t offset;
};
constexpr Field kBootFields[] = {
    {"image", offsetof(sBootInformation, imageBase)},
    {"channels", offsetof(sBootInformation, channelMemory)},
    {"window", offsetof(sBootInformation, windowBase)},
    {"windowsize", offsetof(sBootInformation, windowSize)},
    {"heap", offsetof(sBootInformation, extraHeapBase)},
    {"heapsize", offsetof(sBootInformation, extraHeapSize)},
    {"platform", offsetof(sBootInformation, platform)},
    {"log", offsetof(sBootInformation, logBuffer)},
    {"logsize", offsetof(sBootInformation, logBufferSize)},
    {"logslot", offsetof(sBootInformation, logSlotSize)},
    {"channelsize", offsetof(sBootInformation, channelMemorySize)},
    {"arguments", offsetof(sBootInformation, arguments)},
};

void setBootWord(Handshake& handshake, Arguments& arguments) {
  const std::string& name = arguments.word();
  const auto field = std::ranges::find(kBootFields, name, &Field::name);
  if (field == std::end(kBootFields)) throw Error("the boot information has no " + name);
  // Byte offset 8, for example, becomes word 2. Only the word is replaced: with channels or heap,
  // memory is still allocated by the sizes in the registers, and with arguments the list itself
  // keeps its length.
  handshake.words[field->offset / 4] = arguments.number();
}

void boot(machine::Machine& machine, Handshake& handshake, Arguments& arguments) {
  if (arguments.empty()) {
    handshake.start();
    // The machine runs until the last step is taken and register 3 is 0 again, which done() also
    // requires.
    if (script::runUntil(machine, kBootLimit, [&] { return handshake.done(); })) return;
    throw Error("the firmware has not finished the handshake");
  }
  const std::string& step = arguments.word();
  // A single step doesn't call start(), so ready words from the firmware stay ignored unless an
  // earlier boot started the handshake. The steps don't look at next_ either, so the script itself
  // has to keep the order information, channels, ready.
  if (step == "information") return handshake.giveInformation();
  if (step == "channels") return handshake.openChannels();
  if (step == "ready") return handshake.finish();
  throw Error("the handshake has no step " + step);
}

// The firmware resumes when register 7 isn't 0, and keeps its channels.
void restart(Host& host) {
  constexpr unsigned kResume = 7;
  if (!host.restart) throw Error("nothing here can restart the firmware");
  // The reset comes first, so that the old channels are closed and the handshake is back at its
  // first step before the firmware runs again.
  if (!host.chip.port.shared(kResume)) host.handshake.reset();
  host.restart();
}

void addFiles(script::Interpreter& interpreter, Host& host) {
  interpreter.add(
      {"file", "NAME DATA", "Gives the host a debug file, which the firmware may ask for.", [&](Arguments& arguments) {
         const std::string name = arguments.text();
         host.debugFiles.files[name] = arguments.data();
       }});
  // The return type is spelt out to hand on a reference into the host's files; a deduced one would
  // copy the bytes.
  const auto content = [&](const Values& values) -> const std::vector<std::uint8_t>& {
    const auto file = host.debugFiles.files.find(script::text(values[0]));
    if (file == host.debugFiles.files.end()) throw Error("the host has no such file");
    return file->second;
  };
  // content is a local, so the function keeps its own copy of it; a reference would dangle once
  // addFiles returns.
  interpreter.scope.add({"filesize", "NAME", "The bytes in a debug file of the host.",
                         [content](const Values& values) { return std::uint64_t{content(values).size()}; }});
  interpreter.scope.add({"file", "NAME", "The address of a copy of a debug file.", [&, content](const Values& values) {
                           const auto& bytes = content(values);
                           // Each call allocates a copy of its own. The extra byte means that even
                           // an empty file asks for a size other than 0.
                           const std::uint32_t copy = host.window.allocate(bytes.size() + 1);
                           std::ranges::copy(bytes, host.window.at(copy, bytes.size()));
                           return std::uint64_t{copy};
                         }});
}

void addBoard(script::Interpreter& interpreter, camhw::Board& board) {
  interpreter.scope.add({"powerchip", "REGISTER", "A register of the cameras' power chip.", [&](const Values& values) {
                           return std::uint64_t{board.power.registers[below(0x1'0000, number(values[0]))]};
                         }});
  interpreter.scope.add({"darktransfers", "", "How often the firmware has addressed a camera's chip without power.",
                         [&](const Values&) { return std::uint64_t{board.transfersToDarkChips()}; }});
  interpreter.scope.set("pmu", camhw::PowerDomains::kBase);
}

void addFunctions(script::Scope& scope, Host& host) {
  scope.set("ready", std::uint64_t{HostHandshake::kReadyWord});
  scope.set("token", std::uint64_t{HostHandshake::kTokenWord});
  scope.add({"gpr", "INDEX", "The shared register.", [&](const Values& values) {
               return host.chip.port.shared(below(HostPort::kSharedRegisters, number(values[0])));
             }});
  scope.add({"doorbells", "GROUP", "How often the firmware has rung for a channel group.", [&](const Values& values) {
               // The count only grows, so a script has to compare two readings to learn how often
               // a group rang in between.
               return host.chip.port.doorbellsHeard(below(HostPort::kGroups, number(values[0])));
             }});
}

}  // namespace

void addHostCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  host.onComplaint = [&](const std::string& text) { interpreter.fail(text); };
  interpreter.add(
      {"boot", "[STEP]",
       "Plays the host's part in the firmware's start to its end. With a STEP, takes only that one, at once: "
       "information (registers 0 and 7), channels (reads the table at register 0) or ready (register 3).",
       [&](Arguments& arguments) { boot(machine, host.handshake, arguments); }});
  interpreter.add({"bootinfo", "FIELD VALUE",
                   "Changes a word of the boot information before boot: image channels window windowsize heap heapsize "
                   "platform log logsize logslot channelsize arguments (their number).",
                   [&](Arguments& arguments) { setBootWord(host.handshake, arguments); }});
  interpreter.add({"bootargs", "VALUE...", "Sets the boot arguments.", [&](Arguments& arguments) {
                     // Clearing first means that bootargs without values empties the list.
                     host.handshake.arguments.clear();
                     while (!arguments.empty()) host.handshake.arguments.push_back(arguments.number());
                   }});
  interpreter.add({"gpr", "INDEX VALUE", "Writes a shared register.", [&](Arguments& arguments) {
                     // The index is taken in a statement of its own: the order in which a call's
                     // arguments are evaluated is unspecified, so two reads within one call could
                     // swap index and value.
                     const unsigned index = below(HostPort::kSharedRegisters, arguments.number());
                     // setShared doesn't set off onSharedWrite, so a ready word written here to
                     // register 7 moves the handshake on only if start() finds it there.
                     host.chip.port.setShared(index, arguments.number());
                   }});
  interpreter.add({"interrupt", "NUMBER", "Raises an interrupt of the firmware.", [&](Arguments& arguments) {
                     const std::uint64_t number = arguments.number();
                     if (!InterruptController::exists(number)) throw Error("there is no such interrupt");
                     host.chip.interrupt(number);
                   }});
  interpreter.add(
      {"restart", "",
       "Takes the processor's power and gives it back, with memory and registers kept. With 0 in register 7 "
       "the firmware starts from the beginning, and boot is due again.",
       [&](Arguments&) { restart(host); }});
  addFunctions(interpreter.scope, host);
  addLog(interpreter, [&]() -> const std::string& { return host.log.text(); });
  addFiles(interpreter, host);
  addBoard(interpreter, host.chip.board);
  addChannelCommands(interpreter, machine, host);
  addFrameCommands(interpreter, machine, host);
  addMotionCommands(interpreter, machine, host);
  addNeuralEngineCommands(interpreter, machine, host);
}

}  // namespace camhost
