// Lens shading and its adaptation to the light, as far as the shading filter and capture serve them.

#include <array>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ShadingRecords.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

using WordPair = std::array<std::uint32_t, 2>;
using FullResTable = std::array<std::uint16_t, 4>;

// Nothing depends on it.
int FullResTableSet(CDSControllerBase&, CmdContext&) { return 0; }

int TableSourceSet(CDSControllerBase&, CmdContext& command) {
  return command.info.capture->LSCTableSourceSet(command.info.channel, command.Value<std::uint8_t>());
}

int Enable(CLSC& filter, CmdContext& command) {
  return filter.ALSEnableSet(true, command.Value<eCIspALSMethod>(), kApplyNow);
}

int Disable(CLSC& filter, CmdContext&) { return filter.ALSEnableSet(false, ALS_METHOD_DEFAULT, kApplyNow); }

int ModeSet(CLSC& filter, CmdContext& command) { return filter.ALSCOperationModeSet(ALSModeOf(command), kApplyNow); }

int ManualCCTSet(CLSC& filter, CmdContext& command) {
  const auto [valid, cct] = command.Value<WordPair>();
  return filter.ALSManualCCTSet(valid, cct, kApplyNow);
}

int PolynomialSet(CLSC& filter, CmdContext& command) {
  const auto record = command.Read<sCIspCmdChALSPolynomial>();
  if (!HoldsCoefficients(command, record)) return kFailed;
  return filter.ALSPolynomialTableSet(record.table, record.count, record.cct, record.coefficients, kApplyNow);
}

int PolynomialGet(CLSC& filter, CmdContext& command) {
  auto record = command.Read<sCIspCmdChALSPolynomial>();
  if (record.table >= CAdaptiveLS::kReferences) return kFailed;
  const int result = filter.ALSPolynomialTableGet(record.table, &record.count, &record.cct, record.coefficients);
  command.Write(record);
  return result;
}

int TestPatternSet(CLSC& filter, CmdContext& command) {
  return filter.ALSTestPatternSet(ALSTestPatternOf(command), kApplyNow);
}

int CCTLimitSet(CLSC& filter, CmdContext& command) {
  const auto [low, high] = command.Value<WordPair>();
  return filter.ALSCCTLimitSet(low, high, kApplyNow);
}

int AdaptationSuspend(CLSC& filter, CmdContext&) { return filter.ALSSuspend(kApplyNow); }
int AdaptationResume(CLSC& filter, CmdContext&) { return filter.ALSResume(kApplyNow); }

int ModulationEnableSet(CLSC& filter, CmdContext& command) {
  return filter.LSCModulationEnableSet(command.Value<std::uint8_t>() != 0, kApplyNow);
}

int ModulationSuspendSet(CLSC& filter, CmdContext& command) {
  return filter.LSCModulationSuspendSet(command.Value<std::uint8_t>() != 0, kApplyNow);
}

template <int (*handler)(CLSC&, CmdContext&)>
int ToFilter(CDSControllerBase&, CmdContext& command) {
  return command.info.lsc ? handler(*command.info.lsc, command) : kFailed;
}

}  // namespace

CmdResult CDSControllerBase::ShadingCommands(CmdContext& command) {
  constexpr std::uint16_t kByte = kPayloadOf<std::uint8_t>;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_COLOR_FULL_RES_LSC_TABLE_SET, kPayloadOf<FullResTable>, FullResTableSet},
      {CISP_CMD_CH_ALS_ENABLE, kPayloadOf<eCIspALSMethod>, ToFilter<Enable>},
      {CISP_CMD_CH_ALS_DISABLE, kNoPayload, ToFilter<Disable>},
      {CISP_CMD_CH_ALS_MODE_SET, kByte, ToFilter<ModeSet>},
      {CISP_CMD_CH_ALS_CCT_MANUAL, kPayloadOf<WordPair>, ToFilter<ManualCCTSet>},
      {CISP_CMD_CH_ALS_POLYNOMIAL_SET, kALSPolynomialHead, ToFilter<PolynomialSet>},
      {CISP_CMD_CH_ALS_POLYNOMIAL_GET, sizeof(sCIspCmdChALSPolynomial), ToFilter<PolynomialGet>},
      {CISP_CMD_CH_ALS_TEST_PATTERN_SET, kByte, ToFilter<TestPatternSet>},
      {CISP_CMD_CH_ALS_CCT_LIMIT_SET, kPayloadOf<WordPair>, ToFilter<CCTLimitSet>},
      {CISP_CMD_CH_COLOR_LSC_TABLE_SOURCE_SET, kByte, TableSourceSet},
      {CISP_CMD_CH_ALS_SUSPEND, kNoPayload, ToFilter<AdaptationSuspend>},
      {CISP_CMD_CH_ALS_RESUME, kNoPayload, ToFilter<AdaptationResume>},
      {CISP_CMD_CH_LSC_MODULATION_ENABLE_SET, kByte, ToFilter<ModulationEnableSet>},
      {CISP_CMD_CH_LSC_MODULATION_SUSPEND_SET, kByte, ToFilter<ModulationSuspendSet>},
  };
  return RunCommand(kCommands, *this, command);
}
