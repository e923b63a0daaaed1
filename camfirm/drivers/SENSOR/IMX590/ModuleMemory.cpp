// The sensor's own memory, and what the driver takes from the module's.
#include <algorithm>
#include <bit>

#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/SensorFamily.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"

namespace {

enum Field : std::size_t {
  kLayout = 4,
  kVendor = 8,
  kSerial = 0x13,
  // The early offsets serve ES2 modules whose layout byte is 63 or less; ES1 and the later layouts
  // use the others. Three floats of four bytes fill the room from 342 to 354, and from 2686 to
  // 2698.
  kEarlyWords = 329,
  kEarlyFlag = 341,
  kEarlyCoefficients = 342,
  kEarlyReferences = 354,
  kEarlyCoefficientVersion = 382,
  kReferences = 2680,  // a mask of two bytes, and the spots; the die's value before version 8
  kCoefficients = 2686,
  kCoefficientVersion = 2698,
  kMoreReferences = 2702,
  kLastReferences = 15'340,
  kVbdSet = 15'357,
};

bool HasLateLayout(Nvm::Bytes image) { return image[kLayout] > 63; }

void CoefficientsTake(Nvm::Bytes stored, sTofCalData* data) {
  // The cast keeps the bytes as stored, so the floats must be in the processor's own order, unlike
  // this image's two-byte values, which have the high byte first.
  const auto at = [stored](int i) { return std::bit_cast<float>(stored.As<std::array<std::uint8_t, 4>>(4 * i)); };
  data->p0 = at(0);
  data->p1 = at(1);
  data->p2 = at(2);
}

void CoefficientCheck(int index, float* value, float least, float most, float fallback) {
  // Both limits are allowed. A NaN fails the comparisons and so gets the fallback too.
  if (*value >= least && *value <= most) return;
  *value = fallback;
  CLogger::Log("vbd_coeff_p%d: NVM not programmed, using default: %f\n", index, fallback);
}

// The oldest modules' values are not trusted.
void FixedValuesTake(Nvm::Bytes image, sTofCalData* data) {
  // The image's own values go no further than the log. The coefficients are not touched, so p0 to
  // p2 stay as TofCalDataGet reset them.
  data->vbdSet = 512;
  data->vbdDie = 0x3B00;
  CLogger::Log("VBD-VSET value from NVM: %u\n", image[kVbdSet] << 8 | image[kVbdSet + 1]);
  CLogger::Log("VBD-VSET: Illegal value or NVM not programmed, using default: %u\n", data->vbdSet);
  CLogger::Log("VBD-DIE value from NVM: 0x%x\n", image[kReferences] << 8 | image[kReferences + 1]);
  CLogger::Log("VBD-DIE: NVM not programmed, using default: 0x%x\n", data->vbdDie);
}

}  // namespace

int CImageSensorIMX590::ModuleInfoGet() {
  constexpr std::uint16_t kEepromAddress = 0x51;
  moduleInfo_.led = {1, 1};
  moduleInfo_.sensorVersion = static_cast<std::uint16_t>(revision_);
  std::uint8_t serial[11] = {}, layout[2] = {};
  bus_->ReadRegisters(kEepromAddress, kSerial, serial, sizeof serial);
  if (serial[0] == '#') serial[0] = '$';
  const int result = SensorFamily::SerialNumber::Of(Nvm::Bytes::Of(serial)).TextMake(moduleInfo_.moduleSerialNumString);
  CLogger::Log("QJZ SN: %s %d\n", moduleInfo_.moduleSerialNumString, result);
  bus_->ReadRegisters(kEepromAddress, kLayout, layout, sizeof layout);
  // The high byte is the one that HasLateLayout tests: 0x40 and 0x12 give build 0x4012, a late
  // layout.
  moduleInfo_.cameraBuild = static_cast<std::uint16_t>(layout[0] << 8 | layout[1]);
  if (const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel_))
    driveLevel_ = static_cast<std::uint16_t>(wiring->lpdpOutputLevel);
  // The image is already set, so this call serves to print its line again, in the form that
  // IsES2() selects.
  if (moduleImage_) TofSetExternalNVM(const_cast<std::uint8_t*>(moduleImage_.Data()));
  return 0;
}

int CImageSensorIMX590::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  using namespace SensorFamily;
  if (IsExternalNVMDataLoaded(offset, length) || nvmCached_) return 0;
  std::uint32_t bootArgument = 0;
  CEnvironment::instance->BootArg(0, &bootArgument);
  WriteValue(kNvmCorrection, bootArgument & 3 ? kCorrectionOff : kCorrectionOn);

  // Whole pages go in one transfer only if the request starts at 0 and is a multiple of a page
  // long. Other requests go four bytes at a time.
  const std::uint32_t transfer = offset == 0 && length % kNvmPageBytes == 0 ? kNvmPageBytes : 4;
  // The sum needs 64 bits: in 32, 0xFFFF'FFF0 + 0x20 would wrap to 0x10 and end before the offset.
  const auto end = std::min<std::uint64_t>(std::uint64_t{offset} + length, dataSize_);
  // Only a read of the whole memory may set nvmCached_, because later calls then return at once
  // for any range.
  bool complete = offset == 0 && length == dataSize_;
  for (std::uint32_t position = offset; position < end;) {
    const std::uint32_t inPage = position % kNvmPageBytes;
    // A page must be selected, loaded and waited for before its bytes are read. The second
    // condition covers a start in mid-page. A failed wait returns before nvmCached_ is set.
    if (inPage == 0 || position == offset) {
      WriteValue(kNvmPage, position / kNvmPageBytes);
      WriteValue(kNvmLoad, 1);
      if (const int result = BitsWait(kNvmStatus, 1, true)) return result;
    }
    const std::uint32_t bytes = std::min(transfer, kNvmPageBytes - inPage);
    // A failed read neither ends the loop nor changes the return value; it keeps nvmCached_ false,
    // so the next call reads again.
    complete &= ReadBytes(static_cast<std::uint16_t>(kNvmData + inPage), {data_ + position, bytes}) == BUS_OK;
    position += bytes;
  }
  nvmCached_ = complete;
  return 0;
}

// No length comes with the pointer, so the caller must provide kModuleImageBytes bytes. Null
// returns 1 and leaves the earlier image set.
int CImageSensorIMX590::TofSetExternalNVM(void* image) {
  if (!image) return 1;
  moduleImage_ = {static_cast<const std::uint8_t*>(image), kModuleImageBytes};
  const Nvm::Bytes m = moduleImage_;
  if (!IsES2()) {
    CLogger::Print("IMX590ES1 C%02X%02X EEPROM=%02X\n", m[4], m[5], m[0]);
  } else if (HasLateLayout(m)) {
    CLogger::Print(
        "IMX590ES2 C%02X%02X EEPROM=%02X Proj=%02X,%02X,%02X Ven=%02X,%02X,%02X,%02X,%02X,%02X "
        "CAL=%02X,%02X,%02X,%02X,%02X,%02X\n",
        m[4], m[5], m[0], m[1], m[2], m[3], m[8], m[9], m[7], m[11], m[12], m[13], m[2698], m[2699], m[2700], m[2701],
        m[2727], m[2728]);
  } else {
    CLogger::Print(
        "IMX590ES2 C%02X%02X EEPROM=%02X Proj=%02X,%02X,%02X Ven=%02X,%02X,%02X,%02X,%02X,%02X "
        "CAL=%02X,%02X,%02X,%02X,%02X\n",
        m[4], m[5], m[0], m[1], m[2], m[3], m[8], m[9], m[7], m[11], m[12], m[13], m[382], m[4777], m[4776], m[386],
        m[4775]);
  }
  return 0;
}

// Tells the sensor at which spots it measures the breakdown voltage.
void CImageSensorIMX590::ReferenceSpotsWrite() {
  const bool early = IsES2() && !HasLateLayout(moduleImage_);
  const Nvm::Bytes mask = moduleImage_.From(early ? kEarlyReferences : kReferences), spots = mask.From(2);
  const auto copy = [this](std::uint16_t reg, Nvm::Bytes from, std::size_t bytes) {
    for (std::size_t i = 0; i < bytes; ++i) WriteValue(reg++, from[i]);
  };
  if (spots[0] == 0xFF) {
    CLogger::Log("VBD-SPX: NVM not programmed, using defaults...\n");
    return;
  }
  if (!IsES2()) {
    CLogger::Log("VBD-SPX SP0:X=%d,BM=%d SP1:X=%d,BM=%d\n", spots[0], spots[2], spots[1], spots[3]);
    // The memory holds both X values and then both BM values, but the registers take them in
    // pairs, hence the order 0, 2, 1, 3.
    for (std::uint16_t reg = 0x0038; const int i : {0, 2, 1, 3}) WriteValue(reg++, spots[i]);
    return;
  }
  CLogger::Log("VBD-SPX SP0:X=%d,SP1:X=%d,BM=0x%x\n", spots[0], spots[1], mask[0] << 8 | mask[1]);
  // Sixteen bytes fill 0x0050 to 0x005F. Early modules store them in one piece, later ones in
  // pieces of 4, 8 and 4, which start at 0x0050, 0x0054 and 0x005C.
  copy(0x0050, spots, early ? 16 : 4);
  if (!early) {
    copy(0x0054, moduleImage_.From(kMoreReferences), 8);
    copy(0x005C, moduleImage_.From(kLastReferences), 4);
  }
  copy(0x0060, mask, 2);
  WriteValue(0x4121, spots[0]);
  WriteValue(0x4124, spots[1]);
}

int CImageSensorIMX590::TofCalDataGet(sTofCalData* data) {
  constexpr std::uint8_t kFirstVersionWithCoefficients = 8, kLastBadCoefficients = 20;
  const Nvm::Bytes image = moduleImage_;
  *data = {};
  // The record is reset before this test, so a caller that gets 1 is not left with old values.
  if (!image) return 1;
  // The version is the low half of the byte: 0x28 gives 8, the first that does not count as old.
  data->nvmVersion = image[0] & 0x0F;
  data->layoutVersion = image[kLayout];
  const bool old = data->nvmVersion < kFirstVersionWithCoefficients, late = HasLateLayout(image);

  if (IsES2())
    CLogger::Log("VBD coefficient version: %d\n", image[late ? kCoefficientVersion : kEarlyCoefficientVersion]);
  else
    CLogger::Log("VBD NVM version: %d\n", data->nvmVersion);
  if (IsES2() && !late) {
    image.From(kEarlyWords).CopyTo(data->words, sizeof data->words);
    data->flag = image[kEarlyFlag];
    CoefficientsTake(image.From(kEarlyCoefficients), data);
  } else if (!IsES2() && old) {
    FixedValuesTake(image, data);
  } else {
    data->flag = 0xFF;
    CoefficientsTake(image.From(kCoefficients), data);
  }
  if (IsES2() && late && image[kCoefficientVersion] <= kLastBadCoefficients) {
    CLogger::Log("Bad VBD coefficient version! Applying 0.6v offset...\n");
    // This comes before the range check, so 22.6 becomes 23.2, exceeds 23 and ends as the fallback
    // 19.
    data->p0 += 0.6f;
  }
  // The vendor is a character, so the byte compared is 0x34, not 4.
  if (IsES2() && late && image[kVendor] == '4') data->scale = 1.25f;

  if (old && late) return 0;
  CLogger::Log("VBD coefficient values from NVM: p0=%f, p1=%f, p2=%f\n", data->p0, data->p1, data->p2);
  CoefficientCheck(0, &data->p0, 17, 23, 19);
  CoefficientCheck(1, &data->p1, 0.005f, 0.1f, 0.025f);
  // With both limits at 0, p2 leaves here as 0 whatever was stored.
  CoefficientCheck(2, &data->p2, 0, 0, 0);
  return 0;
}
