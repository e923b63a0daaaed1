// The statistics windows of white balance. The host gives them in thousandths of what the current output shows.

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"
#include "camfirm/filters/FESTAT/CFEStat.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

struct sCIspCmdVorteChAWBWindowParam {
  sCIspControllerCmdHdrCh header;
  std::uint32_t index;
  sCIspRectNormalized window;
};
static_assert(sizeof(sCIspCmdVorteChAWBWindowParam) == 24);

}  // namespace

struct CDSControllerTq8::WhiteBalanceWindowHandlers {
  static int Get(CDSControllerTq8& c, CmdContext& command) {
    if (!command.info.IsConfigured()) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return 0;
    }
    auto record = command.Read<sCIspCmdVorteChAWBWindowParam>();
    if (record.index >= sDSCStatistics::kMeteringWindows) return kFailed;
    sBTRect pixels;
    const int result = c.Extension(command.info).statistics->AWBWindowGet(record.index, &pixels);
    c.MeteringWindow2User(command.info, pixels, &record.window);
    command.Write(record);
    return result;
  }

  static int Set(CDSControllerTq8& c, CmdContext& command) {
    const auto record = command.Read<sCIspCmdVorteChAWBWindowParam>();
    if (const int result = MeteringWindowValidate(record.window); result != 0) {
      command.Auxiliary(AUXILIARY_WRONG_STATE);
      return result;
    }
    if (record.index >= sDSCStatistics::kMeteringWindows) return kFailed;
    sCIspRectNormalized& stored = command.info.statistics.whiteBalanceWindow[record.index] = record.window;
    if (!command.info.IsConfigured()) return 0;

    CFEStat& statistics = *c.Extension(command.info).statistics;
    if (stored.width == 0 || stored.height == 0) return statistics.AWBWindowEnable(record.index, false, kApplyNow);
    sBTRect pixels;
    c.StatWindowMap(command.info, stored, &pixels);
    int result = statistics.AWBWindowSet(record.index, &pixels, kApplyNow);
    if (result == 0)
      result = statistics.AWBWindowEnable(record.index, true, kApplyNow);
    else
      stored.width = stored.height = 0;
    c.Print("[%s] CH = 0x%x   AWB Window Set [#%d: %u, %u, %u, %u] %s\n", c.Name(), command.ChannelWord(), record.index,
            pixels.x, pixels.y, pixels.width, pixels.height, ResultText(result));
    return result;
  }
};

CmdResult CDSControllerTq8::WhiteBalanceWindowCommands(CmdContext& command) {
  static constexpr CmdRow<CDSControllerTq8> kCommands[] = {
      {CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_GET, sizeof(sCIspCmdVorteChAWBWindowParam), WhiteBalanceWindowHandlers::Get},
      {CISP_CMD_VORTE_CH_AWB_WINDOW_PARAM_SET, sizeof(sCIspCmdVorteChAWBWindowParam), WhiteBalanceWindowHandlers::Set},
  };
  return RunCommand(kCommands, *this, command);
}
