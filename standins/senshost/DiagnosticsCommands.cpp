/*
 * Gives scripts commands that ask the firmware for crash records and fresh counters, and values
 * that read what has come. A command notes a count, sends its request and runs the machine until
 * the count has changed or the time limit is over. The values only look at what is there and don't
 * run the firmware. All of them hold references to the host, which must outlive their use.
 */
#include "standins/senshost/DiagnosticsCommands.h"

#include "standins/script/CoreCommands.h"

namespace senshost {
namespace {

using script::Error;
using script::Values;

constexpr std::uint64_t kAnswerLimit = 1'000'000;  // microseconds

// The count from before the request tells a new record from older ones: with 2 records before,
// only a third ends the wait.
void awaitRecord(machine::Machine& machine, const Host& host, std::size_t before) {
  const auto isWritten = [&] { return host.crashLog.records.size() > before; };
  if (!script::runUntil(machine, kAnswerLimit, isWritten)) throw Error("the firmware has written no crash record");
}

// The reference points into the vector of records, so it must not be kept while the firmware runs
// on and may add another.
const CrashRecord& lastRecord(const Host& host) {
  if (host.crashLog.records.empty()) throw Error("the firmware has written no crash record");
  return host.crashLog.records.back();
}

// Gives an address in the firmware's memory, not the host's copy of the data. The offset counts
// from the record's start, so this fits a record that begins where the buffer does.
std::uint64_t section(const Host& host, const std::string& tag) {
  for (const CrashRecord::Section& section : lastRecord(host).sections)
    if (section.tag == tag) return host.crashLog.buffer.address + section.offset;
  throw Error("the crash record has no section " + tag);
}

// The channel is 0 unless the script names one. find() returns a group without channels for an
// unknown name, so that case and a channel out of range end in the same error.
std::uint64_t counter(const Host& host, const Values& values) {
  const std::string& id = script::text(values[0]);
  const Counters::Group group = host.counters.find(id);
  const std::uint64_t channel = values.size() > 1 ? script::number(values[1]) : 0;
  if (channel < group.channels.size()) return group.channels[channel].value;
  throw Error("the firmware has no such counter: " + id);
}

void addCrashRecords(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  interpreter.add({"snapshot", "", "Has the firmware write a crash record and go on.", [&](script::Arguments&) {
                     // Must be taken before the request, or a record that came at once would be
                     // missed.
                     const std::size_t before = host.crashLog.records.size();
                     host.crashLog.snapshot();
                     awaitRecord(machine, host, before);
                   }});
  interpreter.add({"stop", "", "Stops the firmware, which writes a crash record.", [&](script::Arguments&) {
                     const std::size_t before = host.crashLog.records.size();
                     host.crashLog.stop();
                     awaitRecord(machine, host, before);
                   }});
  script::Scope& scope = interpreter.scope;
  scope.add({"crashtype", "", "The type of the last crash record.",
             [&](const Values&) { return std::uint64_t{lastRecord(host).type}; }});
  scope.add({"section", "TAG", "The address of what a section of the last crash record holds.",
             [&](const Values& values) { return section(host, script::text(values[0])); }});
}

void addCounters(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  interpreter.add({"refresh", "", "Has the firmware write its counters anew.", [&](script::Arguments&) {
                     const std::uint32_t before = host.counters.refreshed;
                     host.counters.refresh();
                     // Comparing for a difference, not for a greater value, still works when the
                     // 32-bit count wraps to 0.
                     const auto isWritten = [&] { return host.counters.refreshed != before; };
                     if (!script::runUntil(machine, kAnswerLimit, isWritten))
                       throw Error("the counters stay as they are");
                   }});
  // Reads the shared memory at each use but asks for nothing, so a script that wants current
  // values has to run refresh first.
  interpreter.scope.add({"counter", "GROUP [CHANNEL]", "The value of a counter when they were last written.",
                         [&](const Values& values) { return counter(host, values); }});
}

}  // namespace

void addDiagnosticsCommands(script::Interpreter& interpreter, machine::Machine& machine, Host& host) {
  addCrashRecords(interpreter, machine, host);
  addCounters(interpreter, machine, host);
}

}  // namespace senshost
