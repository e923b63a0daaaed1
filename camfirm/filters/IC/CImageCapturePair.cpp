/*
 * Builds the drivers and camera filters of a pair from the board's connectivity records, and
 * exchanges drivers later. Installation uses the same select methods as a later exchange: they
 * record the drivers in interfaces_, and attach them at once only if the camera exists.
 */
#include "camfirm/filters/IC/CImageCapturePair.h"

#include <utility>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CImageCaptureTq11Stub.h"
#include "camfirm/filters/IC/FrontEndUnits.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCapturePair";

constexpr int kCameraPriority = 60;
constexpr int kNone = -1;  // In a connectivity record.

}  // namespace

void CImageCapturePair::InstallDevices() {
  for (std::uint64_t index = 0; index < cameraCount_; ++index) CameraInstall(index);
}

void CImageCapturePair::CameraInstall(std::uint64_t index) {
  CSystemConfigurator& configurator = *CSystemConfigurator::instance;
  const std::uint64_t channel = baseChannel_ + index;
  const sConnectivity& board = *configurator.ConnectivitiesGet(channel);
  cameraInterface& drivers = interfaces_[index];
  // A camera without a sensor entry gets the dummy bus instead of an SMB one.
  drivers.bus = board.sensor == kNone ? configurator.DummyInstanceGet() : configurator.SMBInstanceGet(board.sensor);
  // An AUX entry takes precedence: the camera then uses LPDP, and its MIPI entry is not looked at.
  if (board.AUX != kNone)
    drivers.lpdp = configurator.LPDPInstanceGet();
  else
    SelectMIPIInterface(index, board.MIPI);
  SelectSifInterface(index, board.SIF);

  cameras_[index] = new CImageCaptureTq11Stub(CameraName(index, board), this, kCameraPriority, channel,
                                              static_cast<std::uint32_t>(board.SIF), this);
  FFW_ASSERT(cameras_[index] != nullptr);
  CameraInterfaceSelect(*cameras_[index], drivers);
  // Discovery comes last, after the camera has its drivers and the power hardware, if there is a
  // supply, is ready.
  if (CPowerSupply::instance) CPowerSupply::instance->WaitHWReady();
  cameras_[index]->SensorDiscover();
}

// A camera that exists already gets the new drivers, since the old ones are gone.
void CImageCapturePair::SelectSifInterface(std::uint64_t index, std::uint32_t sensorInterface) {
  cameraInterface& drivers = interfaces_[index];
  // Until the attachments below, an existing camera still points to the deleted driver, so its
  // stream must not be running. PropertyWrite refuses the change for a started camera.
  delete drivers.sensorInterface;
  drivers.sensorInterface = SensorInterfaceCreate(*this, sensorInterface, ChannelBank(baseChannel_ + index));
  // Both DMA drivers come from the sensor interface, so they must change with it. Without an
  // interface they become null, and that is attached too.
  drivers.dmaOut = drivers.sensorInterface ? drivers.sensorInterface->OutputDMAGet() : nullptr;
  drivers.thumbnailDma = drivers.sensorInterface ? drivers.sensorInterface->ThumbOutputDMAGet() : nullptr;
  if (CImageCaptureTq6* camera = Camera(index)) {
    camera->AttachDevice(DEVICE_SENSOR_INTERFACE, drivers.sensorInterface);
    camera->AttachDevice(DEVICE_DMA_OUT, drivers.dmaOut);
    camera->AttachDevice(DEVICE_THUMBNAIL_DMA, drivers.thumbnailDma);
  }
}

void CImageCapturePair::SelectMIPIInterface(std::uint64_t index, std::uint32_t receiver) {
  cameraInterface& drivers = interfaces_[index];
  delete drivers.mipi;
  drivers.mipi = MipiReceiverCreate(*this, receiver);
  if (CImageCaptureTq6* camera = Camera(index)) camera->AttachDevice(DEVICE_MIPI, drivers.mipi);
}

void CImageCapturePair::ChannelReset(std::uint64_t channel) {
  // The subtraction is unsigned: with a base of 2, channel 1 becomes 2^64 - 1. The test of the
  // pointer therefore has to cover channels below the base as well as those above the pair.
  if (CImageCaptureTq6* camera = Camera(channel - baseChannel_)) camera->ChannelReset();
}
