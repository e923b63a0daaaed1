// The module's memory: reading it, and its build information, defects and shading.
#include <algorithm>

#include "camfirm/common/misc/Platform.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace IMXx14;
using SensorFamily::BitCursor;
using SensorFamily::PixelPosition;

namespace {

// Loads the module's memory from the sensor into data_ and takes build information, defective
// pixels and shading from it. NVMDataLoadFromSensor switches the output off, waits for the memory
// and copies it page by page through a register window. The other methods read the image, mostly
// at the offsets in nvmMap_, so the load and the map have to come first. Defects pass from a
// directory or a plain list through DefectRecordAdd to the virtual DefectAdd, where a derived
// class can step in.
constexpr sSensorRegister kOutputOff[] = {{kLinkEnable, 0}, {kLinkPower, 0}, {kOutputEnable, 0}};
// The page number comes before the transfer, so that the transfer is for page 0.
constexpr sSensorRegister kFirstPageLoad[] = {{kNvmPageNumber, 0}, {kNvmTransfer, 1}};

// The 15 columns and the 11 rows below lie closer together towards the edges: the first step here
// is 0.03, and those in the middle are about 0.08.
constexpr float kShadingX[] = {0.01f,  0.04f,  0.092f, 0.173f, 0.255f, 0.337f, 0.418f, 0.5f,
                               0.582f, 0.663f, 0.745f, 0.827f, 0.908f, 0.96f,  0.99f};
constexpr float kShadingY[] = {0.01f, 0.05f, 0.133f, 0.255f, 0.378f, 0.5f, 0.623f, 0.745f, 0.868f, 0.95f, 0.99f};
constexpr SensorFamily::ShadingGrid kShadingGrid = {kShadingX, kShadingY};

// A defect's record has twelve bits each for column and row. That of a pair ends with the direction to its partner.
constexpr int kCoordinateBits = 12, kPositionBits = 2 * kCoordinateBits;
// Records count from an origin 8 columns and 16 rows before that of the pixels passed to
// DefectAdd.
constexpr PixelPosition kOnePixel = {1, 1}, kRecordOrigin = {.column = 8, .row = 16};
// The order of the entries is that of the counts and records in a directory, so entries that look
// alike must not be merged or moved.
constexpr struct DefectType {
  int countBits = 8;
  int directionBits = 0;
  int distance = 0;
  PixelPosition block = kOnePixel;
} kDefectTypes[] = {
    {.block = {.column = 2, .row = 4}},
    {.directionBits = 2, .distance = 2},
    {.directionBits = 2, .distance = 4},
    {.directionBits = 1, .distance = 4},
    {},
    {.countBits = 16},
    {},
    {},
    {},
    {},
};
// Nine counts of 8 bits and one of 16 make 88 bits, which are 11 bytes. A change to the types'
// countBits has to be carried over to this number.
constexpr std::size_t kDefectCountBytes = 11;

}  // namespace

// Checks access by writing alone: the first write that the bus does not confirm ends the test. On
// success the output is off and a transfer of page 0 has been requested.
bool CImageSensorIMXx14::NVMDataAccessible(std::uint16_t address, CSMBusController* bus, const char* kLogSource) {
  const auto written = [&](const sSensorRegister& entry) {
    return bus->Write(address, entry.address, static_cast<std::uint8_t>(entry.value), kBusDefaultTimeout) == BUS_OK;
  };
  if (std::ranges::all_of(kOutputOff, written) && std::ranges::all_of(kFirstPageLoad, written)) return true;
  FFW_ERROR("Sensor NVM Data not accessible\n");
  return false;
}

int CImageSensorIMXx14::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  constexpr std::uint32_t kPageBytes = 64, kWordBytes = 4, kCorrectionOffFlag = 1 << 2;
  constexpr int kTransferTicks = 2;
  // A stream rules out a load because the load switches the output off. These cases also return 0,
  // so the result does not tell whether anything was read. The test of the offset keeps the
  // subtraction further down from wrapping.
  if (IsExternalNVMDataLoaded(offset, length) || streaming_ || nvmCached_ || !data_ || offset >= kNvmBytes) return 0;

  NvmPrepare();
  for (const sSensorRegister& entry : kOutputOff) RegistersUpdate({entry});
  if (chip_.linkDownTicks) KS_delay(0, chip_.linkDownTicks);
  RegistersUpdate({{kNvmSetup, chip_.nvmSetup}, kFirstPageLoad[0], kFirstPageLoad[1]});
  // If the memory does not become ready within the polls, the load still goes on.
  for (int poll = 0; poll < chip_.nvmPolls; ++poll) {
    const std::uint32_t status = RegisterRead(kNvmReady, 1);
    if (status & 1) break;
    CLogger::Print("IMX%x Error NVM Read: StatByte: 0x%x, i=%d\n", model_.id, status, poll);
    if (chip_.nvmPollTicks) KS_delay(0, chip_.nvmPollTicks);
  }
  // The header is read while page 0 is in the window, so that a derived class can note it before
  // the rest is loaded.
  std::uint8_t header[4] = {};
  RegistersRead(kNvmWindow, header, sizeof header);
  NvmHeaderNote(header);
  // Switching the error correction off has no effect on this sensor.
  if (const std::uint32_t flags = BootArgOrZero(0); flags & kCorrectionOffFlag)
    CLogger::Print("ECC_OFF camFWArg2 (%x): 0x%x\n", model_.id, flags);
  RegOneByteUpdate(kNvmTransfer, 1);
  KS_delay(0, kTransferTicks);

  length = std::min(length, kNvmBytes - offset);
  // Reading a part must not mark the whole memory as cached. After the line above, the length
  // equals kNvmBytes only for a load from offset 0 to the end.
  bool complete = length == kNvmBytes;
  // Whole pages are used for a load from 0 in multiples of 64 bytes, and words otherwise. Word
  // reads can go past the length asked for: 10 bytes from offset 80 are read as 12.
  const std::uint32_t transfer = offset == 0 && length % kPageBytes == 0 ? kPageBytes : kWordBytes;
  for (std::uint32_t position = offset, end = offset + length; position < end;) {
    const std::uint32_t inPage = position % kPageBytes;
    // The page is selected at each page start, and once more for a load that begins inside a page:
    // offset 80 is byte 16 of page 1.
    if (inPage == 0 || position == offset)
      RegOneByteUpdate(kNvmPageNumber, static_cast<std::uint8_t>(position / kPageBytes));
    // No read crosses the end of the window: a word read at offset 62 is cut to two bytes, and the
    // next one starts page 1.
    const std::uint32_t bytes = std::min(transfer, kPageBytes - inPage);
    // A failed read does not stop the loop, but it keeps nvmCached_ false, so a later call loads
    // again.
    complete &= RegistersRead(static_cast<std::uint16_t>(kNvmWindow + inPage), data_ + position, bytes) == BUS_OK;
    position += bytes;
  }
  nvmCached_ = complete;
  return 0;
}

void CImageSensorIMXx14::ModuleFieldsTake() {
  const Nvm::Bytes image = Image();
  const auto partAt = [&](std::size_t offset) {
    // The number is in the top three bits of the byte.
    return sModulePart{1, static_cast<std::uint16_t>(image[offset] >> 5)};
  };
  moduleInfo_.integratorPlantCode = image[nvmMap_.module] >> 3;
  moduleInfo_.actuator = moduleInfo_.focus = {};
  moduleInfo_.lens = partAt(nvmMap_.lens);
  moduleInfo_.ircf = partAt(nvmMap_.filter);
  moduleInfo_.led = {1, 1};
  moduleInfo_.cameraBuild = ConfigurationNumber();
  moduleInfo_.colorCalMode = moduleInfo_.cameraBuild != 0;

  constexpr int kAbsolute = 1;
  // A non-zero low half of this byte marks a recalibrated module, whose newer ratios then replace
  // the first ones.
  const std::size_t ratios = image[nvmMap_.recalibrated] & 0x0F ? nvmMap_.recalibratedRatios : nvmMap_.colorRatios;
  // A ratio has 12 bits, and the upper four are dropped: 0xF200 gives 0x200 or 512, and times 8
  // that is 4096.
  const auto ratio = [&](int i) -> std::uint16_t { return (image.As<Nvm::BeU16>(ratios + 2 * i) & 0x0FFF) * 8; };
  moduleInfo_.colorCal[kAbsolute] = {ratio(0), ratio(1), ratio(2), ratio(3)};
  // The identity is the module byte followed by the serial bytes, which fill the rest of the
  // array.
  moduleInfo_.identity[0] = image[nvmMap_.module];
  image.From(nvmMap_.serial).CopyTo(moduleInfo_.identity + 1, sizeof moduleInfo_.identity - 1);
}

void CImageSensorIMXx14::ProcessTake() {
  constexpr std::size_t kColorFilterByte = 0x13C9;
  const std::uint32_t filterType = SensorFamily::ColorFilterTypeOf(Image()[kColorFilterByte]);
  moduleInfo_.process = SensorFamily::ProcessOf(filterType);
  // The version is in the top six bits of the byte at the shading offset.
  moduleInfo_.lscVersion = Image()[nvmMap_.shading] >> 2;
  CLogger::Print("IMX%x:colorFilterType = %d process = %d lsc %x\n", model_.id, filterType, moduleInfo_.process,
                 moduleInfo_.lscVersion);
}

// A directory has the count of each type, and then the records of one type after the other, each from a whole byte on.
void CImageSensorIMXx14::DefectDirectoryAdd(Nvm::Bytes directory) {
  const Nvm::Bytes stream = directory.From(kDefectCountBytes);
  BitCursor counts(directory), records(stream);
  for (const DefectType& type : kDefectTypes) {
    // The count is cut to the number of 24-bit positions that the whole stream could hold, so 240
    // bytes allow at most 80. This keeps a meaningless count from running for up to 65535 records.
    const auto count = std::min<std::size_t>(counts.Take(type.countBits), stream.Size() * 8 / kPositionBits);
    for (std::size_t i = 0; i < count; ++i)
      DefectRecordAdd(records.Take(kPositionBits + type.directionBits), type.directionBits, type.distance, type.block);
    // Three pair records of 26 bits take 78 bits, so two bits are skipped before the next type.
    records.AlignToByte();
  }
}

// The records follow each other without gaps, three bytes each. The count is used as given, so the
// caller has to pass one that fits the stream.
void CImageSensorIMXx14::SingleDefectsAdd(std::uint32_t count, Nvm::Bytes stream) {
  for (BitCursor records(stream); count > 0; --count) DefectRecordAdd(records.Take(kPositionBits), 0, 0, kOnePixel);
}

void CImageSensorIMXx14::DefectRecordAdd(std::uint32_t record, int directionBits, int distance, PixelPosition block) {
  constexpr std::uint32_t kRight = 0, kDown = 2;
  const int position = static_cast<int>(record >> directionBits);
  // The column is in the upper twelve bits: position 0x064032 has column 100 and row 50, which
  // become 92 and 34.
  const int column = (position >> kCoordinateBits) - kRecordOrigin.column;
  const int row = position % (1 << kCoordinateBits) - kRecordOrigin.row;
  // The block is filled row by row from its first pixel: in the block of 2 by 4, i = 5 is one
  // column to the right and two rows down.
  for (int i = 0; i < block.column * block.row; ++i) DefectAdd({column + i % block.column, row + i / block.column});
  if (directionBits == 0) return;
  // Two bits are the direction itself. A single bit chooses between right for 1 and down for 0.
  const std::uint32_t direction = directionBits == 2 ? record & 3 : record & 1 ? kRight : kDown;
  DefectAdd(SensorFamily::PairPartner({column, row}, direction, distance));
}

void CImageSensorIMXx14::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  kShadingGrid.InfoGet(columns, rows, bytes);
}

void CImageSensorIMXx14::ShadingGet(std::size_t offset, std::uint8_t* table, float* xPositions,
                                    float* yPositions) const {
  // The caller's table needs kShadingBytes, and this check ties that size to the grid's rows and
  // columns.
  static_assert(kShadingGrid.Bytes() == kShadingBytes);
  Image().From(offset).CopyTo(table, kShadingBytes);
  kShadingGrid.PositionsGet(xPositions, yPositions);
}
