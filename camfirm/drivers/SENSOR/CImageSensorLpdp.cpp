#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

enum Stream : std::uint32_t { kImageStream, kThumbnailStream, kSecondThumbnailStream };

// A black level of the second image.
struct SignAndValue {
  operator int() const { return negative ? value - 0x1'0000 : value; }

  Nvm::U8 negative;
  Nvm::BeU16 value;
};

}  // namespace

CImageSensorLpdp::CImageSensorLpdp(const char* name, CObject* parent, CSMBusController* bus,
                                   const sSensorModuleDeviceData* deviceData, bool fake, const Model& model,
                                   const Link& link)
    : CImageSensorFamily(name, parent, bus, deviceData, fake, model), link_(link) {
  streamInfo_ = {{{}, {.kind = 11}, {.kind = 15}, {}}};
}

int CImageSensorLpdp::LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out) {
  enum : std::uint16_t { kAddress = 0, kCommand = 3, kStatus = 4, kReady = 8, kData = 0x10 };
  constexpr std::uint8_t kReadCommand = 0x80, kAcknowledged = 1, kMaxLength = 15;
  const char* const kLogSource = model_.logSource;
  const std::uint16_t window = link_.auxWindow;

  if (RegisterRead(window + kReady, 1) == 0) {
    if (LogsErrors()) FFW_ERROR("LPDP:AUX channel is not ready for aux read! \n");
    return kFailed;
  }
  RegOneByteUpdate(window + kAddress, address >> 16 & 0x0F);
  RegOneByteUpdate(window + kAddress + 1, address >> 8 & 0xFF);
  RegOneByteUpdate(window + kAddress + 2, address & 0xFF);
  RegOneByteUpdate(window + kCommand, kReadCommand | ((length - 1) & 0x0F));
  bool ready = false;
  for (int poll = 0; poll < link_.auxPolls && !ready; ++poll) {
    ready = RegisterRead(window + kReady, 1) != 0;
    if (link_.auxPollWaits) KS_delay(0, 1);
  }
  if (!ready && LogsErrors()) FFW_ERROR("LPDP:AUX ready status stuck! \n");

  std::uint8_t status[3] = {};
  RegistersRead(window + kStatus, status, sizeof status);
  if (status[0] != kAcknowledged) {
    CLogger::Print("::LPDPAuxRead2: 0x%05x failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n", address,
                   status[0], status[1], status[2]);
    return kFailed;
  }
  if (length <= kMaxLength) RegistersRead(window + kData, out, length);
  return 0;
}

std::uint16_t CImageSensorLpdp::BoardDriveLevel() const {
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel_);
  return wiring ? static_cast<std::uint16_t>(wiring->lpdpOutputLevel) : 0;
}

int CImageSensorLpdp::SensorHsOutputLevelSet(std::uint16_t millivolts) {
  constexpr std::uint16_t kDefault = 0xFFFF, kStep = 25;
  if (millivolts == kDefault) {
    millivolts = DefaultDriveLevel();
    CLogger::Print("LPDP output level == 0xFFFF: using default: %d mV.\n", millivolts);
  } else if (!IsDriveLevel(millivolts) || millivolts % kStep != 0) {
    CLogger::Print("ERROR: LPDP Illegal Set Output Level: %d mV\n", millivolts);
    return 1;
  }
  driveLevel_ = millivolts;
  return 0;
}

void CImageSensorLpdp::FlashHiPeriod1Line() {
  RegOneByteUpdate(kTimerTicksPerLine,
                   static_cast<std::uint8_t>(QuotientUp(std::uint64_t{totalH_} * timerClock_, mainClock_)));
}

int CImageSensorLpdp::FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) {
  constexpr std::uint32_t kMinWidthLines = 2, kDelayMask = 0x1F'FFFF;
  const char* const kLogSource = model_.logSource;
  OneByteUpdateQueue(kTimerTicksPerLine, 0);
  TripleBytesUpdateQueue(kFlashWidth,
                         std::max(Saturate<std::uint32_t>(Quotient(widthMicroseconds, lineTime_)), kMinWidthLines));
  OneByteUpdateQueue(0x5211, 1);
  const auto delayLines = Saturate<std::int32_t>(Quotient(delayMicroseconds, lineTime_));
  if (delayLines >= std::int64_t{totalV_} && LogsErrors())
    FFW_ERROR("%s: Delay time too long %d > %d", Name(), delayLines, totalV_);
  OneByteUpdateQueue(kFlashEnable, 1);
  OneByteUpdateQueue(kStrobeOutput, 1);
  TripleBytesUpdateQueue(kFlashDelay, delayLines & kDelayMask);
  return bus_->TriggerNow();
}

int CImageSensorLpdp::FlashOutTrigger() {
  OneByteUpdateQueue(kFlashStart, 1);
  return bus_->TriggerNow();
}

// The pulse lasts a fifth longer than the frames that it is meant for.
int CImageSensorLpdp::FlashOutRequest(bool on) {
  if (on) {
    OneByteUpdateQueue(kTimerTicksPerLine, 0);
    TripleBytesUpdateQueue(kFlashWidth,
                           Saturate<std::uint32_t>(totalV_ * 1.2 * CStrobeDriver::strobe_hi_period_frames));
    RegistersQueue({{kStrobeOutput, 1}, {0x034F, 1}, {0x0360, 1}, {kFlashEnable, 1}, {kFlashStart, 1}});
  } else {
    RegistersQueue({{kStrobeOutput, 0}, {kFlashStart, 0}, {kFlashEnable, 0}});
  }
  return bus_->TriggerNow();
}

int CImageSensorLpdp::BlackLevelClampEnable(bool on) {
  RegistersQueue({{0xD907, 0x76}, {0x7140, on}});
  return bus_->TriggerNow();
}

// The sensor has the colours of each row the other way round.
void CImageSensorLpdp::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  struct Registers {
    std::uint16_t total, colors, secondTotal, secondColors;
  };
  constexpr Registers kFirstRevision = {0x0418, 0x041C, 0x0471, 0x0479}, kLater = {0x0400, 0x0404, 0x04B5, 0x04BD};
  constexpr int kColors = 4, kTotal = 4;
  const Registers& registers = Revision() == 1 ? kFirstRevision : kLater;
  CImageSensor::ReadBlackLevel(image, second, wantTotal, wantColors, wantSecond);

  if (wantTotal) image[kTotal] = RegistersAs<Nvm::BeS16>(registers.total);
  if (wantColors) {
    const auto colors = RegistersAs<std::array<Nvm::BeS16, kColors>>(registers.colors);
    for (int i = 0; i < kColors; ++i) image[i] = colors[i ^ 1];
  }
  if (wantSecond) {
    second[kTotal] = RegistersAs<SignAndValue>(registers.secondTotal);
    const auto colors = RegistersAs<std::array<SignAndValue, kColors>>(registers.secondColors);
    for (int i = 0; i < kColors; ++i) second[i] = colors[i ^ 1];
  }
}

PixelPosition CImageSensorLpdp::DecimatedSize(const sCImageSensorConfig& mode) const {
  return {Quotient<int>(mode.outputWidth, thumbnailDecimation_[0]),
          Quotient<int>(mode.outputHeight, thumbnailDecimation_[1])};
}

void CImageSensorLpdp::ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) {
  thumbnailDecimation_[0] = static_cast<std::uint8_t>(decimationX);
  thumbnailDecimation_[1] = static_cast<std::uint8_t>(decimationY);
  constexpr std::uint32_t kBytesPerQuad = 8;
  const PixelPosition size = DecimatedSize(Mode());
  for (const Stream kind : {kThumbnailStream, kSecondThumbnailStream}) {
    sSensorStream& stream = streamInfo_.streams[kind];
    stream.width = size.column / 2;
    stream.height = size.row / 2;
    stream.size = stream.width * stream.height * kBytesPerQuad;
  }
  const auto word = static_cast<std::uint16_t>(thumbnailDecimation_[0] << 8 | thumbnailDecimation_[1]);
  OneWordUpdateQueue(kThumbnailDecimation, word);
  OneWordUpdateQueue(kSecondThumbnailDecimation, word);
  TriggerInBlanking();
}

void CImageSensorLpdp::ThumbnailEnable(eImageSensorDataType kind, bool on) {
  const std::uint32_t stream = kind;
  if (stream >= std::size(streamInfo_.streams)) return;
  streamInfo_.streams[stream].enabled = on;
  if (stream == kThumbnailStream) OneByteUpdateQueue(kThumbnail, on);
  if (stream == kSecondThumbnailStream) OneByteUpdateQueue(kSecondThumbnail, on);
  TriggerInBlanking();
}

// Both thumbnails, with two bytes for each pixel.
std::uint64_t CImageSensorLpdp::NonImageDataMaxSizeGet(std::uint32_t config) const {
  const PixelPosition size = DecimatedSize(Mode());
  return IsSifrOnGet(config) ? std::uint64_t{4} * (size.column & ~1) * (size.row & ~1) : 0;
}

int CImageSensorLpdp::DbgLevelSet(int level) {
  constexpr int kFirstCommand = 100, kSyncAsMaster = 190, kSyncOff = 191;
  if (level == kSyncAsMaster || level == kSyncOff) {
    syncMode_ = level == kSyncAsMaster ? SENSOR_SYNC_MASTER : SENSOR_SYNC_OFF;
    outputter_("%s: SyncMode %d\n", __func__, syncMode_);
  } else if (level >= kFirstCommand && level <= kPrintFocusLimits) {
    DebugCommand(level);
  } else {
    return CObject::DbgLevelSet(level);
  }
  return DbgLevel();
}
