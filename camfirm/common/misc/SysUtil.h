#pragma once

#include <cstdint>

// Time of the ISP. The time code is a free-running counter with 6 ticks for each microsecond; differences are taken in
// its low 32 bits.
std::uint64_t IspTimeCodeGet();
std::uint64_t IspTimeStampGet(std::uint64_t channel);          // the same for every channel
std::uint64_t IspTimestampFrequency();                         // in Hz
std::uint64_t IspMicrosecondsGet();                            // of the processor's own counter
std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks);  // all ones when it doesn't fit
float ClockToSecondConvert(std::uint32_t ticks);
double IspSecondsGet();  // the time code, for messages

// Blocks the calling task for at least that long by the ISP's clock, give or take a tenth of a millisecond.
void ISP_delay(std::uint64_t unused, std::uint32_t milliseconds);

// Clocks. Without a system configurator nothing happens and the result is 0.
std::uint32_t IspSensorInputClockInit(std::uint64_t channel, std::uint32_t frequency, bool flag);
std::uint32_t IspSensorInputClockOff(std::uint64_t channel);
std::uint32_t SensorInputClockGet(std::uint64_t channel);
void IspClockOff();

std::uint32_t ChipIDGet();   // 9 to 12; 2 for chips that are too old
std::uint32_t ChipRevGet();  // 0 or 1

constexpr std::uint32_t MaxStatSizeGet() { return 11'691'784; }  // bytes of the largest statistics buffer
