/*
 * Programs the front end's read and write DMA engines and reads their setup back for logs and host
 * metadata. Settings go straight to the registers of the selected bank, at offsets that layout_
 * supplies for reading or writing. Info and DMAConfigInfoGet take the picture from the hardware
 * through PictureRead, so they report what is programmed at that moment. The write engine adds
 * compression and a region, from which it derives a size if none was set.
 */
#include "camfirm/drivers/FE/CDMADrvTq11.h"

#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/service/CHostMetaDataService.h"

using namespace DmaRegisters;

bool CDMADrvTq11::IsEnabled() const { return Registers().Read(kEnable, kEnableBit); }

CDMADrvTq11::Picture CDMADrvTq11::PictureRead() const {
  const std::uint32_t format = Registers().Read(layout_.format);
  const std::uint32_t size = SizeRead();
  return {eDMAPixelFormat{kPixelFormat.Get(format)}, kPack.Get(format) != 0,
          static_cast<std::uint16_t>(PairX(size, kSizeBits)), static_cast<std::uint16_t>(PairY(size, kSizeBits))};
}

std::uint32_t CDMADrvTq11::SizeRead() const { return Registers().Read(layout_.size); }

int CDMADrvTq11::Info() const {
  CDMADrv::Info();
  if (!IsEnabled()) return 0;
  const Picture picture = PictureRead();
  // Rounds up to whole bytes, so RAW10 counts as 2 bytes and the size printed for a packed picture
  // is larger than its pixel data.
  const std::uint32_t bytesPerPixel = (GetBitsPerPixel(picture.format) + 7) / 8;
  outputter_(" %s: Width: (%04d), Height: (%04d), Size: (%d), Format: %s %s, Nblks (%d). \n", Name(), picture.width,
             picture.height, bytesPerPixel * picture.width * picture.height, GetDMAPixelFormatString(picture.format),
             picture.pack == FE_UNPACKED ? "UNPACKED" : "PACKED", Registers().Read(kBlockCount, FieldBits(0, 10)));
  return 0;
}

void CDMADrvTq11::DMAConfigInfoGet(std::uint64_t channel, const HostMetaData& meta) {
  if (!IsEnabled() || !CHostMetaDataService::instance) return;
  sHostDmaConfig* entry = CHostMetaDataService::instance->DMAConfigOneSectionGet(channel, meta);
  // Without an entry for this engine, the metadata is left as it is.
  if (!entry) return;
  const Picture picture = PictureRead();
  *entry = {.name = {},
            .enabled = 1,
            .pack = picture.pack,
            .pixelFormat = static_cast<std::uint8_t>(picture.format),
            .bitsPerPixel = static_cast<std::uint8_t>(GetBitsPerPixel(picture.format)),
            .width = picture.width,
            .height = picture.height};
  // The assignment above zeroed the name, so the bytes after a shorter name are already 0.
  std::memcpy(entry->name, Name(), std::strlen(Name()));
}

void CDMADrvTq11::Config(std::uint16_t width, std::uint16_t height, eDMAPixelFormat format, eFEPixelPackType pack,
                         eDMACompandExpandType compand) {
  SizeWrite(width, height);
  ConfigFormat(format, pack, compand);
}

void CDMADrvTq11::ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack, eDMACompandExpandType compand) {
  // Starts from the register's present value, so bits outside the fields changed here survive.
  std::uint32_t word = kPack.With(kPixelFormat.With(Registers().Read(layout_.format), format), pack);
  if (compand == DMA_COMPAND_OFF) {
    word = kCompand.With(word, 0);
  } else if (compand == DMA_COMPAND_BY_FORMAT || compand == DMA_COMPAND_FIRST_CURVE) {
    // The second curve needs both conditions: BY_FORMAT with RAW10 sets it, while BY_FORMAT with
    // RAW12 or FIRST_CURVE with RAW10 clears it. An unknown compand type leaves both companding
    // fields unchanged.
    word = kCompandSecondCurve.With(kCompand.With(word, 1), compand == DMA_COMPAND_BY_FORMAT && format == DMA_RAW10);
  }
  Registers().Write(layout_.format, word);
}

void CDMADrvTq11::Enable(bool on) { Registers().Set(kEnable, kEnableBit, on); }

void CDMADrvTq11::DMAConfig(const void* address, std::uint16_t stride, std::uint16_t x, std::uint16_t y) {
  OffsetWrite(x, y);
  DMAConfigBaseStride(address, stride);
}

void CDMADrvTq11::DMAConfigBaseStride(const void* address, std::uint16_t stride) {
  Registers().SetInPlace(layout_.address, kAddressBits, DmaAddress(address));
  Registers().SetInPlace(layout_.stride, FieldBits(kStrideBits.shift, 29), stride);
}

void CDMADrvTq11::PixelScaleOffsetConfig(std::uint16_t scale, std::uint16_t offset, bool flag) {
  Registers().Modify(layout_.pixelScaleOffset, kPixelOffset.Mask() | kPixelScale.Mask() | kPixelFlag.Mask(),
                     kPixelOffset.Of(offset) | kPixelScale.Of(scale) | kPixelFlag.Of(flag));
}

void CDMADrvTq11::CompandSet(bool enable, bool secondCurve) {
  // Works on kControl, while ConfigFormat puts the same two fields into the register at
  // layout_.format.
  Registers().Modify(kControl, kCompand.Mask() | kCompandSecondCurve.Mask(),
                     kCompand.Of(enable) | kCompandSecondCurve.Of(secondCurve));
}

void CDMADrvTq11::SizeWrite(std::uint16_t width, std::uint16_t height) {
  Registers().SetPair(layout_.size, kSizeBits, width, height);
}

void CDMADrvTq11::OffsetWrite(std::uint16_t x, std::uint16_t y) {
  Registers().SetPair(layout_.offset, kPositionBits, x, y);
}

void CDMADrvTq11Dst::CmpEnable(bool on) {
  // Compression is set before the engine is switched on, so it does not start in the wrong mode.
  // Switching compression off stops the engine too.
  Registers().Set(kCompressionControl, kEnableBit, on);
  Enable(on);
}

void CDMADrvTq11Dst::DMACmpConfig(const void* base, std::uint32_t headerSize, std::uint32_t payloadSize,
                                  std::uint32_t headerPitch) {
  const RegisterBlock registers = Registers();
  // The payload follows the header directly, so one address serves as payload start and header
  // end. With a DMA address of 0x10000, a header of 0x1000 and a payload of 0x8000, the payload
  // runs from 0x11000 to 0x19000.
  const std::uint32_t payload = DmaAddress(base) + headerSize;
  registers.SetInPlace(kPayloadStart, kCompressedAddressBits, payload);
  registers.SetInPlace(kHeaderEnd, kCompressedAddressBits, payload);
  registers.SetInPlace(kPayloadEnd, kCompressedAddressBits, payload + payloadSize);
  // Starts the count that DMACmpTileOffsetGet reports from 0 for the new buffer.
  registers.Set(kTileOffset, kTileOffsetBits, 0);
  registers.SetInPlace(kHeaderPitch, kHeaderPitchBits, headerPitch);
}

void CDMADrvTq11Dst::RegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Registers().SetPair(kRegionStart, kPositionBits, x0, y0);
  Registers().SetPair(kRegionEnd, kSizeBits, x1, y1);
}

// A sensor interface's output has no size of its own, only a region.
std::uint32_t CDMADrvTq11Dst::SizeRead() const {
  const std::uint32_t size = CDMADrvTq11::SizeRead();
  // One nonzero dimension is enough for the programmed size to be used.
  if (size & PairMask(kSizeBits)) return size;
  const std::uint32_t start = Registers().Read(kRegionStart), end = Registers().Read(kRegionEnd);
  // The end is exclusive: a region from (16, 8) to (1936, 1088) gives 1920 x 1080.
  return PairWord(PairX(end, kSizeBits) - PairX(start, kPositionBits),
                  PairY(end, kSizeBits) - PairY(start, kPositionBits), kSizeBits);
}

std::uint32_t CDMADrvTq11Dst::DMACmpTileOffsetGet() { return Registers().Read(kTileOffset, kTileOffsetBits); }
