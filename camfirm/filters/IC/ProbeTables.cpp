#include "camfirm/filters/IC/ProbeTables.h"

#include "camfirm/drivers/NVMParser/CNVStorageON24LS128_256.h"
#include "camfirm/drivers/SENSOR/IMX229/CImageSensorIMX229.h"
#include "camfirm/drivers/SENSOR/IMX257/CImageSensorIMX257.h"
#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"
#include "camfirm/drivers/SENSOR/IMX313/CImageSensorIMX313.h"
#include "camfirm/drivers/SENSOR/IMX314/CImageSensorIMX314.h"
#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353.h"
#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353T.h"
#include "camfirm/drivers/SENSOR/IMX354/CImageSensorIMX354.h"
#include "camfirm/drivers/SENSOR/IMX356/CImageSensorIMX356.h"
#include "camfirm/drivers/SENSOR/IMX403/CImageSensorIMX403.h"
#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414.h"
#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "camfirm/drivers/SENSOR/IMX514/CImageSensorIMX514.h"
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camfirm/drivers/SENSOR/OV7739/CImageSensorOV7739.h"
#include "camfirm/drivers/SENSOR/OV9762/CImageSensorOV9762.h"
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0.h"
#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"

namespace {

constexpr StorageProbe nvStorageArray[] = {CNVStorageON24LS128_256::IsAttached};

// Start-up clears the zero-filled data even on a warm restart, so these live among the initialised data.
[[gnu::section(".data")]] constinit DiscoveredRows discoveredRows[4] = {};

}  // namespace

SensorProbes SensorProbesGet(eSensorList list) {
  static constexpr SensorProbe kIMX414 = {CImageSensorIMX414::IsAttached, CSensorTuningParamIMX414::Create};
  static constexpr SensorProbe kIMX514 = {CImageSensorIMX514::IsAttached, CSensorTuningParamIMX514::Create};
  static constexpr SensorProbe kVD56G0 = {CImageSensorVD56G0::IsAttached, CSensorTuningParamVD56G0::Create};
  static constexpr SensorProbe kIMX590 = {CImageSensorIMX590::IsAttached, CSensorTuningParamIMX590::Create};
  static constexpr SensorProbe kOV9762 = {CImageSensorOV9762::IsAttached, CSensorTuningParamOV9762::Create};
  static constexpr SensorProbe kOV7736 = {CImageSensorOV7736::IsAttached, CSensorTuningParam::Create};
  static constexpr SensorProbe kOV7739 = {CImageSensorOV7739::IsAttached, CSensorTuningParam::Create};
  static constexpr SensorProbe kFront[] = {kIMX514, kIMX414}, kFrontOrVga[] = {kIMX514, kIMX414, kOV7736, kOV7739};
  static constexpr SensorProbe kInfrared[] = {kVD56G0}, kTimeOfFlight[] = {kIMX590}, kSmallFront[] = {kOV9762};
  static constexpr SensorProbe sensorArray[] = {
      {CImageSensorIMX405::IsAttached, CSensorTuningParamIMX405::Create},
      {CImageSensorIMX505::IsAttached, CSensorTuningParamIMX505::Create},
      {CImageSensorIMX403::IsAttached, CSensorTuningParamIMX403::Create},
      {CImageSensorIMX343::IsAttached, CSensorTuningParamIMX343::Create},
      // These three may have the same identity. The first two decline a chip that is not theirs.
      {CImageSensorIMX356::IsAttached, CSensorTuningParamIMX356::Create},
      {CImageSensorIMX353T::IsAttached, CSensorTuningParamIMX353::Create},
      {CImageSensorIMX353::IsAttached, CSensorTuningParamIMX353::Create},
      {CImageSensorIMX303::IsAttached, CSensorTuningParamIMX303::Create},
      {CImageSensorIMX313::IsAttached, CSensorTuningParamIMX313::Create},
      {CImageSensorIMX354::IsAttached, CSensorTuningParamIMX354::Create},
      {CImageSensorIMX314::IsAttached, CSensorTuningParamIMX314::Create},
      {CImageSensorIMX257::IsAttached, CSensorTuningParam::Create},
      {CImageSensorIMX229::IsAttached, CSensorTuningParamIMX229::Create},
      kIMX414,
      kIMX514,
      kVD56G0,
      kIMX590,
      kOV9762,
      kOV7736,
      kOV7739,
  };
  switch (list) {
    case eSensorList::sensorArray:
    case eSensorList::sensorArrayKopri_RCAM:
    case eSensorList::sensorArrayKopri_FCAM:
    case eSensorList::sensorArrayBelqo_RCAM:
    case eSensorList::sensorArrayZuvekWide:
    case eSensorList::sensorArrayZuvekSWide:
      return sensorArray;
    case eSensorList::sensorArraySelvo_CH2:
    case eSensorList::sensorArrayZuvekFront:
      return kFront;
    case eSensorList::sensorArraySelvo_CH3:
      return kInfrared;
    case eSensorList::sensorArrayParvo_CH2:
      return kFrontOrVga;
    case eSensorList::sensorArrayBelqo_FCAM:
      return kSmallFront;
    case eSensorList::sensorArrayTurvoMorrit:
      return kTimeOfFlight;
    default:
      return {};
  }
}

SensorProbes FakeSensorProbesGet() {
  static constexpr SensorProbe fakeSensorDetection[] = {
      {CImageSensorIMX303::IsFakeAttached, CSensorTuningParamIMX303::Create},
      {CImageSensorIMX314::IsFakeAttached, CSensorTuningParamIMX314::Create},
  };
  return fakeSensorDetection;
}

StorageProbes StorageProbesGet() { return nvStorageArray; }

DiscoveredRows& DiscoveredRowsOf(std::uint64_t channel) { return discoveredRows[channel]; }
