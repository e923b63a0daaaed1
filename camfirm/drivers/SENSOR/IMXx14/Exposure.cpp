// Exposure, gain, frame length and black level.
#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"

using namespace IMXx14;

namespace {

// Turns exposures, gains and frame lengths into register values for the sensor, and reads its
// black levels back. A setter first queues its register writes and then triggers the queue, so
// that values which belong together travel together; FrameRateSet leaves the trigger to a later
// call. Exposures become lines by way of totalH_ and are capped by the frame length, which ties
// them to totalV_. The analogue gain codes last sent are kept in gainCodes_, so that an unchanged
// gain need not be queued again.
constexpr std::uint32_t kMinLines = 2, kShutterStepLines = 4;
constexpr std::uint16_t kMaxDigitalGain = 4095;

// The first colour register goes to place 1, the second to place 0, the third to 3 and the fourth
// to 2. The total comes behind the colours, so the callers' arrays need five places.
constexpr int kColorOrder[] = {1, 0, 3, 2}, kTotal = 4;  // the values' places, in the order of their registers

}  // namespace

// This is one shutter step of the given config, matching the lower bound of one step in
// SensorShutterValueQuery.
std::uint32_t CImageSensorIMXx14::MinEITGet(std::uint32_t config) const {
  return FineIntegrationGet(config) + kShutterStepLines * ConfigGet(config)->lineLength;
}

std::uint32_t CImageSensorIMXx14::SensorShutterValueQuery(std::uint32_t exposure) const {
  // The lines are rounded down to whole steps of four, but to no less than one step: 11 lines give
  // 2 steps or 8 lines, and 3 lines give 4.
  const std::uint32_t steps = std::max(ExposureLines(exposure) / kShutterStepLines, 1u);
  return FineIntegrationGet(configIndex_) + steps * kShutterStepLines * totalH_;
}

std::uint32_t CImageSensorIMXx14::FrameSizeQuery(std::uint32_t lines, bool roundUp) const {
  // Rounding up goes to the next even number, so 1001 becomes 1002. Rounding down depends on the
  // chip's mask.
  return roundUp ? (lines + 1) & ~1u : lines & chip_.frameLengthMask;
}

std::uint16_t CImageSensorIMXx14::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  // totalV_ keeps the full length and changes before the transfer, so a later exposure is already
  // capped by the new frame. The mask applies to the register alone.
  totalV_ = FrameLengthAt(rate);
  TripleBytesUpdateQueue(kFrameLength, totalV_ & kLongFrameMask);
  return rate;
}

int CImageSensorIMXx14::TimingTrigger(eDeviceI2CUpdateType kind, std::uint32_t totalV,
                                      std::optional<std::uint32_t> secondTotalV) {
  // If the trigger fails, the stored second frame length stays as it was. It also stays when the
  // caller gives none.
  if (const int result = FrameLengthTrigger(kind, totalV)) return result;
  sifrFrameLength_ = secondTotalV.value_or(sifrFrameLength_);
  return 0;
}

int CImageSensorIMXx14::TotalVSizeSet(std::uint32_t totalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV);
  return TimingTrigger(I2C_UPDATE_FRAME_LENGTH, totalV);
}

int CImageSensorIMXx14::TotalVSizeSet(std::uint32_t totalV, std::uint32_t secondTotalV) {
  TripleBytesUpdateQueue(kFrameLength, totalV);
  // A second length of 0 leaves the register alone. Bit 0 is added to the mask so that an odd
  // number of lines gets through.
  if (secondTotalV != 0) TripleBytesUpdateQueue(kSifrFrameLength, secondTotalV & (kLinesMask | 1));
  return TimingTrigger(I2C_UPDATE_FRAME_LENGTH, totalV, secondTotalV);
}

void CImageSensorIMXx14::IntegrationQueue(std::uint16_t reg, std::uint32_t exposure, std::uint32_t frameLines) {
  // The inner minimum keeps the unsigned subtraction from wrapping when the frame is shorter than
  // the margin. With 2000 lines and a margin of 20 the limit is 1980; with 10 lines it is 0, and
  // kMinLines then raises the result to 2.
  const std::uint32_t limit = frameLines - std::min<std::uint32_t>(frameLines, integrationMargin_);
  TripleBytesUpdateQueue(reg, std::max(std::min(Quotient(exposure, totalH_), limit), kMinLines) & kLinesMask);
}

int CImageSensorIMXx14::ExposureUpdate(std::uint32_t exposure) {
  IntegrationQueue(kIntegration, exposure, totalV_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMXx14::ExposureUpdate(std::uint32_t exposure, std::uint32_t secondExposure) {
  // Both exposures have to fit into one frame, so each may use half of it: 3000 lines with a
  // margin of 20 allow 1480 lines each.
  IntegrationQueue(kIntegration, exposure, totalV_ / 2);
  if (secondExposure != 0) IntegrationQueue(kSifrIntegration, secondExposure, totalV_ / 2);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMXx14::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  // The cap comes from the new frame length and not from totalV_, because both values go out with
  // the same trigger.
  IntegrationQueue(kIntegration, exposure, totalV);
  TripleBytesUpdateQueue(kFrameLength, FrameSizeQuery(totalV, false));
  return TimingTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

int CImageSensorIMXx14::AnalogGainUpdate(std::uint16_t gain) {
  const auto code = static_cast<std::uint8_t>(SensorAnalogGainQuery(gain));
  if (code == gainCodes_[0]) return 0;
  OneByteUpdateQueue(kAnalogGain, code);
  if (sifrOn_) OneByteUpdateQueue(kSifrAnalogGain, code);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  // The code is noted after the trigger has succeeded. Noted earlier, a failed transfer would make
  // the next call with the same gain return without sending it.
  gainCodes_[0] = code;
  if (sifrOn_) gainCodes_[1] = code;
  return 0;
}

int CImageSensorIMXx14::AnalogGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  const std::uint32_t code = SensorAnalogGainQuery(gain);
  // A second gain of 0 means no change, so the code in use is kept.
  const std::uint32_t secondCode = secondGain != 0 ? SensorAnalogGainQuery(secondGain) : gainCodes_[1];
  if (code != gainCodes_[0]) OneByteUpdateQueue(kAnalogGain, static_cast<std::uint8_t>(code));
  if (secondCode != gainCodes_[1]) OneByteUpdateQueue(kSifrAnalogGain, static_cast<std::uint8_t>(secondCode));
  // The signed comparison makes the initial 0xFFFF'FFFF count as -1, so it switches the second
  // exposure off just as 0 does. This write is queued even if neither code has changed.
  OneByteUpdateQueue(kSifrEnable, static_cast<std::int32_t>(sifrSkipRatio_) > 0 ? kSifrOn : 0);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = code;
  gainCodes_[1] = secondCode;
  return 0;
}

int CImageSensorIMXx14::DigitalGainUpdate(std::uint16_t gain) {
  OneWordUpdateQueue(kDigitalGain, std::min(gain, kMaxDigitalGain));
  if (sifrOn_) OneWordUpdateQueue(kSifrDigitalGain, std::min(gain, kMaxDigitalGain));
  return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
}

int CImageSensorIMXx14::DigitalGainUpdate(std::uint16_t gain, std::uint16_t secondGain) {
  OneWordUpdateQueue(kDigitalGain, std::min(gain, kMaxDigitalGain));
  if (secondGain != 0) OneWordUpdateQueue(kSifrDigitalGain, std::min(secondGain, kMaxDigitalGain));
  return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
}

int CImageSensorIMXx14::BlackLevelClampEnable(bool on) {
  // The two registers are complementary, so both are written for either state.
  OneByteUpdateQueue(kClampOff, !on);
  OneByteUpdateQueue(kClampOn, on);
  return bus_->TriggerNow();
}

void CImageSensorIMXx14::BlackLevelAveragesRead(std::uint16_t totalRegister, std::uint16_t colorRegister, int* values,
                                                bool wantTotal, bool wantColors) {
  // A value that is not wanted is stored as 0, so all five places are filled in any case. The
  // registers hold signed 16-bit numbers with the high byte first: FF F0 is -16.
  values[kTotal] = wantTotal ? static_cast<std::int16_t>(RegisterRead(totalRegister, 2)) : 0;
  std::uint8_t read[8] = {};
  if (wantColors) RegistersRead(colorRegister, read, sizeof read);
  for (int i = 0; i < 4; ++i) values[kColorOrder[i]] = static_cast<std::int16_t>(read[2 * i] << 8 | read[2 * i + 1]);
}

void CImageSensorIMXx14::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  constexpr std::uint16_t kAverageTotal = 0x0400, kAverageColors = 0x0404;
  constexpr std::uint16_t kExtendedTotal = 0x04B5, kExtendedColors = 0x04DD;
  constexpr int kNegative = -0x1'0000;
  BlackLevelAveragesRead(kAverageTotal, kAverageColors, image, wantTotal, wantColors);

  std::uint8_t total[3] = {}, colors[15] = {};
  if (wantSecond) {
    RegistersRead(kExtendedTotal, total, sizeof total);
    RegistersRead(kExtendedColors, colors, sizeof colors);
  }
  // Any non-zero first byte marks a negative total, and kNegative has its low 16 bits clear to
  // take the other two bytes: 01 FF F0 gives -16.
  second[kTotal] = (total[0] ? kNegative : 0) | total[1] << 8 | total[2];
  for (int i = 0; i < 4; ++i) {
    // Colours lie four bytes apart but use three, so the last one ends at byte 14 and 15 bytes are
    // enough.
    const std::uint8_t* color = colors + 4 * i;
    // Here bit 7 of the first byte is the sign: FF FF F0 gives -16, while 01 00 02 gives 65538.
    second[kColorOrder[i]] = (color[0] & 0x80 ? kNegative : color[0] << 16) | color[1] << 8 | color[2];
  }
}
