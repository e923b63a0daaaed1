#pragma once

#include <algorithm>
#include <span>

#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

// What all bracket formats write into their records.
namespace AE {

constexpr std::uint32_t kBracketFrameLinesMax = 0xffffff;
constexpr std::uint16_t kIRUpdate = kAEUpdateRegular | kAEUpdateStrobe;
constexpr std::uint32_t kFixedIRExposure = 476'280;  // Ticks, for the IR camera's frames in another camera's sequence.
constexpr std::uint32_t kNoIRParameter = 0xffffffff;

constexpr sAEStrobe StrobeOf(std::uint32_t illuminator) { return {illuminator, 0, 0, 0xffffffff}; }

inline void Stamp(EITUpdateParams& record, std::uint32_t index, std::uint32_t count) {
  record.bktIndex = static_cast<std::uint8_t>(index);
  record.bktFirst = index == 0;
  record.bktLast = index + 1 == count;
}

inline std::uint32_t RatioOf(std::uint64_t baseEIT, std::uint64_t eit) {
  return Saturate<std::uint32_t>(Quotient(static_cast<float>(baseEIT), static_cast<float>(eit)) * kUnityGain);
}

inline std::int16_t StopsOf(std::uint64_t baseEIT, std::uint64_t eit) {
  if (baseEIT == 0 || eit == 0) return 0;
  return Saturate<std::int16_t>(std::log2(static_cast<float>(eit) / static_cast<float>(baseEIT)) * 256);
}

inline void RelateTo(std::uint64_t baseEIT, EITUpdateParams& record) {
  record.bktRatio = std::max(RatioOf(baseEIT, record.eit), 1u);
  record.bktEV = StopsOf(baseEIT, record.eit);
}

inline void LinkRatios(EITUpdateParams* records, std::uint32_t count) {
  for (std::uint32_t i = 1; i < count; ++i) records[i - 1].bktNextRatio = records[i].bktRatio;
}

// Both cameras of a pair take the longer of their frames.
inline void ShareFrameSize(EITUpdateParams& a, EITUpdateParams& b, std::uint32_t limit) {
  a.vFrameSize = b.vFrameSize = std::min(std::max(a.vFrameSize, b.vFrameSize), limit);
}

inline void MakeFixedIR(EITUpdateParams& record, std::uint32_t frameSize, std::uint32_t evMinusGain) {
  record.updateFlags = kIRUpdate;
  record.vFrameSize = frameSize;
  record.exposure = kFixedIRExposure;
  record.analogGain = record.ispGain = record.bktRatio = kUnityGain;
  record.eit = WithGain(kFixedIRExposure, evMinusGain);
  record.bktEV = record.sifrOn = record.sifrHeld = 0;
}

inline void BracketHeaderWrite(sAEMetaDataExt& out, std::uint32_t mode, std::uint32_t count, std::uint8_t hostByte) {
  out.bktValid = true;
  out.bktMode = static_cast<std::uint8_t>(mode);
  out.bktCount = static_cast<std::uint8_t>(count);
  out.bktIndex = out.bktTag = out.bktFocusMoveCount = 0;
  out.bktHostByte = hostByte;
}

}  // namespace AE
