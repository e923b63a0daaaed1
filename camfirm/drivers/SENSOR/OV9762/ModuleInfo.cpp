// What the module's memory says.
#include <algorithm>
#include <cstring>

#include "camfirm/drivers/SENSOR/OV9762/CImageSensorOV9762.h"

namespace {

// Byte offsets into the image of the module's memory. The byte at kColor changes its role with the
// layout: below 2 the colour values start there, from 2 on it is a header and the first set starts
// one byte later.
enum Field : std::size_t {
  kLayout = 0,
  kVariant = 1,
  kIntegrator = 2,
  kLens = 3,
  kFilter = 4,
  kSensorVersion = 6,
  kBuild = 16,
  kRevision = 17,
  kYear = 18,
  kWeek = 19,
  kDay = 20,
  kUnit = 21,
  kEarlySelector = 31,
  kColor = 32,
  kSecondColor = 40,
  kShadingFlags = 49,
  kShadingGains = 52,
  kShadingCheck = 520,
  kDefectsA = 806,
  kDefectsB = 958,
};
constexpr std::uint8_t kShadingColumns = 13, kShadingRows = 9;
// Four bytes for each of 13 × 9 points make 468, so the gains from offset 52 end right before the
// check byte at 520.
constexpr std::uint16_t kShadingBytes = 4 * kShadingColumns * kShadingRows;

constexpr char kAlphabet[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr std::uint32_t kBase = sizeof kAlphabet - 1;
enum Integrator : std::uint8_t { kPlantKT8 = 0x41, kPlantW5N = 0x51, kPlantKTB = 0x61 };

std::uint8_t Sum(Nvm::Bytes bytes, std::size_t count) {
  std::uint8_t sum = 0;
  while (count--) sum += bytes[count];
  return sum;
}

// The characters from position 11 of the serial number on. Null for a module that has none.
const char* ConfigurationCode(Nvm::Bytes image) {
  const int variant = image[kVariant], filter = image[kFilter] & 0x0F, build = image[kBuild];
  const bool earlyBuild = build == 16 || build == 32 || build == 33 || build == 37;
  if (image[kIntegrator] == kPlantKT8) return "R3XE";
  if (image[kIntegrator] == kPlantKTB) {
    if (variant == 0x21) return filter == 0 ? "RWJ5" : filter == 8 ? "RZE2" : "R";
    return variant != 0x22 ? "R8AT" : earlyBuild ? "R6M4" : "RUH7";
  }
  if (variant == 0x22) return earlyBuild ? "R6M1" : "RUHD";
  return filter == 0 ? "RWJC" : filter == 8 ? "RZEK" : nullptr;
}

// From the right the digits weigh 3 and 1 in turn. With the check character they add up to a multiple of the base.
bool CheckCharacterAppend(char* text) {
  const std::size_t length = std::strlen(text);
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < length; ++i) {
    const auto digit = static_cast<std::uint32_t>(std::find(kAlphabet, kAlphabet + kBase, text[i]) - kAlphabet);
    // std::find returns the end of the range for a character outside the alphabet, which gives the
    // digit 34. The text then stays without a check character.
    if (digit == kBase) return false;
    sum += digit * ((length - i) % 2 ? 3 : 1);
  }
  // For "12" the sum is 1 * 1 + 2 * 3 = 7, so the check character has the value 27, which is T.
  // The outer remainder turns 34 into 0 when the sum is already a multiple. The buffer needs room
  // for two more characters.
  text[length] = kAlphabet[(kBase - sum % kBase) % kBase];
  text[length + 1] = 0;
  return true;
}

}  // namespace

int CImageSensorOV9762::ModuleInfoGet() {
  // This has to come first, since everything below reads the image and not the sensor.
  NVMDataLoadFromSensor(0, 1023);
  const Nvm::Bytes image = Image();
  moduleInfo_.moduleYear = image[kYear] & 15;
  moduleInfo_.moduleWorkWeek = image[kWeek] & 63;
  moduleInfo_.moduleDayofWeek = image[kDay] & 7;
  moduleInfo_.integratorPlantCode = image[kIntegrator];
  moduleInfo_.lens = {1, image[kLens]};
  moduleInfo_.ircf.id = image[kFilter];
  moduleInfo_.led.present = hasLed_;
  moduleInfo_.cameraBuild = image[kBuild];
  moduleInfo_.sensorVersion = image[kSensorVersion];
  // The bytes are stored low first and go to identity[7] down to identity[4]. The serial number
  // uses just the first three of them.
  for (int i = 0; i < 4; ++i) moduleInfo_.identity[7 - i] = image[kUnit + i];
  ColorPointsTake();
  getSensorSerialNumString();
  LoadDefectTable(image.From(kDefectsA), image.From(kDefectsB));
  return 0;
}

// Every layout has room for a second calibration, which replaces the first. One that fails its check reads as zeros.
void CImageSensorOV9762::ColorPointsTake() {
  constexpr std::uint32_t kInvalid = 2;
  const Nvm::Bytes image = Image();
  std::uint16_t p[4] = {};
  std::uint32_t selector = kInvalid;
  if (image[kLayout] < 2) {
    const Nvm::Bytes stored = image.From(image[kEarlySelector] < 16 ? kColor : kSecondColor);
    for (int i = 0; i < 4; ++i) {
      const int value = stored.As<Nvm::U16>(2 * i);
      // Either way the result is cut to 16 bits. A stored 1000 becomes 500 with revision 31 and
      // 8000 with another.
      p[i] = static_cast<std::uint16_t>(image[kRevision] == 31 ? value / 2 : value * 8);
    }
    // A high nibble of 0 picks the first set and 15 the second. With another value the selector
    // stays invalid and zeros are stored.
    selector = image[kEarlySelector] & 15;
  } else if (const int copy = image[kColor] >> 4; copy == 0 || copy == 15) {
    const Nvm::Bytes b = image.From(copy == 0 ? kColor + 1 : kSecondColor);
    const std::uint8_t check = image[(copy == 0 ? kColor : kSecondColor) + 7];
    for (int point = 0; point < 2; ++point) {
      const int x = b[2 * point], y = b[2 * point + 1], low = b[4 + point];
      // Adds up the nibbles of a point. Whole bytes can be added because their high nibbles vanish
      // in the remainder by 16. The high nibble of the check byte belongs to point 0 and the low
      // one to point 1.
      const int nibbles = x + (x >> 4) + y + (y >> 4) + low + (low >> 4) + (point == 0 ? check >> 4 : check);
      // Above layout 2 each point is checked by itself, so a bad one stays zero while the other is
      // kept.
      if (image[kLayout] > 2 && nibbles % 16 != 0) continue;
      // Each ratio has 12 bits, with its low four in the shared byte. With x = 0x80 and low = 0x12
      // it is 0x801 = 2049, stored as 16392. The largest, 4095 * 8 = 32760, still fits.
      p[2 * point] = static_cast<std::uint16_t>((x << 4 | low >> 4) * 8);
      p[2 * point + 1] = static_cast<std::uint16_t>((y << 4 | (low & 15)) * 8);
    }
    const bool sumHolds = (Sum(b, 6) + check) % 256 == 0;
    // Layout 2 has one sum over both points instead, and a mismatch rejects the pair.
    selector = image[kLayout] > 2 ? 1 : sumHolds ? image[kColor] & 15 : kInvalid;
  }
  moduleInfo_.colorCalMode = selector != 0;
  // Selector 0 fills record 0 and selector 1 record 1. A larger one clears record 1, and the mode
  // points there too.
  moduleInfo_.colorCal[moduleInfo_.colorCalMode] =
      selector < kInvalid ? sModuleColorRatios{p[0], p[1], p[2], p[3]} : sModuleColorRatios{};
}

// Plant (3 characters), year, week (2), day, unit (4), configuration (4), revision and check character.
int CImageSensorOV9762::getSensorSerialNumString() {
  const Nvm::Bytes image = Image();
  auto& text = moduleInfo_.moduleSerialNumString;
  std::ranges::fill(text, 0);
  const std::uint8_t plant = image[kIntegrator];
  if (plant == kPlantKT8 || plant == kPlantW5N || plant == kPlantKTB) {
    std::memcpy(text, plant == kPlantKT8 ? "KT8" : plant == kPlantW5N ? "W5N" : "KTB", 3);
    text[11] = 'R';
    const char* code = ConfigurationCode(image);
    // The text then holds the plant alone, because position 3 is still zero.
    if (!code) return 1;
    // Copies without the terminator. The one-character code "R" leaves position 12 zero, so the
    // text ends there and the check character takes that place.
    std::memcpy(text + 11, code, std::strlen(code));
    const int revision = image[kRevision];
    text[15] = static_cast<char>(
        '0' + (plant != kPlantKT8 ? revision % 10 : (revision + (image[kVariant] == 0x21 ? 0 : 2)) & 15));
  }
  text[3] = kAlphabet[image[kYear] & 15];
  text[4] = kAlphabet[(image[kWeek] & 63) / 10];
  text[5] = kAlphabet[(image[kWeek] & 63) % 10];
  text[6] = kAlphabet[image[kDay] & 15];
  // The unit number has 24 bits, low byte first.
  std::uint32_t unit = image[kUnit + 2] << 16 | image[kUnit + 1] << 8 | image[kUnit];
  // Fills positions 10 down to 7, padded with zeros: unit 35 becomes "0011". Four digits reach
  // 34^4 - 1 = 1336335. What is left over in `unit` marks a larger number, which fails without a
  // check character.
  for (int i = 10; i >= 7; --i, unit /= kBase) text[i] = kAlphabet[unit % kBase];
  return unit == 0 && CheckCharacterAppend(text) ? 0 : 1;
}

// The stored positions include the array's border, and their columns are mirrored.
void CImageSensorOV9762::LoadDefectTable(Nvm::Bytes sectionA, Nvm::Bytes sectionB) {
  constexpr int kEntriesA = 46, kEntriesB = 16, kEntryBytes = 3;
  constexpr int kFirstColumn = 13, kLastColumn = 1388, kFirstRow = 12, kLastRow = 971;
  const auto add = [this](int column, int row) {
    // Accepts 1376 columns and 960 rows. An entry of zeros lies in the border and is dropped, so
    // unused entries need no count.
    if (column >= kFirstColumn && column <= kLastColumn && row >= kFirstRow && row <= kLastRow)
      defects_.Add({kLastColumn - column, row - kFirstRow});
  };
  defects_.Begin({}, kEntriesA + kEntriesB);
  for (int i = 0; i < kEntriesA; ++i) {
    const Nvm::Bytes a = sectionA.From(i * kEntryBytes);
    // The third byte has the low four bits of the row above those of the column. Bytes 01 02 34
    // (hex) are column 36 and row 19, which are added as column 1352 and row 7.
    add(a[1] << 4 | (a[2] & 15), a[0] << 4 | a[2] >> 4);
  }
  for (int i = 0; i < kEntriesB; ++i) {
    const Nvm::Bytes b = sectionB.From(i * kEntryBytes);
    // Here 11 bits of column and 10 of row are packed without a gap, after three bits that are
    // masked off.
    add((b[0] & 31) << 6 | b[1] >> 2, (b[1] & 3) << 8 | b[2]);
  }
}

void CImageSensorOV9762::StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info,
                                              std::uint32_t* count, sCIspStaticDPCData* entries) const {
  CImageSensor::StaticDefectTableGet(config, info, count, entries);
  // Binned modes keep the answer of the base class.
  if (ConfigBinningModeGet(config)) return;
  const sCImageSensorConfig& mode = *ConfigGet(config);
  const std::uint32_t made = defects_.TableMake({{mode.cropX, mode.cropY}, mode, {}}, info, entries);
  if (count) *count = made;
}

void CImageSensorOV9762::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  *columns = kShadingColumns;
  *rows = kShadingRows;
  *bytes = kShadingBytes;
}

// The early layouts' check also covers the two bytes before the gains.
void CImageSensorOV9762::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  const Nvm::Bytes image = Image();
  // The table is filled whether or not the check holds, so a caller has to look at `valid` before
  // using it. The table must have room for 468 bytes.
  image.From(kShadingGains).CopyTo(table, kShadingBytes);
  PerModuleComputeUniformLSCGridPos(kShadingColumns, kShadingRows, 0.01f, 0.99f, 0.01f, 0.99f, xPositions, yPositions);
  // The sum runs up to and including the check byte, over 471 bytes from offset 50 or 469 from
  // offset 52, and must be 0 modulo 256.
  const std::size_t first = image[kLayout] < 2 ? kShadingGains - 2 : kShadingGains;
  *valid = (image[kShadingFlags] & 3) == 3 && Sum(image.From(first), kShadingCheck + 1 - first) == 0;
}
