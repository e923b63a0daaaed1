// The white-balance filter's command handlers. What they leave in a command is its reply.

#include "camfirm/filters/Algorithm/3A/CAWBVorteCommands.h"

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AWBChannel.h"

namespace {

using awb::Channel;

constexpr char kLogSource[] = "filters/Algorithm/3A/CAWBVorte";

void CmdReset(Channel& channel, AlgorithmCmd::Reset&) { channel.driver.MinimalReset(); }

void CmdUpdateSuspend(Channel& channel, AlgorithmCmd::UpdateSuspend&) { channel.driver.Suspend(true); }

void CmdUpdateResume(Channel& channel, AlgorithmCmd::UpdateResume&) { channel.driver.Suspend(false); }

void CmdPropertyWrite(Channel& channel, AlgorithmCmd::PropertyWrite& command) {
  channel.driver.PropertyWrite(command.id, command.value);
}

void CmdPropertyRead(Channel& channel, AlgorithmCmd::PropertyRead& command) {
  command.value = channel.driver.PropertyRead(command.id);
}

void CmdManualCCTSet(Channel& channel, AWBCmd::ManualCCTSet& command) { channel.driver.SetManualCCT(command.value); }

void CmdCurrentCCTGet(Channel& channel, AWBCmd::CurrentCCTGet& command) {
  command.value = channel.driver.GetCurrentCCT();
}

void CmdManualCCTRangeGet(Channel& channel, AWBCmd::ManualCCTRangeGet& command) {
  channel.driver.GetManualCCTRange(&command.min, &command.max);
}

void CmdManualWBGainSet(Channel& channel, AWBCmd::ManualWBGainSet& command) {
  channel.driver.SetManualWBGain(command.value);
}

void CmdManualColorCalGainSet(Channel& channel, AWBCmd::ManualColorCalGainSet& command) {
  channel.driver.SetManualColorCalGain(command.value);
}

void CmdPreflashRunCntSet(Channel& channel, AWBCmd::PreflashRunCntSet& command) {
  channel.preflash1Frames = command.firstFrames;
  channel.preflash2Frames = command.secondFrames;
}

void CmdGainsUnderFlashSet(Channel&, AWBCmd::GainsUnderFlashSet&) {}

void CmdGainBiasSet(Channel&, AWBCmd::GainBiasSet&) {}

void CmdBracketingParamsSet(Channel& channel, AWBCmd::BracketingParamsSet& command) {
  channel.BracketingRequest(command.value);
}

void CmdManual2ndGainSet(Channel& channel, AWBCmd::Manual2ndGainSet& command) {
  channel.driver.SetManual2ndGain(command.value);
}

void CmdCurrent2ndGainGet(Channel& channel, AWBCmd::Current2ndGainGet& command) {
  const auto [red, green, blue] = channel.driver.Get2ndGain();
  command = {red, green, blue};
}

void CmdHRUpdateSuspend(Channel&, AWBCmd::HRUpdateSuspend&) {}

void CmdHRUpdateResume(Channel&, AWBCmd::HRUpdateResume&) {}

void CmdHRParamSet(Channel&, AWBCmd::HRParamSet&) {}

void CmdMultiCamSessionSet(Channel& channel, AWBCmd::MultiCamSessionSet& command) {
  for (Channel* each : channel.owner.Served()) each->session = command.value.session[each->slot];
}

void CmdSensorCalBiasSet(Channel& channel, AWBCmd::SensorCalBiasSet& command) {
  channel.driver.SensorCalBiasSet(command.value);
  channel.sensor.bias = command.value;
}

void CmdSchemeSet(Channel& channel, AWBCmd::SchemeSet& command) { channel.driver.SetScheme(command.value); }

void CmdSchemeGet(Channel& channel, AWBCmd::SchemeGet& command) { command.value = channel.driver.GetScheme(); }

void CmdHistogramWeightSet(Channel& channel, AWBCmd::HistogramWeightSet& command) {
  channel.driver.SetHistogramWeight(command.value);
}

void CmdCSCConfigUpdate(Channel& channel, AWBCmd::CSCConfigUpdate& command) {
  channel.driver.UpdateCSCConfig(command.value);
  const auto& [luma, rotation, offsets] = command.value.coefficients;
  sSlaveCameraColorConfig& colour = channel.sensor.colour;
  colour.lumaMatrix = std::to_array(luma);
  colour.chromaMatrix = std::to_array(rotation);
  colour.offsetX = offsets[1];
  colour.offsetY = offsets[2];
}

void CmdCSC2ConfigUpdate(Channel&, AWBCmd::CSC2ConfigUpdate&) {}

void CmdColorHistConfigUpdate(Channel& channel, AWBCmd::ColorHistConfigUpdate& command) {
  channel.driver.UpdateColorHistConfig(command.value);
  channel.sensor.colour.scaleX = command.value.horizontalPan;
  channel.sensor.colour.scaleY = command.value.verticalPan;
}

void CmdProjectionPointSet(Channel& channel, AWBCmd::ProjectionPointSet& command) {
  channel.driver.SetProjectionPoint(command.value);
  awb::TableLoad(channel.sensor.colour.projectionPoints, command.value);
}

void CmdDaylightProjectionPointSet(Channel& channel, AWBCmd::DaylightProjectionPointSet& command) {
  channel.driver.SetDaylightProjectionPoint(command.value);
}

void CmdHistogramXToCCTLutSet(Channel& channel, AWBCmd::HistogramXToCCTLutSet& command) {
  channel.driver.SetHistogramXToCCTLut(command.value);
  awb::TableLoad(channel.sensor.colour.cctTable, command.value);
}

void CmdCCM2DCoefficientSet(Channel& channel, AWBCmd::CCM2DCoefficientSet& command) {
  channel.driver.SetCCM2DCoefficient(command.value);
  channel.sensor.colour.ccmBases = command.value;
}

void CmdPreCCMGainGet(Channel& channel, AWBCmd::PreCCMGainGet& command) {
  command.value = channel.driver.GetPreCCMGain();
}

void CmdCCMGet(Channel& channel, AWBCmd::CCMGet& command) { command.value = channel.driver.GetCCM(); }

void CmdTemporalCoherenceFilterSet(Channel& channel, AWBCmd::TemporalCoherenceFilterSet& command) {
  channel.driver.SetTemporalCoherenceFilter(command.value);
}

void CmdPostTintParamSet(Channel& channel, AWBCmd::PostTintParamSet& command) {
  channel.driver.SetPostTintParam(command.value);
}

void CmdMixLightingXLocSet(Channel& channel, AWBCmd::MixLightingXLocSet& command) {
  channel.driver.SetMixLightingXLoc(command.value);
}

void CmdMixLightingCCMSet(Channel& channel, AWBCmd::MixLightingCCMSet& command) {
  channel.driver.SetMixLightingCCM(command.value);
}

void CmdTileStatsYThresholdSet(Channel& channel, AWBCmd::TileStatsYThresholdSet& command) {
  channel.driver.SetTileStatsYThreshold(command.value);
}

void CmdRatioSpace2ndGainThresholdSet(Channel& channel, AWBCmd::RatioSpace2ndGainThresholdSet& command) {
  channel.driver.SetRatioSpace2ndGainThreshold(command.value);
}

void CmdHistogramTrimFilterVSet(Channel& channel, AWBCmd::HistogramTrimFilterVSet& command) {
  channel.driver.SetHistogramTrimFilterV(command.value);
}

void CmdHistogramTrimFilterHSet(Channel& channel, AWBCmd::HistogramTrimFilterHSet& command) {
  channel.driver.SetHistogramTrimFilterH(command.value);
}

void CmdHistogramTrimScaleProfileSet(Channel& channel, AWBCmd::HistogramTrimScaleProfileSet& command) {
  channel.driver.SetHistogramTrimScaleProfile(command.value);
}

void CmdSensorClockFreqSet(Channel& channel, AWBCmd::SensorClockFreqSet& command) {
  channel.driver.SetSensorClockFreq(command.value);
}

void CmdCCMLuxClipSet(Channel& channel, AWBCmd::CCMLuxClipSet& command) {
  channel.driver.SetCCMLuxClip(command.value);
  channel.sensor.colour.ccmLuxClip = command.value;
}

void CmdCCMDesatThresholdSet(Channel& channel, AWBCmd::CCMDesatThresholdSet& command) {
  channel.driver.SetCCMDesatThreshold(command.value);
}

void CmdPFMixThresholdSet(Channel& channel, AWBCmd::PFMixThresholdSet& command) {
  channel.driver.SetPFMixThreshold(command.value);
}

void CmdFDAWBEnableSet(Channel& channel, AWBCmd::FDAWBEnableSet& command) {
  channel.driver.SetFDAWBEnable(command.value);
}

void CmdSkinToWhiteLutSet(Channel& channel, AWBCmd::SkinToWhiteLutSet& command) {
  channel.driver.SetSkinToWhiteLut(command.value);
}

void CmdCalibrationMatrixGet(Channel& channel, AWBCmd::CalibrationMatrixGet& command) {
  channel.driver.GetCalibrationMatrix(command.value.ccts, command.value.matrices);
}

void CmdLowLightWPBlendingSet(Channel& channel, AWBCmd::LowLightWPBlendingSet& command) {
  channel.driver.SetLowLightWPBlending(command.value);
}

void CmdUnlockWPEnableSet(Channel& channel, AWBCmd::UnlockWPEnableSet& command) {
  channel.driver.SetUnlockWPEnable(command.value);
}

void CmdFlashProjectionConfigSet(Channel& channel, AWBCmd::FlashProjectionConfigSet& command) {
  channel.driver.SetFlashProjectionConfig(*command.value);
}

void CmdRgbColorspaceSet(Channel& channel, AWBCmd::RgbColorspaceSet& command) {
  channel.driver.SetRgbColorspace(command.value);
}

void CmdRgbColorspaceGet(Channel& channel, AWBCmd::RgbColorspaceGet& command) {
  command.value = channel.driver.GetRgbColorspace();
}

void CmdSlaveCameraColorMatchingModelSet(Channel& channel, AWBCmd::SlaveCameraColorMatchingModelSet& command) {
  channel.driver.SetSlaveCameraColorMatchingModel(*command.value);
}

void CmdSlaveCameraListColorMatchingModelSet(Channel&, AWBCmd::SlaveCameraListColorMatchingModelSet&) {}

void CmdSlaveCameraColorConfigSet(Channel& channel, AWBCmd::SlaveCameraColorConfigSet& command) {
  channel.driver.SetSlaveCameraColorConfig(*command.value);
}

void CmdSensorCalBiasChannelSet(Channel& channel, AWBCmd::SensorCalBiasChannelSet& command) {
  for (Channel* each : channel.owner.Served()) each->driver.SensorCalBiasChannelSet(channel.slot, command.value);
}

void CmdFlickerDetectionResultSet(Channel& channel, AWBCmd::FlickerDetectionResultSet& command) {
  channel.driver.SetFlickerDetectionResult(command.value);
}

void CmdSetFileVersionUpdate(Channel& channel, AWBCmd::SetFileVersionUpdate& command) {
  const auto [id, version] = command.value;
  channel.sensor.fileId = id;
  channel.sensor.fileVersion = version;
  for (Channel* each : channel.owner.Served()) each->driver.SetFileVersionUpdate(channel.slot, id, version);
}

void CmdSpatialCCMEnableSet(Channel& channel, AWBCmd::SpatialCCMEnableSet& command) {
  channel.driver.SetSpatialCCMEnable(command.value);
}

void CmdFlickerAWBEnableSet(Channel& channel, AWBCmd::FlickerAWBEnableSet& command) {
  channel.driver.SetFlickerAWBEnable(command.value);
}

void CmdSnowSceneProjectionPointSet(Channel& channel, AWBCmd::SnowSceneProjectionPointSet& command) {
  channel.driver.SetSnowSceneProjectionPoint(command.value);
}

void CmdMultiSensorColorCalAbsSet(Channel& channel, AWBCmd::MultiSensorColorCalAbsSet& command) {
  channel.driver.MultiSensorColorCalAbsSet(channel.slot, command.value);
  channel.sensor.absolute = command.value;
}

void CmdStableGet(Channel& channel, AWBCmd::StableGet& command) { command.value = channel.driver.GetStability(); }

void CmdSensorCalIdealChannelSet(Channel& channel, AWBCmd::SensorCalIdealChannelSet& command) {
  channel.sensor.ideal = command.value;
  for (Channel* each : channel.owner.Served()) each->driver.SensorCalIdealChannelSet(channel.slot, command.value);
}

void CmdCCMStrengthTuningTableSet(Channel& channel, AWBCmd::CCMStrengthTuningTableSet& command) {
  channel.driver.SetCCMStrengthTuningTable(command.value);
}

void CmdCCMDesatForSkinEnableSet(Channel& channel, AWBCmd::CCMDesatForSkinEnableSet& command) {
  channel.driver.SetCCMDesatForSkinEnable(command.value.on, command.value.strength);
}

struct Row {
  std::int32_t code;
  CDeferredCommands::Handler handler;
};

template <typename Command>
Command CommandOf(void (*handler)(Channel&, Command&));

template <auto handler>
constexpr Row RowFor() {
  using Command = decltype(CommandOf(handler));
  return {Command::kCode, [](void* filter, std::uint64_t, std::uint64_t, void* data) {
            const CChannelCmd block(data);
            auto command = block.Get<Command>();
            handler(*static_cast<CAWBVorte*>(static_cast<CAlgorithmFrontEnd*>(filter))->ChannelAt(block.Channel()),
                    command);
            block.Reply(command);
          }};
}

constexpr Row kCommands[] = {
    RowFor<CmdReset>(),
    RowFor<CmdUpdateSuspend>(),
    RowFor<CmdUpdateResume>(),
    RowFor<CmdPropertyWrite>(),
    RowFor<CmdPropertyRead>(),
    RowFor<CmdManualCCTSet>(),
    RowFor<CmdCurrentCCTGet>(),
    RowFor<CmdManualCCTRangeGet>(),
    RowFor<CmdManualWBGainSet>(),
    RowFor<CmdManualColorCalGainSet>(),
    RowFor<CmdPreflashRunCntSet>(),
    RowFor<CmdGainsUnderFlashSet>(),
    RowFor<CmdGainBiasSet>(),
    RowFor<CmdBracketingParamsSet>(),
    RowFor<CmdManual2ndGainSet>(),
    RowFor<CmdCurrent2ndGainGet>(),
    RowFor<CmdHRUpdateSuspend>(),
    RowFor<CmdHRUpdateResume>(),
    RowFor<CmdHRParamSet>(),
    RowFor<CmdMultiCamSessionSet>(),
    RowFor<CmdSensorCalBiasSet>(),
    RowFor<CmdSchemeSet>(),
    RowFor<CmdSchemeGet>(),
    RowFor<CmdHistogramWeightSet>(),
    RowFor<CmdCSCConfigUpdate>(),
    RowFor<CmdCSC2ConfigUpdate>(),
    RowFor<CmdColorHistConfigUpdate>(),
    RowFor<CmdProjectionPointSet>(),
    RowFor<CmdDaylightProjectionPointSet>(),
    RowFor<CmdHistogramXToCCTLutSet>(),
    RowFor<CmdCCM2DCoefficientSet>(),
    RowFor<CmdPreCCMGainGet>(),
    RowFor<CmdCCMGet>(),
    RowFor<CmdTemporalCoherenceFilterSet>(),
    RowFor<CmdPostTintParamSet>(),
    RowFor<CmdMixLightingXLocSet>(),
    RowFor<CmdMixLightingCCMSet>(),
    RowFor<CmdTileStatsYThresholdSet>(),
    RowFor<CmdRatioSpace2ndGainThresholdSet>(),
    RowFor<CmdHistogramTrimFilterVSet>(),
    RowFor<CmdHistogramTrimFilterHSet>(),
    RowFor<CmdHistogramTrimScaleProfileSet>(),
    RowFor<CmdSensorClockFreqSet>(),
    RowFor<CmdCCMLuxClipSet>(),
    RowFor<CmdCCMDesatThresholdSet>(),
    RowFor<CmdPFMixThresholdSet>(),
    RowFor<CmdFDAWBEnableSet>(),
    RowFor<CmdSkinToWhiteLutSet>(),
    RowFor<CmdCalibrationMatrixGet>(),
    RowFor<CmdLowLightWPBlendingSet>(),
    RowFor<CmdUnlockWPEnableSet>(),
    RowFor<CmdFlashProjectionConfigSet>(),
    RowFor<CmdRgbColorspaceSet>(),
    RowFor<CmdRgbColorspaceGet>(),
    RowFor<CmdSlaveCameraColorMatchingModelSet>(),
    RowFor<CmdSlaveCameraListColorMatchingModelSet>(),
    RowFor<CmdSlaveCameraColorConfigSet>(),
    RowFor<CmdSensorCalBiasChannelSet>(),
    RowFor<CmdFlickerDetectionResultSet>(),
    RowFor<CmdSetFileVersionUpdate>(),
    RowFor<CmdSpatialCCMEnableSet>(),
    RowFor<CmdFlickerAWBEnableSet>(),
    RowFor<CmdSnowSceneProjectionPointSet>(),
    RowFor<CmdMultiSensorColorCalAbsSet>(),
    RowFor<CmdStableGet>(),
    RowFor<CmdSensorCalIdealChannelSet>(),
    RowFor<CmdCCMStrengthTuningTableSet>(),
    RowFor<CmdCCMDesatForSkinEnableSet>(),
};

}  // namespace

int CAWBVorte::CmdProcessor(std::int32_t code, std::uint64_t length, std::uint64_t replyCapacity, void* data) {
  const CChannelCmd block(data);
  const std::uint64_t original = block.Channel();
  const std::uint64_t channel = CommandChannelClamp(data);
  if (!ChannelAt(channel)) {
    if (LogsErrors()) {
      CLogger::Error("ERR: ", kLogSource, 418, "%s: command (%zu) send to wrong channel %zu, original %zu\n", Name(),
                     static_cast<std::size_t>(code), channel, original);
    }
    return kFailed;
  }
  const Row* row = std::ranges::find(kCommands, code, &Row::code);
  if (row == std::end(kCommands)) return kFailed;
  return deferredCommands_.Dispatch(block.Now(), code, length, replyCapacity, data, row->handler);
}
