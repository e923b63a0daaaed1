// The processing blocks, from the raw input to the colour conversion.

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/Flow/CDmaSetup.h"

namespace flow {
namespace {

constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";
constexpr std::uint32_t kAddressAlignment = 64;

// Registers of the job's request.
constexpr std::uint32_t kRsclOutputOffsetRegister = 0x3'0004;
constexpr std::uint32_t kCtfControlRegister = 0x4'015C;
constexpr RegisterField kCtfBypass = FieldBit(0);

// The corners are shifted, not the width: with shift 1, x 3 and width 5 give 1 to 4. The second
// corner is exclusive.
CISPLogicalDMA::Crop CropOf(const sFlowBaseOutStrmConfig& stream, int shift = 0) {
  const auto at = [shift](int position) { return static_cast<std::uint16_t>(position >> shift); };
  return {at(stream.x), at(stream.y), at(stream.x + stream.width), at(stream.y + stream.height)};
}

// A strip of statistics. It keeps its buffer's stride.
Memory StripOf(const CBuffer* buffer, std::uint32_t size) {
  Memory strip = AreaOf(buffer, {0, size});
  // AreaOf gives stride 0. A strip larger than the plane has no address, and its DMA is disabled.
  strip.stride = PlaneOf(buffer).stride;
  return strip;
}

}  // namespace

struct CDmaSetup::StatsUnit {
  eFlowBaseDst block;
  // Added to each of the unit's bits, so that both units share one set of bit names in the group's
  // mask.
  std::uint32_t firstBit;
  DmaId shading;
  // In the order of StatsConfig's areas and of kAreaBits in StatsUnitPrepare; the three must
  // change together.
  DmaId areas[sFlowBaseStatsBufferInfo::kAreas];
  eDataDestination frontEnd;
  eDataDestination backEnd;
};

struct CDmaSetup::Rescaler {
  std::uint32_t firstBit;
  sFlowLinearTable sFlowBaseTableSet::*table;
  DmaId staticDefects;
  DmaId defects;
  DmaId afe;
  DmaId fpc;
  eDataDestination destination;
};

// The input's second plane lies behind its first, in the same buffer.
void CDmaSetup::PrepareDmaHueMap() {
  const CBuffer* input = job_.input[FlowSlot::kSecondRaw];
  if (job_.dmaEn[FLOWBASE_DMA_HUE_MAP] == 0 || !input) return;
  Memory plane = PlaneOf(input);
  Program(kDmaHueMapInput, plane, InputPicture());
  // The first plane ends after stride times height bytes, and the second starts at the next
  // multiple of 64. From address 4096, with a stride of 1000 and 3 lines, that is 7104 rather than
  // 7096.
  plane.address = RoundUp(plane.address + std::uint64_t{plane.stride} * job_.inputConfig.height, kAddressAlignment);
  Program(kDmaHueMapSecondPlane, plane, InputPicture());
  // No mask is refreshed for this block, so the DMAs that it leaves unused are disabled by hand.
  Disable(kDmaHueMapExtra0);
  Disable(kDmaHueMapExtra1);

  const sFlowBaseHueMapDmaDstConfigInfo& output = job_.hueMapDmaDst;
  job_.intermediate.hueMap = job_.input[FlowSlot::kHueMap];
  Program(kDmaHueMapOutput, PlaneOf(job_.intermediate.hueMap), {WindowOf(output.size), output.format, output.pack});
  Route(eDataSource::HueMap, eDataDestination::HueMap);
}

void CDmaSetup::PrepareDmaStats() {
  using enum eDataDestination;
  static constexpr StatsUnit kUnits[] = {
      {FLOWBASE_DST_STATS0,
       0,
       kDmaStats0Shading,
       {kDmaStats0Sums, kDmaStats0Tiles, kDmaStats0Thumbnail, kDmaStats0LocalHistogram, kDmaStats0Defects,
        kDmaStats0FocusTiles},
       Stats0FrontEnd,
       Stats0BackEnd},
      {FLOWBASE_DST_STATS1,
       kStatSecond,
       kDmaStats1Shading,
       {kDmaStats1Sums, kDmaStats1Tiles, kDmaStats1Thumbnail, kDmaStats1LocalHistogram, kDmaStats1Defects,
        kDmaStats1FocusTiles},
       Stats1FrontEnd,
       Stats1BackEnd},
  };
  // Both units share one mask, so they are refreshed together, before the loop: a call for the
  // second unit would see an unchanged mask, and one after the loop could disable what was
  // programmed. The mask is the channel's, which isOn in StatsUnitPrepare reads too.
  MaskRefresh(FLOWBASE_DMA_STAT, channel_.dmaEn[FLOWBASE_DMA_STAT],
              {Stats0FrontEnd, Stats1FrontEnd, Stats0BackEnd, Stats1BackEnd});
  for (std::uint32_t instance = 0; instance < std::size(kUnits); ++instance)
    if (job_.dstEn & kUnits[instance].block) StatsUnitPrepare(instance, kUnits[instance]);
}

void CDmaSetup::StatsUnitPrepare(std::uint32_t instance, const StatsUnit& unit) {
  constexpr std::uint32_t kAreaBits[] = {kStatMisc,      kStatTiles, kStatThumbnail,
                                         kStatLocalHist, kStatFpns,  kStatAfTiles};
  const auto isOn = [&](std::uint32_t bit) { return channel_.IsDmaOn(FLOWBASE_DMA_STAT, unit.firstBit + bit); };
  const StatsConfig& config = job_.statsConfig[instance];
  // One buffer holds all the areas. An area that is off, or does not fit in the buffer, gets a
  // disabled DMA.
  const CBuffer* buffer = Take(job_.intermediate.stats[instance], VFLOWTq11_BUFFER_POOL_STATS);
  ProgramTable(unit.shading, isOn(kStatShading), config.shading);
  for (std::uint32_t area = 0; area < StatsConfig::kAreas; ++area)
    Program(unit.areas[area], AreaOf(isOn(kAreaBits[area]) ? buffer : nullptr, config.area[area]));
  // The unit reads the channel's input, but only the source that starts the job feeds it: for a wide image, a pair.
  for (const eDataDestination destination : {unit.frontEnd, unit.backEnd}) {
    Route(destination);
    Route(job_.channelSrc, destination);
  }
}

void CDmaSetup::PrepareDmaRsclProc() {
  static constexpr Rescaler kRescalers[] = {
      {0, &Tables::rscl0Table, kDmaRscl0StaticDefects, kDmaRscl0Defects, kDmaRscl0Afe, kDmaRscl0Fpc,
       eDataDestination::RawScale0},
      {kRsclSecond, &Tables::rscl1Table, kDmaRscl1StaticDefects, kDmaRscl1Defects, kDmaRscl1Afe, kDmaRscl1Fpc,
       eDataDestination::RawScale1},
  };
  RawInputsPrepare();
  MaskRefresh(FLOWBASE_DMA_RSCL, {eDataDestination::RawScale0, eDataDestination::RawScale1});

  if (job_.dstEn & FLOWBASE_DST_RSCL0) {
    RescalerPrepare(0, kRescalers[0]);
    const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_RSCL][0];
    const sFlowWindow frame = WindowOf({job_.inputConfig.width, job_.inputConfig.height});
    // The DMA's window is the whole input frame, and the crop picks the stream's part of it. The
    // crop and the auxiliary word are set afterwards, because Program clears both.
    Dma& output = Program(kDmaRscl0Output, PlaneOf(job_.rsclBuf), {frame, stream.dmaFmt, stream.pType});
    output.crop = CropOf(stream);
    // Read now, so the register must already hold its value in the job's request.
    output.auxWord[1] = Request().Register(kRsclOutputOffsetRegister);
  }
  if (job_.dstEn & FLOWBASE_DST_RSCL1) {
    RescalerPrepare(1, kRescalers[1]);
    Program(kDmaRscl1Output, PlaneOf(job_.sel3Buf), PictureOf(job_.outStrm[FLOWBASE_OUT_STRM_RSCL_PRESCALE][0]));
  }
}

// A still of the second exposure reads the lines that follow those of the first in the same raw image, or a view that
// begins with them.
std::uint32_t CDmaSetup::LinesBeforeSource() const {
  const sMetaData* meta = job_.Meta();
  const CBuffer* whole = job_.input[FlowSlot::kStillMainImage];
  if (!job_.IsAlternateFormat() || !meta || meta->sifrFrameType != sMetaData::kSifrFrame) return 0;
  // Equal start addresses mean that the source still begins with the first exposure, whose lines
  // are then skipped. Any other start address gives 0.
  return whole && Source() && Source()->address[0] == whole->address[0] ? meta->activeRect.height : 0;
}

// A compressed raw image has a header of four bytes for each 128 pixels of a line.
void CDmaSetup::RawInputsPrepare() {
  constexpr std::uint32_t kTilePixels = 128, kTileHeaderBytes = 4, kSizeUnit = 128, kSizeBits = 0x3fff'ffff;
  const sFlowBaseInputConfig& config = job_.inputConfig;
  const bool compressed = config.compressed && Source();
  const auto program = [&](DmaId id, const sFlowWindow& window) -> Dma& {
    Dma& dma = Program(Current(), id, PlaneOf(Source()), {window, config.dmaFmt, config.packType}, compressed);
    // A width of 4000 takes 32 tiles and so 128 bytes, in place of the plane's own stride.
    if (compressed) dma.stride = QuotientUp<std::uint32_t>(window.width, kTilePixels) * kTileHeaderBytes;
    return dma;
  };
  // Only logged: the null buffer disables the DMA, and the job goes on.
  if (!Source() && flow_.LogsErrors()) FLOW_ERROR("No Input buffer provided,frame=%d!", job_.info.frameNumber);

  Dma& first = program(InputDmaOf(Current().src), config.dualRscl ? config.dualRsclRect[0] : InputPicture().window);
  const std::uint32_t skipped = LinesBeforeSource();
  if (compressed) {
    const CompressedLayout layout(*Source(), 0);
    // In a compressed image the lines are skipped by moving through the header, one header stride
    // for each skipped line; an uncompressed one just gets a larger vertical offset.
    layout.Apply(first, skipped ? layout[&sCompressBufferConfig::headerStride] * skipped : 0);
  } else {
    first.offsetY += skipped;
  }
  if (!config.dualRscl) return;

  Dma& second = program(kDmaRawInput1, config.dualRsclRect[1]);
  if (!compressed) return;
  // At 10 bits for a pixel, 2000 by 3000 pixels are 7500000 bytes, rounded up to 7500032. The
  // product is formed in 64 bits because a large image could exceed 32.
  const std::uint64_t bits = std::uint64_t{second.width} * second.height * DMAPixelCountGet(config.dmaFmt);
  second.size = RoundUp(QuotientUp(bits, 8), kSizeUnit) & kSizeBits;
  // Tile and header modes are 0 here; the pool's layout is applied to the first input only.
  second.DMACompTileModeConfig(0);
  second.DMACompHdrModeConfig(0, 0, 0);
}

void CDmaSetup::RescalerPrepare(std::uint32_t instance, const Rescaler& rescaler) {
  const auto isOn = [&](std::uint32_t bit) { return job_.IsDmaOn(FLOWBASE_DMA_RSCL, rescaler.firstBit + bit); };
  const Tables& tables = job_.algTables;
  IntermediateBuffers& buffers = job_.intermediate;

  const sFlowLinearTable& table = tables.*rescaler.table;
  const std::uint64_t tableAddress = isOn(kRsclDefectTable) ? PlaneOf(table.buffer).address : 0;
  // The size is rounded up to an even number, 7 to 8. If the table is off, the address 0 disables
  // the DMA.
  Program(rescaler.staticDefects, {tableAddress, 0, RoundUp(table.size, 2)});

  const eVFlowTq11Pool fpcPool =
      instance == 0 && tables.fpcToHost ? VFLOWTq11_BUFFER_POOL_FPC_HOST : VFLOWTq11_BUFFER_POOL_FPC;
  const CBuffer* fpc = Take(buffers.fpc[instance], fpcPool, isOn(kRsclFpc));
  const CBuffer* afe = Take(buffers.afe[instance], VFLOWTq11_BUFFER_POOL_AFE, isOn(kRsclAfe));
  const CBuffer* defects = Take(buffers.defects[instance], VFLOWTq11_BUFFER_POOL_DPC, isOn(kRsclDefectStats));
  Program(rescaler.fpc, StripOf(fpc, tables.fpcSize[instance]));
  Program(rescaler.afe, StripOf(afe, tables.afeSize[instance]));
  Program(rescaler.defects, StripOf(defects, tables.dpcStatSize));
  Route(rescaler.destination);

  // Logged last, as nothing above depends on it: the job runs without the missing transfers.
  if (!flow_.LogsErrors()) return;
  if (isOn(kRsclFpc) && !fpc)
    FLOW_ERROR(instance ? "FPC1 buffer not available ch=%d frame=%d\n" : "FPC0 buffer not available ch=%d frame=%d\n",
               job_.channel, job_.info.frameNumber);
  if (isOn(kRsclAfe) && !afe)
    FLOW_ERROR(instance ? "AFE1 buffer not available ch=%d frame=%d\n" : "AFE0 buffer not available ch=%d frame=%d\n",
               job_.channel, job_.info.frameNumber);
}

void CDmaSetup::PrepareDmaBayerProc() {
  MaskRefresh(FLOWBASE_DMA_BAYER, {eDataDestination::Bayer});
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_BAYER][0];
  const sFlowWindow frame = WindowOf({job_.inputConfig.width, job_.inputConfig.height});
  Program(kDmaBayerOutput, PlaneOf(job_.bayerBuf), {frame, stream.dmaFmt, stream.pType}).crop = CropOf(stream);
  ProgramTable(kDmaBayerShading, job_.IsDmaOn(FLOWBASE_DMA_BAYER, kBayerShading), job_.algTables.bayerTable0);
  ProgramTable(kDmaBayerHighlights, job_.IsDmaOn(FLOWBASE_DMA_BAYER, kBayerHueMap), job_.algTables.bayerTable1);

  // A buffer that the host has lent for processed raw images gets the block's output, unless the prescaler fills it.
  const bool wanted = !job_.Writes(FLOWBASE_OUT_STRM_RSCL_PRESCALE);
  // This programs the output DMA a second time, and so must follow the first: it replaces the
  // Bayer buffer and clears its crop. A side buffer whose first plane has size 0 switches the
  // output off.
  if (const CBuffer* side = Take(job_.intermediate.bayerSide, VFLOWTq11_BUFFER_POOL_RAW_PROC, wanted))
    Program(kDmaBayerOutput, side->size[0] ? PlaneOf(side) : Memory{}, InputPicture());
  Route(eDataDestination::Bayer);
}

void CDmaSetup::PrepareDmaRsmProc() {
  MaskRefresh(FLOWBASE_DMA_RSM, {eDataDestination::Rsm});
  if (Current().src == eDataSource::RsmInput) {
    Program(kDmaRsmInput, PlaneOf(Source()), InputPicture());
    if (!Source() && flow_.LogsErrors()) FLOW_ERROR("No Input buffer provided!");
  }
  const bool wanted = job_.IsDmaOn(FLOWBASE_DMA_RSM, kRsmOutput);
  // The slot is filled here because RsmPlanePrepare only looks into it. PrepareDmaMsProc later
  // uses the buffer's first plane, and PrepareDmaClrProc reads the second one back.
  Take(job_.intermediate.rsm, VFLOWTq11_BUFFER_POOL_RSM, wanted);
  RsmPlanePrepare(kDmaRsmOutput, wanted);
  Route(eDataDestination::Rsm);
}

// The plane that bypasses multi-scale noise reduction, between the RSM block and the colour block.
void CDmaSetup::RsmPlanePrepare(DmaId id, bool on) {
  Memory plane = PlaneOf(on ? job_.intermediate.rsm.Get() : nullptr, 1);
  // With multi-scale noise reduction the size comes from entry 0 of its configuration, as does the
  // ring in Compand. The writer and the reader of this plane are both programmed here, so their
  // settings match.
  if (job_.IsMultiScale()) plane.size = job_.msMbnrConfig.strides[0] * job_.msMbnrConfig.heights[0];
  Compand(Program(id, plane), job_.IsMultiScale(), 0);
}

// The first sub-job writes the pyramid's levels, and a second one reads them back and goes on with the pipeline.
void CDmaSetup::PrepareDmaMsProc() {
  constexpr DmaId kWriters[] = {kDmaMsLevel1Out, kDmaMsLevel2Out, kDmaMsLevel3Out, kDmaMsLevel4Out};
  constexpr DmaId kReaders[] = {kDmaMsLevel1In, kDmaMsLevel2In, kDmaMsLevel3In, kDmaMsLevel4In};
  constexpr std::uint32_t kTop = sMsMbnrM$ConfigInfo::kTop;
  const sMsMbnrM$ConfigInfo& config = job_.msMbnrConfig;
  const CBuffer* levels = Take(job_.intermediate.multiScale, VFLOWTq11_BUFFER_POOL_MSMBNR);
  // Must be bound before SubJobAdd, after which Current() is the synthesis sub-job. The writers
  // need the analysis sub-job's manager.
  const SubJob& analysis = Current();
  Route(eDataDestination::MultiScaleAnalysis);
  SubJobAdd(eDataSource::MultiScaleSynthesis);
  Route(eDataDestination::MultiScaleSynthesis);
  const auto connect = [&](DmaId writer, DmaId reader, const Memory& memory, std::uint32_t entry) {
    // Writer and reader get the same memory and the same companding entry, each on the manager of
    // its own sub-job, so that the reader finds the data laid out as they were written.
    Compand(Program(analysis, writer, memory), true, entry);
    Compand(Program(reader, memory), true, entry);
  };

  // Level 0 lies in the first plane of the RSM buffer, which PrepareDmaRsmProc must have taken by
  // now. If there is none, both DMAs are disabled.
  connect(kDmaMsLevel0Out, kDmaMsLevel0In,
          {PlaneOf(job_.intermediate.rsm).address, RoundUp(config.strides[kTop], kAddressAlignment),
           config.strides[kTop] * config.topHalfHeight},
          kTop);
  for (std::uint32_t level = 1; level < sMsMbnrM$ConfigInfo::kLevels; ++level) {
    // Level 1 is in plane 0, level 2 in plane 1, and so on, since level 0 is not in this buffer. A
    // level that is not enabled gets null, which disables its writer and reader.
    Memory plane = PlaneOf(config.enables[level] ? levels : nullptr, level - 1);
    plane.size = config.strides[level] * config.heights[level];
    connect(kWriters[level - 1], kReaders[level - 1], plane, level);
  }
}

// After a restart the filter has no previous frame: it only writes its reference.
void CDmaSetup::PrepareDmaNoiProc() {
  MaskRefresh(FLOWBASE_DMA_NOI, {eDataDestination::Noise});
  if (Current().src == eDataSource::NoiseInput) Program(kDmaNoiseInput, PlaneOf(Source()), InputPicture());
  const Ctf& ctf = job_.ctf;
  const Picture picture = {WindowOf(ctf.size), ctf.format, ctf.pack};
  // A null buffer disables a DMA, so each pair is programmed whether it is used or not, and no old
  // setting is left.
  const auto prepare = [&](std::uint32_t plane, bool on, DmaId reader, DmaId writer) {
    Program(reader, PlaneOf(on && !ctf.start ? ctf.input.Get() : nullptr, plane), picture);
    Program(writer, PlaneOf(on ? ctf.output.Get() : nullptr, plane), picture);
  };
  prepare(0, ctf.enable, kDmaCtfLumaIn, kDmaCtfLumaOut);
  prepare(1, ctf.enable && ctf.second, kDmaCtfChromaIn, kDmaCtfChromaOut);
  if (ctf.start) Request().FieldStore(kCtfControlRegister, kCtfBypass, 1);
  Route(eDataDestination::Noise);
}

void CDmaSetup::PrepareDmaClrProc() {
  const auto isOn = [&](std::uint32_t bit) { return job_.IsDmaOn(FLOWBASE_DMA_CLR, bit); };
  const Tables& tables = job_.algTables;
  MaskRefresh(FLOWBASE_DMA_CLR, {eDataDestination::Color});
  ClrOutputPrepare();

  ProgramTable(kDmaClrToneMapping, isOn(kClrToneGrid), tables.clrTable0);
  // This table's address, size and stride are taken from its buffer's first plane; only the window
  // is the table's own.
  const Memory gains = PlaneOf(tables.clrTable1.buffer);
  ProgramTable(kDmaClrHppGrid, isOn(kClrGainGrid),
               {tables.clrTable1.buffer, gains.address, gains.size, gains.stride, tables.clrTable1.window});

  const Picture frame = {WindowOf({job_.inputConfig.width, job_.inputConfig.height}), DMA_RAW16, FE_UNPACKED};
  const auto statistics = [&](DmaId id, std::uint32_t bit, sFlowSamples samples) {
    // Both statistics share one slot: the first call that is switched on takes the buffer, and the
    // other uses it with an area of its own.
    const CBuffer* buffer = Take(job_.intermediate.hith, VFLOWTq11_BUFFER_POOL_HITH, isOn(bit));
    Dma& dma = Program(id, AreaOf(buffer, samples.Area()), frame);
    dma.size = samples.count;
    dma.linearFlag = 1;
  };
  statistics(kDmaClrLocalHistogram, kClrLocalHist, tables.hithLocalHist);
  statistics(kDmaClrThumbnail, kClrThumbnail, tables.hithThumbnail);
  RsmPlanePrepare(kDmaClrRsmInput, isOn(kClrRsmInput));
  Route(eDataDestination::Color);
  // Comes last, so that this block stays on the old sub-job and BES goes to the new one.
  if (job_.tileGdc) SubJobAdd(eDataSource::BesInput);
}

// Tiled distortion correction reads the image back from memory, so it needs a buffer even if the host wants none.
void CDmaSetup::ClrOutputPrepare() {
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0];
  const Picture picture = {WindowOf({job_.inputConfig.clrWidth, job_.inputConfig.clrHeight}), stream.dmaFmt,
                           stream.pType};
  // The result is ignored because the slot itself is read below: a buffer that the job already has
  // is used with or without tiling.
  Take(job_.clrBuf, VFLOWTq11_BUFFER_POOL_CLR_BE, job_.tileGdc);
  for (const bool compressed : {false, true}) {
    // Both the plain and the compressed DMAs are programmed each time. The kind that the stream
    // does not use gets null and is thereby disabled.
    const CBuffer* buffer = compressed == stream.compressed ? job_.clrBuf.Get() : nullptr;
    ProgramPlane(Current(), compressed ? kDmaClrLumaCompressed : kDmaClrLuma, buffer, 0, picture, compressed).crop =
        CropOf(stream);
    // The second plane is written only for formats that Is420 accepts, with the crop halved both
    // ways.
    ProgramPlane(Current(), compressed ? kDmaClrChromaCompressed : kDmaClrChroma,
                 Is420(stream.dmaFmt) ? buffer : nullptr, 1, picture, compressed)
        .crop = CropOf(stream, 1);
  }
}

void CDmaSetup::PrepareDmaFDProc() {
  const sFlowBaseFDProcBufferInfo& config = job_.fdProcConfig;
  const CBuffer* buffer =
      Take(job_.intermediate.faceDetection, VFLOWTq11_BUFFER_POOL_FD, job_.dmaEn[FLOWBASE_DMA_FD] != 0);
  for (std::uint32_t map = 0; map < sFlowBaseFDProcBufferInfo::kMaps; ++map) {
    // A map that is off, or an area outside the buffer, ends as address 0 and a disabled DMA.
    const Memory memory = AreaOf(job_.IsDmaOn(FLOWBASE_DMA_FD, kFdMap0 + map) ? buffer : nullptr, config.map[map]);
    CISPLogicalFDDMATq11& dma = *Current().dmaMgr->manager->GetFDDma(_eLogicalFDDMATq11{kFDDmaMap0 + map});
    // These DMAs are of another type than Program handles, so the fields are set here, for unused
    // maps too, since the manager would keep old settings.
    dma.address = memory.address;
    dma.size = memory.size;
    dma.stride = config.stride[map];
    dma.offsetX = dma.offsetY = 0;
    dma.EnableSet(memory.address != 0);
  }
  if (buffer) Route(eDataDestination::FaceDetection);
}

}  // namespace flow
