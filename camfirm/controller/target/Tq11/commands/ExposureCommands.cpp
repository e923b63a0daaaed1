// The ratio between the exposures of a pair's cameras.

#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/Algorithm/FingerOcclusionDetection/FOD.h"
#include "camfirm/filters/IC/IcProperties.h"

namespace {

// The module's own calibration replaces the host's ratio if they agree within 15%.
float CalibratedRatio(const sDSCChannelInfo& info, float nominal) {
  sCICHwInfo hardware;
  // If the module's information can't be read or holds no ratio, the host's value stands.
  if (info.capture->HwInfoGet(info.channel, &hardware, false) != 0 || !hardware.hasExposureRatio) return nominal;
  // The ratio may be stored either way round, so one below 1 is inverted: 0.25 becomes 4.
  const float stored = hardware.exposureRatio, calibrated = stored > 0 && stored < 1 ? 1 / stored : stored;
  // For a nominal ratio of 4, a calibrated 4.4 gives 1.1 and is used, while 5 gives 1.25 and is
  // rejected.
  const double agreement = Quotient<double>(calibrated, nominal);
  return agreement > 0.85 && agreement < 1.15 ? calibrated : nominal;
}

}  // namespace

// Being nested, the handlers can reach the controller's private members.
struct CDSControllerTq11::ExposureHandlers {
  static int MasterSlaveRatioSet(CDSControllerTq11& controller, CmdContext& command) {
    const sDSCChannelInfo& info = command.info;
    // The host's number has eight fractional bits: 0x480 means 4.5.
    const float nominal = FixedToFloat<8>(command.Value<std::uint32_t>()), ratio = CalibratedRatio(info, nominal);
    // The half rounds to the nearest step, so 4.4 becomes 1126. Capture and auto exposure get this
    // fixed-point form, the others the float.
    const auto fixed = Saturate<std::uint32_t>(ratio * 256 + 0.5f);
    info.capture->PropertyWrite(info.channel, PAIR_PROPERTY_EXPOSURE_RATIO, fixed);
    // Only this result goes into the command's answer.
    const int result = info.ae->PropertyWrite(info.channel, AE_PROPERTY_EXPOSURE_SCALE, fixed, kForEver);
    if (controller.algoControl_) controller.algoControl_->AEMasterSlaveRatioSet(info.channel, ratio);
    if (FOD* detector = controller.flow_->FODGet()) detector->SetSyncExposureRatio(ratio);
    return dsc::Traced(controller, command, result, "[%s] CH = 0x%x   AE M/S ratio [%6.4f]->[%6.4f] %s\n",
                       static_cast<double>(nominal), static_cast<double>(ratio));
  }
};

CmdResult CDSControllerTq11::ExposureCommands(CmdContext& command) {
  static constexpr CmdRow<CDSControllerTq11> kCommands[] = {
      {CISP_CMD_CH_AE_MS_RATIO_SET, kPayloadOf<std::uint32_t>, ExposureHandlers::MasterSlaveRatioSet},
  };
  return RunCommand(kCommands, *this, command);
}
