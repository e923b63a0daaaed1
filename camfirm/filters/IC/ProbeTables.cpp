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
#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "camfirm/service/SensorTuning/CSensorTuningParamModel.h"

namespace {

constexpr StorageProbe nvStorageArray[] = {CNVStorageON24LS128_256::IsAttached};

// Start-up clears the zero-filled data even on a warm restart, so these live among the initialised data.
[[gnu::section(".data")]] constinit DiscoveredRows discoveredRows[4] = {};

}  // namespace

// UNBUILT: the secure, time-of-flight and auxiliary sensors, and their lists.
SensorProbes SensorProbesGet(eSensorList list) {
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
  };
  switch (list) {
    case eSensorList::sensorArray:
    case eSensorList::sensorArrayKopri_RCAM:
    case eSensorList::sensorArrayKopri_FCAM:
    case eSensorList::sensorArrayBelqo_RCAM:
    case eSensorList::sensorArrayBelqo_FCAM:
    case eSensorList::sensorArrayZuvekWide:
    case eSensorList::sensorArrayZuvekSWide:
      return sensorArray;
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
