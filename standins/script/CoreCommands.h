#pragma once

#include "standins/machine/Machine.h"
#include "standins/script/Interpreter.h"

namespace script {

// The commands and functions that any firmware's host has: time, memory, registers, printing and expecting.
void addCoreCommands(Interpreter& interpreter, machine::Machine& machine);

// The function log() and the command mark, for a log whose text only ever grows.
void addLog(Interpreter& interpreter, std::function<const std::string&()> log);

// Throws for times that no script means.
std::uint64_t ticks(std::uint64_t microseconds);

// The number; throws when there are only so many of what it counts, from 0.
std::uint64_t below(std::uint64_t limit, std::uint64_t number);

// Lets the firmware run until the condition holds; false when the time has passed first. The condition may throw.
bool runUntil(machine::Machine& machine, std::uint64_t microseconds, const std::function<bool()>& condition);

// The memory of an address that a script names. Throws unless all of it exists.
std::uint8_t* memoryAt(const machine::Machine& machine, std::uint64_t address, std::uint64_t bytes);

}  // namespace script
