// Register lists, and the rows that a mode reads.

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"

using namespace SensorFamily;

// The writes change nothing.
void CImageSensorLpdp::MakerListSend(std::size_t pairs) {
  static constexpr sSensorRegister kStandIn[] = {{kModeSelect, 0}};
  // One write goes out for each count, and none for 0.
  for (; pairs > 0; --pairs) ListSend(kStandIn);
}

// The puts below fill the 30 places of ModeList exactly: 3 + 2 + 12 + 2 + 8 + 3 bytes. Nothing
// checks the end, so another register needs a larger array. `config` must be one that ConfigGet
// knows, as its result is used unchecked.
CImageSensorLpdp::ModeList CImageSensorLpdp::ModeListMake(std::uint32_t config, std::uint32_t clocksPerPixel) const {
  const sCImageSensorConfig& mode = *ConfigGet(config);
  const ReadOutWindow& window = Windows()[config < Windows().size() ? config : 0];
  const bool twoImages = IsSifrOnGet(config);
  ModeList list;
  auto pair = list.begin();
  // Writes each value highest byte first to consecutive registers: 0x1234 in two bytes puts 0x12
  // in `reg` and 0x34 in the next. `pair` is shared by all calls, so each goes on where the last
  // one ended.
  const auto put = [&pair](std::uint16_t reg, int bytes, std::initializer_list<std::uint32_t> values) {
    for (const std::uint32_t value : values) {
      for (int i = bytes - 1; i >= 0; --i) *pair++ = {reg++, static_cast<std::uint8_t>(value >> 8 * i)};
    }
  };
  put(kFrameLength, 3, {mode.frameLength});
  put(kLineLength, 2, {mode.lineLength * clocksPerPixel});
  // The rows appear twice because the rows read and the rows sent have registers of their own. A
  // mode starts with both the same, and RowsQueue can change them later.
  put(kStartColumn, 2, {window.xStart, window.xEnd, window.yStart, window.yEnd, window.yStart, window.yEnd});
  put(kBinning, 1, {mode.binH, mode.binV});
  // With two images in a frame each gets half of the rows: an output height of 3000 is written as
  // 1500.
  put(kDigitalCropX, 2,
      {window.digitalCropX, window.digitalCropY, mode.outputWidth, std::uint32_t{mode.outputHeight} >> twoImages});
  put(kSecondFrameLength, 3, {twoImages ? mode.frameLength / 2 : 0});
  return list;
}

// The last pair is repeated to make up the number.
void CImageSensorLpdp::MadeListSend(const ModeList& list, std::size_t pairs) {
  ListSend(list);
  // 33 pairs mean three repeats. A number below the list's size does not shorten it.
  for (; pairs > list.size(); --pairs) ListSend({&list.back(), 1});
}

CImageSensorLpdp::RegisterValues CImageSensorLpdp::RegisterValuesOf(std::span<const sSensorRegister> list,
                                                                    std::uint8_t defaultEndRowHigh) {
  // Each entry has a register, its place in `found` and the value used if the list lacks it. The
  // defaults describe a full read-out: columns 0 to 4095, rows 0 to 3071 and an output of 4096 by
  // 3072. `defaultEndRowHigh` changes only the last row read, not the last row sent.
  const sRegSearchEntry entries[] = {{0x0174, 0, 0x00},
                                     {0x0175, 1, 0x00},
                                     {0x0176, 2, 0x00},
                                     {0x0177, 3, 0x00},
                                     {0x015C, 4, 0x00},
                                     {0x015D, 5, 0x00},
                                     {0x015E, 6, 0x0F},
                                     {0x015F, 7, 0xFF},
                                     {0x0160, 8, 0x00},
                                     {0x0161, 9, 0x00},
                                     {0x0162, 10, defaultEndRowHigh},
                                     {0x0163, 11, 0xFF},
                                     {0x0178, 12, 0x10},
                                     {0x0179, 13, 0x00},
                                     {0x017A, 14, 0x0C},
                                     {0x017B, 15, 0x00},
                                     {0x0164, 16, 0x00},
                                     {0x0165, 17, 0x00},
                                     {0x0166, 18, 0x0B},
                                     {0x0167, 19, 0xFF}};
  std::uint8_t found[std::size(entries)];
  RegisterListSearch(entries, std::size(entries), list.data(), list.size(), found, true);
  RegisterValues values;
  // Two neighbouring bytes make one value, so the entries must stay in pairs with the high byte
  // first. Value 5, the last row read, comes from bytes 10 and 11.
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = Nvm::Bytes::Of(found).As<Nvm::BeU16>(2 * i);
  return values;
}

std::uint32_t CImageSensorLpdp::TimingReadBack() {
  secondTotalV_ = RegisterRead(kSecondFrameLength, 3);
  const std::uint32_t end = RegisterRead(kReadOutEndRow, 2), start = RegisterRead(kReadOutStartRow, 2);
  // The last row is itself read, hence the 1: rows 8 to 3007 are 3000 rows.
  readOutHeight_ = end - start + 1;
  return start;
}

void CImageSensorLpdp::RowsQueue(std::uint32_t start, std::uint32_t end, bool alsoRead, std::uint8_t (&bytes)[10]) {
  // The first word is the register where the burst starts. With `alsoRead` the burst runs on from
  // the rows read into the rows sent, so those registers must be adjacent.
  const std::uint32_t words[] = {alsoRead ? kReadOutStartRow : kWindowStartRow, start, end, start, end};
  for (std::size_t i = 0; i < sizeof bytes; ++i) bytes[i] = static_cast<std::uint8_t>(words[i / 2] >> (i & 1 ? 0 : 8));
  // The first two bytes are the register's address. Without `alsoRead` the last four bytes are
  // filled but not sent.
  bus_->EnqueueWrite(deviceAddress_, bytes, 2, bytes + 2, alsoRead ? 8 : 4, kBusDefaultTimeout);
}

void CImageSensorLpdp::ImageStreamEnable() {
  sSensorStream& image = streamInfo_.streams[0];
  // The size comes from the current mode, so the mode has to be chosen before this call.
  image.width = Mode().outputWidth;
  image.height = Mode().outputHeight;
  image.enabled = true;
}
