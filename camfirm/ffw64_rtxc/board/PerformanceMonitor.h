#pragma once

#include <cstdint>

// The processor's performance counters. Counter 0 counts cycles, counters 2 to 9 an event each. Other numbers read 0
// and change nothing.
std::uint32_t pmuCounterProgrammableTotal();
void pmuEnable();
void pmuDisable();
inline void pmuCycleDivider(bool) {}  // this processor has none

void pmuCounterCycleStart();
void pmuCounterCycleStop();
std::uint32_t pmuCounterCycleRead();
void pmuCounterCycleReset();

void pmuCounterProgrammableConfig(std::uint32_t counter, std::uint32_t event);
std::uint32_t pmuCounterProgrammableEventCurrent(std::uint32_t counter);
void pmuCounterProgrammableStart(std::uint32_t counter);
void pmuCounterProgrammableStop(std::uint32_t counter);
std::uint32_t pmuCounterProgrammableRead(std::uint32_t counter);
void pmuCounterProgrammableReset();                               // all of them, the cycles too
const char* pmuCounterProgrammableString(std::uint32_t counter);  // the name of its event

std::uint32_t pmuOverflowRead();  // a bit for each counter
