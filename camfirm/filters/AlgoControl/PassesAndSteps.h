#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/MultiPass.h"
#include "hardware/RegisterField.h"

// How a frame's passes and steps are counted. Every mode given here must be a valid one; the intake checks those that
// come from outside.
namespace algoctl {

constexpr std::uint8_t passCountOfMode[kMultiPassModes] = {1, 2, 4, 3, 3};
constexpr std::uint8_t stepCountOfMode[kMultiStepModes] = {1, 9, 2, 3, 2, 3};
constexpr std::size_t kPassesMax = 4;

// Stills of MULTI_PASS_FLASH and the modes after it are measured for local tone mapping in one pass, and flash stills
// for the tone curve in the next.
constexpr std::uint16_t kPassLocalTone = 1;
constexpr std::uint16_t kPassToneCurve = 2;

// The pass that makes the picture, by pass mode. It is the only one with a warp, and the one that carries the steps.
constexpr std::uint16_t kPicturePass[kMultiPassModes] = {0, 1, 3, 1, 2};

// The step modes whose steps differ only for algorithm control.
constexpr eMultiStepMode kStepsPyramidLevels{1};  // down and up a pyramid of four levels
constexpr eMultiStepMode kStepsSideData{4};       // the image, then the side data
constexpr eMultiStepMode kStepsTwoPassWarp{5};

constexpr bool IsLastPass(eMultiPassMode mode, std::uint32_t pass) { return pass + 1 == passCountOfMode[mode]; }
constexpr bool IsLastStep(eMultiStepMode mode, std::uint32_t step) { return step + 1 == stepCountOfMode[mode]; }

// The fields of sMetaData::passStepModes.
constexpr RegisterField kPassCount = FieldBits(0, 3);
constexpr RegisterField kPassIndex = FieldBits(4, 7);
constexpr RegisterField kPassInputKind = FieldBits(8, 11);  // 1 in pass 0, whose raw gains are neutral
constexpr RegisterField kPassMode = FieldBits(12, 15);
constexpr RegisterField kStartAtPassZero = FieldBit(16);
constexpr RegisterField kSaveWhiteBalance = FieldBit(17);
constexpr RegisterField kNightMode = FieldBit(18);

// The fields of sMetaData::stepWord.
constexpr RegisterField kStepCount = FieldBits(0, 3);
constexpr RegisterField kStepIndex = FieldBits(4, 7);
constexpr RegisterField kStepMode = FieldBits(8, 11);

template <typename Word>
constexpr void FieldSet(Word& word, RegisterField field, std::uint32_t value) {
  word = field.With(word, value);
}

}  // namespace algoctl
