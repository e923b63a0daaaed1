// The output side of a job: the scalers' streams, the pyramid and the vision outputs.

#include <algorithm>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/bases/KeypointRecords.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/Flow/CDmaSetup.h"

namespace flow {
namespace {

constexpr char kLogSource[] = "filters/Flow/CVideoFlowTq11";

// The auxiliary scaler reads the picture before the warp, and not the main scaler's output.
constexpr std::uint32_t kAuxInputUnwarped = 26;

struct DmaPair {
  _eISPHWTq11DMAId luma;
  _eISPHWTq11DMAId chroma;
};
// By whether the stream comes from the auxiliary scaler, and whether it is compressed.
constexpr DmaPair kStreamDmas[2][2] = {
    {{kDmaBesLuma, kDmaBesChroma}, {kDmaBesLumaCompressed, kDmaBesChromaCompressed}},
    {{kDmaAuxLuma, kDmaAuxChroma}, {kDmaAuxLumaCompressed, kDmaAuxChromaCompressed}},
};

// The pyramid's levels are single planes of 8 or 10 bits.
constexpr eDMAPixelFormat LevelFormatOf(eDMAPixelFormat source) {
  return eDMAPixelFormat{source == DMA_YCC4228_2PLANE || source == DMA_YCC4208_2PLANE ? 22u : 23u};
}

// Levels count from 1 and lie two bits apart, so level 3 is at firstBit + 4.
constexpr std::uint32_t LevelBit(std::uint32_t firstBit, std::uint32_t level) { return firstBit + 2 * (level - 1); }

}  // namespace

// Gives each scaler stream its DMAs, then sets up the read-back, the mesh and the routes. The
// auxiliary scaler's work goes to the sub job before the last when that scaler takes the unwarped
// picture, and otherwise stays in the current one.
void CDmaSetup::PrepareDmaBesProc() {
  // Matches neither scaler 0 nor scaler 1, so outside a replay no stream loses its buffer.
  constexpr std::uint32_t kUnusedScaler = 2;
  const bool replay = job_.pplMode == FLOWBASE_PPL_YUV_REPLAY;
  const bool readsBack = job_.tileGdc && !replay && job_.numJobs > 1 && Current().src == eDataSource::BesInput;
  const bool auxRunsFirst = readsBack && Request().PipeSelGet(kPipeSelAuxScaler) == kAuxInputUnwarped;
  // readsBack requires more than one job, so numJobs - 2 is a valid index. With two jobs it is 0,
  // the first sub job.
  SubJob& aux = auxRunsFirst ? job_.subJobs[job_.numJobs - 2] : Current();
  // MaskRefresh stands first, because || would skip the call if auxRunsFirst were tested before
  // it.
  if (MaskRefresh(FLOWBASE_DMA_BES, {eDataDestination::Bes}) || auxRunsFirst)
    aux.dmaMgr->manager->DisableAllDMAByDestination(eDataDestination::AuxScaler);
  if (!(job_.dstEn & (FLOWBASE_DST_AUX | FLOWBASE_DST_BES)) && !job_.tileGdc) return;

  if (job_.Writes(FLOWBASE_OUT_STRM_BES)) {
    // A replay reads the buffer of one scaler's stream, which must not be written.
    const std::uint32_t skippedScaler = !replay ? kUnusedScaler : job_.frameBuf ? 0 : 1;
    // Stream 0 writes to frameBuf and a second one to previewBuf. The skipped scaler's stream is
    // still programmed, but with a null buffer.
    for (std::uint32_t i = 0; i < job_.numBesStrm; ++i) {
      const std::uint32_t scaler = job_.outStrm[FLOWBASE_OUT_STRM_BES][i].scaler;
      CBuffer* buffer = i == 0 ? job_.frameBuf : job_.previewBuf;
      BesStreamPrepare(scaler ? aux : Current(), i, scaler == skippedScaler ? nullptr : buffer);
    }
  } else {
    Current().dmaMgr->manager->DisableAllDMAByDestination(eDataDestination::Bes);
    Current().dmaMgr->manager->DisableAllDMAByDestination(eDataDestination::AuxScaler);
  }
  if (readsBack) BesReadBackPrepare();
  MeshPrepare();
  if (job_.dstEn & FLOWBASE_DST_AUX) Route(aux.src, eDataDestination::AuxScaler);
  if (job_.dstEn & FLOWBASE_DST_BES) Route(eDataDestination::Bes);
}

void CDmaSetup::BesStreamPrepare(SubJob& subJob, std::uint32_t index, CBuffer* buffer) {
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_BES][index];
  const DmaPair dmas = kStreamDmas[stream.scaler != 0][stream.compressed];
  const DmaPair others = kStreamDmas[stream.scaler != 0][!stream.compressed];
  const bool twoPlanes = HasTwoPlanes(stream.dmaFmt);
  // The pair for the opposite compression gets an empty memory, so that only one pair is given the
  // stream's buffer.
  Program(subJob, others.luma, {});
  Program(subJob, others.chroma, {});
  ProgramPlane(subJob, dmas.luma, buffer, 0, PictureOf(stream), stream.compressed && twoPlanes);

  Picture chroma = PictureOf(stream);
  // Only the window's position is scaled here. A window at 64, 32 moves to 32, 16 for 4:2:0 and to
  // 32, 32 otherwise, while the width and height stay as they are.
  chroma.window.x /= 2;
  if (Is420(stream.dmaFmt)) chroma.window.y /= 2;
  // This must follow the luma, which needs the buffer even when the format has one plane.
  if (!twoPlanes) buffer = nullptr;
  const sFlowBasePyramidConfig& pyramid = job_.pyramidConfig;
  const bool fromPyramid = pyramid.pyrEnable && pyramid.pyrChroma && stream.scaler == 1 && PyramidMatchesMask();
  ProgramPlane(subJob, dmas.chroma, fromPyramid ? nullptr : buffer, 1, chroma, stream.compressed);
  if (!fromPyramid) return;

  // With a chroma pyramid the scaler keeps the chroma at full resolution, and the pyramid's next level halves it.
  chroma.window.width /= 2;
  chroma.window.height /= 2;
  chroma.format = LevelFormatOf(stream.dmaFmt);
  Program(subJob, kDmaPyramidChroma1, PlaneOf(buffer, 1), chroma);
}

// The warp reads the colour block's output in compressed tiles of 32 x 4 pixels.
void CDmaSetup::BesReadBackPrepare() {
  constexpr std::uint16_t kTileWidth = 32, kTileHeight = 4;
  const sFlowBaseOutStrmConfig& stream = job_.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0];
  Picture picture = PictureOf(stream);
  // The size is rounded up to whole tiles: 1930 x 1081 becomes 1952 x 1084.
  picture.window.width = RoundUp(stream.width, kTileWidth);
  picture.window.height = RoundUp(stream.height, kTileHeight);
  const auto read = [&](DmaId id, const CBuffer* buffer, std::uint32_t plane) {
    Dma& dma = ProgramPlane(Current(), id, buffer, plane, picture, true);
    // The layout is read through the buffer pointer, so a DMA that was left without a buffer must
    // not get here.
    if (dma.IsEnabled()) dma.size = CompressedLayout(*buffer, plane)[&sCompressBufferConfig::headerSize];
  };
  read(kDmaBesLumaInCompressed, job_.clrBuf, 0);
  // The lambda holds picture by reference, so this halving must stand between the two reads: the
  // luma uses the full position and the chroma half of it.
  picture.window.x /= 2;
  picture.window.y /= 2;
  read(kDmaBesChromaInCompressed, Is420(stream.dmaFmt) ? job_.clrBuf.Get() : nullptr, 1);
  // The picture read here has to be written first, so this sub job must wait for the one before
  // it.
  Current().waitPrev = true;
}

void CDmaSetup::MeshPrepare() {
  constexpr eDMAPixelFormat kMeshFormat{9};
  const sFlowLinearTable& mesh = job_.algTables.besTable;
  const std::uint64_t address = job_.IsDmaOn(FLOWBASE_DMA_BES, kBesMesh) ? PlaneOf(mesh.buffer).address : 0;
  Program(kDmaBesWarpMesh, {address, 0, mesh.size}, {{}, kMeshFormat, FE_UNPACKED}).auxByte = 1;
}

// The mask has a bit for each luma level from the second on, but counts them only from the third.
bool CDmaSetup::PyramidMatchesMask() const {
  // With the bits of levels 2 and 3 on and that of level 4 off the count is 3, which matches a
  // pyrLevels of 3. The bit of level 1 has no effect, and a pyramid of zero levels never matches.
  std::uint32_t levels = 1;
  for (const std::uint32_t level : {2, 3, 4}) levels += job_.IsDmaOn(FLOWBASE_DMA_BES, LevelBit(kBesLevel1Luma, level));
  return job_.pyramidConfig.pyrLevels == levels;
}

// The buffers were made for the outputs of the first start. A zoom and a tall output can need more.
bool CDmaSetup::HoldsPyramid(const CBuffer& buffer) const {
  const sFlowBasePyramidConfig& pyramid = job_.pyramidConfig;
  // Each level is checked against the plane of its number, and levels beyond the buffer's planes
  // are not looked at. With a stride of 960 and 540 lines a plane needs 518400 bytes.
  for (std::uint32_t level = 0; level < std::min<std::uint64_t>(pyramid.pyrLevels, buffer.planes); ++level)
    if (std::uint64_t{buffer.stride[level]} * Halved(pyramid, level + 1).height > buffer.size[level]) return false;
  return true;
}

// As a step of its own, the pyramid is made from the image step's output, and leaves with that job.
void CDmaSetup::PrepareDmaAuxSclPyramid() {
  // Taking lastJob also clears it, so one image step serves one pyramid step. A pyramid step needs
  // it to be set, as the pointer is followed without a test.
  sIspPipelineInfoTq11& images = job_.IsPyramidStep() ? *std::exchange(channel_.lastJob, nullptr) : job_;
  if (&images != &job_) {
    job_.frameBuf = images.frameBuf;
    job_.previewBuf = images.previewBuf;
    // The manager's previous job may have written a stream from this scaler.
    Current().dmaMgr->manager->DisableAllDMAByDestination(eDataDestination::AuxScaler);
  }
  // In a replay the call is skipped, so the pyramid's input DMAs are not programmed here.
  const bool streamIsFirstLevel = job_.pplMode == FLOWBASE_PPL_YUV_REPLAY || PyramidInputPrepare(images);
  const bool matches = PyramidMatchesMask();
  const bool chroma = job_.pyramidConfig.pyrChroma;
  // This has to come before the levels are programmed, or it would switch them off again.
  if (!matches) Current().dmaMgr->manager->DisableAllDMAByDestination(eDataDestination::AuxScaler);

  Take(job_.pyrBuf, VFLOWTq11_BUFFER_POOL_PYR_LUMA);
  // A buffer that is too small counts as none: the error below applies to it as well, and the
  // levels are programmed without a buffer.
  if (job_.pyrBuf && !HoldsPyramid(*job_.pyrBuf)) job_.pyrBuf.Reset();
  if (!job_.pyrBuf && flow_.LogsErrors())
    FLOW_ERROR(" No pyramid buf available for KELBO/VIO. KELBO %d/%d", channel_.frameDropped, channel_.seqNum);
  const auto isOn = [&](std::uint32_t firstBit, std::uint32_t level) {
    return job_.IsDmaOn(FLOWBASE_DMA_BES, LevelBit(firstBit, level));
  };
  // The scaler's own luma DMA writes level 0 unless a stream takes that output. With chroma and a
  // level count that does not match, it writes the level even then.
  const bool writesFirstLevel = !streamIsFirstLevel || (!matches && chroma);
  if (writesFirstLevel || chroma) job_.dstEn |= FLOWBASE_DST_AUX;
  // The order of the list decides the planes. Given a buffer, kDmaPyramidLuma1 gets plane 1 if
  // kDmaAuxLuma is wanted, and plane 0 if it is not.
  PyramidLevelsPrepare({{kDmaAuxLuma, writesFirstLevel},
                        {kDmaPyramidLuma1, isOn(kBesLevel1Luma, 1)},
                        {kDmaPyramidLuma2, isOn(kBesLevel1Luma, 2)},
                        {kDmaPyramidLuma3, isOn(kBesLevel1Luma, 3)},
                        {kDmaPyramidLuma4, isOn(kBesLevel1Luma, 4)}},
                       job_.pyrBuf, 0);
  if (chroma) {
    Disable(kDmaAuxChroma);
    // When the counts match, BesStreamPrepare uses this DMA for the chroma of the stream from
    // scaler 1, so it must be left alone here.
    PyramidLevelsPrepare({{kDmaPyramidChroma1, isOn(kBesLevel1Chroma, 1) && !matches},
                          {kDmaPyramidChroma2, isOn(kBesLevel1Chroma, 2)},
                          {kDmaPyramidChroma3, isOn(kBesLevel1Chroma, 3)},
                          {kDmaPyramidChroma4, isOn(kBesLevel1Chroma, 4)}},
                         Take(job_.pyrBuf2, VFLOWTq11_BUFFER_POOL_PYR_CHROMA, job_.pyrBuf.Get()), 1);
  }

  if (&images != &job_) {
    // The buffers move only after the levels above have read them from job_. From here on the
    // image step's job holds them, with the configuration that describes them.
    images.pyrBuf = std::move(job_.pyrBuf);
    images.pyrBuf2 = std::move(job_.pyrBuf2);
    images.pyramidConfig = job_.pyramidConfig;
  }
  Route(eDataDestination::AuxScaler);
}

// Returns true if the auxiliary scaler's own output is taken by a stream, and so is not a level of the pyramid.
bool CDmaSetup::PyramidInputPrepare(const sIspPipelineInfoTq11& images) {
  const sFlowBaseOutStrmConfig* stream = nullptr;
  const CBuffer* buffer = job_.frameBuf;
  bool taken = true;
  if (images.Writes(FLOWBASE_OUT_STRM_BES) && job_.numBesStrm > 1) {
    stream = &job_.outStrm[FLOWBASE_OUT_STRM_BES][1];
    buffer = job_.previewBuf;
  } else if (images.Writes(FLOWBASE_OUT_STRM_BES)) {
    stream = &job_.outStrm[FLOWBASE_OUT_STRM_BES][0];
    taken = stream->scaler == 1;
  } else if (images.Writes(FLOWBASE_OUT_STRM_CLRPROC)) {
    stream = &job_.outStrm[FLOWBASE_OUT_STRM_CLRPROC][0];
    if (!buffer) buffer = images.clrBuf;
    taken = false;
  }

  const bool fromMemory = stream && Current().src == eDataSource::PyramidInput;
  const Picture picture = {fromMemory ? PictureOf(*stream).window : sFlowWindow{}, job_.pyramidConfig.pyrFormat,
                           job_.pyramidConfig.pyrPack};
  Program(kDmaPyramidLumaIn, PlaneOf(fromMemory ? buffer : nullptr, 0), picture);
  Program(kDmaPyramidChromaIn, PlaneOf(fromMemory ? buffer : nullptr, 1), picture);
  return taken;
}

// Each DMA that is wanted writes the next level into the plane of that number. Level 0 has half the source's size.
void CDmaSetup::PyramidLevelsPrepare(std::initializer_list<std::pair<DmaId, bool>> dmas, CBuffer* buffer,
                                     std::uint32_t firstLevel) {
  const sFlowBasePyramidConfig& pyramid = job_.pyramidConfig;
  std::uint32_t level = firstLevel;
  for (const auto& [id, wanted] : dmas) {
    // An unwanted DMA is passed over and not switched off, so it keeps what was programmed before.
    if (!wanted) continue;
    const Picture picture = {WindowOf(Halved(pyramid, level + 1)), LevelFormatOf(pyramid.pyrFormat), pyramid.pyrPack};
    // The level advances only if the DMA came out enabled. A DMA that stays off therefore leaves
    // its plane to the next one.
    level += Program(id, PlaneOf(buffer, level), picture).IsEnabled();
  }
}

bool CDmaSetup::HasVisionOutputs() const {
  return (job_.IsDmaOn(FLOWBASE_DMA_BES, kBesOutput0) && job_.visProcDmaDst.fromScaler) ||
         job_.dstEn & (FLOWBASE_DST_VISPIPE0 | FLOWBASE_DST_VISPIPE1 | FLOWBASE_DST_VISSDET);
}

void CDmaSetup::PrepareDmaVisProc() {
  const sFlowBaseVisProcDmaDstConfigInfo& config = job_.visProcDmaDst;
  IntermediateBuffers& buffers = job_.intermediate;
  Picture picture = {WindowOf(config.image.size), config.image.format, FE_PACKED};
  VisionMaskRefresh();
  if (job_.IsDmaOn(FLOWBASE_DMA_BES, kBesOutput0) && config.fromScaler) {
    Program(kDmaBesLuma, PlaneOf(Take(buffers.visionImage, VFLOWTq11_BUFFER_POOL_VIS_IMAGE)), picture);
    MeshPrepare();
    Route(eDataDestination::Bes);
  }
  if (job_.dstEn & FLOWBASE_DST_VISPIPE0) {
    const bool wanted = job_.IsDmaOn(FLOWBASE_DMA_VIS, kVisImage);
    const CBuffer* image = config.rawResize ? Take(buffers.rawResize, VFLOWTq11_BUFFER_POOL_VIS_RAW_RESIZE, wanted)
                                            : Take(buffers.visionImage, VFLOWTq11_BUFFER_POOL_VIS_IMAGE, wanted);
    // The packing changes after the scaler's DMA has taken the picture, so only the vision DMA
    // sees it.
    if (config.rawResize) picture.pack = FE_UNPACKED;
    Program(kDmaVision0Output, PlaneOf(image), picture);
  }
  if (job_.dstEn & FLOWBASE_DST_VISSDET) KeyDetectionPrepare();
  VisionRoute();
}

void CDmaSetup::VisionMaskRefresh() {
  using enum eDataDestination;
  MaskRefresh(FLOWBASE_DMA_VIS, {VisionPipe0, VisionPipe1, KeyDetection, KeyDescriptor});
}

// The key points follow a header that algorithm control fills. Their port counts words.
void CDmaSetup::KeyDetectionPrepare() {
  constexpr std::uint32_t kListBytes = sVisionKeypointOutput::kKeysMax * sizeof(sKeypointWord);
  const sFlowBaseVisProcDmaDstConfigInfo& config = job_.visProcDmaDst;
  IntermediateBuffers& buffers = job_.intermediate;

  const CBuffer* points =
      Take(buffers.keyPoints, VFLOWTq11_BUFFER_POOL_VIS_KEY_POINTS, job_.IsDmaOn(FLOWBASE_DMA_VIS, kVisKeyPoints));
  Memory list = AreaOf(points, {sVisionKeypointOutput::ListStart(PlaneOf(points).address), kListBytes});
  // The area is given in bytes and turned into words only here. A full list comes to kKeysMax
  // words.
  list.size /= sizeof(sKeypointWord);
  Program(kDmaKeyPoints, list, {WindowOf(config.keyPoints.size), config.keyPoints.format});

  const CBuffer* map =
      Take(buffers.responseMap, VFLOWTq11_BUFFER_POOL_VIS_RESPONSE, job_.IsDmaOn(FLOWBASE_DMA_VIS, kVisResponseMap));
  Program(kDmaKeyResized, PlaneOf(map), {WindowOf(config.responseMap.size), config.responseMap.format});
}

// The first vision pipe and the key detection get their DMAs above. For the other two destinations
// only the mask and the route are handled here.
void CDmaSetup::VisionRoute() {
  if (job_.dstEn & FLOWBASE_DST_VISPIPE0) Route(eDataDestination::VisionPipe0);
  if (job_.dstEn & FLOWBASE_DST_VISPIPE1) Route(eDataDestination::VisionPipe1);
  if (job_.dstEn & FLOWBASE_DST_VISSDET) Route(eDataDestination::KeyDetection);
  if (job_.dstEn & FLOWBASE_DST_VISSDET1) Route(eDataDestination::KeyDescriptor);
}

}  // namespace flow
