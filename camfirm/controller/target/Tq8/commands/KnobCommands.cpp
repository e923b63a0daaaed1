// Image-quality knobs, their adaptation to the light level, and distortion correction.

#include <cstring>

#include "camfirm/common/controller/target/commands/KnobRecords.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CAFVorte.h"
#include "camfirm/filters/Algorithm/3A/Focus/AFProperties.h"
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

using SharpnessKnob = sCIspKnob<eCIspSharpnessUseCase>;
using ContrastKnob = sCIspKnob<eCIspTuningKnobUseCase>;

// The two level arrays run in parallel: a light level and the knob level that belongs to it. The
// bias travels in the same record but is handed on as a separate structure.
struct LuxTable {
  std::uint16_t id;
  std::uint16_t count;
  std::uint16_t lightLevel[sLATable::kPointsMax];
  std::uint8_t knobLevel[sLATable::kPointsMax];
  std::uint16_t biasType;
  std::int16_t bias;
};
// Ties the record to its length on the wire, so a change of kPointsMax cannot pass unnoticed.
static_assert(kPayloadOf<LuxTable> == 44);

struct LuxInputMode {
  // Sent back as it came.
  std::uint16_t unused;
  std::uint16_t scale;
};

// Of the blocks only the raw noise filter, number 0, adapts to the gain.
struct GainAdaptationSwitch {
  std::uint16_t block;
  std::uint16_t enable;
};

// A gain and the knob at the same index form one point, with room for eight points.
struct GainAdaptationTable {
  std::uint16_t block;
  std::uint16_t count;
  std::uint16_t gains[8];
  std::uint8_t knobs[8];
};

struct DistortionSwitches {
  std::uint8_t video;
  std::uint8_t stillTwoPass;
  std::uint8_t videoTwoPass;
  std::uint8_t still;  // only in a record of kWithStillLength bytes
};
// LuxTable and the other records have one length each, but the distortion switches are told apart
// by length: the still switch counts at exactly this one.
constexpr std::uint32_t kWithStillLength = 20;

struct DistortionStrengths {
  float video;
  float still;
};

// The host's question and the answer share one record: request goes in, strength comes out.
struct MaxDistortionStrength {
  std::uint32_t request[13];
  std::uint32_t unused[4];
  float strength;
};
// The 13 and 4 words before the strength take 68 bytes, and the header adds 12, which makes 80.
static_assert(kNoPayload + offsetof(MaxDistortionStrength, strength) == 80);

}  // namespace

// Work is spread over four components: besProc_ for the scaler, bayerProc_ for raw noise,
// noiseColorProc_ for noise and light adaptation, and algoControl_ for sharpness, contrast, tone
// mapping and distortion. Some handlers return the component's result and others answer 0, so look
// at the handler before relying on the code.
struct CDSControllerTq8::KnobHandlers {
  using Controller = CDSControllerTq8;

  // Answers with the byte that `get` fills in, and returns its result.
  template <typename Get>
  static int ByteGet(CmdContext& command, Get get) {
    // Starts from the host's byte, so a getter that fills in nothing returns the host's own value.
    // The reply is written even when the getter fails.
    auto knob = command.Value<std::uint8_t>();
    const int result = get(&knob);
    command.SetValue<std::uint8_t>(knob);
    return result;
  }

  static int ScalerSharpnessSet(Controller& c, CmdContext& command) {
    return c.besProc_->ScalerSharpnessKnobSet(command.info.channel, command.Value<std::uint8_t>());
  }

  static int ScalerSharpnessGet(Controller& c, CmdContext& command) {
    // The lambda binds the component and the channel, so ByteGet needs to know just about the
    // byte.
    return ByteGet(command, [&](auto* knob) { return c.besProc_->ScalerSharpnessKnobGet(command.info.channel, knob); });
  }

  static int RawNoiseSet(Controller& c, CmdContext& command) {
    // Unlike NoiseSet below, this passes the component's result on to the host.
    return c.bayerProc_->RNFKnobSet(command.info.channel, command.Value<std::uint8_t>());
  }

  static int RawNoiseGet(Controller& c, CmdContext& command) {
    return ByteGet(command, [&](auto* knob) { return c.bayerProc_->RNFKnobGet(command.info.channel, knob); });
  }

  // The setter is a template argument, so the general and the chroma noise knobs share one body
  // and differ just in their table rows.
  template <auto set>
  static int NoiseSet(Controller& c, CmdContext& command) {
    (c.noiseColorProc_->*set)(command.info.channel, command.Value<std::uint8_t>());
    // Answers 0 whatever the setter did.
    return 0;
  }

  template <auto get>
  static int NoiseGet(Controller& c, CmdContext& command) {
    // The result of ByteGet is dropped, so a failed read also answers 0.
    ByteGet(command, [&](auto* knob) { return (c.noiseColorProc_->*get)(command.info.channel, knob); });
    return 0;
  }

  // The record type comes with the setter, because sharpness and contrast have different use-case
  // enums.
  template <typename Knob, auto set>
  static int KnobSet(Controller& c, CmdContext& command) {
    const auto knob = command.Value<Knob>();
    (c.algoControl_->*set)(command.info.channel, knob.strength, knob.useCase);
    return 0;
  }

  template <typename Knob, auto get>
  static int KnobGet(Controller& c, CmdContext& command) {
    // The host's record is read first because its use case selects the strength to fetch. It goes
    // back with the strength replaced.
    auto knob = command.Value<Knob>();
    (c.algoControl_->*get)(command.info.channel, &knob.strength, knob.useCase);
    command.SetValue<Knob>(knob);
    return 0;
  }

  // Start and stop carry no payload, so the table row supplies the value. The last argument, false
  // here, is true for still captures.
  template <bool on>
  static int ChromaFilterEnable(Controller& c, CmdContext& command) {
    c.noiseColorProc_->CNFEnable(command.info.channel, on, false);
    return 0;
  }

  static int StillChromaFilterEnable(Controller& c, CmdContext& command) {
    // Still captures have a switch of their own, which start and stop leave alone.
    c.noiseColorProc_->CNFEnable(command.info.channel, command.Flag(), true);
    return 0;
  }

  static int HistogramEnable(Controller& c, CmdContext& command) {
    return c.noiseColorProc_->ComponentEnable(command.info.channel, dsc::kColorBHistogram, command.Flag(), true);
  }

  // Enabling manual control selects LA_MODE_MANUAL, and disabling it goes back to LA_MODE_AUTO,
  // through this one body.
  template <eLAOpMode mode>
  static int LuxModeSet(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kWithoutManualMode = 3;
    const auto id = command.Value<eLATableID>();
    // Table 3 is refused in both directions, although it is a valid table number for the other
    // commands.
    if (id >= sDSCToneMapping::kLuxTables || id == kWithoutManualMode) return kFailed;
    return c.noiseColorProc_->LuxAdaptationOpModeSet(command.info.channel, id, mode);
  }

  // Suspend and resume differ just in the member function that the row names.
  template <auto operation>
  static int LuxHold(Controller& c, CmdContext& command) {
    return (c.noiseColorProc_->*operation)(command.info.channel, eLATableID{command.Value<std::uint16_t>()});
  }

  static int LuxTableSet(Controller& c, CmdContext& command) {
    const auto request = command.Value<LuxTable>();
    if (request.id >= sDSCToneMapping::kLuxTables) return kFailed;
    sLATable table = {.count = static_cast<std::uint8_t>(request.count)};
    // The arrays are copied whole, whatever the count. The count says how many of the points are
    // valid.
    std::ranges::copy(request.lightLevel, table.lightLevel);
    std::ranges::copy(request.knobLevel, table.knobLevel);
    const sLATableBias bias = {sLATableBias::eType{request.biasType}, request.bias};
    return c.noiseColorProc_->LuxAdaptationTableSet(command.info.channel, eLATableID{request.id}, &table, &bias);
  }

  static int LuxTableGet(Controller& c, CmdContext& command) {
    // Of the request just the table number matters, and the rest of the record is overwritten by
    // the reply.
    const std::uint16_t id = command.Value<LuxTable>().id;
    sLATable table;
    sLATableBias bias;
    // On failure the function leaves before the reply is built, so neither local is read and the
    // host's record stays as it was.
    if (const int result =
            c.noiseColorProc_->LuxAdaptationTableGet(command.info.channel, eLATableID{id}, &table, &bias))
      return result;
    LuxTable reply = {id, table.count, {}, {}, static_cast<std::uint16_t>(bias.type), bias.value};
    std::ranges::copy(table.lightLevel, reply.lightLevel);
    std::ranges::copy(table.knobLevel, reply.knobLevel);
    command.SetValue<LuxTable>(reply);
    return 0;
  }

  static int LuxInputSet(Controller& c, CmdContext& command) {
    // Any scale other than LUX_SCALE_LOG2 is taken as linear, so an unknown number does not fail
    // the command.
    const bool logarithmic = command.Value<LuxInputMode>().scale == LUX_SCALE_LOG2;
    return c.noiseColorProc_->LuxAdaptationInputModeSet(command.info.channel,
                                                        logarithmic ? LUX_SCALE_LOG2 : LUX_SCALE_LINEAR);
  }

  static int LuxInputGet(Controller& c, CmdContext& command) {
    eLuxScale scale = LUX_SCALE_LINEAR;
    const int result = c.noiseColorProc_->LuxAdaptationInputModeGet(command.info.channel, &scale);
    // The host's unused field is read again and carried over, so the reply changes nothing but the
    // scale. After a failure nothing is written.
    if (result == 0)
      command.SetValue<LuxInputMode>({command.Value<LuxInputMode>().unused, static_cast<std::uint16_t>(scale)});
    return result;
  }

  static int GainAdaptationEnable(Controller& c, CmdContext& command) {
    const auto request = command.Value<GainAdaptationSwitch>();
    // A request for a block other than 0 answers success without doing anything.
    return request.block ? 0 : c.bayerProc_->RNFKnobGainAdaptationEnable(command.info.channel, request.enable);
  }

  static int GainTableSet(Controller& c, CmdContext& command) {
    const auto table = command.Value<GainAdaptationTable>();
    if (table.block) return 0;
    // The arrays are passed together with the host's count, as a pair of parallel lists.
    return c.bayerProc_->RNFKnobGainAdaptationTableSet(command.info.channel, table.count, table.gains, table.knobs);
  }

  static int GainTableGet(Controller& c, CmdContext& command) {
    auto table = command.Value<GainAdaptationTable>();
    if (table.block) return 0;
    // Count, gains and knobs are all filled in place, so the local copy must not be const. It is
    // written back even after a failure.
    const int result =
        c.bayerProc_->RNFKnobGainAdaptationTableGet(command.info.channel, &table.count, table.gains, table.knobs);
    command.SetValue<GainAdaptationTable>(table);
    return result;
  }

  static int ToneMappingModeSet(Controller& c, CmdContext& command) {
    constexpr std::uint32_t kModeKnownToFocus = 1;
    const sDSCChannelInfo& info = command.info;
    const auto mode = command.Value<eCIspLTMProcMode>();
    c.algoControl_->LTMProcModeSet(info.channel, mode);
    // The focus filter knows just one of the modes: 1 turns its low-light property on, and any
    // other mode turns it off, so it does not linger after a change. A channel may have no focus
    // object.
    if (info.af) info.af->PropertyWrite(info.channel, AF_PROPERTY_LOW_LIGHT, mode == kModeKnownToFocus, kForEver);
    return 0;
  }

  static int DistortionEnable(Controller& c, CmdContext& command) {
    const auto on = command.Value<DistortionSwitches>();
    // A record of another length has no still switch, so stills follow video. With video 1 and
    // still 0, a 20-byte record corrects video alone, while a shorter one corrects both.
    const bool still = command.Length() == kWithStillLength ? on.still : on.video;
    // The first flag is on if either use needs correction. Mind the order of the last two
    // arguments: still comes before video, the reverse of the pair before them.
    return c.DistortionEnable(command.info, on.video || still, on.video, still, on.stillTwoPass, on.videoTwoPass);
  }

  static int DistortionStrengthSet(Controller& c, CmdContext& command) {
    const auto strength = command.Value<DistortionStrengths>();
    // Video and stills each have a strength, and both are set in one call.
    c.algoControl_->TileGDCStrengthSet(command.info.channel, strength.video, strength.still);
    return 0;
  }

  static int MaxDistortionStrengthGet(Controller& c, CmdContext& command) {
    auto record = command.Value<MaxDistortionStrength>();
    // Zeroed first, so any part of the structure beyond the 13 copied words has a known value. The
    // structure must hold at least those 52 bytes.
    sAlgoCtrlMaxGDCStrengthGetConfig request = {};
    std::memcpy(&request, record.request, sizeof record.request);
    c.algoControl_->MaxGDCStrengthGet(command.info.channel, request, record.strength);
    // The record goes back whole, so the host finds its own request next to the strength.
    command.SetValue<MaxDistortionStrength>(record);
    return 0;
  }
};

CmdResult CDSControllerTq8::KnobCommands(CmdContext& command) {
  using H = KnobHandlers;
  using Noise = CAlgoControlNoiClrProc;
  // The length is measured on SharpnessKnob but also serves the contrast rows, so the two use-case
  // enums must keep their records the same size.
  constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>, kKnob = kPayloadOf<SharpnessKnob>;
  // Template handlers are named here with their setter or getter. A set row and its get row must
  // name the same knob, as nothing else ties them together.
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_SCALER_SHARPNESS_SET, kByte, H::ScalerSharpnessSet},
      {CISP_CMD_CH_SCALER_SHARPNESS_GET, kByte, H::ScalerSharpnessGet},
      {CISP_CMD_CH_SHARPNESS_SET, kKnob, H::KnobSet<SharpnessKnob, &CAlgoControl::SHKnobSet>},
      {CISP_CMD_CH_SHARPNESS_GET, kKnob, H::KnobGet<SharpnessKnob, &CAlgoControl::SHKnobGet>},
      {CISP_CMD_CH_LCE_KNOB_SET, kKnob, H::KnobSet<ContrastKnob, &CAlgoControl::LCEKnobSet>},
      {CISP_CMD_CH_LCE_KNOB_GET, kKnob, H::KnobGet<ContrastKnob, &CAlgoControl::LCEKnobGet>},
      {CISP_CMD_VORTE_CH_SNF_SET, kByte, H::RawNoiseSet},
      {CISP_CMD_VORTE_CH_SNF_GET, kByte, H::RawNoiseGet},
      {CISP_CMD_CH_NOISE_REDUCTION_SET, kByte, H::NoiseSet<&Noise::NFKnobSet>},
      {CISP_CMD_CH_NOISE_REDUCTION_GET, kByte, H::NoiseGet<&Noise::NFKnobGet>},
      {CISP_CMD_CH_CNR_SET, kByte, H::NoiseSet<&Noise::CNFKnobSet>},
      {CISP_CMD_CH_CNR_GET, kByte, H::NoiseGet<&Noise::CNFKnobGet>},
      {CISP_CMD_CH_CNR_START, kNoPayload, H::ChromaFilterEnable<true>},
      {CISP_CMD_CH_CNR_STOP, kNoPayload, H::ChromaFilterEnable<false>},
      {CISP_CMD_CH_CNR_CAPTURE_ENABLE, kFlagPayload, H::StillChromaFilterEnable},
      {CISP_CMD_CH_YCCHISTOGRAM_ENABLE, kFlagPayload, H::HistogramEnable},
      {CISP_CMD_CH_KNOB_MANUAL_CONTROL_ENABLE, kPayloadOf<eLATableID>, H::LuxModeSet<LA_MODE_MANUAL>},
      {CISP_CMD_CH_KNOB_MANUAL_CONTROL_DISABLE, kPayloadOf<eLATableID>, H::LuxModeSet<LA_MODE_AUTO>},
      {CISP_CMD_CH_BE_LASETTING_SET, kPayloadOf<LuxTable>, H::LuxTableSet},
      {CISP_CMD_CH_BE_LASETTING_GET, kPayloadOf<LuxTable>, H::LuxTableGet},
      {CISP_CMD_CH_BE_LA_INPUTMODE_SET, kPayloadOf<LuxInputMode>, H::LuxInputSet},
      {CISP_CMD_CH_BE_LA_INPUTMODE_GET, kPayloadOf<LuxInputMode>, H::LuxInputGet},
      {CISP_CMD_CH_BE_LA_SUSPEND, kPayloadOf<std::uint16_t>, H::LuxHold<&Noise::LuxAdaptationSuspend>},
      {CISP_CMD_CH_BE_LA_RESUME, kPayloadOf<std::uint16_t>, H::LuxHold<&Noise::LuxAdaptationResume>},
      {CISP_CMD_CH_GAIN_ADAPTATION_ENABLE, kPayloadOf<GainAdaptationSwitch>, H::GainAdaptationEnable},
      {CISP_CMD_CH_GAIN_ADAPTATION_TABLE_SET, kPayloadOf<GainAdaptationTable>, H::GainTableSet},
      {CISP_CMD_CH_GAIN_ADAPTATION_TABLE_GET, kPayloadOf<GainAdaptationTable>, H::GainTableGet},
      {CISP_CMD_CH_LTM_PROCESSING_MODE_SET, kPayloadOf<eCIspLTMProcMode>, H::ToneMappingModeSet},
      {CISP_CMD_CH_TILE_GDC_ENABLE, kPayloadOf<DistortionSwitches>, H::DistortionEnable},
      {CISP_CMD_CH_GDC_STRENGTH_SET, kPayloadOf<DistortionStrengths>, H::DistortionStrengthSet},
      {CISP_CMD_CH_MAX_GDC_STRENGTH_GET, kPayloadOf<MaxDistortionStrength>, H::MaxDistortionStrengthGet},
  };
  // The handlers use the components without testing them, so the table depends on the channel
  // being ready.
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
