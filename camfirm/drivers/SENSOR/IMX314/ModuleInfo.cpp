// How the IMX314 reads its module's memory, and what it tells about the module.

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX314/CImageSensorIMX314.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

constexpr std::uint8_t kOldestFormat = 3, kFirstNewerFormat = 0xF0;

// A list of defects is a count and a stream of entries: 12 bits of column, 12 of row, and for pairs a direction.
constexpr struct DefectListLayout {
  std::uint16_t offset, olderOffset;  // 0: that layout lacks the list
  std::uint8_t maxEntries;
  std::uint8_t directionBits = 0, pairDistance = 0;
  PixelPosition size = {1, 1};
} kDefectLists[] = {
    {0x600, 0x3C0, 20, 2, 2}, {0x642, 0x402, 5, 0, 0, {2, 4}}, {0x652, 0x412, 40}, {0x6CB, 0x48B, 59},
    {0x77D, 0x53D, 16, 2, 4}, {0x7B2, 0x572, 15, 1, 6},        {0x5E0, 0, 10},
};

// Two formats measured the corners further in. Each is moved along its row, by the slope to its neighbour.
void CornersExtrapolate(std::uint8_t format, std::uint8_t* table, int columns, int rows) {
  constexpr int kPlanes = 4, kRightWeight = 336;
  if (format != 3 && format != 4) return;
  const int leftWeight = format == 4 ? -62 : -164, span = format == 4 ? 274 : 172;
  for (int plane = 0; plane < kPlanes; ++plane) {
    for (const int row : {0, rows - 1}) {
      std::uint8_t* left = table + (plane * rows + row) * columns;
      std::uint8_t* right = left + columns - 1;
      *left = static_cast<std::uint8_t>(*left + (left[1] - *left) * leftWeight / span);
      *right = static_cast<std::uint8_t>(right[-1] + (*right - right[-1]) * kRightWeight / span);
    }
  }
}

}  // namespace

int CImageSensorIMX314::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  if (!NvmNeedsReading()) return 0;
  RegOneByteUpdate(kNvmLoad, 1);
  ISP_delay(0, 2);
  NvmRead(offset, length);
  return 0;
}

void CImageSensorIMX314::RevisionFind() {
  constexpr std::uint16_t kSilicon = 0x1007;
  RevisionRead();
  const std::uint32_t silicon = RegisterRead(kSilicon, 1);
  if (silicon == 0x10) CLogger::Print("IMX314 Halvic Identified. ES1 version\n");
  if (silicon != 0x16 || SecondIdentityRead(bus_) != kIdentity314) return;
  CLogger::Print("IMX314 Halvic+ Identified. ES2 selected\n");
  RevisionSet(3);
}

void CImageSensorIMX314::NVMSetMap(std::uint8_t first) {
  const Nvm::Bytes image = Image();
  if (first == kOldestFormat)
    map_ = {0, 1, 2, 0, 0x10, 0x11, 3, 4, {5, 6, 7, 8}, 0x40, 0x2F7, 0x20, 0x30, 0x31, 0x120};
  else if (first >= kFirstNewerFormat)
    map_ = {0, 1, 3, 2, 4, 5, 10, 6, {7, 8, 0x0E, 0x0F}, 0x13, 0x3F, 0x47, 0x50, 0x51, 0x60};
  else
    CLogger::Print("IMX314 NVM: 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x\n", image[0], image[1], image[2], image[3],
                   image[4]);
}

int CImageSensorIMX314::ModuleInfoGet() {
  RevisionFind();
  NVMDataLoadFromSensor(0, kNvmBytes);
  const Nvm::Bytes image = Image();
  NVMSetMap(image[0]);

  sCImageSensorModuleInfo& info = moduleInfo_;
  info.integratorPlantCode = image[map_.plant] >> 3;
  info.actuator.present = info.focus.present = 0;
  info.lens = {.present = 1, .id = static_cast<std::uint16_t>(image[map_.lens] >> 5)};
  info.ircf = {.present = 1, .id = image[map_.ircf]};
  info.led = {.present = 1, .id = 1};
  info.cameraBuild = static_cast<std::uint16_t>(image[map_.build] << 8 | image[map_.config]);
  info.colorCalMode = info.cameraBuild != 0;
  // One build of the newer formats kept the oldest one's byte order.
  const bool littleEndian = image[0] == kOldestFormat || (image[map_.plant] == 0x49 && image[map_.build] == 0x50);
  const Nvm::Bytes color = image.From(image[map_.colorSelector] & 0x0F ? map_.colorOverride : map_.color);
  info.colorCal[1] = littleEndian ? Legacy::ColorRatiosOf<Nvm::U16>(color) : Legacy::ColorRatiosOf(color);
  info.identity[0] = image[map_.plant];
  image.From(map_.serial).CopyTo(info.identity + 1, sizeof info.identity - 1);
  getSensorSerialNumString();
  ManufacturingDateSet(&info);
  LoadDefectTable();
  return 0;
}

void CImageSensorIMX314::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  CImageSensor::GetBasicModuleInfo(hasFocus, hasStrobe, type, hasOis);
  *hasFocus = true;
}

int CImageSensorIMX314::getSensorSerialNumString() {
  return SerialNumber::Of(Image().From(map_.serial)).TextMake(moduleInfo_.moduleSerialNumString);
}

// A direction of one bit chooses between down and right.
PixelPosition CImageSensorIMX314::GetDerivedDefect(std::size_t list, std::uint32_t direction, PixelPosition first) {
  const DefectListLayout& layout = kDefectLists[list];
  return PairPartner(first, layout.directionBits == 1 ? (direction == 0 ? 2 : 0) : direction, layout.pairDistance);
}

void CImageSensorIMX314::LoadDefectTable() {
  constexpr std::size_t kMaxPixels = 220, kLayoutSelector = 0x866;
  const bool older = (Image()[kLayoutSelector] & 7) == 1;
  defects_.Begin({8, 56}, kMaxPixels);
  for (std::size_t list = 0; list < std::size(kDefectLists); ++list) {
    const DefectListLayout& layout = kDefectLists[list];
    const std::size_t offset = older ? layout.olderOffset : layout.offset;
    if (offset == 0) continue;
    BitCursor entries(Image().From(offset + 1));
    for (int left = std::min(Image()[offset], layout.maxEntries); left > 0; --left) {
      const int column = static_cast<int>(entries.Take(12)), row = static_cast<int>(entries.Take(12));
      defects_.BlockAdd({column, row}, layout.size);
      if (layout.pairDistance != 0)
        defects_.Add(GetDerivedDefect(list, entries.Take(layout.directionBits), {column, row}));
    }
  }
}

void CImageSensorIMX314::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  kGrid.InfoGet(columns, rows, bytes);
}

void CImageSensorIMX314::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  const Nvm::Bytes image = Image(), block = image.From(map_.shading);
  kGrid.PositionsGet(xPositions, yPositions);
  const bool sound = Legacy::ShadingTableGet(block, kGrid.Bytes(), image[0] >= kFirstNewerFormat, table);
  // Two builds left the factory with wrong tables.
  const bool recalled = image[map_.project] == 0x15 && image[map_.plant] >> 3 == 9 && image[map_.version] == 0x0C &&
                        Nvm::IsOneOf(moduleInfo_.cameraBuild, {0x4060, 0x4080});
  *valid = sound && !recalled;
  if (!recalled && (block[0] & 3) == 3) CornersExtrapolate(block[0] >> 2, table, kGrid.columns, kGrid.rows);
}
