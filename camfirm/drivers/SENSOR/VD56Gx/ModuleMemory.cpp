// The module's memory, and the debug commands.
#include <algorithm>
#include <utility>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/drivers/SENSOR/VD56Gx/CImageSensorVD56Gx.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace VD56Gx;
using SensorFamily::ShadingGrid;

namespace {

// Byte offsets into the 1024-byte memory image. Both gain tables end just before kShadingCheck at
// 0x236: the square grid has 81 nodes from 0x1E5, the tall one 99 from 0x1D3. A change to a grid's
// size therefore needs a change to its offset as well.
enum Field : std::size_t {
  kSensorSerial = 0x0D4,
  kMemoryVersion = 0x19C,
  kIntegrator = 0x19F,
  kModuleBuild = 0x1A0,
  kFilter = 0x1A2,
  kSensorVersion = 0x1A4,
  kLens = 0x1A6,
  kModuleSerial = 0x1AF,
  kShadingRevision = 0x1C0,
  kEarlyShadingRevision = 0x1C3,
  kBarCode = 0x1C4,
  kOpticalCentre = 0x1CE,
  kFocalLength = 0x1D1,
  kTallGains = 0x1D3,
  kSquareGains = 0x1E5,
  kShadingCheck = 0x236,
  kPhaseMarks = 0x3F7,  // four bytes that are never 0
};
// Shading revisions from 2 on use the square grid. Below that, builds under 0x50 use the tall
// grid, and later builds have no table at all.
constexpr std::uint8_t kFirstSquareRevision = 2, kBuildWithOptics = 0x40, kFirstLateBuild = 0x50;

// Node positions as fractions of the image's width and height. The outer nodes lie at 0.005 and
// 0.995, just inside the border, and the rest are evenly spaced between them.
constexpr float kSquarePoints[] = {0.005f, 0.12875f, 0.2525f, 0.37625f, 0.5f, 0.62375f, 0.7475f, 0.87125f, 0.995f};
constexpr float kTallX[] = {0.005f, 0.1288f, 0.2525f, 0.3763f, 0.5f, 0.6238f, 0.7475f, 0.8713f, 0.995f};
constexpr float kTallY[] = {0.005f, 0.104f, 0.203f, 0.302f, 0.401f, 0.5f, 0.599f, 0.698f, 0.797f, 0.896f, 0.995f};
constexpr ShadingGrid kSquareGrid = {kSquarePoints, kSquarePoints}, kTallGrid = {kTallX, kTallY};

// The corners' gains were measured further in than their nodes lie, and are extrapolated from the inner neighbours.
// The factors are ratios of distances in the image.
void CornersExtrapolate(const ShadingGrid& grid, std::uint8_t* gains) {
  // Changes the four corners in place. Each new value depends only on its own old value and on
  // neighbours that are not corners, so the order of the corners does not matter.
  const std::size_t columns = grid.x.size(), rows = grid.y.size();
  for (const auto& [row, innerRow] : {std::pair<std::size_t, std::size_t>{0, 1}, {rows - 1, rows - 2}}) {
    for (const auto& [column, innerColumn] : {std::pair<std::size_t, std::size_t>{0, 1}, {columns - 1, columns - 2}}) {
      std::uint8_t& corner = gains[row * columns + column];
      const int inner = gains[innerRow * columns + innerColumn], edge = gains[innerRow * columns + column];
      // Only the tall grid uses this value. It is the gain on the inner row, about a fifth of the
      // way from the inner column to the edge column. With inner 100 and edge 120 it is about 104.
      const auto below = static_cast<float>(inner + (edge - inner) * 0.0248 / 0.1238);
      // The square grid extends along the diagonal: inner 100 and corner 150 give 100 + 50 * 1.19,
      // stored as 160. The tall grid extends along the column from the value above: inner 100,
      // edge 120 and corner 140 give 104 + 36 * 1.25, stored as 149.
      const double extrapolated =
          rows == columns ? inner + (corner - inner) * 0.1238 / 0.104 : below + (corner - below) * 0.099 / 0.0792;
      // Adding 0.5 before the cut to an integer rounds to the nearest gain.
      corner = static_cast<std::uint8_t>(static_cast<int>(extrapolated + 0.5));
    }
  }
}

}  // namespace

// Only logs. A single zero among the four marks is enough for the message, and the load goes on
// regardless.
void CImageSensorVD56Gx::PhaseDataCheck() const {
  const char* const kLogSource = model_.logSource;
  const Nvm::Bytes marks = Image().From(kPhaseMarks);
  if (!(marks[0] && marks[1] && marks[2] && marks[3]) && LogsErrors())
    FFW_ERROR("%s invalid PDP section in NVM.\n", chip_.name);
}

// Fills data_ from the sensor unless the image was supplied from outside. Returns 1 only when the
// sensor could not be booted. A failed piece shows up solely in the flag that is handed to
// NvmLoaded.
int CImageSensorVD56Gx::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  constexpr std::uint8_t kMemoryReady = 1 << 2;
  constexpr std::uint64_t kPieceBytes = 64;
  const char* const kLogSource = model_.logSource;
  if (IsExternalNVMDataLoaded(offset, length)) {
    PhaseDataCheck();
    return 0;
  }
  // The boot comes before the test of nvmCached_, so even a cached image needs a successful boot,
  // and a failed boot drops the cache.
  if (!BootSequence(kBootForReading)) {
    nvmCached_ = false;
    return 1;
  }
  if (nvmCached_) return 0;
  UpdateTimeStamp("NVM load start");
  // A timeout is logged but does not stop the load; the window is read anyway.
  if (!WaitForState(chip_.registers.nvmStatus, kMemoryReady, kMemoryReady, 200) && LogsErrors())
    FFW_ERROR("%s NVM read time out.\n", chip_.name);
  // The sum is made in 64 bits, so that a large offset plus length cannot wrap round to a small
  // end. The range is then cut to the image's size.
  const auto end = std::min<std::uint64_t>(std::uint64_t{offset} + length, dataSize_);
  // Only a load of the whole image can count as complete. A partial range passes false to
  // NvmLoaded even if each of its reads succeeds.
  bool complete = offset == 0 && length == dataSize_;
  // Reads at most 64 bytes at a time, the last piece being shorter where needed: 100 bytes from
  // offset 0 become pieces of 64 and 36.
  for (std::uint64_t position = offset; position < end; position += kPieceBytes) {
    complete &= RegistersRead(static_cast<std::uint16_t>(chip_.registers.nvmWindow + position), data_ + position,
                              std::min(kPieceBytes, end - position)) == BUS_OK;
  }
  TracePoint(KTRACE_EVENT_IC_SensorNVMLoadDone);
  UpdateTimeStamp("NVM load end");
  PhaseDataCheck();
  NvmLoaded(complete);
  return 0;
}

int CImageSensorVD56Gx::ModuleInfoGet() {
  NVMDataLoadFromSensor(0, kNvmBytes);
  const Nvm::Bytes image = Image();
  // A part's id is the top three bits of its byte, and id 0 means that the part is absent. A byte
  // of 0x60 gives id 3, present.
  const auto partAt = [&](Field field) {
    const auto id = static_cast<std::uint16_t>(image[field] >> 5);
    return sModulePart{id != 0, id};
  };
  moduleInfo_ = {};
  // Points into the text that TextMake fills on the next line. The date fields below read its
  // characters, so they must come after that call.
  const char* serial = moduleInfo_.moduleSerialNumString;
  SensorFamily::SerialNumber::Of(image.From(kModuleSerial)).TextMake(moduleInfo_.moduleSerialNumString);
  // The fourth character counts years from 2010, the next two are the week and the seventh is the
  // day. The digits 4, 2, 7, 3 give 2014, week 27, day 3.
  moduleInfo_.moduleYear = static_cast<std::uint16_t>(2010 + serial[3] - '0');
  moduleInfo_.moduleWorkWeek = static_cast<std::uint16_t>(10 * (serial[4] - '0') + serial[5] - '0');
  moduleInfo_.moduleDayofWeek = static_cast<std::uint16_t>(serial[6] - '0');
  moduleInfo_.actuator = {1, 0};
  moduleInfo_.led = {1, 1};
  moduleInfo_.lens = partAt(kLens);
  moduleInfo_.ircf = partAt(kFilter);
  image.From(kSensorSerial).CopyTo(moduleInfo_.identity, sizeof moduleInfo_.identity);
  moduleInfo_.integratorPlantCode = image[kIntegrator] >> 2;
  // The shift binds before the mask, so this takes bits 2 to 4: 0x14 gives 5.
  moduleInfo_.sensorVersion = image[kSensorVersion] >> 2 & 7;
  moduleInfo_.cameraBuild = image[kModuleBuild];
  return 0;
}

std::uint8_t CImageSensorVD56Gx::ShadingRevision() const {
  // Looks at bits 1 to 3 of the memory version and ignores the others. Version 0x09 gives 8 and
  // reads the early place; 0x0A gives 10 and reads the later one.
  return Image()[(Image()[kMemoryVersion] & 0x0E) < 10 ? kEarlyShadingRevision : kShadingRevision];
}

// Leaves the three outputs untouched when the module has no table, so the caller has to preset
// them. The choice of grid must stay the same as in PerModuleLSCGet, since the caller sizes its
// table by it.
void CImageSensorVD56Gx::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  if (ShadingRevision() >= kFirstSquareRevision)
    kSquareGrid.InfoGet(columns, rows, bytes);
  else if (Image()[kModuleBuild] < kFirstLateBuild)
    kTallGrid.InfoGet(columns, rows, bytes);
}

// The sensor has one colour, whose gains serve for all four planes.
void CImageSensorVD56Gx::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  CLogger::Print("CImageSensor%s::%s lscRev %x\n", chip_.name, "PerModuleLSCGet", ShadingRevision());
  // The outputs other than valid stay untouched if the module has no table. Otherwise the table is
  // filled even when its checksum fails, and valid alone tells whether to use it.
  const bool square = ShadingRevision() >= kFirstSquareRevision;
  *valid = 0;
  if (!square && Image()[kModuleBuild] >= kFirstLateBuild) return;

  const ShadingGrid& grid = square ? kSquareGrid : kTallGrid;
  // The nodes of one plane. The memory holds just that one, while the caller's table must have
  // room for all planes.
  const std::size_t nodes = grid.Bytes() / ShadingGrid::kPlanes;
  grid.PositionsGet(xPositions, yPositions);
  Image().From(square ? kSquareGains : kTallGains).CopyTo(table, nodes);
  // The sum wraps at 256 and must end at 0 together with the check byte. If the gains add up to
  // 0x1234, the check byte has to be 0xCC, as 0x34 + 0xCC = 0x100.
  std::uint8_t sum = Image()[kShadingCheck];
  for (const std::uint8_t gain : std::span(table, nodes)) sum += gain;
  *valid = sum == 0;
  // Must follow the checksum, which covers the gains as stored, and precede the copies, so that
  // each plane gets the corrected corners.
  CornersExtrapolate(grid, table);
  for (std::size_t plane = 1; plane < ShadingGrid::kPlanes; ++plane) std::copy_n(table, nodes, table + plane * nodes);
}

// The pauses let the host keep up with the log.
void CImageSensorVD56Gx::StatusRegistersDump() {
  constexpr int kLineBytes = 8, kBlockBytes = 32, kLinesAtOnce = 4, kPauseTicks = 5;
  // Register numbers of single eight-byte lines, printed first and in this order. The loop over
  // 0x0000 to 0x00FF then prints the same range again in full.
  static constexpr std::uint8_t kRows[] = {0x00, 0x20, 0xA0, 0xA8, 0xB0, 0xB8, 0xF0, 0x08, 0x10,
                                           0x18, 0x28, 0x30, 0x38, 0x40, 0x48, 0x50, 0x58, 0x60,
                                           0x68, 0x70, 0x78, 0x80, 0x88, 0x90, 0x98, 0xC0, 0xC8};
  int lines = 0;
  // Prints one range, eight registers to a line. The register number is the lambda's own copy and
  // moves on with each line, so the address printed is that of the line's first byte.
  const auto dump = [&](std::uint16_t reg, int length) {
    std::uint8_t read[kBlockBytes] = {};
    RegistersRead(reg, read, length);
    for (const std::uint8_t* b = read; b < read + length; b += kLineBytes, reg += kLineBytes) {
      CLogger::Log("%04x : %02x %02x %02x %02x %02x %02x %02x %02x\n", reg, b[0], b[1], b[2], b[3], b[4], b[5], b[6],
                   b[7]);
      // The counter lives outside the lambda, so pauses fall after every fourth line across calls.
      // The whole dump has 27 + 32 + 12 = 71 lines and 17 pauses.
      if (++lines % kLinesAtOnce == 0) KS_delay(0, kPauseTicks);
    }
  };
  for (const std::uint8_t row : kRows) dump(row, kLineBytes);
  for (std::uint16_t reg = 0x0000; reg < 0x0100; reg += kBlockBytes) dump(reg, kBlockBytes);
  for (std::uint16_t reg = 0x0790; reg < 0x07F0; reg += kBlockBytes) dump(reg, kBlockBytes);
}

// The code selects a group and the subcode an action within it. Only the two queries for module
// information and integration time return a value; other combinations, known or not, return 0.
std::uint64_t CImageSensorVD56Gx::SpecialFn(std::uint64_t code, std::uint64_t subCode, std::uint64_t argument,
                                            std::uint64_t) {
  enum : std::uint64_t { kSettings, kQueries, kKeys };
  enum : std::uint64_t { kModuleInfo, kIntegrationTime, kBackdoor };
  enum : std::uint64_t { kTrace = 0xFF, kPrintKeys = 0x4B45'5950, kLoopKey = 0x4B45'594C };

  if (code == kSettings) SettingCommand(subCode, argument);
  if (code == kQueries && subCode == kModuleInfo) return ModuleInfoPrint();
  if (code == kQueries && subCode == kIntegrationTime) return static_cast<std::uint64_t>(exposureLines_ * lineTime_);
  if (code == kQueries && subCode == kBackdoor) BackdoorCommand();
  if (code == kKeys && subCode == kPrintKeys) KeysPrint();
  // For tests without a host's key: the sensor gets its own, with the argument as the nonce.
  if (code == kKeys && subCode == kLoopKey && argument != 0) PublicKeySet(sensorKey_, kKeyBytes, argument, nullptr, 0);
  // Keeps the low 16 bits. WaitForState and StateRead test these flags before they log.
  if (code == kKeys && subCode == kTrace) traceFlags_ = static_cast<std::uint16_t>(argument);
  return 0;
}

// The synchronisation, miscellaneous and stream settings are only stored in members here. The
// charge pump and debug commands act at once.
void CImageSensorVD56Gx::SettingCommand(std::uint64_t subCode, std::uint64_t argument) {
  enum : std::uint64_t {
    kFollow,
    kRunAlone,
    kMiscellaneous0,
    kMiscellaneous1,
    kMiscellaneous2,
    kStreamSetting = 0x10,
    kChargePump0 = 0x20,
    kChargePump1,
    kDebugOn = 0xF0,
    kDebugOff,
  };
  if (subCode == kFollow) syncMode_ = SENSOR_SYNC_SLAVE;
  if (subCode == kRunAlone) syncMode_ = SENSOR_SYNC_OFF;
  // Subcodes 2, 3 and 4 become 0x00, 0x10 and 0x20.
  if (subCode >= kMiscellaneous0 && subCode <= kMiscellaneous2)
    miscellaneous_ = static_cast<std::uint8_t>((subCode - kMiscellaneous0) << 4);
  if (subCode == kStreamSetting) streamSetting_ = argument & 3;
  if (subCode == kChargePump0 || subCode == kChargePump1) ChargePumpFreqConfigSet(subCode - kChargePump0);
  if (subCode != kDebugOn && subCode != kDebugOff) return;
  // Writes four registers in a row, 0x0125 to 0x0128. Turning debugging off writes 0 to the same
  // four.
  for (std::uint16_t reg = kDebugBytes; const std::uint8_t byte : {0x0F, 0xFF, 0x8F, 0xFF})
    RegOneByteUpdate(reg++, subCode == kDebugOn ? byte : 0);
}

void CImageSensorVD56Gx::KeysPrint() {
  // The zeros are what gets printed when PublicKeyGet returns without a key. That call may boot
  // the sensor to read the key.
  std::uint8_t key[kKeyBytes] = {}, check[kKeyCheckBytes] = {};
  PublicKeyGet(key, sizeof key, check, sizeof check);
  CLogger::Print("%s: EC Public Keys:\n", chip_.name);
  for (unsigned offset = 0; offset < sizeof key; offset += 8) {
    const std::uint8_t* b = key + offset;
    CLogger::Print("    0x%04x: %02x %02x %02x %02x %02x %02x %02x %02x\n", offset, b[0], b[1], b[2], b[3], b[4], b[5],
                   b[6], b[7]);
  }
  // PublicKeyGet puts the memory revision into byte 3 and the key check value, last byte first,
  // from byte 5 on.
  CLogger::Print("%s KCV Status: %02x %02x %02x %02x\n", chip_.name, check[3], check[5], check[6], check[7]);
}

// Returns the module's bar code, if its build has one.
std::uint32_t CImageSensorVD56Gx::ModuleInfoPrint() const {
  // Mixes two sources: the fields decoded by ModuleInfoGet, which must have run before, and raw
  // bytes of the image.
  const Nvm::Bytes image = Image();
  const std::uint8_t* id = moduleInfo_.identity;
  CLogger::Print("nvm version: %x\n", image[kMemoryVersion]);
  CLogger::Print("moduleSerialNumString: %17s\n", moduleInfo_.moduleSerialNumString);
  CLogger::Print("moduleYear: %d\n", moduleInfo_.moduleYear);
  CLogger::Print("moduleWorkWeek: %02d\n", moduleInfo_.moduleWorkWeek);
  CLogger::Print("moduleDayofWeek: %d\n", moduleInfo_.moduleDayofWeek);
  CLogger::Print("moduleIRFilterID: 0x%04x\n", moduleInfo_.ircf.id);
  CLogger::Print("moduleIntegrator: 0x%04x\n", moduleInfo_.integratorPlantCode);
  CLogger::Print("moduleLensID: 0x%04x\n", moduleInfo_.lens.id);
  CLogger::Print("moduleBuild: 0x%04x\n", moduleInfo_.cameraBuild);
  CLogger::Print("sensor ver: 0x%04x\n", moduleInfo_.sensorVersion);
  CLogger::Print("sensor SN: %02x%02x%02x%02x%02x%02x%02x%02x\n", id[0], id[1], id[2], id[3], id[4], id[5], id[6],
                 id[7]);
  // Compares for equality, so a build such as 0x51 still prints and returns a bar code.
  if (moduleInfo_.cameraBuild == kFirstLateBuild) return 0;
  if (moduleInfo_.cameraBuild == kBuildWithOptics) {
    // Two 12-bit coordinates packed into three bytes: 0x28A1E5 prints as 650, 485.
    const std::uint32_t centre = image.As<Nvm::BeU24>(kOpticalCentre);
    const Nvm::Bytes optics = image.From(kFocalLength);  // Its low bits lie above the two temperatures.
    CLogger::Print("optical center: %d, %d\n", centre >> 12, centre & 0xFFF);
    // Ten bits: eight from the first byte, then the top bit of each of the next two. The bytes
    // 0x5A, 0x9E, 0x20 give 360 + 2 + 0 = 362, with temperatures 30 and 32.
    CLogger::Print("EFL: %d\n", optics[0] << 2 | optics[1] >> 7 << 1 | optics[2] >> 7);
    CLogger::Print("sensor cal temp: %d\n", optics[1] & 0x7F);
    CLogger::Print("lens cal temp: %d\n", optics[2] & 0x7F);
  }
  const std::uint32_t barCode = image.As<Nvm::BeU32>(kBarCode);
  CLogger::Print("bar code: %08x\n", barCode);
  return barCode;
}
