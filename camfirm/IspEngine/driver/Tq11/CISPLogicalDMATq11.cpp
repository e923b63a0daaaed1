#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"

#include <initializer_list>
#include <utility>

#include "camfirm/IspEngine/CIspHWRegConfig.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRegActionTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace DmaRegisters;

namespace {

constexpr char kLogSource[] = "IspEngine/driver/Tq11/CISPLogicalDMATq11";

constexpr std::uint32_t kCompandingControlBytes = 12;
constexpr RegisterField kCompandingEnable = FieldBit(0);

// A linear port counts its length in units of 2^shift bytes.
std::uint32_t LengthShift(std::uint32_t id) {
  switch (id) {
    case kDmaStats0Thumbnail:
    case kDmaStats1Thumbnail:
    case kDmaRsmOutput:
    case kDmaClrRsmInput:
      return 1;
    case kDmaRscl0Afe:
    case kDmaRscl0Fpc:
    case kDmaRscl1Afe:
    case kDmaRscl1Fpc:
    case kDmaStats0Sums:
    case kDmaStats0Tiles:
    case kDmaStats1Sums:
    case kDmaStats1Tiles:
    case kDmaMsLevel1In:
    case kDmaMsLevel2In:
    case kDmaMsLevel3In:
    case kDmaMsLevel4In:
    case kDmaMsLevel1Out:
    case kDmaMsLevel2Out:
    case kDmaMsLevel3Out:
    case kDmaMsLevel4Out:
      return 2;
    case kDmaMsLevel0In:
    case kDmaMsLevel0Out:
      return 3;
    default:
      return 0;
  }
}

// The tunables change the defaults, so they are read for every job.
std::uint32_t Default(std::uint32_t offset) {
  std::uint32_t value = 0;
  CIspHWRegConfig::pDefaultHWRegValue->ReadRegValue(offset, value);
  return value;
}

void Add(CISPRegActionTq11* list, std::uint32_t offset, std::initializer_list<std::uint32_t> values) {
  list->AddRun(offset, values);
}

}  // namespace

CISPLogicalDMATq11::CISPLogicalDMATq11(const char* name, CObject* parent, _eISPHWTq11DMAId id, bool compress)
    : CISPLogicalDMA(name, parent, static_cast<std::uint16_t>(id)) {
  FFW_ASSERT(id < kIspDmas);
  blockOffset_ = DmaBlockOffset(id);
  compression_.enable = compress;
}

bool CISPLogicalDMATq11::IsInput() const {
  return Kind() != eDmaKind::Write && Kind() != eDmaKind::LinearWrite && Kind() != eDmaKind::WideWrite;
}

// Settings

void CISPLogicalDMATq11::EnableSet(bool enable) {
  enable_ = enable;
  if (!enable) patch_.enable = false;
}

void CISPLogicalDMATq11::SetupPatchDma(bool enable, std::uint32_t patchWidth, std::uint32_t patchHeight,
                                       std::uint32_t patches, const std::uint32_t* table, std::uint32_t tableBytes) {
  patch_ = {enable, patchWidth, patchHeight, patches, table, tableBytes};
}

void CISPLogicalDMATq11::DMACompHdrModeConfig(std::uint8_t headerMode, std::uint8_t headerShift,
                                              std::uint8_t extraBit) {
  compression_.headerMode = headerMode;
  compression_.headerShift = headerShift;
  compression_.extraBit = extraBit;
}

void CISPLogicalDMATq11::DMACompBfrConfig(std::uint64_t headerStride, std::uint64_t headerSize,
                                          std::uint64_t payloadAddress, std::uint64_t payloadSize,
                                          std::uint64_t tileOffset) {
  compression_.buffer = {headerStride, headerSize, payloadAddress, payloadSize, tileOffset};
  compression_.bufferConfigured = true;
}

void CISPLogicalDMATq11::DMACmpnConfig(const _sCmpnDmaParameterCmpn* companding,
                                       const _sCmpnDmaParameterComp* compression) {
  constexpr RegisterField kSelector = FieldBit(1), kLines = FieldBits(0, 12), kLevel = FieldBits(8, 15);
  if (companding) {
    std::uint32_t(&control)[3] = companding_.control;
    control[0] = kCompandingEnable.With(kSelector.With(control[0], companding->selector), companding->enable);
    control[1] = kAddressBits.With(control[1], companding->lineLength);
    control[2] = kLines.With(control[2], companding->lines);
    for (std::uint32_t i = 0; i < std::size(companding->table); ++i)
      companding_.table[i] = kAddressBits.With(companding_.table[i], companding->table[i]);
  }
  if (compression) {
    std::uint32_t& control = companding_.compressionControl;
    control = kEnableBit.With(kLevel.With(control, compression->level), compression->enable);
  }
}

// Registers

void CISPLogicalDMATq11::Convert2HWAction(CISPRegActionTq11* list) {
  if (kIspDmaMap[id_].IsPort()) {
    const std::uint32_t end = blockOffset_ + kIspDmaMap[id_].bytes;
    const Run run = MainRegisters();
    list->AddRun(blockOffset_, {run.begin(), run.end()});
    if (enable_ && IsFollowedBy(eDmaKind::Compression)) Convert2HWActionComp(list, IsInput(), end);
    if (enable_ && IsFollowedBy(eDmaKind::Companding)) Convert2HWActionCmpn(list, end);
  }
  if (id_ == kDmaKeyInput) PatchConvert(list);
}

CISPLogicalDMATq11::Run CISPLogicalDMATq11::MainRegisters() const {
  constexpr std::uint32_t kFormatBase = 2, kWideCoordinate = 0xF'FFFF;
  const auto byDefault = [&](std::uint32_t offset) { return Default(blockOffset_ + offset); };
  const std::uint32_t enable = kEnableBit.With(byDefault(kEnable), enable_);
  if (!enable_) return {enable};

  const std::uint32_t blocks = byDefault(0x04) & PairMask(11);
  const std::uint32_t priority = byDefault(0x08) & PairWord(0xFF, 0x1FF);
  const std::uint32_t formatWord = kFormatBase | kPixelFormat.Of(format) | kPack.Of(pack) | FieldBit(17).Of(auxByte) |
                                   kCompand.Of(compand) | kCompandSecondCurve.Of(compandSecondCurve);
  const std::uint32_t base = static_cast<std::uint32_t>(address) & kAddressBits.Mask();
  const std::uint32_t line = compression_.enable ? 0 : stride & kStrideBits.Mask();
  const std::uint32_t position = PairWord(offsetX, offsetY, kPositionBits);
  const std::uint32_t frame = PairWord(width, height, kSizeBits);
  const std::uint32_t scale = kPixelScale.Of(auxWord[0]) | kPixelOffset.Of(auxWord[1]) | kPixelFlag.Of(linearFlag);
  const std::uint32_t x = offsetX & kWideCoordinate, y = offsetY & kWideCoordinate;

  switch (Kind()) {
    case eDmaKind::Read:
      return {enable, blocks, priority, formatWord, base, line, position, frame, scale};
    case eDmaKind::WideRead:
      return {enable, blocks, priority, formatWord, base, line, x, y, width, height, scale};
    case eDmaKind::Write:
      return {enable,
              blocks,
              priority,
              writeControl & 3u,
              formatWord,
              base,
              line,
              position,
              frame,
              scale,
              byDefault(0x28) & 3,
              PairWord(crop.x0, crop.y0, kPositionBits),
              PairWord(crop.x1, crop.y1, kSizeBits)};
    case eDmaKind::WideWrite:
      return {enable, blocks, priority, 0,     formatWord,          base,    line,    x,
              y,      width,  height,   scale, byDefault(0x30) & 3, crop.x0, crop.x1, crop.y0,
              crop.y1};
    default:
      return {enable, blocks, priority, 0, base, kLinearLengthBits.Of(size >> LengthShift(id_)), byDefault(0x18) & 1};
  }
}

// A compressed frame starts with a header of four bytes for each tile, whose lines are padded to 128 bytes; header mode
// n folds 2^n rows of tiles into one line. The payload follows, and is never larger than the plain frame.
CISPLogicalDMATq11::CompressedBuffer CISPLogicalDMATq11::CompressedLayout() const {
  constexpr sRectSize kTiles[] = {{128, 1}, {32, 4}, {16, 8}};
  constexpr std::uint64_t kAlignment = 128, kPayloadBits = 0x3FFF'FF80;
  FFW_ASSERT(compression_.tileMode < std::size(kTiles));
  if (compression_.bufferConfigured) return compression_.buffer;

  const sRectSize tile = kTiles[compression_.tileMode];
  const std::uint64_t columns = width + 2ull * offsetX, rows = height + 2ull * offsetY;
  const std::uint64_t tileBytes = ShiftLeft(std::uint64_t{4}, compression_.headerMode + compression_.headerShift);
  const std::uint64_t headerStride = QuotientUp(QuotientUp(columns, tile.width) * tileBytes, kAlignment) * kAlignment;
  const std::uint64_t headerLines =
      QuotientUp(QuotientUp(rows, tile.height), ShiftLeft(std::uint64_t{1}, compression_.headerMode));
  const std::uint64_t plainBytes = QuotientUp(rows * columns * DMAPixelCountGet(format), 8);
  return {.headerStride = headerStride,
          .headerSize = headerLines * headerStride,
          .payloadAddress = address + headerLines * headerStride,
          .payloadSize = (plainBytes + kAlignment - 1) & kPayloadBits};
}

void CISPLogicalDMATq11::Convert2HWActionComp(CISPRegActionTq11* list, bool isInput, std::uint32_t offset) const {
  const CompressedBuffer buffer = CompressedLayout();
  const auto field = [](RegisterField bits, std::uint64_t value) {
    return static_cast<std::uint32_t>(value) & bits.Mask();
  };
  const std::uint32_t start = field(kCompressedAddressBits, buffer.payloadAddress);
  const std::uint32_t end = field(kCompressedAddressBits, buffer.payloadAddress + buffer.payloadSize);
  const std::uint32_t headerEnd = field(kCompressedAddressBits, address + buffer.headerSize);
  const std::uint32_t pitch = field(kHeaderPitchBits, buffer.headerStride);
  const std::uint32_t mode = kEnableBit.Of(compression_.enable) | FieldBit(1).Of(compression_.extraBit) |
                             FieldBits(2, 3).Of(compression_.headerMode);
  const std::uint32_t control = FieldBits(0, 3).With(Default(offset + (isInput ? 12 : 0)), mode);
  if (isInput)
    Add(list, offset, {start, end, headerEnd, control, pitch, 0, 0, 0, 0});
  else
    Add(list, offset,
        {control, pitch, start, end, headerEnd, 0, Default(offset + 24), Default(offset + 28),
         field(kTileOffsetBits, buffer.tileOffset)});
}

void CISPLogicalDMATq11::Convert2HWActionCmpn(CISPRegActionTq11* list, std::uint32_t offset) {
  // Four of the ports also compress, and have a small block for that before their companding registers.
  const std::uint32_t nextBlockBytes = kIspDmaMap[id_ + 1].bytes;
  if (nextBlockBytes != kCompandingControlBytes) {
    Add(list, offset, {companding_.compressionControl});
    offset += nextBlockBytes;
  }
  list->AddRun(offset, companding_.control);
  if (kCompandingEnable.Get(companding_.control[0])) list->AddCmpnAction(offset, kCompandingEnable.Mask());
  if (std::exchange(companding_.tableUpdate, false)) list->AddRun(offset + kCompandingControlBytes, companding_.table);
}

void CISPLogicalDMATq11::PatchConvert(CISPRegActionTq11* list) const {
  constexpr std::uint32_t kPatchControl = 0x1'4568, kPatchOff = 0x8010, kPatchTable = 124;
  if (!patch_.enable) return Add(list, kPatchControl, {kPatchOff});
  Add(list, kPatchControl,
      {kEnableBit.Mask() | FieldBits(1, 11).Of(patch_.width) | FieldBits(12, 22).Of(patch_.height),
       FieldBits(0, 11).Of(patch_.count)});
  CLogger::Log("Here we setup the PatchDma for id %d\n", id_);
  list->AddPioPacketForATable(patch_.table, patch_.tableBytes / 4, 1, kPatchTable);
}

// Debugging

void CISPLogicalDMATq11::GetDmaInfo(std::uint32_t& addressRegister, std::uint32_t& isInput) {
  isInput = IsInput();
  addressRegister = blockOffset_;
  if (!kIspDmaMap[id_].IsPort()) return;
  addressRegister += IsInput() ? kRead.address : Kind() == eDmaKind::LinearWrite ? kLinearAddress : kWrite.address;
}

void CISPLogicalDMATq11::Dump2(DumpOutput file, std::uint32_t bank) {
  if (!kIspDmaMap[id_].IsPort()) return;
  std::uint32_t offset = blockOffset_;
  for (const std::uint32_t value : MainRegisters()) {
    file("mem -32 $ISP_BANK_%d_ADDR+0x%x  0x%x ;\n", bank, offset, value);
    offset += 4;
  }
}
