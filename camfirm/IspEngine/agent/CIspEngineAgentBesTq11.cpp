#include "camfirm/IspEngine/agent/CIspEngineAgentBesTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/driver/Tq11/CISPBESProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMATq11.h"
#include "camfirm/bases/FrameMessages.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/HostPictures.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "IspEngine/Tq11/CIspEngineAgentBesTq11";
constexpr std::uint64_t kStackBytes = 16384;

using Matrix = float[9];

// Narrow tiles leave room for more lines.
std::uint32_t LineMode(std::uint32_t inputWidth) {
  return inputWidth > 2304 ? 0 : inputWidth > 1536 ? 1 : inputWidth > 1152 ? 2 : 3;
}

}  // namespace

struct CIspEngineAgentBesTq11::Format {
  static std::optional<Format> OfInput(std::uint8_t code) {
    constexpr Format kFormats[] = {{HostPictureFormat(0), 1, 2},
                                   {HostPictureFormat(1), 1, 1},
                                   {HostPictureFormat(2), 2, 2},
                                   {HostPictureFormat(3), 2, 1}};
    return code < std::size(kFormats) ? std::optional(kFormats[code]) : std::nullopt;
  }

  static Format OfOutput(std::uint8_t code) {
    switch (code) {
      case 0x01:
        return {DMA_YCC4228_1PLANE, 1, 1, 0};
      case 0x12:
      case 0x13:
        return {DMA_YCC42010_2PLANE, 2, 2, 5, code == 0x12 ? FE_UNPACKED : FE_PACKED};
      case 0x19:
      case 0x1a:
        return {DMA_YCC42210_1PLANE, 2, 1, 2, code == 0x19 ? FE_UNPACKED : FE_PACKED};
      default:
        return {DMA_YCC4208_2PLANE, 1, 2, 4};
    }
  }

  eDMAPixelFormat pixels;
  std::uint32_t sampleBytes;
  std::uint32_t planes;
  std::uint32_t scalerFormat = 0;
  eFEPixelPackType pack = FE_UNPACKED;  // the output's holds for all ports
};

// The part of a picture that one tile reads or writes.
struct CIspEngineAgentBesTq11::Picture {
  void Describe(CISPLogicalDMATq11& dma) const {
    dma.width = area.width;
    dma.height = area.height;
    dma.format = format.pixels;
    dma.pack = format.pack;
    dma.offsetX = dma.offsetY = 0;
    dma.EnableSet(true);
  }

  // Where the tile begins in a plane. Nothing for one that is empty or goes beyond it.
  std::optional<std::uint64_t> StartIn(std::uint32_t plane, bool isInput) const {
    const bool onePlane = format.planes == 1;
    const std::uint64_t pixelBytes = isInput && onePlane ? 2 : format.sampleBytes;
    const std::uint64_t stride = buffer.stride[plane];
    const std::uint64_t start = pixelBytes * area.x + (stride * area.y >> plane);
    const std::uint64_t lines = (area.height + plane) >> plane;
    const std::uint64_t lineBytes = std::uint64_t{area.width} * format.sampleBytes * (onePlane ? 2 : 1);
    if (!area.width || !lines || !HostBytes(&buffer, plane).Holds(start, stride * (lines - 1) + lineBytes))
      return std::nullopt;
    return start;
  }
  bool Fits(bool isInput) const {
    for (std::uint32_t plane = 0; plane < format.planes; ++plane)
      if (!StartIn(plane, isInput)) return false;
    return true;
  }

  const CBuffer& buffer;
  sWarpTile::Area area;
  Format format;
};

CIspEngineAgentBesTq11::CIspEngineAgentBesTq11(const char* name, CObject* parent, int priority, std::uint64_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
  Spawn(kStackBytes, 0, nullptr, true);
}

CIspEngineAgentBesTq11::~CIspEngineAgentBesTq11() = default;

// At the first request, so that a device that never warps gives up no job slot.
int CIspEngineAgentBesTq11::EngineAcquire() {
  char name[2 * kNameBytes];
  if (!warpTable_.bytes) warpTable_ = SharedBlock(kWarpTableWords * sizeof(std::int32_t), this);
  if (!warpTable_.bytes || engine_.Acquire(engine_.ISRBesProcDone, 1, NameAppend(name, "IspEngClient"), this) != 0)
    return kFailed;
  if (!scaler_)
    scaler_ = std::make_unique<CISPBESProcDrvTq11>(NameAppend(name, "IspBesProcDrv"), this, engine_.Image(),
                                                   &engine_.Manager());
  return 0;
}

void CIspEngineAgentBesTq11::CompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig* config) {
  const CResourceLock lock(compressionLock_);
  CompressionTake(HostBytes(config, sizeof *config).From(offsetof(sCIspCmdChGeneralProcessCompressConfig, flags)));
}

// A block that is cut short means no compression.
void CIspEngineAgentBesTq11::CompressionTake(HostBytes block) {
  compression_ = {};
  if (!block.Holds(sizeof(sCompressionFlags), 2 * sizeof(sCompressedPicture))) return;
  compression_.flags = *block.Read<sCompressionFlags>(0);
  for (const std::uint32_t plane : {0, 1}) {
    const std::uint64_t offset = sizeof(sCompressionFlags) + plane * sizeof(sCompressedPicture::Plane);
    compression_.input[plane] = *block.Read<sCompressedPicture::Plane>(offset);
    compression_.output[plane] = *block.Read<sCompressedPicture::Plane>(offset + sizeof(sCompressedPicture));
  }
}

void CIspEngineAgentBesTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers,
                                             std::uint64_t contextLength, void* context) {
  TracePoint(KTRACE_EVENT_CBESBUFFERIN);
  statistics_.Begin();
  const std::span received(buffers, count);
  if (auto* meta = BufferRecord<sMetaData>(count >= StripSlot::kCount ? buffers[StripSlot::kMetaData] : nullptr)) {
    sGeneralProcessBuffers& request = meta->generalProcess;
    stripFrames_ = request.requestCount;
    StripProcess(received);
    if (sFrameExtraInfo::From(contextLength ? context : nullptr).kind == sFrameExtraInfo::kKindHostSettings) {
      const auto& outputs = request.outputs;
      BuffersPost(OutputIndexGet(PinChannelGet(pin), 0, 0),
                  {buffers[StripSlot::kInput], request.parameters, buffers[StripSlot::kOutputMetaData],
                   outputs[0].buffer, outputs[1].buffer, outputs[2].buffer, outputs[3].buffer, outputs[4].buffer},
                  nullptr, 0, kForEver);
      request.Release();
    }
  }
  BuffersRelease(received);
  statistics_.End();
}

void CIspEngineAgentBesTq11::StripProcess(std::span<CBuffer*> buffers) {
  using Sizes = sCIspGeneralProcessOutputCompressedSize;
  const CResourceLock lock(compressionLock_);
  const HostBytes parameters(buffers[StripSlot::kParameters]);
  const sStripParameters head = parameters.Read<sStripParameters>(0).value_or(sStripParameters{});
  if (head.version >= head.kFirstVersionWithCompression && head.compressionOffset)
    CompressionTake(parameters.From(head.compressionOffset));

  Sizes sizes = {};
  const CBuffer* const input = buffers[StripSlot::kInput];
  const CBuffer* const output = buffers[StripSlot::kOutput];
  if (head.tilesOffset &&
      (!input || !output || PicWarpTileProcess(*input, *output, parameters.From(head.tilesOffset), &sizes) != 0))
    FFW_ERROR("%s: the tiles of request %u cannot be warped", Name(), stripFrames_);

  const HostBytes answer(buffers[StripSlot::kOutputMetaData]);
  const std::uint32_t offset = answer.Read<std::uint32_t>(Sizes::kOffsetWord).value_or(0);
  if (!offset || !answer.Holds(offset, sizeof sizes)) return;
  ffwCacheFlush(std::memcpy(reinterpret_cast<void*>(answer.Address() + offset), &sizes, sizeof sizes), sizeof sizes);
}

bool CIspEngineAgentBesTq11::TilesFit(const CBuffer& input, const CBuffer& output, HostBytes tileTable) {
  const auto table = tileTable.Read<_sCBesWarpPicTileInfo>(0);
  const auto in = table ? Format::OfInput(table->inputFormat) : std::nullopt;
  if (!in || table->tileCount > std::size(table->tiles)) return false;
  const Format out = Format::OfOutput(table->outputFormat);
  return std::ranges::all_of(std::span(table->tiles, table->tileCount), [&](const sWarpTile& tile) {
    return Picture{input, tile.input, *in}.Fits(true) && Picture{output, tile.output, out}.Fits(false);
  });
}

int CIspEngineAgentBesTq11::PicWarpTileProcess(const CBuffer& input, const CBuffer& output, HostBytes tileTable,
                                               sCIspGeneralProcessOutputCompressedSize* sizes) {
  constexpr std::uint32_t kTileOffsetBits = 0x0fff'ffff;
  constexpr eDataSource kTwoPassInput{37};
  constexpr std::uint32_t kWarpTableSection = 41;
  const auto table = tileTable.Read<_sCBesWarpPicTileInfo>(0);
  auto in = table ? Format::OfInput(table->inputFormat) : std::nullopt;
  if (!in || table->tileCount > std::size(table->tiles) || EngineAcquire() != 0) return kFailed;
  const Format out = Format::OfOutput(table->outputFormat);
  in->pack = out.pack;
  const sCompressionFlags flags = compression_.flags;
  const bool twoPasses = !table->singlePass && !flags.inputIsCompressed;

  HostBytes matrices = tileTable.From(sizeof *table);
  for (const sWarpTile& tile : std::span(table->tiles, table->tileCount)) {
    if (!matrices.Holds(0, tile.matrices * sizeof(Matrix)) || matrices.Address() % alignof(Matrix)) return kFailed;
    const std::uint32_t tableWords = ScalerSetup(tile, matrices, *in, out, twoPasses);
    matrices = matrices.From(tile.matrices * sizeof(Matrix));
    for (const std::uint32_t section : {+IspSection::Bes, +IspSection::AuxScaler, int{kWarpTableSection}})
      engine_.Manager().DisableAllDMABySection(section);

    const Picture source{input, tile.input, *in};
    const Picture target{output, tile.output, out};
    scaler_->SetBesProcTileConfig(0, out.planes == 2, in->planes == 2, flags.outputIsCompressed != 0);
    if ((flags.inputIsCompressed ? CompressedDmasSetup(source, compression_.input, nullptr)
                                 : PlainDmasSetup(source, kDmaBesLumaIn, in->planes)) != 0 ||
        (flags.outputIsCompressed ? CompressedDmasSetup(target, compression_.output, sizes)
                                  : PlainDmasSetup(target, kDmaBesLuma, out.planes)) != 0)
      return kFailed;
    if (tableWords) WarpTableSetup(tableWords);

    if (engine_.Start(twoPasses ? kTwoPassInput : eDataSource::BesInput, eDataDestination::Bes, twoPasses ? 2 : 0) != 0)
      return kFailed;
    if (engine_.Wait(0, engine_.kStuck) != 0) {
      scaler_.reset();
      engine_.Release();
      return kFailed;
    }
    if (flags.outputIsCompressed)
      *sizes = {{scaler_->GetBesProcCompDmaDstLumaTileOffset() & kTileOffsetBits,
                 scaler_->GetBesProcCompDmaDstChromaTileOffset() & kTileOffsetBits}};
  }
  return 0;
}

// Returns the words of the warp table; 0 for a tile that is only scaled.
std::uint32_t CIspEngineAgentBesTq11::ScalerSetup(const sWarpTile& tile, HostBytes matrices, const Format& in,
                                                  const Format& out, bool twoPasses) {
  constexpr std::uint32_t kEightTaps = 7;
  constexpr std::uint32_t kMeshFromTable = 3;
  std::uint32_t words = 0;
  scaler_->SetWarperM3DmaBuffer({.matrices = reinterpret_cast<const Matrix*>(matrices.Address()),
                                 .count = tile.matrices,
                                 .rows = tile.gridSize,
                                 .input = {tile.input.width, tile.input.height},
                                 .output = {tile.output.width, tile.output.height},
                                 .streamFlags = 1},
                                reinterpret_cast<std::int32_t*>(warpTable_.bytes.get()), kWarpTableWords, &words);

  const sBESProcPicture picture{.sourceWidth = tile.input.width,
                                .sourceHeight = tile.input.height,
                                .width = tile.output.width,
                                .height = tile.output.height,
                                .format = eBESProcOutputFormat{out.scalerFormat},
                                .chromaOffset = {1, 1},
                                .pixelFormat = in.pixels};
  const sBESProcWarpConfig warp{kEightTaps, LineMode(tile.input.width), twoPasses, words ? kMeshFromTable : 0, !words};
  for (std::uint8_t scaler = 0; scaler < (twoPasses ? 2 : 1); ++scaler) {
    scaler_->SetOutputPictureSizeFormat(picture, scaler);
    scaler_->SetSrcSize(tile.input.width, tile.input.height, scaler);
    scaler_->SetupWarpConfig(warp, scaler);
  }
  scaler_->ConfigInputSource(0, twoPasses ? 4 : 3);
  scaler_->EnableScaler(true, 0);
  return words;
}

// A port begins at a multiple of 64 bytes, and skips what lies before the tile. Chroma has half the lines, in pairs of
// samples.
int CIspEngineAgentBesTq11::PlainDmasSetup(const Picture& picture, std::uint32_t firstDma, std::uint32_t planes) {
  constexpr std::uint32_t kAlignment = 64;
  const bool isInput = firstDma == kDmaBesLumaIn;
  for (std::uint32_t plane = 0; plane < planes; ++plane) {
    const auto start = picture.StartIn(plane, isInput);
    if (!start) return kFailed;

    CISPLogicalDMATq11& dma = *engine_.Manager().GetDma(_eISPHWTq11DMAId{firstDma + plane});
    picture.Describe(dma);
    dma.stride = picture.buffer.stride[plane];
    dma.address = HostBytes(&picture.buffer, plane).Address() + *start;
    if (isInput && planes == 1) continue;
    dma.offsetX = dma.address % kAlignment >> plane;
    dma.address -= dma.address % kAlignment;
  }
  return 0;
}

// `writtenSoFar` is null for the input.
int CIspEngineAgentBesTq11::CompressedDmasSetup(const Picture& picture, const sCompressedPicture::Plane (&layout)[2],
                                                const sCIspGeneralProcessOutputCompressedSize* writtenSoFar) {
  const bool isOutput = writtenSoFar != nullptr;
  for (const std::uint32_t plane : {0, 1}) {
    const HostBytes memory(&picture.buffer, plane);
    const sCompressedPicture::Plane& at = layout[plane];
    if (!memory.Size() || !memory.Holds(at.offset, at.headerSize) || !memory.Holds(at.payloadOffset, at.payloadSize))
      return kFailed;

    const _eISPHWTq11DMAId id{(isOutput ? kDmaBesLumaCompressed : kDmaBesLumaInCompressed) + 2 * plane};
    CISPLogicalDMATq11& dma = *engine_.Manager().GetDma(id, /*compress=*/true);
    picture.Describe(dma);
    dma.offsetX = picture.area.x >> (isOutput ? plane : 0);
    dma.offsetY = picture.area.y >> plane;
    dma.stride = at.stride;
    dma.address = memory.Address() + at.offset;
    dma.size = memory.Size();
    dma.DMACompTileModeConfig(isOutput ? 2 : 1);
    dma.DMACompHdrModeConfig(at.headerMode, 0, at.headerOption);
    dma.DMACompBfrConfig(at.stride, at.headerSize, memory.Address() + at.payloadOffset, at.payloadSize,
                         isOutput ? writtenSoFar->tileOffsets[plane] : 0);
  }
  return 0;
}

void CIspEngineAgentBesTq11::WarpTableSetup(std::uint32_t words) {
  ffwCacheFlush(warpTable_.bytes.get(), warpTable_.size);
  CISPLogicalDMATq11& dma = *engine_.Manager().GetDma(kDmaBesWarpMesh);
  dma.width = dma.height = 0;
  dma.size = words;
  dma.format = DMA_ARGB8888;
  dma.pack = FE_UNPACKED;
  dma.stride = dma.offsetX = dma.offsetY = 0;
  dma.address = warpTable_.Bytes().Address();
  dma.linearFlag = 1;
  dma.EnableSet(true);
}
