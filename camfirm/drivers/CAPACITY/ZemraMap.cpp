/*
 * Decodes and prints the identification map of the projector module. The version in byte 0 selects
 * one of two layouts, and the accessors find their fields through that layout's offsets, so a
 * moved field changes a table and not the code. Numbers are stored as binary-coded decimal, as
 * base-34 serial numbers or as decimal mantissas with separate exponents. The thermistor
 * coefficients decoded here are what sNtcCalibration::Celsius turns resistances into temperatures
 * with.
 */
#include "camfirm/drivers/CAPACITY/ZemraMap.h"

#include <cmath>
#include <span>

#include "camfirm/ffw64_rtxc/board/NumberText.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/CAPACITY/CGulVash";

constexpr double kZeroCelsius = 273.15;

constexpr const char* kParts[] = {"Zelvan", "Quobin", "Dalvesco", "Substrate", "Plimb", "Flex", "Krelo"};
constexpr const char* kFullModes[] = {"LHD", "LHS", "LCD", "LCS", "MHD", "MHS",
                                      "MCD", "MCS", "HHD", "HHS", "HCD", "HCS"};
constexpr const char* kCompactModes[] = {"LHD", "LCD", "HHD", "HCD"};

// Byte offsets.
struct Layout {
  // Tells the driver how far to read the map, and must reach past every field of the layout.
  std::size_t usedBytes;
  std::uint8_t parts[std::size(kParts)];
  std::uint8_t configName;  // two bytes, of which the first is the build
  std::uint8_t serial;
  std::uint8_t ntc;           // three mantissas of two bytes, then three exponents of four bits
  std::uint8_t deadEmitters;  // three counts of the sparse pattern, then three of the dense one
  std::uint8_t opticalRecords;
  std::span<const char* const> opticalModes;
  std::uint8_t station;
  std::uint8_t folNumber;
};
// The initializers follow the order of the members above. In the full layout the eight bytes of
// coefficients end at 59, and twelve optical records of eight bytes fill 60 to 155; the compact
// layout has four records, at 80 to 111.
constexpr Layout kFull{216, {3, 16, 8, 24, 25, 26, 27}, 28, 39, 52, 160, 60, kFullModes, 7, 168};
constexpr Layout kCompact{148, {3, 5, 4, 6, 7, 8, 9}, 11, 46, 64, 72, 80, kCompactModes, 61, 20};
constexpr std::size_t kIntegrator = 2;
constexpr std::size_t kFullConfigLetter = 37;

// All in binary-coded decimal.
struct OpticalRecord {
  std::uint8_t wavelength[2];     // nanometres above 900, and hundredths
  std::uint8_t spectralWidth[2];  // thousandths of a nanometre
  std::uint8_t celsius[2];        // degrees and hundredths
  std::uint8_t milliwatts[2];
};

// An empty map has version 0 and so counts as full.
const Layout& LayoutOf(const sZemraMap& map) { return map.IsCompact() ? kCompact : kFull; }

// A sign bit (set for positive) and 14 bits of decimal digits, of which the first stands before the point.
float DecimalCoefficient(const std::uint8_t* mantissa, int negativeExponent) {
  auto value = static_cast<float>((mantissa[0] & 0x7F) << 7 | mantissa[1] >> 1);
  while (value >= 10) value /= 10;
  for (int i = 0; i < negativeExponent; ++i) value /= 10;
  return mantissa[0] & 0x80 ? value : -value;
}

// 0x45 gives 45, and the overload below turns 0x12, 0x34 into 1234.
int Bcd(std::uint8_t byte) { return (byte >> 4) * 10 + (byte & 0xF); }
int Bcd(const std::uint8_t (&bytes)[2]) { return Bcd(bytes[0]) * 100 + Bcd(bytes[1]); }

// Writes a big-endian number with `digits` base-34 digits, the most significant first.
std::array<char, 6> Base34Field(std::span<const std::uint8_t> bytes, int digits) {
  std::uint32_t value = 0;
  for (const std::uint8_t byte : bytes) value = value << 8 | byte;
  std::array<char, 6> text{};
  for (int i = digits - 1; i >= 0; --i, value /= kBase34) text[i] = kBase34Digits[value % kBase34];
  return text;
}

void PrintFolNumber(const sZemraMap& map, bool logsWarnings) {
  const std::uint8_t station = map.bytes[LayoutOf(map).station];
  const std::uint8_t* fol = &map.bytes[LayoutOf(map).folNumber];
  // There are three formats: the full layout, the first compact version, and the later ones, which
  // hold a whole base-34 serial number and print the station separately. The text that Base34Field
  // returns is a temporary, which lives until the print call has finished.
  if (!map.IsCompact()) {
    CLogger::Print("[ZEMRA] - FOL Number: %03x%02x%02x%sABCDEF\n", station, fol[0], fol[1],
                   Base34Field({fol + 2, 3}, 4).data());
  } else if (map.Version() == sZemraMap::kFirstCompactVersion) {
    CLogger::Print("[ZEMRA] - FOL Number: %03x%02x%02x%sABCDE\n", station, fol[0], fol[1],
                   Base34Field({fol + 2, 4}, 5).data());
  } else {
    sZemraMap::Serial text;
    if (!Base34SNString(fol, text.data(), text.size()) && logsWarnings)
      FFW_WARNING("[ZEMRA] folVal incorrect! %02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x\n", fol[0], fol[1], fol[2],
                  fol[3], fol[4], fol[5], fol[6], fol[7], fol[8], fol[9], fol[10]);
    CLogger::Print("[ZEMRA] - FOL Number: %s\n", text.data());
    CLogger::Print("[ZEMRA] - Station ID: %03x\n", station);
  }
}

void PrintConfigName(const sZemraMap& map) {
  const std::uint8_t* name = &map.bytes[LayoutOf(map).configName];
  // Belongs to the full layout alone. 1 stands for A and 3 for C, and 0 prints a blank.
  const std::uint8_t letter = map.bytes[kFullConfigLetter];
  if (map.IsCompact())
    CLogger::Print("[ZEMRA] - Config Name: C%02x%02x\n", name[0], name[1]);
  else
    CLogger::Print("[ZEMRA] - Config Name: C%02x%02x%c\n", name[0], name[1], letter != 0 ? 'A' - 1 + letter : ' ');
}

}  // namespace

float sNtcCalibration::Celsius(int ohms) const {
  // The logarithm needs a positive resistance.
  if (ohms <= 0) return kInvalid;
  const double logarithm = std::log(ohms);
  const double inverse = a + b * logarithm + c * logarithm * logarithm * logarithm;
  // Coefficients that are all 0 give an inverse of 0, which is caught here before the division. An
  // inverse of 0.003354 gives about 298.15 kelvins, which is 25 degrees.
  return inverse > 0 ? static_cast<float>(1 / inverse - kZeroCelsius) : kInvalid;
}

std::size_t sZemraMap::UsedBytes() const { return LayoutOf(*this).usedBytes; }

std::uint8_t sZemraMap::Build() const { return bytes[LayoutOf(*this).configName]; }

sZemraMap::Serial sZemraMap::SerialNumber() const {
  Serial text;
  Base34SNString(&bytes[LayoutOf(*this).serial], text.data(), text.size());
  return text;
}

// The exponents are packed in half bytes: with 0x34 in byte 6, the first coefficient is divided by
// 10 three times and the second four times. The high half of byte 7 belongs to the third.
sNtcCalibration sZemraMap::Ntc() const {
  const std::uint8_t* field = &bytes[LayoutOf(*this).ntc];
  return {DecimalCoefficient(field, field[6] >> 4), DecimalCoefficient(field + 2, field[6] & 0xF),
          DecimalCoefficient(field + 4, field[7] >> 4)};
}

void sZemraMap::Print(bool logsWarnings) const {
  const Layout& layout = LayoutOf(*this);
  CLogger::Print("[ZEMRA] - version %x, Integrator %02x, Plat %02x\n", Version(), bytes[kIntegrator] >> 3,
                 bytes[kIntegrator] & 7);
  for (std::size_t i = 0; i < std::size(kParts); ++i) {
    // Three bits of vendor, three of version and two of variant: 0x4D gives 2, 3 and 1.
    const std::uint8_t id = bytes[layout.parts[i]];
    CLogger::Print("[ZEMRA] - %s vendor %02x, %s version %02x, %s variant %02x\n", kParts[i], id >> 5, kParts[i],
                   id >> 2 & 7, kParts[i], id & 3);
  }
  PrintFolNumber(*this, logsWarnings);
  CLogger::Print("[ZEMRA] - Serial Number: %s\n", SerialNumber().data());
  PrintConfigName(*this);

  const std::uint8_t* dead = &bytes[layout.deadEmitters];
  CLogger::Print("[ZEMRA] - Dead Emitter Sparse: %02x, %02x, %02x\n", dead[0], dead[1], dead[2]);
  CLogger::Print("[ZEMRA] - Dead Emitter Dense:  %02x, %02x, %02x\n", dead[3], dead[4], dead[5]);
  const sNtcCalibration ntc = Ntc();
  CLogger::Print("[ZEMRA] - NTC Calibration:  a %.12f, b %.12f, c %.12f\n", ntc.a, ntc.b, ntc.c);

  // The record consists of single bytes, so it has no padding and may start at any offset.
  const auto* record = reinterpret_cast<const OpticalRecord*>(&bytes[layout.opticalRecords]);
  // The list of names sets how many records are read, and its order must be that of the records in
  // the map.
  for (const char* mode : layout.opticalModes) {
    // In thousandths of a nanometre, so 1234 prints as 1.234.
    const int width = Bcd(record->spectralWidth);
    CLogger::Print("[ZEMRA] - %s:  PTOT %04d mW, CWL 9%02d.%02d nm, TEMP %02d.%02d C, SPW %01d.%03d nm\n", mode,
                   Bcd(record->milliwatts), Bcd(record->wavelength[0]), Bcd(record->wavelength[1]),
                   Bcd(record->celsius[0]), Bcd(record->celsius[1]), width / 1000, width % 1000);
    ++record;
  }
}
