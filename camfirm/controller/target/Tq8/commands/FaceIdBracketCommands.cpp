// Bursts of IR frames, each under an illumination of its own, for face identification.

#include <algorithm>

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/commands/BracketRecords.h"

using namespace dsc;

namespace {

// Taken from the illumination itself, so that the record's arrays and the ones they are copied
// into have the same bound.
constexpr std::uint32_t kPairsMax = sAEBracketingIllumination::kPairsMax;

// The arrays run in parallel: entry i of each belongs to frame i, and count says how many entries
// are in use.
struct ManualBurst {
  std::uint16_t count;
  std::uint32_t time[kBracketFramesMax];  // microseconds
  std::uint16_t gain[kBracketFramesMax];
  std::uint16_t strobePattern[kBracketFramesMax];
  std::uint32_t probe[kBracketFramesMax];
  std::uint32_t reserved[6];
};
// The length includes the two bytes of padding between the 16-bit count and the 32-bit times.
// Reordering the fields would move them.
static_assert(kPayloadOf<ManualBurst> == 184);

// A doublet is a flood frame and a projector frame.
struct DoubletBurst {
  // Stands in for a count of 0. It must not exceed kPairsMax, since DoubletSet then reads this
  // many entries without another check.
  static constexpr std::uint16_t kUsualCount = 5;

  std::uint16_t count;
  std::uint16_t randomOrder;
  std::uint16_t powerProfile;
  std::uint16_t probeProfile;
  std::uint32_t order[kPairsMax];
  std::uint32_t probePattern[kPairsMax];
};
// The four 16-bit fields fill eight bytes, so the 32-bit arrays follow without padding.
static_assert(kPayloadOf<DoubletBurst> == 68);

struct SecretValidation {
  // Profiles run from 0 to 4.
  static constexpr std::uint16_t kProfiles = 5;

  std::uint16_t useDoublet;
  std::uint16_t probePattern;
  std::uint16_t profile;
  std::uint16_t reserved;
};

// Starts the parameters that the three handlers share. Each handler then adds the fields of its
// own mode and passes the whole to BracketingStart.
sAEBracketingParams BurstOf(const CmdContext& command, eAEBracketingMode mode, std::uint32_t frames) {
  sAEBracketingParams params;
  params.settings.mode = mode;
  params.settings.multiChannel = command.IsMultiChannel();
  // The count has eight bits here, so callers check their host count before they call.
  params.settings.count = static_cast<std::uint8_t>(frames);
  // Cleared because a handler fills in just part of it. SecretValidate, for example, sets a single
  // probePattern entry.
  params.projector.illumination = {};
  return params;
}

}  // namespace

struct CDSControllerTq8::FaceIdBracketHandlers {
  using Controller = CDSControllerTq8;

  static int ManualSet(Controller& c, CmdContext& command) {
    const auto burst = command.Value<ManualBurst>();
    // The trace comes before the checks act, so a burst that is turned down is in the log too.
    const int result = Traced(c, command, burst.count > kBracketFramesMax ? kFailed : 0,
                              "[%s] CH = 0x%x  VUK-Projector Manual Bracketing Set [#%d], %s\n", burst.count);
    // An empty burst starts nothing. It answers 0 with an auxiliary code, before the controller is
    // asked for a refusal.
    if (burst.count == 0) {
      command.Auxiliary(AUXILIARY_NOT_STREAMING);
      return 0;
    }
    // The controller's own refusal goes before the failure for too many frames.
    if (const CmdResult refusal = c.RefusalOf(command)) return *refusal;
    if (result != 0) return result;

    sAEBracketingParams params = BurstOf(command, kBracketVukManual, burst.count);
    for (std::uint32_t i = 0; i < burst.count; ++i) {
      // Translated once, so that the log shows the same pattern as the one that is started.
      const std::uint32_t pattern = StrobePatternOf(burst.strobePattern[i]);
      params.exposures.time[i] = burst.time[i];
      params.exposures.gain[i] = burst.gain[i];
      params.exposures.probe[i] = burst.probe[i];
      params.projector.illumination.strobePattern[i] = pattern;
      c.Print("\t\t [#%d, ExpTime %d, Gain 0x%x, strobePattern %u, probe %u]\n", i, burst.time[i], burst.gain[i],
              pattern, burst.probe[i]);
    }
    return c.BracketingStart(command, params);
  }

  static int DoubletSet(Controller& c, CmdContext& command) {
    const auto burst = command.Value<DoubletBurst>();
    const int result =
        Traced(c, command, burst.count > kPairsMax ? kFailed : 0,
               "[%s] CH = 0x%x  VUK-Projector Doublet Bracketing Set #%d, rnd %d, powerProfile %d(%d), %s\n",
               burst.count, burst.randomOrder, burst.powerProfile, burst.probeProfile);
    if (const CmdResult refusal = c.RefusalOf(command)) return *refusal;
    if (result != 0) return result;

    // A count of 0 gives 5 pairs, hence 10 frames. The order and probe entries are still taken
    // from the record, so the host fills them in even then. The trace above shows the 0.
    const std::uint32_t pairs = burst.count ? burst.count : DoubletBurst::kUsualCount;
    sAEBracketingParams params = BurstOf(command, kBracketVukProbePairs, 2 * pairs);
    sAEBracketingIllumination& light = params.projector.illumination;
    light.randomOrder = burst.randomOrder;
    light.powerProfile = burst.powerProfile;
    light.probeProfile = burst.probeProfile;
    for (std::uint32_t i = 0; i < pairs; ++i) {
      // A nonzero order puts the projector frame of this pair before its flood frame.
      light.projectorFirst[i] = burst.order[i];
      light.probePattern[i] = burst.probePattern[i];
      c.Print(" ---- pair[%i] order %d, probePattern %d\n", i, burst.order[i], burst.probePattern[i]);
    }
    return c.BracketingStart(command, params);
  }

  static int SecretValidate(Controller& c, CmdContext& command) {
    auto request = command.Value<SecretValidation>();
    // An unknown profile does not fail the command: 5 is logged, replaced with 0 and the burst
    // goes on.
    if (request.profile >= SecretValidation::kProfiles) {
      c.Print("[%s] CH = 0x%x  VUK-Projector secret validation Set: invalid profile %u\n", c.Name(),
              command.ChannelWord(), request.profile);
      request.profile = 0;
    }
    if (const CmdResult refusal = c.RefusalOf(command)) return *refusal;

    // With useDoublet the burst has two frames, otherwise one.
    sAEBracketingParams params = BurstOf(command, kBracketVukSecret, request.useDoublet ? 2 : 1);
    params.projector.illumination.probeProfile = request.profile;
    params.projector.illumination.probePattern[0] = request.probePattern;
    // Here the trace comes after the start, so it shows the start's result and the profile as
    // corrected.
    return Traced(
        c, command, c.BracketingStart(command, params),
        "[%s] CH = 0x%x  VUK-Projector secret validation Set: useDoublet %u, profile %u, probePattern %u %s\n",
        request.useDoublet, request.profile, request.probePattern);
  }
};

CmdResult CDSControllerTq8::FaceIdBracketCommands(CmdContext& command) {
  using H = FaceIdBracketHandlers;
  // The lengths come from the same record types that the handlers read, so a changed record
  // changes its row as well.
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_VUK_PROJECTOR_BRACKETING_MANUAL_SET, kPayloadOf<ManualBurst>, H::ManualSet},
      {CISP_CMD_CH_VUK_DOUBLET_BRACKETING_SET, kPayloadOf<DoubletBurst>, H::DoubletSet},
      {CISP_CMD_CH_VUK_SECRET_VALIDATION, kPayloadOf<SecretValidation>, H::SecretValidate},
  };
  // The channel's exposure object is the condition for running the table, because these bursts are
  // exposure brackets.
  return RunCommandIf(command.info.ae, kCommands, *this, command);
}
