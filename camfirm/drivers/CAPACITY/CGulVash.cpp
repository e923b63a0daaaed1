/*
 * Probes, powers and reads a chip that measures capacitance and holds a one-time-programmable map
 * with a serial number and thermistor coefficients. The status word read by the probe is kept
 * unchanged for the driver's life and decides what later calls do: an armed chip is not powered up
 * or down, and it is measured only if its test pattern flag is set. The map comes from the chip or
 * from the host, and DecodeMap turns it into the serial number and the calibration. An empty
 * serial number means that nothing has been decoded yet, so the calls that need one fetch the map
 * first.
 */
#include "camfirm/drivers/CAPACITY/CGulVash.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

namespace {

constexpr char kLogSource[] = "drivers/CAPACITY/CGulVash";

constexpr std::uint16_t kAddress = 0x66;

// Registers hold four bytes, the most significant first.
constexpr std::uint16_t kIdentity = 0xE03F;
constexpr std::uint32_t kExpectedIdentity = 0x0159'52A0;
constexpr std::uint16_t kStatus = 0x6088;
constexpr std::uint32_t kStatusBits = 0x3FF;
// This flag and the next lie inside the three bits that StateOf extracts. Of the sound states, 2
// and 6 therefore have the blocks reset, and 6 alone has the test pattern.
constexpr std::uint32_t kStatusBlocksReset = 1 << 2;
constexpr std::uint32_t kStatusTestPattern = 1 << 3;
constexpr std::uint16_t kStart = 0x8880;
constexpr std::uint32_t kStartWord = 0x0001'5952;
constexpr std::uint16_t kControlA = 0x88A0;
constexpr std::uint16_t kControlB = 0x88C0;
constexpr std::uint32_t kControlOff = 0;
constexpr std::uint32_t kControlIdle = 2;
constexpr std::uint32_t kControlMeasure = 3;
constexpr std::uint16_t kMeasurementState = 0x88E0;
constexpr std::uint32_t kMeasurementDone = 1 << 0;
constexpr std::uint16_t kTestPatternA = 0x8820;
constexpr std::uint16_t kTestPatternB = 0x8840;
constexpr std::uint16_t kCount = 0x1800;
constexpr std::uint16_t kTrim = 0x0880;
constexpr std::uint16_t kReadAtReset[] = {kIdentity, 0x0000, 0x0060, 0x00E0};
constexpr std::uint16_t kThresholdWords[] = {0x0080, 0x00A0, 0x00C0};  // the least significant first
constexpr std::uint32_t kCountBits = 20;                               // of a measurement and of each threshold
constexpr std::uint32_t kCountMask = (1 << kCountBits) - 1;
constexpr std::uint16_t kMap = 0x4000;
// Eight addresses go to each byte: 64 bytes span 0x200, just as the four-byte threshold words lie
// 0x20 apart.
constexpr std::uint16_t kMapChunkPitch = 0x200;
constexpr std::size_t kMapChunkBytes = 64;

constexpr int kStatusAttempts = 2;
constexpr Ticks kTestPatternTicks = 10;
constexpr Ticks kMeasurementTicks = 3;
constexpr int kMeasurementPolls = 20;

// The shift binds before the mask, so a status of 0xC gives state 6.
constexpr std::uint32_t StateOf(std::uint32_t status) { return status >> 1 & 7; }
constexpr std::uint32_t kUnarmed = 0;
constexpr std::uint32_t kSoundStates[] = {kUnarmed, 1, 2, 6};

bool ReadBytes(CSMBusController& bus, std::uint16_t reg, std::uint8_t* bytes, std::size_t count) {
  return bus.ReadRegisters(kAddress, reg, bytes, count) == BUS_OK;
}

// Returns nothing if the transfer fails, which lets callers tell a failure from a register that
// holds 0.
std::optional<std::uint32_t> ReadWord(CSMBusController& bus, std::uint16_t reg) {
  std::uint8_t bytes[4] = {};
  if (!ReadBytes(bus, reg, bytes, sizeof bytes)) return std::nullopt;
  return std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

// The size of a count comes from two trim values, taken a third of the way from the one to the other.
std::uint32_t CapacitanceOf(std::uint32_t count, std::uint32_t trim) {
  // With a trim word of 0x7D1F4 both values are 500. The sum is then 20 - 0.04 * 5.5 / 3 = 19.93,
  // the factor about 39.01, and a count of 1000 gives about 39013. A trim of 0 gives 0 whatever
  // the count.
  const double a = trim >> 10 & 0x3FF;
  const double b = trim & 0x3FF;
  return Saturate<std::uint32_t>((0.04 * b + 0.04 * (0.989 * a - b) / 600 * 200) * 1.957842912754752 *
                                 (count & kCountMask));
}

}  // namespace

// A refused identity does not end the probe, but a wrong one does. The status read then decides,
// so a chip that answers neither register is not attached.
CGulVash* CGulVash::IsAttached(CSMBusController* bus, const char* name, CObject* parent) {
  const std::optional<std::uint32_t> identity = ReadWord(*bus, kIdentity);
  if (!identity) {
    // Takes back the error that the refused read added to the bus's count.
    bus->ErrorCountAdd(-1);  // an armed chip may refuse this register
  } else if (*identity != kExpectedIdentity) {
    CLogger::Log("GVZ invalid: %x\n", *identity);
    return nullptr;
  }
  const std::optional<std::uint32_t> status = GetGulVashStatus(*bus);
  if (!status || std::ranges::count(kSoundStates, StateOf(*status)) == 0) return nullptr;
  return new CGulVash(name, parent, bus, *status);
}

std::optional<std::uint32_t> CGulVash::GetGulVashStatus(CSMBusController& bus) {
  for (int attemptsLeft = kStatusAttempts; attemptsLeft > 0; --attemptsLeft) {
    if (const auto status = ReadWord(bus, kStatus)) return *status & kStatusBits;
    // The pause follows the last failed attempt too, so a probe without an answer costs two ticks
    // besides the transfers.
    KS_delay(0, 1);
    CLogger::Print("WRN: Read GVZ status FAIL %d\n", attemptsLeft);
  }
  return std::nullopt;
}

// The order matters: Reset starts an unarmed chip, GetOTPMap powers it on, and only then is it
// measured. The map is still empty here, so it is read from the chip. The last condition is the
// one under which Capacitance would measure at all.
CGulVash::CGulVash(const char* name, CObject* parent, CSMBusController* bus, std::uint32_t status)
    : CDeviceDriverPeripheral(name, parent, sDeviceId{kAddress}, bus), status_(status) {
  CGulVash::Reset();
  if (!IsArmed()) GetOTPMap(false);
  if (!IsArmed() || (status_ & kStatusTestPattern))
    CLogger::Print("GVZ Cap: %d\n", CGulVash::Capacitance(GVZ_CAP_MEASURE));
}

CGulVash::~CGulVash() { CGulVash::PowerOff(); }

bool CGulVash::IsArmed() const { return StateOf(status_) != kUnarmed; }

// Queues the value and triggers the bus at once, so that successive writes reach the chip in the
// order of the calls. Nothing is returned, so the callers go on without knowing whether the
// transfer worked.
void CGulVash::Write(std::uint16_t reg, std::uint32_t value) {
  bus_->Write(kAddress, reg, value, kBusDefaultTimeout);
  bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
}

void CGulVash::PowerOn() {
  if (IsArmed()) return;
  Write(kStart, kStartWord);
  Write(kControlA, kControlIdle);
  Write(kControlB, kControlIdle);
}

void CGulVash::PowerOff() {
  if (IsArmed()) return;
  Write(kControlA, kControlIdle);
  Write(kControlB, kControlOff);
}

// Brings the chip to its start state and loads the thresholds. If the blocks were already reset
// when the chip was probed, it does nothing and the thresholds keep their values. It returns 0 in
// every case.
int CGulVash::Reset() {
  CLogger::Print("GVZ %s: %x\n", IsArmed() ? "armed" : "unarmed", status_);
  if (status_ & kStatusBlocksReset) return 0;
  if (!IsArmed()) Write(kStart, kStartWord);
  // The values are dropped; the registers are read for the access alone.
  for (const std::uint16_t reg : kReadAtReset) ReadWord(*bus_, reg);

  // Four thresholds of 20 bits lie across three words of 32, so they are joined before being cut
  // apart. Threshold 1, for example, takes its low 12 bits from the top of the first word and its
  // high 8 from the bottom of the second. A word that cannot be read counts as 0.
  unsigned __int128 packed = 0;
  for (std::size_t i = 0; i < std::size(kThresholdWords); ++i)
    packed |= static_cast<unsigned __int128>(ReadWord(*bus_, kThresholdWords[i]).value_or(0)) << 32 * i;
  for (std::size_t i = 0; i < std::size(thresholds_); ++i) thresholds_[i] = packed >> kCountBits * i & kCountMask;
  CLogger::Print("GVZ CAP thresholds: %05x %05x %05x %05x\n", thresholds_[0], thresholds_[1], thresholds_[2],
                 thresholds_[3]);
  return 0;
}

// The first chunk holds the version, which tells how many more there are.
bool CGulVash::ReadMap() {
  // A local copy is filled first, so a transfer that fails halfway leaves the map in use
  // untouched.
  sZemraMap map;
  // The limit is evaluated anew on each pass. The empty map has version 0 and so counts as 216
  // bytes, which lets the first chunk be read. A compact map then ends after three chunks (148
  // bytes), and a full one after four, the last of them 24 bytes long.
  for (std::size_t offset = 0; offset < map.UsedBytes(); offset += kMapChunkBytes) {
    const auto reg = static_cast<std::uint16_t>(kMap + offset / kMapChunkBytes * kMapChunkPitch);
    if (!ReadBytes(*bus_, reg, &map.bytes[offset], std::min(kMapChunkBytes, sZemraMap::kBytes - offset))) return false;
  }
  map_ = map;
  return true;
}

// Must follow every change of the map, since the serial number and the coefficients are copies
// that do not follow it by themselves.
void CGulVash::DecodeMap() {
  serial_ = map_.SerialNumber();
  CLogger::Print("[ZEMRA] - Serial Number: %s , Build: C%x\n", serial_.data(), map_.Build());
  ntc_ = map_.Ntc();
}

void CGulVash::GetOTPMap(bool reread) {
  CGulVash::PowerOn();
  if (!map_.IsEmpty() && !reread) {
    CLogger::Print("read from FDR Build: C%x, Version:%d\n", map_.Build(), map_.Version());
  } else {
    CLogger::Print("read from EEPROM\n");
    // Returning here keeps the old serial number and coefficients along with the old map.
    if (!ReadMap()) return;
  }
  // A map that is held but gave no serial number is decoded again on the next call.
  if (serial_[0] == '\0' || reread) DecodeMap();
}

// Bytes beyond the size of the map are ignored, and a shorter copy leaves the rest of the map as
// it was. Decoding is unconditional, so values from an earlier map are replaced.
void CGulVash::SetZemraParams(const std::uint8_t* bytes, std::size_t length) {
  std::copy_n(bytes, std::min(length, sZemraMap::kBytes), map_.bytes.begin());
  DecodeMap();
}

// The length is that of the whole text buffer, not of the characters in it. The pointer leads into
// the driver, so the text changes with the next decoding.
const char* CGulVash::GetZemraSN(std::size_t* length) {
  if (serial_[0] == '\0') GetOTPMap(false);
  *length = serial_.size();
  return serial_.data();
}

std::uint8_t CGulVash::GetZemraBuild() {
  if (map_.IsEmpty()) GetOTPMap(false);
  return map_.Build();
}

// The length is 216 for a compact map too, although its layout uses only 148 bytes.
const std::uint8_t* CGulVash::OTPDataGet(std::size_t* length) {
  map_.Print(LogsWarnings());
  *length = map_.bytes.size();
  return map_.bytes.data();
}

// A failed read counts as not done, so the polling simply goes on.
bool CGulVash::IsMeasurementDone() { return ReadWord(*bus_, kMeasurementState).value_or(0) & kMeasurementDone; }

// Returns true when a result is ready.
bool CGulVash::Measure(eMeasureGVZCap mode) {
  if (mode == GVZ_CAP_COLLECT) {
    // There is one look and no wait here; an unfinished measurement goes straight to the error
    // below.
    if (IsMeasurementDone()) return true;
  } else if (status_ & kStatusTestPattern) {
    Write(kTestPatternA, 0xDEAD'BEEF);
    Write(kTestPatternB, 0xDEAD'C0DE);
    KS_delay(0, kTestPatternTicks);
    return true;
  } else {
    Write(kControlA, kControlMeasure);
    Write(kControlB, kControlMeasure);
    // False makes Capacitance return 0 without reading the count. The result is fetched by a later
    // call with GVZ_CAP_COLLECT.
    if (mode == GVZ_CAP_START) return false;
    KS_delay(0, kMeasurementTicks);
    // With the wait before it, a measurement gets about 23 ticks before it is reported as timed
    // out.
    for (int poll = 0; poll < kMeasurementPolls; ++poll) {
      if (IsMeasurementDone()) return true;
      KS_delay(0, 1);
    }
  }
  if (LogsErrors()) FFW_ERROR("capacitance measurement timeout. Bricked? %x\n", status_);
  return false;
}

// An armed chip without the test pattern gives 0 with no bus traffic. A count or trim that cannot
// be read also ends as 0, so 0 never stands for a measured value.
std::uint32_t CGulVash::Capacitance(eMeasureGVZCap mode) {
  if (IsArmed() && !(status_ & kStatusTestPattern)) return 0;
  if (!Measure(mode)) return 0;
  const std::uint32_t count = ReadWord(*bus_, kCount).value_or(0);
  return CapacitanceOf(count, ReadWord(*bus_, kTrim).value_or(0));
}

// The coefficients come with the map, so it is fetched first if no serial number shows that one
// was decoded.
float CGulVash::TemperatureCal(int ohms) {
  if (serial_[0] == '\0') GetOTPMap(false);
  return ntc_.Celsius(ohms);
}

float CGulVash::TemperatureCal(float nominalCelsius) {
  constexpr double kOhmsAt25Degrees = 10000;
  constexpr double kBeta = 3435;
  // Inverts the beta equation to get the resistance a nominal thermistor has at that temperature.
  // At 25 degrees the exponent is 0 and the result 10000 ohms; at 50 degrees it is about 4101. The
  // module's own coefficients then turn the ohms back into degrees.
  const double ohms = kOhmsAt25Degrees * std::exp(kBeta * (1 / (nominalCelsius + 273.15) - 1 / 298.15));
  return TemperatureCal(Saturate<int>(ohms));
}

// The serial number is the eight bytes of `first` and the low three of `last`, the most significant first.
void CGulVash::PrintSerial(std::uint64_t first, std::uint64_t last) const {
  std::uint8_t n[kSerialBytes];
  // Joins 64 and 24 bits to the 88 of the eleven bytes. The loop below shifts by 80 for the first
  // byte and by 0 for the last.
  const unsigned __int128 number = static_cast<unsigned __int128>(first) << 24 | (last & 0xFF'FFFF);
  for (std::size_t i = 0; i < kSerialBytes; ++i) n[i] = static_cast<std::uint8_t>(number >> 8 * (kSerialBytes - 1 - i));
  sZemraMap::Serial text;
  if (Base34SNString(n, text.data(), text.size()))
    CLogger::Print("base34 SN: %s\n", text.data());
  else if (LogsWarnings())
    FFW_WARNING("base34 input incorrect! %02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x\n", n[0], n[1], n[2], n[3], n[4],
                n[5], n[6], n[7], n[8], n[9], n[10]);
}

// Dispatches the debugging commands. Results are printed, and the return value is 0 for every
// command, known or not.
std::uint64_t CGulVash::SpecialFn(std::uint64_t command, std::uint64_t a, std::uint64_t b, std::uint64_t c) {
  enum : std::uint64_t { kMeasure, kReadMap, kTemperatureExamples, kSetCalibration, kDecodeSerial };
  const auto example = [this](float celsius) { CLogger::Print("Example ntc temp cal: %f\n", TemperatureCal(celsius)); };
  // Words carry signed coefficients in units of 1e-8, so 100000 stands for 0.001.
  const auto coefficient = [](std::uint64_t word) {
    return static_cast<float>(static_cast<std::int64_t>(word)) / 1e8f;
  };
  switch (command) {
    case kMeasure:
      Reset();
      CLogger::Print("Gulvash Capacitance: %d\n", Capacitance(GVZ_CAP_MEASURE));
      break;
    case kReadMap:
      GetOTPMap(false);
      break;
    // With `a` at 1, `b` is a resistance, and the cast to int selects the overload for ohms. With
    // larger values `b` is in hundredths of a degree, raised by 10000 so that an unsigned word can
    // carry negative temperatures: 12500 is 25 degrees and 7500 is -25.
    case kTemperatureExamples:
      if (a == 0)
        for (const float celsius : {51, 15, 40, 50}) example(celsius);
      else if (a == 1)
        CLogger::Print("Example ntc R temp cal: %f\n", TemperatureCal(static_cast<int>(b)));
      else
        example((static_cast<float>(b) - 10000) / 100);
      break;
    case kSetCalibration:
      // Holds until a map is decoded again, which overwrites it.
      ntc_ = {coefficient(a), coefficient(b), coefficient(c)};
      CLogger::Print("[ZEMRA] - NTC Calibration:  a %f, b %f, c %f\n", ntc_.a, ntc_.b, ntc_.c);
      break;
    case kDecodeSerial:
      PrintSerial(a, b);
      break;
  }
  return 0;
}
