/*
 * Answers I2C transfers as a chip with 32-bit registers and a memory window. A transfer's first
 * two bytes choose the number, four more store a value, and reads stream from the chosen place.
 * The number outlives start(), so a read can follow the write that set it.
 */
#include "standins/camhw/board/CapacitanceChip.h"

#include <algorithm>

namespace camhw {
namespace {

constexpr std::uint16_t kIdentity = 0xE03F, kTrim = 0x0880, kCount = 0x1800, kControl = 0x88C0, kState = 0x88E0;
constexpr std::uint16_t kStatus = 0x6088;
constexpr std::uint32_t kMeasure = 3, kArmedAndSound = 0x15;
constexpr std::uint16_t kMemory = 0x4000, kChunkPitch = 0x200, kChunkBytes = 64, kChunks = 4;

// A map of version 6, for a thermistor of 10 kilohms at 25 degrees.
constexpr std::uint8_t kVersion = 6, kBuild = 0x42;
constexpr std::size_t kBuildAt = 11, kSerialAt = 46, kNtcAt = 64;
constexpr std::uint8_t kSerial[] = {0x20, 0x11, 0x22, 0x33, 0x01, 0x44, 0x55, 0x10, 0x66, 0x77, 0x88};
constexpr std::uint8_t kNtc[] = {0x88, 0xD2, 0x92, 0x4A, 0xC4, 0x7E, 0x34, 0x80};  // 1.129e-3, 2.341e-4, 8.767e-8

}  // namespace

CapacitanceChip::CapacitanceChip() {
  losePower();
  memory[0] = kVersion;
  memory[kBuildAt] = kBuild;
  std::ranges::copy(kSerial, &memory[kSerialAt]);
  std::ranges::copy(kNtc, &memory[kNtcAt]);
}

void CapacitanceChip::losePower() {
  // Registers return to their defaults, while the memory keeps its contents.
  registers = {{kIdentity, 0x0159'52A0}, {kTrim, 600 << 10 | 300}, {kCount, 1000}, {kStatus, kArmedAndSound}};
}

void CapacitanceChip::start(bool) {
  written_.clear();
  position_ = 0;
}

void CapacitanceChip::write(std::uint8_t byte) {
  written_.push_back(byte);
  if (written_.size() == 2) number_ = written_[0] << 8 | written_[1];
  // A shorter write stores nothing, and bytes after the sixth are ignored.
  if (written_.size() != 6) return;
  registers[number_] = std::uint32_t{written_[2]} << 24 | written_[3] << 16 | written_[4] << 8 | written_[5];
  if (number_ == kControl) registers[kState] = measures && registers[kControl] == kMeasure;
}

std::uint8_t CapacitanceChip::read() {
  // Identity 0x015952A0 reads as 01, 59, 52, A0, and then starts over.
  if (number_ < kMemory || number_ >= kMemory + kChunks * kChunkPitch)
    return registers[number_] >> 8 * (3 - position_++ % 4);
  ++memoryBytesRead;
  // Number 0x4200 is chunk 1, so its reads begin at memory byte 64 and wrap after 64 bytes.
  return memory[(number_ - kMemory) / kChunkPitch * kChunkBytes + position_++ % kChunkBytes];
}

}  // namespace camhw
