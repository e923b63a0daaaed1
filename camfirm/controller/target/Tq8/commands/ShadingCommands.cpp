// The commands of lens shading, tone mapping and video HDR that reach algorithm control as well.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/commands/ShadingRecords.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/controller/target/Tq8/ProxyComponents.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/filters/Quorlith/CQuorlith.h"
#include "camfirm/protocol/HostCommands.h"

// Where the base controller has the command too, it tells the shading filter, and the later of the two gives the
// result.
struct CDSControllerTq8::ShadingHandlers {
  using Controller = CDSControllerTq8;

  template <bool on>
  static int CorrectionEnable(Controller& c, CmdContext& command) {
    return c.bayerProc_->ComponentEnable(command.info.channel, dsc::kRawLensShading, on, kApplyNow);
  }

  static int Enable(Controller& c, CmdContext& command) {
    c.CDSControllerBase::CommandRun(command);
    return c.bayerProc_->ALSEnableSet(command.info.channel, true, command.Value<eCIspALSMethod>());
  }

  static int Disable(Controller& c, CmdContext& command) {
    c.CDSControllerBase::CommandRun(command);
    return c.bayerProc_->ALSEnableSet(command.info.channel, false, ALS_METHOD_CANDIDATES);
  }

  static int ModeSet(Controller& c, CmdContext& command) {
    c.CDSControllerBase::CommandRun(command);
    return c.bayerProc_->ALSCOperationModeSet(command.info.channel, ALSModeOf(command));
  }

  static int PolynomialSet(Controller& c, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChALSPolynomial>();
    if (!HoldsCoefficients(command, record) || record.table >= CAdaptiveLS::kReferences) return kFailed;
    c.CDSControllerBase::CommandRun(command);
    return c.bayerProc_->ALSPolynomialTableSet(command.info.channel, record.table, record.count, record.cct,
                                               record.coefficients);
  }

  static int TestPatternSet(Controller& c, CmdContext& command) {
    c.bayerProc_->ALSTestPatternSet(command.info.channel, ALSTestPatternOf(command), kApplyNow);
    return c.CDSControllerBase::CommandRun(command);
  }

  static int ProfileSet(Controller& c, CmdContext& command) {
    const auto* record = static_cast<const sCIspCmdChAls2ProfileSet*>(command.At(0, sizeof(sCIspCmdChAls2ProfileSet)));
    if (reinterpret_cast<std::uintptr_t>(record) % alignof(sALS2Profiles) != 0 || !record->profiles.IsValid())
      return kFailed;
    command.info.lsc->ALS2ProfileSet(record);
    return c.bayerProc_->ALS2ProfileSet(command.info.channel, record);
  }

  static int FastmodeEnable(Controller& c, CmdContext& command) {
    const bool on = command.Value<std::uint8_t>() != 0;
    command.info.lsc->ALSFastmodeEnable(on, kApplyNow);
    return c.bayerProc_->ALSFastmodeEnable(command.info.channel, on);
  }

  static int FlashEnable(Controller& c, CmdContext& command) {
    const bool on = command.Value<std::uint8_t>() != 0;
    command.info.lsc->FlashLSCEnable(on, kApplyNow);
    return c.bayerProc_->FlashLSCEnable(command.info.channel, on);
  }

  template <bool lock>
  static int ToneMappingLock(Controller& c, CmdContext& command) {
    const int result = c.frameHistory_->LockLTM(command.info.channel, lock);
    return result | c.noiseColorProc_->SubBlockLock(command.info.channel, dsc::kColorLocalToneMapping, lock, kApplyNow);
  }

  static int VideoHdrEnable(Controller& c, CmdContext& command) {
    constexpr bool kWithChroma = true;
    sDSCChannelInfo& info = command.info;
    const bool on = command.Value<std::uint8_t>() != 0;
    std::ranges::fill(info.tone.videoHDR, on);
    int result = 0;
    if (on) {
      result = c.flow_->RequestMBNRBuffers(info.channel, info.fes.width, info.fes.height);
      for (const std::uint32_t use : {algoctl::kUsePreview, algoctl::kUseStill})
        result |=
            c.algoControl_->MBNREnable(info.channel, eCIspMBNRMode{1}, kWithChroma, eCIspNoiseReductionUseCase{use});
    }
    return result | info.capture->VHDREnable(info.channel, on);
  }

  template <int (*handler)(Controller&, CmdContext&)>
  static int IfSetUp(Controller& c, CmdContext& command) {
    return c.IsSetUp(command.info.channel) && command.info.lsc ? handler(c, command) : kFailed;
  }
};

CmdResult CDSControllerTq8::ShadingCommands(CmdContext& command) {
  using H = ShadingHandlers;
  constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_CH_COLOR_LSC_START, kNoPayload, H::IfSetUp<H::CorrectionEnable<true>>},
      {CISP_CMD_CH_COLOR_LSC_STOP, kNoPayload, H::IfSetUp<H::CorrectionEnable<false>>},
      {CISP_CMD_CH_ALS_ENABLE, kPayloadOf<eCIspALSMethod>, H::IfSetUp<H::Enable>},
      {CISP_CMD_CH_ALS_DISABLE, kNoPayload, H::IfSetUp<H::Disable>},
      {CISP_CMD_CH_ALS_MODE_SET, kByte, H::IfSetUp<H::ModeSet>},
      {CISP_CMD_CH_ALS_POLYNOMIAL_SET, kALSPolynomialHead, H::IfSetUp<H::PolynomialSet>},
      {CISP_CMD_CH_ALS_TEST_PATTERN_SET, kByte, H::IfSetUp<H::TestPatternSet>},
      {CISP_CMD_CH_ALS2_PROFILE_SET, sizeof(sCIspCmdChAls2ProfileSet), H::IfSetUp<H::ProfileSet>},
      {CISP_CMD_CH_ALS_FASTMODE_ENABLE, kByte, H::IfSetUp<H::FastmodeEnable>},
      {CISP_CMD_CH_FLASH_LSC_ENABLE, kByte, H::IfSetUp<H::FlashEnable>},
      {CISP_CMD_CH_VHDR_ENABLE, kByte, H::IfSetUp<H::VideoHdrEnable>},
      {CISP_CMD_CH_LTM_UPDATE_SUSPEND, kNoPayload, H::IfSetUp<H::ToneMappingLock<true>>},
      {CISP_CMD_CH_LTM_UPDATE_RESUME, kNoPayload, H::IfSetUp<H::ToneMappingLock<false>>},
  };
  return RunCommand(kCommands, *this, command);
}
