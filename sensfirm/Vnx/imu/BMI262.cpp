#include "sensfirm/Vnx/imu/BMI262.h"

#include "sensfirm/Vnx/board/SensorWiring.h"
#include "sensfirm/Vnx/bus/SPISCMController.h"
#include "sensfirm/Vnx/imu/BMI262Registers.h"
#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_quarnreport.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_gpio.h"

namespace reg = BMI262Register;

namespace {

constexpr char kSource[] = "BMI262";
constexpr std::uint32_t kScore = 110;
constexpr std::uint8_t kManufacturerId = 0xe4;
constexpr std::uint32_t kBusHz = 8'000'000;
constexpr std::uint32_t kWakeTime = 10;  // ms

}  // namespace

BMI262::BMI262(SCMController* bus, ComboAccel* accel, ComboGyro* gyro)
    : VorteAccelGyroCombo(accel, gyro),
      device_(bus, sequences_, {.writeMask = 0x7f, .readBits = 0x80}),
      bus_(bus),
      fields_{{reg::kAccelRange, 0x03, 0}, {reg::kGyroRange, 0x03, 8}, {reg::kBandwidth, 0x17, 3}} {
  const SensorWiring::SpiSensor& wiring = SensorWiring::kInertialUnit;
  sequences_[0].init(wiring.chipSelect, wiring.commandSequence, nullptr, 0, &device_);
  sequences_[1].init(wiring.chipSelect, wiring.streamingSequence, &_mvk_gpio, wiring.dataPin, &device_);
}

void BMI262::connect() {
  MVK_scm_channel channel = SPISCMController::kDefaultChannel;
  channel.spi_clock_divisor = kBusHz;
  channel.spi_word_width = 8;
  for (const std::uint32_t index : {QuarnSMBDevice::kCommands, QuarnSMBDevice::kStreaming})
    device_.configureSequence(index, &channel);
}

VnxStatus BMI262::probe(RunLoop*, std::uint32_t* score) {
  *score = kScore;
  connect();
  device_.startStreaming(1);
  Vnx_sleep_ms(kWakeTime);
  const VnxStatus status = identify();
  if (status != VNX_ST_OK) {
    Vnx_log(1, kSource, __LINE__, "%s::probe -- Probe error=%x, ID=0x%x", "BMI262", status, chip_);
    return VNX_ST_NO_DEVICE;
  }
  accel_->bind(this);
  gyro_->bind(this);
  accel_->record()->score = gyro_->record()->score = kScore;
  Vnx_log(1, kSource, __LINE__, "%s::probe -- Found device with ID: 0x%x, Manufacture ID: 0x%x, Revision ID: 0x%x",
          name(), chip_, kManufacturerId, revision_);
  return VNX_ST_OK;
}

VnxStatus BMI262::identify() {
  std::uint8_t manufacturer = 0;
  if (const VnxStatus status = readRegister(reg::kChip, &chip_, 1)) return status;
  if (const VnxStatus status = readRegister(reg::kManufacturer, &manufacturer, 1)) return status;
  if (const VnxStatus status = readRegister(reg::kRevision, &revision_, 1)) return status;
  const bool known = manufacturer == kManufacturerId && (chip_ == kBMI262 || chip_ == kBMI282);
  return known ? VNX_ST_OK : VNX_ST_NO_DEVICE;
}

VnxStatus BMI262::start(RunLoop* runLoop) {
  connect();
  bus_->attachBuffers(&sequences_[QuarnSMBDevice::kStreaming], program_, results_);
  Vnx_sleep_ms(kWakeTime);
  if (setUp() != VNX_ST_OK) return VNX_ST_ERROR;

  reader_.init([](void* driver, FunctionRunLoopEventSource*) { static_cast<BMI262*>(driver)->readFifo(); }, this);
  runLoop->addEventSource(&reader_);
  reader_.enable();
  for (PelkoSensor* sensor : {static_cast<PelkoSensor*>(accel_), static_cast<PelkoSensor*>(gyro_)}) {
    sensor->setSupportedIntervals(kIntervals);
    sensor->setNames(chip_, "Bosch", name(), "0");
  }
  accel_->applyDefaults();
  gyro_->applyDefaults();
  startStreaming();
  registerCounters();
  return VNX_ST_OK;
}

VnxStatus BMI262::setUp() {
  std::uint32_t range = 8;  // g
  const std::uint8_t watermark = watermark_ | reg::kFifoOn;
  if (const VnxStatus status = write(reg::kSetup17, 16)) return status;
  if (const VnxStatus status = write(reg::kBandwidth, fields_[kBandwidth].value)) return status;
  if (const VnxStatus status = set(kAccelRange, &range)) return status;
  if (const VnxStatus status = write(reg::kSetup26, 2)) return status;
  if (const VnxStatus status = write(reg::kGyroRange, fields_[kGyroRange].value)) return status;
  if (const VnxStatus status = write(reg::kSetup20, 7)) return status;
  return write(reg::kWatermark, watermark);
}

void BMI262::registerCounters() {
  const auto read = [](void* counter) { return *static_cast<const std::uint64_t*>(counter); };
  const auto add = [&](const char* tag, const char* name, std::uint64_t* counter) {
    MVK_quarnreporter reporter{MVK_long_tag(tag), "Murlix_BMI262", name, 0, 0, 1, 0};
    MVK_quarnreport_add_simple(&reporter, read, counter);
  };
  add("IMUMism", "Mismatch_ODR_Packet_Count", &mismatchedFrames_);
  add("IMUInval", "Invalid_Packet_Count", &invalidFrames_);
}
