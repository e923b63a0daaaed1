/*
 * Pairs each command code with the function that carries it out. A command is a struct that holds
 * its code and its arguments. OnChannel and OnAlgorithm wrap a lambda into a CommandRow, whose
 * function copies the command out of the block, lets the lambda work on the copy and writes the
 * copy back. RowOf then picks the row for an incoming code.
 */
#pragma once

#include <span>

#include "camfirm/bases/ExposureCommands.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"

// The commands that CAEVorte adds to those of its front end.
namespace AECmd {

using DynamicSceneMeteringConfigSet = ValueCmd<80, sCAESceneDynamicMeteringParams>;
using DynamicSceneMeteringStart = PlainCmd<81>;
using DynamicSceneMeteringStop = PlainCmd<82>;
// Only the address of the weights travels in the command, so the array must stay valid until the
// handler has read it.
struct TileWeightsSet {
  static constexpr std::int32_t kCode = 83;
  std::uint32_t columns{};
  std::uint32_t rows{};
  const std::uint8_t* weights{};
};
using MeteringModeSet = ValueCmd<84, MeteringMode>;
struct WindowWeightSet {
  static constexpr std::int32_t kCode = 85;
  std::uint8_t weights[4]{};
};
struct FlickerFreqSet {
  static constexpr std::int32_t kCode = 86;
  eAEPhotometerDataStatus status{};
  // This can hold more than kReportsMax, the length of the arrays below, so it must be limited
  // before it serves as an index bound.
  std::uint16_t count{};
  std::uint32_t frequencies[AE::Flicker::kReportsMax]{};
  std::uint16_t wordsA[AE::Flicker::kReportsMax]{};
  std::uint16_t wordsB[AE::Flicker::kReportsMax]{};
  bool useAsOverride{};
};
using MaxFrameRateGainLimitSet = ValueCmd<87, std::uint32_t>;
using MaxFrameRateGainLimitGet = ValueCmd<88, std::uint32_t>;  // reply
using TilesMatrixMetaDataEnable = ValueCmd<89, std::uint32_t>;
struct BinningGainLuxThresholdSet {
  static constexpr std::int32_t kCode = 90;
  std::uint32_t first{};
  std::uint32_t second{};
};
struct PseudoYWeightSet {
  static constexpr std::int32_t kCode = 91;
  std::uint16_t red{};
  std::uint16_t green{};
  std::uint16_t blue{};
};
using FDMeteringConfigSet = ValueCmd<92, sCAEFDExposureParameters>;
using FDMeteringConfigGet = ValueCmd<93, sCAEFDExposureParameters>;  // reply
using GainConvergenceNormalizationSet = ValueCmd<94, std::uint8_t>;
using GainConvergenceNormalizationGet = ValueCmd<95, std::uint8_t>;  // reply
using MaxDGSet = ValueCmd<96, std::uint32_t>;
using FlickerDetectionTuningParamsConfigure = ValueCmd<97, sAntiFlickerTuningParamters>;
using ContextSwitchTransitionPointSet = ValueCmd<98, std::uint32_t>;
using AeBodyDetectionSet = ValueCmd<99, std::uint8_t>;
// The caller fills in the sequence and the handler sets the flag; both return, because the whole
// struct is written back.
struct SequenceAllowedGet {
  static constexpr std::int32_t kCode = 100;
  eAESequence sequence{};
  bool allowed{};  // reply
};
using PauseSet = ValueCmd<101, bool>;
using FlashCancel = PlainCmd<102>;
struct ManualExposurePartSet {
  static constexpr std::int32_t kCode = 103;
  eAEManualPart part{};
  std::uint32_t value{};
};
struct ManualExposureProjectorSet {
  static constexpr std::int32_t kCode = 104;
  const CAEManualExposureGainSet* manual{};
};

}  // namespace AECmd

namespace AE {

struct CommandRow {
  std::int32_t code;
  void (*run)(sCAERec& rec, CChannelCmd block);
};

// Makes the row for a lambda that takes the channel's record and the command. What it leaves in the command is the
// reply.
template <typename Command, typename Handler>
constexpr CommandRow OnChannel(Handler) {
  // The handler is rebuilt from its type alone, so the lambda may capture nothing. That lets this
  // one become a plain function pointer.
  return {Command::kCode, [](sCAERec& rec, CChannelCmd block) {
            auto command = block.Get<Command>();
            Handler{}(rec, command);
            block.Reply(command);
          }};
}

// The same for a lambda that takes the channel's algorithm.
template <typename Command, typename Handler>
constexpr CommandRow OnAlgorithm(Handler) {
  // The algorithm is dereferenced without a test, so the channel must have one before such a
  // command runs.
  return OnChannel<Command>([](sCAERec& rec, Command& command) { Handler{}(*rec.algorithm, command); });
}

// If two rows share a code, the first one wins. The result points into the table, which must
// outlive it.
inline const CommandRow* RowOf(std::span<const CommandRow> table, std::int32_t code) {
  for (const CommandRow& row : table)
    if (row.code == code) return &row;
  return nullptr;
}

}  // namespace AE
