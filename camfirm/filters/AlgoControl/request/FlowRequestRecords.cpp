#include "camfirm/filters/AlgoControl/request/FlowRequestRecords.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"

namespace algoctl {
namespace {

constexpr std::uint32_t kHueMapCellBytes = 12;  // for two by two pixels of the decimated image

constexpr std::uint16_t Even(std::uint32_t value) { return value & ~1u; }

constexpr sFlowSize FlowSize(std::uint32_t width, std::uint32_t height) {
  return {static_cast<std::uint16_t>(width), static_cast<std::uint16_t>(height)};
}

sFlowBaseOutStrmConfig SinkStream(sRect16 rect, DmaFormat format) {
  return {rect.x, rect.y, rect.width, rect.height, format.format, format.pack, 0, true};
}

DmaFormat ScalerFormat(const sAlgoControlChDescr& ch, eBackEndOutput output) {
  return {besFormatOfOutFormat(ch.out.besOutFormat[output]), eFEPixelPackType{ch.out.besOutPack[output]}};
}

sFlowBaseOutStrmConfig ScalerStreamAt(const sAlgoControlChDescr& ch, eBackEndOutput output, sRect16 rect) {
  sFlowBaseOutStrmConfig stream = SinkStream(rect, ScalerFormat(ch, output));
  stream.extraLines = ch.out.besOutExtraLines[output];
  stream.compressed = ch.out.besOutTileFlag[output];
  if (output == kOutAux) stream.strmId = stream.scaler = 1;
  return stream;
}

// GetLSCDMASetting gives width, height, x and y.
sFlowWindow ShadingWindow(const std::array<std::uint16_t, 4>& dma) { return {dma[2], dma[3], dma[0], dma[1]}; }

sFlowLinearTable WarpMesh(const sAlgoControlChDescr& ch) {
  if (ch.gdc.gdcMeshBuf) return {ch.gdc.gdcMeshBuf, ch.gdc.gdcMeshSize};
  if (ch.gdc.gdcStaticBuf && ch.frame.gdcOn) return {ch.gdc.gdcStaticBuf, ch.gdc.gdcStaticCount};
  return {};
}

sFlowBaseTableSet TablesOf(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const auto ifOn = [&](Dma dma, CBuffer* buffer) { return ch.frame.dmaEnableCurrent[dma] ? buffer : nullptr; };
  const auto low = [](std::uint32_t pair) { return static_cast<std::uint16_t>(pair); };
  const auto high = [](std::uint32_t pair) { return static_cast<std::uint16_t>(pair >> 16); };
  sFlowBaseTableSet tables;

  const auto& lsc = ch.shading;
  tables.bayerTable0 = {ifOn(kDmaShading, lsc.lscBufferInUse), lsc.lscTableAddress, lsc.lscTableBufferSize,
                        low(lsc.lscTableSize), ShadingWindow(lsc.lscDma)};
  const auto& ltm = ch.ltm;
  tables.clrTable0 = {ifOn(kDmaLtmGrid, ltm.ltmGridBuffer),
                      ltm.ltmGridPtr,
                      ltm.ltmGridBytes,
                      ltm.ltmGridPitch,
                      {ltm.ltmStatOffsetX, ltm.ltmStatOffsetY, ltm.ltmGridWidthBytes, ltm.ltmGridRowsPadded}};
  const HrOutput& hr = ch.raw.hrOutput;
  CBuffer* hueMap = frame.buffers[QuorlithOutSlot::kHueMap];
  tables.bayerTable1 = {ifOn(kDmaHighlightRecovery, hueMap),
                        hueMap ? hueMap->address[0] : 0,
                        hr.hrDmaA,
                        hr.hrDmaE,
                        {low(hr.hrDmaD), high(hr.hrDmaD), hr.hrDmaB, hr.hrDmaC}};
  const auto& hpp = ch.colour;
  tables.clrTable1.buffer = ifOn(kDmaHppGrid, hpp.sbmBuffer);
  tables.clrTable1.window = {low(hpp.hppGridOffset), high(hpp.hppGridOffset), hpp.hppGridFormat, hpp.hppGridLines};

  const StaticDpcParams& sizes = ch.defects.staticDpcParams;
  tables.rscl0Table = {ifOn(kDmaStaticDefects0, ch.defects.staticDpcBuffers[0]), sizes.staticEntries[0]};
  tables.rscl1Table = {ifOn(kDmaStaticDefects1, ch.defects.staticDpcBuffers[1]), sizes.staticEntries[1]};
  std::ranges::copy(sizes.focusOutputASize, tables.fpcSize);
  std::ranges::copy(sizes.focusOutputBSize, tables.afeSize);
  tables.dpcStatSize = sizes.dynamicOutputSize;
  tables.fpcToHost = ch.defects.fpcDataEnableActive;

  tables.hithThumbnail = {ch.hith.hithAreaOffset[HithFields::kThumbnail], low(ch.hith.thumbnailBufferSize)};
  tables.hithLocalHist = {ch.hith.hithAreaOffset[HithFields::kLocalHistogram], low(ch.hith.thumbnailBufferStride)};
  tables.besTable = WarpMesh(ch);
  return tables;
}

}  // namespace

Origin VideoOrigin(const sAlgoControlChDescr& ch) {
  return {static_cast<std::uint16_t>(ch.sizes.zoomCropOriginX + ch.sizes.inputRect.x),
          static_cast<std::uint16_t>(ch.sizes.zoomCropOriginY + ch.sizes.inputRect.y)};
}

sRectSize RawInSize(const sAlgoControlChDescr& ch) { return {ch.sizes.rawInWidth, ch.sizes.rawInHeight}; }

sFlowBaseInputConfig RawInputConfig(const sAlgoControlChDescr& ch, Origin origin, sRectSize size) {
  const FlowFrameInfo& info = ch.frame.flowFrameInfo;
  sFlowBaseInputConfig input;
  input.inX = origin.x;
  input.inY = origin.y;
  input.width = size.width;
  input.height = size.height;
  input.dmaFmt = eDMAPixelFormat{info.dmaFormat};
  input.packType = eFEPixelPackType{info.packType};
  input.dataSrc = Number(eDataSource::RawInput0);
  input.rawInfoWord = info.formatWord;
  input.compressed = info.compressed;
  input.dualRscl = ch.raw.dualRsclSecond;
  input.clrWidth = ch.sizes.beifSrcWidth;
  input.clrHeight = ch.sizes.beifSrcHeight;
  return input;
}

sFlowBaseInputConfig SplitRawInputConfig(const sAlgoControlChDescr& ch, Origin origin, sRectSize size) {
  sFlowBaseInputConfig input = RawInputConfig(ch, origin, size);
  if (!ch.raw.dualRsclSecond) return input;
  input.dualRsclRect[0] = input.dualRsclRect[1] = {origin.x, origin.y, ch.sizes.rawSegWidth, ch.sizes.rawSegHeight};
  // A still's segments have the whole width. The second one ends with the line, too.
  const std::uint16_t middle = ch.sizes.rawInWidth / 2 - kSplitOverlap, rest = ch.sizes.rawInWidth - middle;
  input.dualRsclRect[1].x += middle;
  input.dualRsclRect[1].width = std::min(ch.sizes.rawSegWidth, rest);
  return input;
}

void HueMapInputSet(sFlowBaseInputConfig& input, const sMetaData& meta) {
  input.inX = Even(Quotient<std::uint32_t>(input.inX, meta.highlight.downScaleX));
  input.inY = Even(Quotient<std::uint32_t>(input.inY, meta.highlight.downScaleY));
  input.width = Quotient<std::uint32_t>(input.width, meta.highlight.downScaleX);
  input.height = Quotient<std::uint32_t>(input.height, meta.highlight.downScaleY);
  input.dmaFmt = DMA_RAW16;
  input.packType = FE_UNPACKED;
  input.dualRscl = false;  // The rescalers take no part, and their source would run in place of this one.
  input.dataSrc = Number(eDataSource::HueMap);
}

void ReplayInputSet(sFlowBaseInputConfig& input, const sAlgoControlChDescr& ch) {
  constexpr eDataSource kScalerReplay{0x25};
  const DmaFormat format = ScalerFormat(ch, ch.out.besOutEnable[kOutVideo] ? kOutVideo : kOutAux);
  input.dualRscl = false;
  input.dataSrc = Number(ch.out.auxPyrEnable ? eDataSource::PyramidInput : kScalerReplay);
  input.inX = input.inY = 0;
  input.width = ch.sizes.beInWidth;
  input.height = ch.sizes.beInHeight;
  input.dmaFmt = format.format;
  input.packType = format.pack;
}

void PictureInputSet(sFlowBaseInputConfig& input, const Frame& frame) {
  input.dualRscl = false;
  input.dataSrc = Number(eDataSource::BesInput);
  input.width = frame.ch.sizes.beInWidth;
  input.height = frame.ch.sizes.beInHeight;
  input.dmaFmt = eDMAPixelFormat{frame.meta.rawPixelInfo.pixelFormat};
}

sFlowBaseHueMapDmaDstConfigInfo HueMapOutputOf(const Frame& frame) {
  const std::uint32_t width = Quotient<std::uint32_t>(frame.ch.sizes.rawInWidth, frame.meta.highlight.downScaleX);
  const std::uint32_t height = Quotient<std::uint32_t>(frame.ch.sizes.rawInHeight, frame.meta.highlight.downScaleY);
  return {DMA_RAW16, FE_UNPACKED, FlowSize(kHueMapCellBytes * (width / 2), height / 2)};
}

// The picture lies in the middle of its frame.
sFlowBaseOutStrmConfig ScalerStream(const sAlgoControlChDescr& ch, eBackEndOutput output) {
  const auto& out = ch.out;
  // A stored frame may have been recorded with a larger output than the channel has now.
  const auto margin = [](int full, int used) { return Even(std::max(full - used, 0) / 2); };
  return ScalerStreamAt(ch, output,
                        {margin(out.besOutFullWidth[output], out.besOutWidth[output]),
                         margin(out.besOutFullHeight[output], out.besOutHeight[output]), out.besOutWidth[output],
                         static_cast<std::uint16_t>(out.besOutHeight[output] + out.besOutExtraLines[output])});
}

sFlowBaseOutStrmConfig StillScalerStream(const sAlgoControlChDescr& ch) {
  return ScalerStreamAt(ch, kOutStill, ch.sizes.stillOutValidRect);
}

sFlowBaseOutStrmConfig ColourStream(const sAlgoControlChDescr& ch, bool compressed) {
  sFlowBaseOutStrmConfig stream =
      SinkStream(sRect16::From(ch.sizes.yccCropRect), clrFormatOfOutFormat(ch.out.clrOutputFormat));
  stream.compressed = compressed;
  return stream;
}

sFlowBaseOutStrmConfig WarpInputStream(const sAlgoControlChDescr& ch) {
  sFlowBaseOutStrmConfig stream =
      SinkStream({0, 0, ch.sizes.beifSrcWidth, ch.sizes.beifSrcHeight}, clrFormatOfOutFormat(ch.out.clrOutputFormat));
  stream.toSink = false;
  stream.compressed = true;
  return stream;
}

sFlowBaseOutStrmConfig PrescaleRawStream(const Frame& frame) {
  const sRawPixelInfo& pixels = frame.meta.rawPixelInfo;
  return SinkStream({0, 0, frame.ch.sizes.rawPartWidth, frame.ch.sizes.rawPartHeight},
                    {rawFormatOfPixelType(pixels.pixelFormat), eFEPixelPackType{pixels.packing}});
}

sFlowBaseOutStrmConfig ProcessedRawStream(const sBTRect& rect) {
  return SinkStream(sRect16::From(rect), {DMA_RAW14, FE_UNPACKED});
}

std::uint32_t FlowDestinationsOf(std::uint32_t processingDestMask) {
  constexpr struct {
    Destination blocks;
    eFlowBaseDst flow;
  } kDestinations[] = {
      {kDestRscl0, FLOWBASE_DST_RSCL0},       {kDestRscl1, FLOWBASE_DST_RSCL1},
      {kDestBayer, FLOWBASE_DST_BAYER},       {kDestRsm, FLOWBASE_DST_RSM},
      {kDestNoise, FLOWBASE_DST_NOI},         {kDestColour, FLOWBASE_DST_CLR},
      {kDestScaler, FLOWBASE_DST_BES},        {kDestVisionPipe, FLOWBASE_DST_VISPIPE0},
      {kDestKeyPoints, FLOWBASE_DST_VISSDET}, {kDestHueMap, FLOWBASE_DST_HUE_MAP},
      {kDestSubBand0, FLOWBASE_DST_MS0},      {kDestSubBand1, FLOWBASE_DST_MS1},
  };
  std::uint32_t mask = 0;
  for (const auto& destination : kDestinations)
    if (processingDestMask & destination.blocks) mask |= destination.flow;
  return mask;
}

sFlowBaseAlgDataInfo AlgDataOf(const Frame& frame) {
  sFlowBaseAlgDataInfo data;
  data.context = frame.ch.mpInfo.requestIndex;
  data.step = frame.ch.frame.multiStepActive ? frame.ch.msInfo.step : 0;
  data.tables = TablesOf(frame);
  return data;
}

sFlowBaseStatsBufferInfo StatsBufferInfoOf(const StatInstance& stat) {
  const StatBufferInfo& lsc = stat.statBufferInfo;
  const _FE_3A_Stats_Tq11& header = stat.statHeader;
  return {.shading = {lsc.statLscBuffer, lsc.statLscTableAddress, lsc.statLscDmaMode, lsc.statLscTableSize,
                      ShadingWindow(lsc.statLscDmaSetting)},
          .area = {{header.miscOffset, header.miscDmaSize},
                   {header.tileOffset, header.tileSize},
                   {header.thumbnailOffset, header.thumbnailSize},
                   {header.localHistOffset, header.localHistSize},
                   {header.endOffset, header.fpnsSize},
                   {header.denseAfOffset, header.denseAfSize}}};
}

sFlowBaseFDProcBufferInfo FaceBufferInfoOf(const sAlgoControlChDescr& ch) {
  sFlowBaseFDProcBufferInfo info;
  for (std::size_t map = 0; map < kFaceMaps; ++map) {
    info.map[map] = {ch.faces.fdPreMapInfoA[map], ch.faces.fdPreMapInfoB[map]};
    info.stride[map] = ch.faces.fdPreMapInfoC[map];
  }
  return info;
}

sFlowBaseVisProcDmaDstConfigInfo VisionOutputsOf(const sAlgoControlChDescr& ch, bool rawResize) {
  const auto& vision = ch.vision;
  const std::uint32_t format = rawResize              ? vision.rawResizeDstAddress
                               : vision.pdeFromScaler ? vision.pdeScalerDstAddress
                                                      : vision.visDstAddress;
  sFlowBaseVisProcDmaDstConfigInfo info;
  info.image = {eDMAPixelFormat{format}, FlowSize(vision.visOutWidth[0], vision.visOutHeight[0])};
  info.rawResize = rawResize;
  info.fromScaler = vision.pdeFromScaler;
  info.responseMap = {eDMAPixelFormat{vision.dpmFormat}, FlowSize(vision.visOutWidth[1], vision.visOutHeight[1])};
  return info;
}

}  // namespace algoctl
