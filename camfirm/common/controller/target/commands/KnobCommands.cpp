// The image-quality settings that all generations have: multi-band and raw noise reduction, and the tuning of the
// frames of a bracket.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/KnobRecords.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/params/NoiseParams.h"
#include "camfirm/filters/AlgoControl/params/ToneParams.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

using NoiseKnob = sCIspKnob<eCIspNoiseReductionUseCase>;

// Payload of the command that picks the mode for one use case. Any chroma value but 0 is logged as
// on.
struct MultiBandMode {
  eCIspNoiseReductionUseCase useCase;
  eCIspMBNRMode mode;
  std::uint8_t chroma;
};

// Payload that changes some or all bands of one use case. The strengths lie in pairs, luma before
// chroma, and the flags follow after the last pair.
struct MultiBandStrengths {
  eCIspNoiseReductionUseCase useCase;
  struct {
    std::uint8_t luma;
    std::uint8_t chroma;
  } band[algoctl::kMbnrLevels];
  std::uint8_t isSet[algoctl::kMbnrLevels];
};
// The asserts pin the layout that the host relies on: a new field or another number of levels or
// use cases that moves these offsets stops the build.
static_assert(kNoPayload + offsetof(MultiBandStrengths, isSet) == 26);

using MultiBandReport = std::array<sIspMBNRConfigInfo, algoctl::kUseCases>;
static_assert(kPayloadOf<MultiBandReport> == 60);
static_assert(kNoPayload + offsetof(sCIspBracketingTuningInfo, poolType) == 1108);

}  // namespace

// Handlers for the rows of KnobCommands. They use algoControl_ without a check, so they depend on
// the dispatch being conditional on that pointer.
struct CDSControllerBase::KnobHandlers {
  using Controller = CDSControllerBase;

  static int SquareRootCurveEnable(Controller& c, CmdContext& command) {
    return c.algoControl_->SqrtToneCurveEnable(command.info.channel, command.Flag());
  }

  static int MultiBandEnable(Controller& c, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    const auto request = command.Value<MultiBandMode>();
    c.Print("ch=%ld,mbnrMode=%d,useCase=%d,enChrom=%d\n", info.channel, request.mode, request.useCase,
            request.chroma != 0);
    // Sub-band mode works with extra buffers the size of the front end's picture. They are
    // requested first, so that a failure returns before the mode is switched on.
    if (request.mode == algoctl::kMbnrModeSubBand)
      if (const int result = c.flow_->RequestMBNRBuffers(info.channel, info.fes.width, info.fes.height)) return result;
    return c.algoControl_->MBNREnable(info.channel, request.mode, request.chroma, request.useCase);
  }

  // Passes on the flagged bands and leaves the others alone. With isSet at 1 for band 1 and 0
  // elsewhere, there is one call, for band 1. With no flag set, nothing is called and the result
  // is 0.
  static int MultiBandSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<MultiBandStrengths>();
    int result = 0;
    for (std::uint8_t band = 0; band < algoctl::kMbnrLevels; ++band)
      if (request.isSet[band])
        result = c.algoControl_->MBNRConfig(command.info.channel, request.band[band].luma, request.band[band].chroma,
                                            band, request.useCase);
    return result;
  }

  // Takes no use case from the host: the reply has one entry per use case, at the index that
  // equals its enum value.
  static int MultiBandGet(Controller& c, CmdContext& command) {
    MultiBandReport report;
    int result = 0;
    for (std::uint32_t use = 0; use < report.size(); ++use)
      result = c.algoControl_->MBNRConfigGet(command.info.channel, eCIspNoiseReductionUseCase{use}, &report[use]);
    command.SetValue<MultiBandReport>(report);
    return result;
  }

  static int RawStrengthSet(Controller& c, CmdContext& command) {
    const auto knob = command.Value<NoiseKnob>();
    return c.algoControl_->RNFStrengthSet(command.info.channel, knob.strength, knob.useCase);
  }

  // The host names the use case in the same record that carries the reply, so the payload must be
  // read before it is overwritten.
  static int RawStrengthGet(Controller& c, CmdContext& command) {
    auto knob = command.Value<NoiseKnob>();
    const int result = c.algoControl_->RNFStrengthGet(command.info.channel, knob.strength, knob.useCase);
    command.SetValue<NoiseKnob>(knob);
    return result;
  }

  static int BracketTuningSet(Controller& c, CmdContext& command) {
    const auto tuning = command.Value<sCIspBracketingTuningInfo>();
    // The count comes from the host and bounds the loop below. A full array is accepted; one more
    // would read past its end.
    if (tuning.count > tuning.entries.size()) return kFailed;
    c.Print("PreBracketing buffer pool type %u bracketCount %u\n", tuning.poolType, tuning.count);
    for (std::uint32_t i = 0; i < tuning.count; ++i) BracketTuningPrint(c, tuning.entries[i]);
    // The frame history and the algorithms both receive the tuning, through a pointer to this
    // local copy that is valid until the handler returns. The result comes from the algorithms
    // alone.
    c.frameHistory_->BracketingTuningSet(command.info.channel, &tuning);
    return c.algoControl_->BracketingTuningSet(command.info.channel, &tuning);
  }

  // Prints one frame on one line. The mbnr label covers thirteen numbers: reserved1, the mode,
  // chEn and the ten strengths. After bl comes toneCurve709, and after ltm come multiPass and
  // ltmProcMode. Arguments and format must be changed together.
  static void BracketTuningPrint(const Controller& c, const algoctl::BracketTuning& frame) {
    const algoctl::MbnrStrengths& s = frame.mbnrStrengths;
    c.Print(
        "tuning sh %d rnf %d lce %d hr %d t %d pdc %d fpc %d mbnr %d %d %d %d %d %d %d %d %d %d %d %d %d bl %d "
        "ltm %d %d\n",
        frame.shKnob, frame.rnfKnob, frame.lceKnob, frame.hrEnable, frame.toneCurveType, frame.pdcRawEnable,
        frame.fpcDataEnable, frame.reserved1, frame.mbnrMode, frame.chEn, s[0], s[1], s[2], s[3], s[4], s[5], s[6],
        s[7], s[8], s[9], frame.toneCurve709, frame.multiPass, frame.ltmProcMode);
  }
};

CmdResult CDSControllerBase::KnobCommands(CmdContext& command) {
  using H = KnobHandlers;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_SQRT_TONECURVE_ENABLE, kFlagPayload, H::SquareRootCurveEnable},
      {CISP_CMD_CH_MBNR_ENABLE, kPayloadOf<MultiBandMode>, H::MultiBandEnable},
      {CISP_CMD_CH_MBNR_CONFIG, kPayloadOf<MultiBandStrengths>, H::MultiBandSet},
      {CISP_CMD_CH_MBNR_CONFIG_GET, kPayloadOf<MultiBandReport>, H::MultiBandGet},
      {CISP_CMD_CH_RNF_STRENGTH_SET, kPayloadOf<NoiseKnob>, H::RawStrengthSet},
      {CISP_CMD_CH_RNF_STRENGTH_GET, kPayloadOf<NoiseKnob>, H::RawStrengthGet},
      {CISP_CMD_CH_BRACKETING_TUNING_SET, kPayloadOf<sCIspBracketingTuningInfo>, H::BracketTuningSet},
  };
  // Passing algoControl_ as the condition spares the handlers above a check of their own.
  return RunCommandIf(algoControl_, kCommands, *this, command);
}
