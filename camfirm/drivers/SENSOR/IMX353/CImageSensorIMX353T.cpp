#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353T.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/SENSOR/IMX343/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"

using namespace SensorFamily;

namespace {

constexpr auto kModes = [] {
  using Mode = sCImageSensorConfig;
  auto modes = IMX343::kModes198;
  ColumnFill(modes, &Mode::sensorId, 0x353);
  ColumnSet(modes, &Mode::maxFrameRate, {3837, 3837, 3837, 15408, 7680, 7680, 7677, 15362, 15362});
  ColumnSet(modes, &Mode::minFrameRate, {256, 256, 256, 512, 512, 512, 256, 512, 512});
  ColumnSet(modes, &Mode::lineLength, {16512, 16512, 16512, 8864, 10368, 9984, 16512, 9984, 8864});
  ColumnSet(modes, &Mode::ifParamB, {0, 0, 0, 0});
  return modes;
}();

constexpr CImageSensorIMX343::Chip kChip = {
    .model = CImageSensorIMX353::ModelOf(0x353, "drivers/SENSOR/IMX353/CImageSensorIMX353T", kModes),
    .modes198 = kModes,
    .firstRevisionModes = kModes,
    .windows = IMX343::kWindows,
    .focusPixels = PDAF::ZVJ_IMX353_2x1HHC};

}  // namespace

CImageSensor* CImageSensorIMX353T::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                              const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                              std::uint64_t channel) {
  return Probe<CImageSensorIMX353T>(kChip.model, bus, name, parent, deviceData, channel, [](std::uint16_t identity) {
    return identity == kChip.model.id && ThisBoard().hasOneLaneTele;
  });
}

CImageSensorIMX353T::CImageSensorIMX353T(const char* name, CObject* parent, CSMBusController* bus,
                                         const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX353(name, parent, bus, deviceData, fake, kChip) {
  hdrRatioRequested_ = hdrRatioApplied_ = 8 * kUnity;
  thumbnailDecimation_[0] = 16;
  thumbnailDecimation_[1] = 12;
  linkUpdate_ = linkSleeps_ = 1;
}

int CImageSensorIMX353T::InitSettingsSet(std::uint32_t regListIndex) {
  constexpr std::uint8_t kOneLane = 0x81;
  CImageSensorIMX353::InitSettingsSet(regListIndex);
  if (!ThisBoard().hasOneLaneTele || regListIndex >= kModes.size()) return 0;
  RegOneWordUpdate(kLineLength, static_cast<std::uint16_t>(kClocksPerPixel * kModes[regListIndex].lineLength));
  RegOneByteUpdate(kLinkLanes, kOneLane);
  return 0;
}
