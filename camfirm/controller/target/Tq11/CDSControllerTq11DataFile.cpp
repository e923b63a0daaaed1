// Hands the host's calibration and script files to their readers.

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"
#include "camfirm/ffw64_rtxc/board/CachedView.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/filters/PDE/CPDEProc.h"
#include "camfirm/protocol/DataFile.h"

namespace {

struct sProjectorModuleFile {
  std::uint16_t calibratedCurrent;
  char serialNumber[18];
};
static_assert(sizeof(sProjectorModuleFile) == 20);

struct sFloodIlluminatorHeader {
  std::uint8_t reserved[60];
  std::uint32_t parameterBytes;  // The parameters follow.
};
static_assert(sizeof(sFloodIlluminatorHeader) == 64);

// The parts of the depth calibration that describe the front RGB camera.
struct sDepthCalibrationCamera {
  static constexpr std::uint32_t kOffset = 4288;

  double pixelSize;
  double focalLength;
  double principalPointX;
  double principalPointY;
};
struct sDepthCalibrationSize {
  static constexpr std::uint32_t kOffset = 8544;

  std::uint16_t width;
  std::uint16_t height;
};
static_assert(sizeof(sDepthCalibrationCamera) == 32);

int ProjectorModuleLoad(const CDSControllerBase& c, const sDSCChannelInfo& info, const CHostBytes& file) {
  if (!file.Holds(sizeof(sProjectorModuleFile))) return kFailed;
  const auto module = file.Get<sProjectorModuleFile>(0);
  const auto channel = static_cast<unsigned>(info.channel);
  int result = info.capture->ProjectorSerialNumSet(channel, 0, module.serialNumber, sizeof module.serialNumber);
  c.Print("[%s] CH = 0x%x DataFile Vastrel SN %u %s\n", c.Name(), channel, unsigned{sizeof module.serialNumber},
          ResultText(result));
  if (result != 0) return result;
  const std::uint32_t currents[5] = {0, 0, module.calibratedCurrent};
  result = info.capture->ProjectorCalCurrentSet(channel, currents);
  c.Print("[%s] CH = 0x%x DataFile Calibrated Current[2] %u %s\n", c.Name(), channel, currents[2], ResultText(result));
  return result;
}

int FloodIlluminatorLoad(const CDSControllerBase& c, const sDSCChannelInfo& info, const CHostBytes& file) {
  const std::uint32_t bytes = file.Get<sFloodIlluminatorHeader>(0).parameterBytes;
  const auto* parameters = static_cast<const std::uint8_t*>(file.At(sizeof(sFloodIlluminatorHeader), bytes));
  const int result = parameters ? info.capture->ZemraParamsSet(info.channel, parameters, bytes) : kFailed;
  c.Print("[%s] CH = 0x%x DataFile Calibrated Params %s\n", c.Name(), static_cast<unsigned>(info.channel),
          ResultText(result));
  return result;
}

int CameraCalibrationLoad(const sDSCChannelInfo& camera, const CHostBytes& file) {
  if (!file.At(sDepthCalibrationSize::kOffset, sizeof(sDepthCalibrationSize))) return kFailed;
  const auto model = file.Get<sDepthCalibrationCamera>(sDepthCalibrationCamera::kOffset);
  const auto size = file.Get<sDepthCalibrationSize>(sDepthCalibrationSize::kOffset);
  const sCameraCalibrationData calibration = {model.focalLength,
                                              model.principalPointX,
                                              model.principalPointY,
                                              size.width,
                                              size.height,
                                              static_cast<float>(model.pixelSize),
                                              1};
  return camera.capture->CameraCalibrationDataSet(camera.channel, &calibration);
}

}  // namespace

int CDSControllerTq11::ProcessDataFile(sDSCChannelInfo& info, const sCIspCmdChDataFileLoad& load) {
  const std::uint64_t channel = info.channel;
  Print("[%s] CH = 0x%x  Data File Load [%d %d] %x\n", Name(), static_cast<unsigned>(channel),
        static_cast<int>(load.type), static_cast<int>(load.size), load.address);
  if (!InSharedWindow(load.address, load.size)) return kFailed;
  // An earlier file may have been at the same address. The readers below use the cached view, too.
  CachedViewForget(reinterpret_cast<const void*>(std::uintptr_t{load.address}), load.size);
  const CHostBytes file(reinterpret_cast<void*>(BSP_SHARED_CACHED_VIRTUAL_VP(load.address)), load.size);

  if (load.type >= DATA_FILE_DEPTH_REFERENCE_FIRST && load.type <= DATA_FILE_DEPTH_REFERENCE_LAST)
    return depth_ ? depth_->TolvinSetRef(&load) : kFailed;
  const bool extendsScript =
      load.type >= DATA_FILE_LENS_SCRIPT_PART_FIRST && load.type <= DATA_FILE_LENS_SCRIPT_PART_LAST;
  if (extendsScript || load.type == DATA_FILE_LENS_SCRIPT)
    return lensController_ ? lensController_->AFTestScriptSet(channel, load.address, load.size, extendsScript) : 0;
  if (load.type >= DATA_FILE_OBSOLETE_FIRST && load.type <= DATA_FILE_OBSOLETE_LAST) return 0;

  switch (load.type) {
    case DATA_FILE_SECURE_BOOT:
      return info.capture->SensorSecureBootSequenceSet(channel, load.address, load.size);
    case DATA_FILE_PROJECTOR_MODULE:
      return ProjectorModuleLoad(*this, info, file);
    case DATA_FILE_FLOOD_ILLUMINATOR:
      return FloodIlluminatorLoad(*this, info, file);
    case DATA_FILE_PROJECTOR_SCRIPT:
      return info.capture->ProjectorScriptSet(channel, load.address, load.size);
    case DATA_FILE_KEPT:
      Extension(info).dataFile = {load.address, load.size};
      return 0;
    case DATA_FILE_SPOT_DATABASE:
      return depth_ ? depth_->TolvinSetSpotDB(&load) : kFailed;
    case DATA_FILE_DEPTH_CALIBRATION: {
      const int result = depth_ ? depth_->TolvinSetCalib(&load) : kFailed;
      return channels_ > CIMAGEFLOW_FCAM_RGB ? result | CameraCalibrationLoad(Channel(CIMAGEFLOW_FCAM_RGB), file)
                                             : result;
    }
  }
  return kFailed;
}
