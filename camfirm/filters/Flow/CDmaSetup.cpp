// The steps that all blocks share, and the kinds of job.

#include "camfirm/filters/Flow/CDmaSetup.h"

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/common/math/Arithmetic.h"

namespace flow {
namespace {
constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";
}

// Without an address Program leaves the DMA disabled, so callers need no check of their own.
Memory PlaneOf(const CBuffer* buffer, std::uint32_t plane) {
  if (!buffer || plane >= buffer->planes) return {};
  return {buffer->address[plane], buffer->stride[plane], buffer->size[plane]};
}

Memory AreaOf(const CBuffer* buffer, sFlowArea area) {
  const Memory plane = PlaneOf(buffer);
  // Added in 64 bits, so that a large offset cannot wrap round and seem to fit. An area may end
  // exactly at the plane's end.
  if (!plane.address || std::uint64_t{area.offset} + area.size > plane.size) return {};
  return {plane.address + area.offset, 0, area.size};
}

// The layout points into the pool's configuration, so the pool must outlive this object.
CompressedLayout::CompressedLayout(const CBuffer& buffer, std::uint32_t plane) {
  constexpr std::uint64_t kTileModes = 3;
  const sCompressBufferConfig* planes = buffer.pool ? buffer.pool->Compression() : nullptr;
  if (planes && planes[plane].type == sCompressBufferConfig::kCompressed && planes[plane].tileMode < kTileModes)
    layout_ = &planes[plane];
}

std::uint64_t CompressedLayout::operator[](std::uint64_t sCompressBufferConfig::*value) const {
  if (layout_) return layout_->*value;
  FFW_ERROR("Wrong BufferPool compress type\n");
  return 0;
}

void CompressedLayout::Apply(CISPLogicalDMATq11& dma, std::uint64_t skip) const {
  using Layout = sCompressBufferConfig;
  const CompressedLayout& layout = *this;
  dma.DMACompTileModeConfig(layout[&Layout::tileMode]);
  dma.DMACompHdrModeConfig(layout[&Layout::headerMode], 0, layout[&Layout::secondHeaderMode]);
  // Uses dma.address while it is still the plane's base; the last line then moves it to the
  // header. A skip of 256 in a header of 4096 bytes leaves 3840, so the skip must not exceed the
  // header's size.
  dma.DMACompBfrConfig(layout[&Layout::headerStride], layout[&Layout::headerSize] - skip,
                       dma.address + layout[&Layout::dataOffset], layout[&Layout::dataSize], 0);
  dma.address += layout[&Layout::headerOffset] + skip;
}

CISPLogicalDMATq11& CDmaSetup::Program(const SubJob& subJob, DmaId id, const Memory& memory, const Picture& picture,
                                       bool compressed) {
  Dma& dma = *subJob.dmaMgr->manager->GetDma(id, compressed);
  dma.address = memory.address;
  dma.stride = memory.stride;
  dma.size = memory.size;
  dma.offsetX = picture.window.x;
  dma.offsetY = picture.window.y;
  dma.width = picture.window.width;
  dma.height = picture.window.height;
  dma.format = picture.format;
  dma.pack = picture.pack;
  // Resets what an earlier job may have left. Callers that need a crop, an auxiliary word or the
  // linear flag set them on the returned DMA, and programming the same DMA again clears them.
  dma.crop = {};
  dma.auxWord[0] = dma.auxWord[1] = 0;
  dma.linearFlag = dma.auxByte = 0;
  dma.EnableSet(memory.address != 0);
  return dma;
}

CISPLogicalDMATq11& CDmaSetup::ProgramPlane(const SubJob& subJob, DmaId id, const CBuffer* buffer, std::uint32_t plane,
                                            const Picture& picture, bool compressed) {
  Dma& dma = Program(subJob, id, PlaneOf(buffer, plane), picture, compressed);
  // An enabled DMA has an address, which proves that the buffer is not null.
  if (compressed && dma.IsEnabled()) CompressedLayout(*buffer, plane).Apply(dma);
  return dma;
}

CISPLogicalDMATq11& CDmaSetup::ProgramTable(DmaId id, bool on, const sFlowGridTable& table) const {
  // A table that is switched off loses only its address, which is enough to disable the DMA.
  const Memory memory = {on && table.buffer ? table.address : 0, table.stride, table.size};
  Dma& dma = Program(id, memory, {table.window, DMA_RAW16, id == kDmaBayerHighlights ? FE_PACKED : FE_UNPACKED});
  dma.linearFlag = id != kDmaBayerHighlights;
  return dma;
}

// The memory is a ring of the entry's number of lines. Each flow has a ring of its own.
void CDmaSetup::Compand(Dma& dma, bool on, std::uint32_t entry) const {
  constexpr std::uint32_t kUnitBytes = 64;
  const sMsMbnrM$ConfigInfo& config = job_.msMbnrConfig;
  _sCmpnDmaParameterCmpn companding = {};
  companding.selector = flowIndex_;
  companding.enable = on;
  // Counted in units of 64 bytes, rounded up: 10 lines of 1000 bytes take 157.
  companding.lineLength = QuotientUp(config.strides[entry] * config.lines[entry], kUnitBytes);
  dma.DMACmpnConfig(&companding, nullptr);
}

bool CDmaSetup::MaskRefresh(eFlowBaseDmaGroup group, std::uint32_t mask,
                            std::initializer_list<eDataDestination> blocks) const {
  sFlowDmaManager& record = *Current().dmaMgr;
  // The mask is remembered for the manager, not the job. A block must call this before it programs
  // its DMAs, since afterwards it would disable them again. With an unchanged mask they keep their
  // state until Program overwrites it.
  if (std::exchange(record.lastMask[group], mask) == mask) return false;
  for (const eDataDestination block : blocks) record.manager->DisableAllDMAByDestination(block);
  return true;
}

void CDmaSetup::Route(eDataSource source, eDataDestination block) const {
  channel_.engineClient->DataDestinationConfig(source, block, job_.engineCtx);
}

void CDmaSetup::SubJobAdd(eDataSource source) {
  FFW_ASSERT(job_.numJobs < sIspPipelineInfoTq11::kSubJobsMax);
  // The last sub-job is still the old one here, so the tag goes on from it. Once the count is
  // raised, Current() is the new one, and blocks prepared later are programmed on its manager.
  job_.subJobs[job_.numJobs] = {.dmaMgr = channel_.dmaMgrQ.Get(), .src = source, .tag = Current().tag + 1};
  ++job_.numJobs;
  channel_.engineClient->DataDestinationConfig(source, eDataDestination::None, job_.engineCtx);
}

CBuffer* CDmaSetup::Take(CBufferRef& slot, eVFlowTq11Pool pool, bool wanted) const {
  if (!wanted) return nullptr;
  // A slot that is already filled keeps its buffer, so users of the same slot share one buffer.
  // The slot can still be empty afterwards, and programming a DMA with that null buffer disables
  // it.
  if (!slot) slot = flow_.BufferTake(job_.channel, pool);
  return slot;
}

Picture CDmaSetup::InputPicture() const {
  const sFlowBaseInputConfig& input = job_.inputConfig;
  return {{input.inX, input.inY, input.width, input.height}, input.dmaFmt, input.packType};
}

_eISPHWTq11DMAId CDmaSetup::InputDmaOf(eDataSource source) {
  constexpr std::pair<eDataSource, DmaId> kInputs[] = {
      {RawInputSource(1), kDmaRawInput1},        {RawInputSource(2), kDmaRawInput2},
      {RawInputSource(3), kDmaRawInput3},        {eDataSource::RsmInput, kDmaRsmInput},
      {eDataSource::NoiseInput, kDmaNoiseInput},
  };
  for (const auto& [input, dma] : kInputs)
    if (input == source) return dma;
  // Any other source reads through the first raw input.
  return kDmaRawInput0;
}

CIspHWRegConfigTq11& CDmaSetup::Request() const { return *CIspEngineClientTq11::ppReqList[job_.engineCtx]; }

void CDmaSetup::Prepare() {
  switch (job_.pplMode) {
    case FLOWBASE_PPL_RAW2YUV:
    case FLOWBASE_PPL_RAW2YUV_ALTERNATE:
      return PrepareDmaRaw2Yuv();
    case FLOWBASE_PPL_YUV2YUV:
      return PrepareDmaYuv2Yuv();
    case FLOWBASE_PPL_YUV_REPLAY:
      return PrepareDmaYuvReplay();
    case FLOWBASE_PPL_BIT_EXACT_COPY:
      return PrepareDmaBitExactCopy();
    case FLOWBASE_PPL_SIF2BES_BIT_EXACT:
      return PrepareDmaSif2BesBitPerfect();
    case FLOWBASE_PPL_NO_ENGINE:
      return;
  }
}

// The order is the pipeline's, and decides on which sub-job each block runs.
void CDmaSetup::PrepareDmaRaw2Yuv() {
  // A pyramid or hue map step programs just that block and returns before the sync record is
  // filled.
  if (job_.IsPyramidStep()) return PrepareDmaAuxSclPyramid();
  if (job_.HasHueMapStep() && job_.info.step == STEP_HUE_MAP) return PrepareDmaHueMap();

  const std::uint32_t blocks = job_.dstEn;
  const bool pyramid = job_.pyramidConfig.pyrEnable;
  if (blocks & (FLOWBASE_DST_STATS0 | FLOWBASE_DST_STATS1)) PrepareDmaStats();
  if (blocks & (FLOWBASE_DST_RSCL0 | FLOWBASE_DST_RSCL1)) PrepareDmaRsclProc();
  if (blocks & FLOWBASE_DST_BAYER) PrepareDmaBayerProc();
  if (blocks & FLOWBASE_DST_RSM) PrepareDmaRsmProc();
  // Multi-scale noise reduction adds a sub-job, so noise reduction, colour and what follows land
  // on that one. Statistics, rescalers, Bayer and RSM must come before it to stay on the first.
  if (blocks & (FLOWBASE_DST_MS0 | FLOWBASE_DST_MS1)) PrepareDmaMsProc();
  if (blocks & FLOWBASE_DST_NOI) PrepareDmaNoiProc();
  if (blocks & FLOWBASE_DST_CLR) PrepareDmaClrProc();
  // The pyramid and tiled distortion correction need this block even if neither of its outputs is
  // asked for. With tiling it runs on the sub-job that PrepareDmaClrProc has added.
  if (blocks & (FLOWBASE_DST_AUX | FLOWBASE_DST_BES) || pyramid || job_.tileGdc) PrepareDmaBesProc();
  if (pyramid) PrepareDmaAuxSclPyramid();
  if (blocks & FLOWBASE_DST_BEIF) PrepareDmaFDProc();
  if (HasVisionOutputs()) PrepareDmaVisProc();

  // The channel keeps a pointer and no copy, so the job must stay in place as long as the channel
  // may use it.
  if (job_.PrecedesPyramidStep()) channel_.lastJob = &job_;
  job_.SyncRecordFill(job_, job_.frameBuf ? job_.frameBuf : job_.clrBuf);
}

void CDmaSetup::PrepareDmaYuv2Yuv() {
  MaskRefresh(FLOWBASE_DMA_BES, {eDataDestination::AuxScaler, eDataDestination::Bes});
  Program(kDmaBesLumaInCompressed, PlaneOf(Source()), InputPicture());
  if (job_.IsDmaOn(FLOWBASE_DMA_BES, kBesInput1))
    Program(kDmaBesChromaInCompressed, PlaneOf(Source(), 1), InputPicture());
  // The first stream goes to the frame buffer and any further one to the preview buffer.
  for (std::uint32_t i = 0; i < job_.numBesStrm; ++i)
    BesStreamPrepare(Current(), i, i == 0 ? job_.frameBuf : job_.previewBuf);
  if (job_.dstEn & FLOWBASE_DST_BES) Route(job_.channelSrc, eDataDestination::Bes);
  if (job_.dstEn & FLOWBASE_DST_AUX) Route(eDataDestination::AuxScaler);

  VisionMaskRefresh();
  const sFlowBaseVisProcDmaDstConfigInfo::Output& image = job_.visProcDmaDst.image;
  // The buffer is taken only if its DMA is on; otherwise the null buffer disables the DMA.
  const bool wanted = job_.IsDmaOn(FLOWBASE_DMA_VIS, kVisImage);
  Program(kDmaVision0Output, PlaneOf(Take(job_.intermediate.visionImage, VFLOWTq11_BUFFER_POOL_VIS_IMAGE, wanted)),
          {WindowOf(image.size), image.format, FE_UNPACKED});
  KeyDetectionPrepare();
  VisionRoute();
  // Depends on the channel's blocks, not on the job's as above.
  if (channel_.dstEn & FLOWBASE_DST_BEIF) Route(job_.channelSrc, eDataDestination::FaceDetection);
}

// One of the job's own output buffers already holds the image, from which the other outputs are made.
void CDmaSetup::PrepareDmaYuvReplay() {
  const bool pyramid = job_.pyramidConfig.pyrEnable;
  MaskRefresh(FLOWBASE_DMA_BES, {eDataDestination::AuxScaler, eDataDestination::Bes});
  if (job_.Writes(FLOWBASE_OUT_STRM_BES)) {
    const CBuffer* image = job_.frameBuf ? job_.frameBuf : job_.previewBuf;
    // With a pyramid the image enters through the pyramid's inputs, otherwise through those of
    // BES.
    Program(pyramid ? kDmaPyramidLumaIn : kDmaBesLumaIn, PlaneOf(image), InputPicture());
    // The second plane has a different mask bit for each of the two ways in, so either one counts.
    if (job_.IsDmaOn(FLOWBASE_DMA_BES, kBesReplay1) || job_.IsDmaOn(FLOWBASE_DMA_BES, kBesPyramidInput1))
      Program(pyramid ? kDmaPyramidChromaIn : kDmaBesChromaIn, PlaneOf(image, 1), InputPicture());
  }
  if (job_.dstEn & (FLOWBASE_DST_AUX | FLOWBASE_DST_BES) || pyramid) PrepareDmaBesProc();
  if (pyramid) PrepareDmaAuxSclPyramid();
  if (HasVisionOutputs()) PrepareDmaVisProc();
}

void CDmaSetup::PrepareDmaBitExactCopy() {
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_BES][0];
  // Only the first plane is programmed, with one DMA in and one out.
  Program(kDmaBesLumaInCompressed, PlaneOf(Source()), InputPicture());
  Program(kDmaBesLuma, PlaneOf(job_.frameBuf), {WindowOf({stream.width, stream.height}), stream.dmaFmt, stream.pType});
  Route(job_.channelSrc, eDataDestination::Bes);
}

void CDmaSetup::PrepareDmaSif2BesBitPerfect() {
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_BES][0];
  Picture output = {WindowOf({stream.width, stream.height}), stream.dmaFmt, stream.pType};
  Program(InputDmaOf(Current().src), PlaneOf(Source()), InputPicture());
  Program(kDmaBesLuma, PlaneOf(job_.frameBuf), output);
  // Luma is programmed first, as the same picture is then halved for chroma: 1080 lines become
  // 540.
  output.window.height /= 2;
  Program(kDmaBesChroma, PlaneOf(job_.frameBuf, 1), output);

  // The tables have one entry for each pixel.
  const auto whole = [&](const sFlowGridTable& table) {
    const Memory plane = PlaneOf(table.buffer);
    const sFlowWindow window = WindowOf({job_.inputConfig.width, job_.inputConfig.height});
    // Takes address, size and stride from the buffer's plane and the window from the input, in
    // place of the table's own values.
    return sFlowGridTable{table.buffer, plane.address, plane.size, plane.stride, window};
  };
  const Tables& tables = job_.algTables;
  ProgramTable(kDmaBayerShading, job_.IsDmaOn(FLOWBASE_DMA_BAYER, kBayerShading), whole(tables.bayerTable0));
  ProgramTable(kDmaClrToneMapping, job_.IsDmaOn(FLOWBASE_DMA_CLR, kClrToneGrid), whole(tables.clrTable0));
  ProgramTable(kDmaBayerHighlights, job_.IsDmaOn(FLOWBASE_DMA_BAYER, kBayerHueMap), whole(tables.bayerTable1));
  using enum eDataDestination;
  for (const eDataDestination block : {RawScale0, Bayer, Rsm, Noise, Bes}) Route(block);
}

}  // namespace flow
