#pragma once

#include <cstdint>

// The face-detection block lies outside the register banks. These are processor addresses.
namespace FaceDetectionRegisters {

inline constexpr std::uint64_t kSharedConfig = 0x2'2BF8'0000;  // 64 words
inline constexpr std::uint64_t kControl = 0x2'2BF1'7000;       // 8 words
inline constexpr std::uint64_t kResult = 0x2'2BF1'7020;
inline constexpr std::uint64_t kBankSelect = 0x2'2BF1'7030;
inline constexpr std::uint64_t kStreamingControl = 0x2'2BF1'7034;

constexpr std::uint64_t BankTable(std::uint32_t bank) { return bank ? 0x2'2BF8'0400 : 0x2'2BF8'0300; }  // 64 words
// 21 words, and 3 more at kInputFormatOffset.
constexpr std::uint64_t BankRegisters(std::uint32_t bank) { return bank ? 0x2'2BF1'F000 : 0x2'2BF1'E000; }
inline constexpr std::uint32_t kInputFormatOffset = 0x100;

}  // namespace FaceDetectionRegisters
