// The module's lens-shading calibrations, for ambient light and for the flash.

#include <algorithm>
#include <cstring>
#include <memory>

#include "camfirm/bases/LensShadingCommands.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/Algorithm/3A/CLSC.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

template <typename Record>
struct Copy : ffwAllocated {
  Record record;
};

// The host can change its record at any time, so it is a copy that is checked. Returns null for a record that is
// shorter than its grids need.
template <typename Record>
std::unique_ptr<Copy<Record>> CheckedCopy(const CmdContext& command) {
  std::unique_ptr<Copy<Record>> copy(new Copy<Record>);
  const std::size_t bytes = std::min<std::size_t>(command.Length(), sizeof(Record));
  if (copy) std::memcpy(static_cast<void*>(&copy->record), command.At(0, bytes), bytes);
  return copy && copy->record.FitsIn(bytes) ? std::move(copy) : nullptr;
}

}  // namespace

struct CDSControllerTq8::CalibrationHandlers {
  static int ShadingSet(CDSControllerTq8& c, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    const auto copy = CheckedCopy<sCIspCmdVorteChLSCConfigure>(command);
    if (!copy || !info.lsc) return kFailed;
    info.lsc->LSParamsFullImageSet(&copy->record);
    info.lensShading.configured = true;
    return c.bayerProc_->LsParamsFullImageSet(info.channel, &copy->record);
  }

  static int FlashShadingSet(CDSControllerTq8& c, CmdContext& command) {
    const auto copy = CheckedCopy<sCIspCmdVorteChFlashLSCConfigure>(command);
    return copy ? c.bayerProc_->FlashLsParamsFullImageSet(command.info.channel, &copy->record) : kFailed;
  }
};

CmdResult CDSControllerTq8::CalibrationCommands(CmdContext& command) {
  using H = CalibrationHandlers;
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_CH_COLOR_LSC_TABLE_SET, sizeof(sLSCalibrationHead), H::ShadingSet},
      {CISP_CMD_VORTE_CH_FLASH_LSC_TABLE_SET, sizeof(sLSCalibrationHead), H::FlashShadingSet},
  };
  return RunCommandIf(IsReady(command.info), kCommands, *this, command);
}
