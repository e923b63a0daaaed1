/*
 * Gives scripts their basic commands and functions: running the machine, checking conditions, and
 * reading and writing memory, registers and files. `addCoreCommands` registers the commands, then
 * the functions that expressions can call; `addLog` does the same for a log supplied by the
 * caller. Memory is reached through `memoryAt` and time through `ticks`, which throw `Error` for
 * what doesn't exist or lasts too long. Commands and functions keep references to the machine, and
 * some to the interpreter, so both have to outlive their use.
 */
#include "standins/script/CoreCommands.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <fstream>
#include <iterator>
#include <memory>
#include <ostream>
#include <random>

namespace script {
namespace {

using machine::Clock;
using machine::Machine;

constexpr std::uint64_t kLongest = 3'600'000'000;  // microseconds

// The bytes go to the start of a zeroed 64-bit number, so short ones are extended with zeros: 34
// 12 gives 0x1234. That counts on a host that stores the least significant byte first, as `pack`
// does. The copy also allows addresses that aren't aligned.
std::uint64_t load(const Machine& machine, std::uint64_t address, unsigned bytes) {
  std::uint64_t value = 0;
  std::memcpy(&value, memoryAt(machine, address, bytes), bytes);
  return value;
}

std::string textAt(const Machine& machine, std::uint64_t address, std::uint64_t limit) {
  // The whole limit has to lie in memory, even if the text ends long before it.
  const auto* begin = reinterpret_cast<const char*>(memoryAt(machine, address, limit));
  return {begin, strnlen(begin, limit)};
}

std::uint64_t numberAfter(const std::string& mark, const std::string& text) {
  const std::size_t found = text.find(mark);
  if (found == std::string::npos) throw Error("the text lacks " + show(mark));
  const char* digits = text.c_str() + found + mark.size();
  char* end = nullptr;
  // White space before the number is skipped: after the mark "speed =", the text "speed = 0x1f"
  // gives 31. Only the first place where the mark occurs counts.
  const std::uint64_t number = std::strtoull(digits, &end, 0);
  // `strtoull` returns 0 when it finds no digits, so only the unmoved end tells that from a real
  // 0.
  if (end == digits) throw Error("no number follows " + show(mark));
  return number;
}

std::string bytesAt(const Machine& machine, std::uint64_t address, std::uint64_t count) {
  const std::uint8_t* memory = memoryAt(machine, address, count);
  std::string text;
  for (std::uint64_t i = 0; i < count; ++i) {
    constexpr char kDigits[] = "0123456789abcdef";
    if (i) text += ' ';
    // The high half of the byte comes first: 0x1f gives '1' and then 'f'.
    text += kDigits[memory[i] >> 4];
    text += kDigits[memory[i] & 15];
  }
  return text;
}

unsigned registerWidth(std::uint64_t address, std::uint64_t bytes) {
  // This check has to come first, since a width of 0 would make the remainder below divide by
  // zero.
  if (bytes != 1 && bytes != 2 && bytes != 4 && bytes != 8) throw Error("a register has 1, 2, 4 or 8 bytes");
  if (address % bytes) throw Error(hexadecimal(address) + " is not a multiple of the register's width");
  return static_cast<unsigned>(bytes);
}

void wait(Machine& machine, Arguments& arguments) {
  const std::uint64_t limit = arguments.number();
  const Condition condition = arguments.condition();
  if (runUntil(machine, limit, [&] { return condition.holds(); })) return;
  // The difference is worked out after the run has ended, so it shows the values at the time
  // limit.
  throw Error("waited " + std::to_string(limit) + " us for " + condition.written() + ": " + condition.difference());
}

void expect(Arguments& arguments) {
  const Condition condition = arguments.condition();
  if (!condition.holds()) throw Error("expected " + condition.written() + ": " + condition.difference());
}

void print(Interpreter& interpreter, Arguments& arguments) {
  for (const char* space = ""; !arguments.empty(); space = " ") {
    const Value value = arguments.value();
    interpreter.transcript << space;
    if (const auto* characters = std::get_if<std::string>(&value))
      interpreter.transcript << *characters;
    else if (std::holds_alternative<double>(value))
      interpreter.transcript << show(value);
    else
      interpreter.transcript << number(value);
  }
  // `std::endl` also flushes, so the line is out before the next command runs.
  interpreter.transcript << std::endl;
}

void loadFile(Interpreter& interpreter, const Machine& machine, Arguments& arguments) {
  const std::uint64_t address = arguments.number();
  const std::string name = arguments.text();
  std::ifstream file(name, std::ios::binary);
  if (!file) throw Error(name + " cannot be read");
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  // The file is read completely and its size checked against the memory before the first byte is
  // copied, so a file that doesn't fit changes nothing.
  std::ranges::copy(bytes, memoryAt(machine, address, bytes.size()));
  interpreter.scope.set("length", std::uint64_t{bytes.size()});
}

void saveFile(const Machine& machine, Arguments& arguments) {
  const std::string name = arguments.text();
  const std::uint64_t address = arguments.number();
  const std::uint64_t size = arguments.number();
  // Looked up before the file is opened, so that a wrong address doesn't empty an existing file.
  // The flush below brings out write errors while they can still be reported.
  const auto* bytes = reinterpret_cast<const char*>(memoryAt(machine, address, size));
  if (!std::ofstream(name, std::ios::binary).write(bytes, size).flush()) throw Error(name + " cannot be written");
}

// Converts through the stored type, so the byte ff gives -1 with `s8` where `u8` gives 255. A
// double holds every 32-bit integer exactly.
template <typename Stored>
void addRealReader(Scope& scope, const Machine& machine, const char* name, const char* help) {
  scope.add({name, "ADDRESS", help, [&machine](const Values& values) {
               Stored stored;
               std::memcpy(&stored, memoryAt(machine, number(values[0]), sizeof stored), sizeof stored);
               return static_cast<double>(stored);
             }});
}

// None of these passes a revision, since memory, registers and the clock change without notice. A
// condition that calls one is therefore evaluated at each check.
void addFunctions(Scope& scope, Machine& machine) {
  for (const unsigned bytes : {1, 2, 4, 8}) {
    scope.add({"u" + std::to_string(8 * bytes), "ADDRESS",
               "The number in memory, of " + std::to_string(8 * bytes) + " bits.",
               [&machine, bytes](const Values& values) { return load(machine, number(values[0]), bytes); }});
  }
  addRealReader<std::int8_t>(scope, machine, "s8", "The signed byte in memory, as a real number.");
  addRealReader<std::int16_t>(scope, machine, "s16", "The same for 2 bytes.");
  addRealReader<std::int32_t>(scope, machine, "s32", "The same for 4 bytes.");
  addRealReader<float>(scope, machine, "f32", "The single-precision number in memory.");
  addRealReader<double>(scope, machine, "f64", "The double-precision number in memory.");
  scope.add({"abs", "NUMBER", "The magnitude, as a real number.",
             [](const Values& values) { return std::abs(real(values[0])); }});
  // Halves go away from zero: 2.5 gives 3.
  scope.add({"round", "NUMBER", "The nearest whole number.",
             [](const Values& values) { return number(std::round(real(values[0]))); }});
  scope.add({"text", "ADDRESS LIMIT", "The text in memory, up to its NUL or the limit.",
             [&](const Values& values) { return textAt(machine, number(values[0]), number(values[1])); }});
  scope.add({"bytes", "ADDRESS COUNT", "The bytes in memory, as \"00 1f\".",
             [&](const Values& values) { return bytesAt(machine, number(values[0]), number(values[1])); }});
  scope.add(
      {"register", "ADDRESS [BYTES]", "What the firmware would read from the register.", [&](const Values& values) {
         const std::uint64_t address = number(values[0]);
         return machine.bus.read(address, registerWidth(address, values.size() > 1 ? number(values[1]) : 4));
       }});
  scope.add({"registerreads", "", "How often the firmware has read a register.",
             [&](const Values&) { return machine.reads; }});
  scope.add({"registerwrites", "", "How often it has written one.", [&](const Values&) { return machine.writes; }});
  scope.add({"hex", "NUMBER", "The number as a text in hexadecimal.",
             [](const Values& values) { return hexadecimal(number(values[0])); }});
  scope.add({"after", "MARK TEXT", "The number that follows the mark in the text, in decimal or with 0x.",
             [](const Values& values) { return numberAfter(text(values[0]), text(values[1])); }});
  scope.add({"now", "", "Microseconds since the start.",
             [&](const Values&) { return machine.clock.now() / Clock::kTicksPerMicrosecond; }});
}

void addRandom(Interpreter& interpreter) {
  // Both functions below hold a copy of the pointer, so they share one generator that lives as
  // long as they do. It starts from the default seed, so a script without `seed` gets the same
  // numbers in each run.
  const auto generator = std::make_shared<std::mt19937>();
  interpreter.add({"seed", "NUMBER", "Begins another sequence of random().",
                   [=](Arguments& arguments) { generator->seed(arguments.number()); }});
  interpreter.scope.add(
      {"random", "LIMIT", "A number below the limit. The same seed gives the same numbers.", [=](const Values& values) {
         const std::uint64_t limit = number(values[0]);
         if (!limit) throw Error("no number is below 0");
         // The generator yields 32 bits, so the result stays below 2^32 however high the limit is.
         return std::uint64_t{(*generator)()} % limit;
       }});
}

}  // namespace

std::uint64_t ticks(std::uint64_t microseconds) {
  // Refused before the multiplication, so that a huge time can't wrap round to a short one.
  if (microseconds > kLongest) throw Error("no time here is longer than an hour");
  return microseconds * Clock::kTicksPerMicrosecond;
}

// Checks an index and hands it back, so it can stand inside a larger expression. A limit of 4 lets
// 0 to 3 pass.
std::uint64_t below(std::uint64_t limit, std::uint64_t number) {
  if (number < limit) return number;
  throw Error(show(number) + " is too high: there are " + std::to_string(limit));
}

bool runUntil(Machine& machine, std::uint64_t microseconds, const std::function<bool()>& condition) {
  // The condition is asked on the firmware's stack, which nothing may unwind.
  std::exception_ptr thrown;
  const bool holds = machine.run(ticks(microseconds), [&] {
    try {
      return condition();
    } catch (...) {
      thrown = std::current_exception();
      // Ends the run at once. The caller never sees this as a result, because the exception is
      // thrown again before the return.
      return true;
    }
  });
  if (thrown) std::rethrow_exception(thrown);
  return holds;
}

// The range is checked as a whole, so callers may touch all of the requested bytes but none beyond
// them.
std::uint8_t* memoryAt(const Machine& machine, std::uint64_t address, std::uint64_t bytes) {
  std::uint8_t* memory = machine.memory.at(address, bytes);
  if (!memory) throw Error("there is no memory for " + std::to_string(bytes) + " bytes at " + hexadecimal(address));
  return memory;
}

// The length of the log is its revision, so a wait that looks only at `log()` is evaluated again
// only when something has been logged. This needs a log that only grows; if it became shorter than
// the mark, `substr` would throw. Setting the mark doesn't change the revision, so a condition
// shouldn't be kept across it.
void addLog(Interpreter& interpreter, std::function<const std::string&()> log) {
  const auto mark = std::make_shared<std::size_t>(0);
  interpreter.add({"mark", "", "Makes log() begin here.", [=](Arguments&) { *mark = log().size(); }});
  interpreter.scope.add({"log", "", "What the firmware has logged since the start or the last mark.",
                         [=](const Values&) { return log().substr(*mark); }, [=] { return log().size(); }});
}

void addCoreCommands(Interpreter& interpreter, Machine& machine) {
  interpreter.add(
      {"run", "TIME", "Lets the firmware run.", [&](Arguments& arguments) { machine.run(ticks(arguments.number())); }});
  interpreter.add({"wait", "TIME CONDITION",
                   "Lets the firmware run until the condition holds, and fails after that time.",
                   [&](Arguments& arguments) { wait(machine, arguments); }});
  interpreter.add({"expect", "CONDITION", "Fails, with what was found, unless the condition holds.", expect});
  interpreter.add(
      {"print", "[VALUE...]", "Prints a line.", [&](Arguments& arguments) { print(interpreter, arguments); }});
  interpreter.add({"let", "NAME VALUE", "Names a value.", [&](Arguments& arguments) {
                     // Taken in a statement of its own, because C++ doesn't fix the order in which
                     // the arguments of one call are evaluated, and the name has to be read before
                     // the value.
                     const std::string& name = arguments.name();
                     interpreter.scope.set(name, arguments.value());
                   }});
  interpreter.add({"write", "ADDRESS DATA", "Writes into memory.", [&](Arguments& arguments) {
                     const std::uint64_t address = arguments.number();
                     const std::vector<std::uint8_t> data = arguments.data();
                     // All the data has been parsed and the range checked by the time the first
                     // byte is written.
                     std::ranges::copy(data, memoryAt(machine, address, data.size()));
                   }});
  interpreter.add({"load", "ADDRESS \"FILE\"", "Copies a file into memory, and names its size: length.",
                   [&](Arguments& arguments) { loadFile(interpreter, machine, arguments); }});
  interpreter.add({"save", "\"FILE\" ADDRESS SIZE", "Copies memory into a file.",
                   [&](Arguments& arguments) { saveFile(machine, arguments); }});
  interpreter.add({"register", "ADDRESS DATA",
                   "Writes registers, one for each number, in the order of their addresses.",
                   [&](Arguments& arguments) {
                     std::uint64_t address = arguments.number();
                     for (const Item& item : arguments.items()) {
                       machine.bus.write(address, registerWidth(address, item.bytes), item.value);
                       // Each item moves the address by its own width: from 0x100, `u16 1 2 u32 3`
                       // writes to 0x100, 0x102 and 0x104. The width is checked item by item, so
                       // those before an unaligned one have already been written when it fails.
                       address += item.bytes;
                     }
                   }});
  addFunctions(interpreter.scope, machine);
  addRandom(interpreter);
}

}  // namespace script
