// Reads the crops of the back-end scalers.

#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

// Tells the host the crop of one scaler output together with the sensor rectangle it lies in. Both
// come from the channel's stored state, so no filter is asked. The table in CropCommands binds
// each command to an instance of one template, which differs only in the output it reads.
struct sCIspCmdChCropGet {
  sCIspControllerCmdHdrCh header;
  sCIspRect crop;
  sCIspRect sensor;
};
// The header's 12 bytes and one 16-byte rectangle put sensor at 28, and the second rectangle ends
// the record at 44.
static_assert(offsetof(sCIspCmdChCropGet, sensor) == 28 && sizeof(sCIspCmdChCropGet) == 44);

}  // namespace

struct CDSControllerBase::CropHandlers {
  template <eBackEndOutput output>
  static int Get(CDSControllerBase& c, CmdContext& command) {
    const sBTRect &crop = command.info.output[output].crop, &sensor = command.info.configuration.sensor;
    command.Write(sCIspCmdChCropGet{command.Read<sCIspControllerCmdHdrCh>(), crop, sensor});
    c.Print("[%s] CH = 0x%x   CROP <- [%d, %d][%d, %d] within [%d, %d][%d, %d]\n", c.Name(), command.ChannelWord(),
            crop.x, crop.y, crop.width, crop.height, sensor.x, sensor.y, sensor.width, sensor.height);
    return 0;
  }
};

CmdResult CDSControllerBase::CropCommands(CmdContext& command) {
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_CROP_GET, sizeof(sCIspCmdChCropGet), CropHandlers::Get<OUTPUT_MAIN>},
      {CISP_CMD_CH_CROP_SCL1_GET, sizeof(sCIspCmdChCropGet), CropHandlers::Get<OUTPUT_SCL1>},
  };
  return RunCommand(kCommands, *this, command);
}
