#include "camfirm/drivers/SENSOR/IMX257/CImageSensorIMX257.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX257/RegisterLists.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace SensorFamily;

namespace {

constexpr std::uint16_t kAuxWindow = 0x6180;
constexpr std::size_t kMaxAuxBytes = 16;
enum Receiver : std::uint32_t { kCapabilities = 0, kRateAndLanes = 0x100, kTrainingPattern = 0x102 };

constexpr sCImageSensorConfig ModeRecord(std::uint16_t width, std::uint16_t height) {
  return {.sensorId = 0x257,
          .outputWidth = width,
          .outputHeight = height,
          .maxFrameRate = 1536,
          .minFrameRate = 256,
          .lineLength = 840,
          .frameLength = 2800,
          .pixelClock = 14'112'000,
          .blackLevel = 16,
          .ifParamA = 3,
          .linkWord = 18};
}
constexpr sCImageSensorConfig kModes[] = {ModeRecord(1920, 1080), ModeRecord(4032, 3024)};

// By videoMode_e.
constexpr struct VideoDimension {
  std::uint16_t width, height;
  std::uint32_t line, frame;
} kVideoDimensions[] = {{640, 480, 13440, 1460},
                        {4032, 3024, 64512, 6048},
                        {3264, 2448, 39168, 2548},
                        {2752, 1936, 65535, 6132},
                        {1920, 1080, 65535, 1620}};

constexpr Model kModel = {.id = 0x257,
                          .address = 0x10,
                          .logSource = "drivers/SENSOR/IMX257/CImageSensorIMX257",
                          .modes = {kModes, 1},  // The second is not offered.
                          .nvmBytes = 2048,
                          .probePower = ProbePower::kNone,
                          .info = {.busSpeed = 400'000, .sensorKind = 1, .widthRegister = 0, .modeRegister = 0x0180}};

constexpr std::uint8_t ByteOf(std::uint32_t value, int index) { return static_cast<std::uint8_t>(value >> 8 * index); }

}  // namespace

CImageSensor* CImageSensorIMX257::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  auto* driver = Probe<CImageSensorIMX257>(kModel, bus, name, parent, deviceData, channel,
                                           [](std::uint16_t identity) { return (identity & 0x0FFF) == kModel.id; });
  if (driver) CLogger::Print("CImageSensorIMX257:is attached successfully.\n");
  return driver;
}

CImageSensorIMX257::CImageSensorIMX257(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorFamily(name, parent, bus, deviceData, fake, kModel) {
  CLogger::Print("CImageSensorIMX257:start of constructor.\n");
  totalH_ = 3760;
  totalV_ = 2905;
  hdrRatioRequested_ = hdrRatioApplied_ = 2 * kUnity;
  CLogger::Print("CImageSensorIMX257:end of constructor.\n");
}

const sCImageSensorConfig* CImageSensorIMX257::ConfigGet(std::uint64_t config) const {
  CLogger::Print("CImageSensorIMX257::config get %zu \n", config);
  return kModes;
}

int CImageSensorIMX257::Reset() {
  sending_ = false;
  return 0;
}

int CImageSensorIMX257::StreamingStart() {
  sending_ = true;
  RegOneByteUpdate(kModeSelect, 1);
  return 0;
}

int CImageSensorIMX257::StreamingStop() {
  RegOneByteUpdate(kModeSelect, 0);
  sending_ = false;
  return 0;
}

int CImageSensorIMX257::TestPatternSet(std::uint32_t, bool) { return bus_->TriggerNow(); }

void CImageSensorIMX257::BytesWrite(std::span<const sSensorRegister> list) {
  for (const sSensorRegister& pair : list) RegistersUpdate({pair});
}

bool CImageSensorIMX257::AuxBegin(std::uint32_t address, std::size_t length, std::uint8_t command) {
  if (length == 0 || length > kMaxAuxBytes) return false;
  CLogger::Print("    ->imx257v_is_aux_ready end\n");
  const std::uint32_t ready = RegisterRead(kAuxWindow + Aux::kReady, 1);
  CLogger::Print("    <-imx257v_is_aux_ready end with %d\n", ready);
  if (!ready) {
    CLogger::Print("imx257v: aux is not ready!\n");
    return false;
  }
  RegOneByteUpdate(kAuxWindow + Aux::kAddress, ByteOf(address, 2) & 0x0F);
  RegOneByteUpdate(kAuxWindow + Aux::kAddress + 1, ByteOf(address, 1));
  RegOneByteUpdate(kAuxWindow + Aux::kAddress + 2, ByteOf(address, 0));
  RegOneByteUpdate(kAuxWindow + Aux::kCommand, static_cast<std::uint8_t>(command | (length - 1)));
  return true;
}

// A transfer that never ends has a status of zeros.
CImageSensorIMX257::AuxStatus CImageSensorIMX257::AuxFinish() {
  constexpr int kPolls = 1001;
  const char* const kLogSource = model_.logSource;
  for (int poll = 0; poll < kPolls; ++poll) {
    if (RegisterRead(kAuxWindow + Aux::kReady, 1) != 0) return RegistersAs<AuxStatus>(kAuxWindow + Aux::kStatus);
  }
  if (LogsErrors()) FFW_ERROR("LPDP:AUX ready status stuck! \n");
  return {};
}

int CImageSensorIMX257::imx257v_aux_read(std::uint32_t address, std::span<std::uint8_t> buffer) {
  CLogger::Print("    ->imx257v_aux_read end\n");
  if (!AuxBegin(address, buffer.size(), Aux::kStart)) return kFailed;
  const AuxStatus status = AuxFinish();
  CLogger::Print("imx257v: val1[0] = 0x%02x.\n", status[0]);
  if (status[0] != Aux::kAcknowledged) {
    CLogger::Print(
        "imx257v: AUX read starting at dpcd address 0x%05x failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, "
        "0x%02x.\n",
        address, status[0], status[1], status[2]);
    return kFailed;
  }
  for (std::uint16_t i = 0; i < buffer.size(); ++i) RegistersRead(kAuxWindow + Aux::kData + i, &buffer[i], 1);
  CLogger::Print("    <-imx257v_aux_read end\n");
  return 0;
}

int CImageSensorIMX257::imx257v_aux_write(std::uint32_t address, std::span<const std::uint8_t> data) {
  if (!AuxBegin(address, data.size(), Aux::kWrite)) return kFailed;
  for (std::uint16_t i = 0; i < data.size(); ++i) RegOneByteUpdate(kAuxWindow + Aux::kData + i, data[i]);
  RegOneByteUpdate(kAuxWindow + Aux::kCommand,
                   static_cast<std::uint8_t>(Aux::kStart | Aux::kWrite | (data.size() - 1)));
  const AuxStatus status = AuxFinish();
  if (status[0] == Aux::kAcknowledged) return 0;
  CLogger::Print(
      "imx257v: AUX write %d bytes to dpcd address 0x%05x failed, status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n",
      static_cast<int>(data.size()), address, status[0], status[1], status[2]);
  return kFailed;
}

void CImageSensorIMX257::imx257v_aux_read_link_training_status(bool verbose) {
  std::uint8_t status[6] = {};
  if (imx257v_aux_read(Aux::kReceiverLaneStatus, status) != 0) {
    CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", Aux::kReceiverLaneStatus);
  } else if (verbose) {
    CLogger::Print("Reading rx dpcd at addr(0x%05x):\t", Aux::kReceiverLaneStatus);
    for (const std::uint8_t byte : status) CLogger::Print("0x%02x \n", byte);
  }
}

// The receiver is told the pattern and each lane's drive, and then the four lanes send it.
void CImageSensorIMX257::imx257v_setup_test_pattern(TrainingPattern pattern) {
  const std::uint16_t lane = pattern & 0x0F;
  const std::uint8_t drive = pattern == kEqualisation;
  const std::uint8_t request[] = {pattern, drive, drive, drive, drive};
  const sSensorRegister lanes[] = {{0x5543, lane}, {0x5553, lane}, {0x5563, lane}, {0x5573, lane}};
  CLogger::Print("    ->imx257v_setup_test_pattern:\n");
  CLogger::Print("imx257v: setup test pattern 0x%02x\n", pattern);
  if (pattern != kTrainingOff) {
    imx257v_aux_write(kTrainingPattern, request);
    RegistersUpdate({{0x5509, 0}, {0x5508, 0x0F}});
    BytesWrite(lanes);
    RegistersUpdate({{0x5544, 1}, {0x5703, 0}});
    imx257v_aux_read_link_training_status(true);
  } else {
    RegOneByteUpdate(0x5307, 1);
    BytesWrite(lanes);
    RegistersUpdate({{0x5508, 0}, {0x5544, 1}});
    imx257v_aux_write(kTrainingPattern, {request, 1});
    imx257v_aux_read_link_training_status(true);
    RegistersUpdate({{0x61A0, 1}, {0x5A17, 0x80}});
  }
  CLogger::Print("    <-imx257v_setup_test_pattern end\n");
}

void CImageSensorIMX257::imx257v_setup_video_dimension(videoMode_e mode) {
  const auto& [width, height, line, frame] = kVideoDimensions[mode];
  CLogger::Print(" imx257v_setup_video_dimension:\n");
  CLogger::Print(" H:%d V:%d  L:%d  F:%d \n ", width, height, line, frame);
  RegistersUpdate({{0x5430, ByteOf(height, 1)},
                   {0x5431, ByteOf(height, 0)},
                   {0x5432, ByteOf(width, 1)},
                   {0x5433, ByteOf(width, 0)}});
  RegistersUpdate({{0x016A, 0xFC}, {0x016B, 0x00}});
  RegistersUpdate({{0x0165, ByteOf(frame, 2)}, {0x0166, ByteOf(frame, 1)}, {0x0167, ByteOf(frame, 0)}});
  imx257v_set_frame_timing_0();
  CLogger::Print(" imx257v_setup_video_dimension end\n");
}

void CImageSensorIMX257::imx257v_set_frame_timing_0() {
  CLogger::Print("    ->imx257v_set_frame_timing_0:\n");
  BytesWrite(IMX257::kFrameTiming);
  CLogger::Print("    <-imx257v_set_frame_timing_0 end\n");
}

void CImageSensorIMX257::imx257v_main_link_setup_sensor_streaming() {
  CLogger::Print("    ->imx257v_main_link_setup_sensor_streaming:\n");
  BytesWrite(IMX257::kSensorStreaming);
  CLogger::Print("    <-imx257v_main_link_setup_sensor_streaming end\n");
}

void CImageSensorIMX257::imx257v_setup_link_rate() {
  static constexpr std::uint8_t kTwoSlowLanes[] = {0x06, 0x82};  // 1.62 Gbit/s each, with enhanced framing
  CLogger::Print("    ->imx257v_setup_link_rate:\n");
  imx257v_aux_write(kRateAndLanes, kTwoSlowLanes);
  imx257v_aux_read_link_training_status(true);
  CLogger::Print("    <-imx257v_setup_link_rate end\n");
}

// The transmitter's program is not part of this firmware. Its image is a single word of zeros.
void CImageSensorIMX257::FWUpgrade() {
  constexpr std::uint16_t kVersion = 0x61C0, kUpdateReady = 0x5A33, kInstruction = 0x7100;
  constexpr std::uint8_t kUnread = 0x0A;
  static constexpr std::uint32_t kProgram[] = {0};
  ISP_delay(0, 3);
  std::uint8_t version[4];
  for (std::uint16_t i = 0; i < sizeof version; ++i) {
    if (RegistersRead(kVersion + i, &version[i], 1) != BUS_OK) version[i] = kUnread;
  }
  CLogger::Print("imx257v: updating sensor fw: %lu words\n", std::size(kProgram));
  CLogger::Print("imx257v: current fw version: %02x-%02x-%02x-%02x\n", version[0], version[1], version[2], version[3]);
  CLogger::Print("imx257v: polling for fw update ready ... \n");
  int pollsLeft = 10'000;
  while (pollsLeft > 0 && !(RegisterRead(kUpdateReady, 1) & 1)) --pollsLeft;
  CLogger::Print(pollsLeft > 0 ? " ready!\n" : " error!\n");

  RegistersUpdate({{0x7000, 0}, {0x7001, 1}, {0x7002, 0}});
  CLogger::Print("imx257v: updating Instruction RAM ...\n");
  RegOneByteUpdate(0x7003, 0);
  for (const std::uint32_t word : kProgram) {
    CLogger::Print(".");
    for (std::uint16_t i = 0; i < sizeof word; ++i) RegOneByteUpdate(kInstruction + i, ByteOf(word, 3 - i));
  }
}

void CImageSensorIMX257::CapabilitiesPrint() {
  std::uint8_t capabilities[12] = {};
  if (imx257v_aux_read(kCapabilities, capabilities) != 0) {
    CLogger::Print("*****imx257v: Failed in reading dpcd at addr: 0x%05x ", kCapabilities);
    return;
  }
  CLogger::Print("*****imx257v: Succeeded in reading dpcd %d bytes at addr 0x%05x:\t", int{sizeof capabilities},
                 kCapabilities);
  for (const std::uint8_t byte : capabilities) CLogger::Print("0x%x \n", byte);
}

int CImageSensorIMX257::FullLinkTraining() {
  ISP_delay(0, 100);
  RegistersUpdate({{0x6000, 0}, {0x6010, 0}, {0x9E10, 1}});
  FWUpgrade();
  BytesWrite(IMX257::kTransmitterSetup);
  imx257v_setup_video_dimension(VIDEO_1920x1080);
  imx257v_main_link_setup_sensor_streaming();
  BytesWrite(IMX257::kMainLinkSetup);
  CapabilitiesPrint();
  imx257v_setup_link_rate();
  for (const TrainingPattern pattern : {kClockRecovery, kEqualisation, kTrainingOff})
    imx257v_setup_test_pattern(pattern);
  return 0;
}
