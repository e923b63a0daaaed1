#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/IspTypes.h"
#include "camfirm/filters/Flow/FlowChannel.h"

class CISPLogicalDMAManagerTq11;

// One of a channel's logical-DMA managers.
struct sFlowDmaManager {
  CISPLogicalDMAManagerTq11* manager = nullptr;
  std::uint32_t index = 0;                      // in the engine client
  std::uint32_t lastMask[kFlowDmaGroups] = {};  // with which each block was last programmed through it
};

namespace flow {

constexpr std::uint32_t Bit(std::uint32_t number) { return 1u << number; }
constexpr bool HasTwoPlanes(eDMAPixelFormat format) {
  return format >= DMA_YCC4228_2PLANE && format <= DMA_YCC42010_2PLANE;
}
constexpr bool HasChromaBesideLuma(eDMAPixelFormat format) {  // in one plane, with two samples for each pixel
  return format == DMA_YCC4228_1PLANE || format == DMA_YCC42210_1PLANE;
}
constexpr bool Is420(eDMAPixelFormat format) { return format == DMA_YCC4208_2PLANE || format == DMA_YCC42010_2PLANE; }

// The bits of the BES mask that belong to these streams.
std::uint32_t BesOutputBits(std::span<const sFlowBaseOutStrmConfig> streams);

// A table set with a reference on each of its buffers.
class Tables : public sFlowBaseTableSet {
 public:
  // Takes over the sizes, and the tables that are present. The others stay as they were.
  void Update(const sFlowBaseTableSet& set);

 private:
  CBufferRef held_[7];
};

struct StatsConfig : sFlowBaseStatsBufferInfo {
  CBufferRef heldShading;
};

// The temporal filter reads the previous frame from one reference and writes the current one into the other.
struct Ctf {
  bool enable = false;
  bool second = false;  // the references' second planes are used
  bool start = false;   // the input reference does not hold the previous frame
  sFlowSize size;
  eDMAPixelFormat format{};
  eFEPixelPackType pack{};
  CBufferRef input;
  CBufferRef output;
};

// The configuration that a job copies from its channel when it is received.
struct JobConfig {
  bool IsDmaOn(eFlowBaseDmaGroup group, std::uint32_t bit) const { return dmaEn[group] >> bit & 1; }

  sFlowBaseOutStrmConfig outStrm[kFlowOutStrmSelects][kFlowOutStrmsMax];
  std::uint32_t dmaEn[kFlowDmaGroups] = {};
  Tables algTables;
  StatsConfig statsConfig[2];
  sFlowBaseFDProcBufferInfo fdProcConfig;
  sFlowBaseVisProcDmaDstConfigInfo visProcDmaDst;
  sFlowBaseHueMapDmaDstConfigInfo hueMapDmaDst;
};

// One run of the engine.
struct SubJob {
  sFlowDmaManager* dmaMgr = nullptr;
  eDataSource src{};
  std::uint32_t tag = 0;
  bool waitPrev = false;  // it reads what the previous one writes, and must not start before that is done
};

// What a job writes for the host.
struct OutputBuffers {
  CBufferRef frameBuf;
  CBufferRef previewBuf;
  CBufferRef clrBuf;
  CBufferRef bayerBuf;
  CBufferRef rsclBuf;
  CBufferRef sel3Buf;  // the prescaled raw image
};

// What else it writes. Arrays of two are by rescaler or by statistics instance.
struct IntermediateBuffers {
  CBufferRef hith;
  CBufferRef fpc[2];
  CBufferRef afe[2];
  CBufferRef defects[2];
  CBufferRef stats[2];
  CBufferRef faceDetection;
  CBufferRef bayerSide;
  CBufferRef responseMap;
  CBufferRef visionImage;
  CBufferRef rawResize;
  CBufferRef keyPoints;
  CBufferRef hueMap;
  CBufferRef rsm;
  CBufferRef multiScale;
};

}  // namespace flow

// A frame job from its arrival until it is freed. It holds a reference on every buffer that it names.
struct sIspPipelineInfoTq11 : sFlowFrameJob, flow::JobConfig, flow::OutputBuffers {
  static constexpr std::uint32_t kSubJobsMax = 3;

  // Null if the job came without a record.
  const sMetaData* Meta() const { return BufferRecord<sMetaData>(input[FlowSlot::kMetaData]); }
  bool Writes(eFlowBaseOutStrmSelect select) const { return outSel >> select & 1; }
  bool RunsOnEngine() const { return dstEn != 0 && pplMode != FLOWBASE_PPL_NO_ENGINE; }
  bool IsRawToYuv() const { return pplMode == FLOWBASE_PPL_RAW2YUV || pplMode == FLOWBASE_PPL_RAW2YUV_ALTERNATE; }
  bool HasHueMapStep() const { return ::HasHueMapStep(msMode); }
  bool IsPyramidStep() const { return msMode == MULTI_STEP_HUE_MAP_PYRAMID && info.step == STEP_PYRAMID; }
  bool PrecedesPyramidStep() const { return msMode == MULTI_STEP_HUE_MAP_PYRAMID && info.step == STEP_IMAGE; }
  std::span<flow::SubJob> SubJobs() { return {subJobs, numJobs}; }
  flow::SubJob& LastSubJob() { return subJobs[numJobs - 1]; }

  // Puts the images of `from` and this job's metadata into this job's sync record, if it has one.
  void SyncRecordFill(const sIspPipelineInfoTq11& from, CBuffer* image);

  eFlowBasePplMode pplMode{};
  eDataSource channelSrc{};    // the channel's source, which dual rescaling replaces for the first sub-job
  std::uint32_t frameNum = 0;  // the channel's count, which all passes and steps of a frame share
  std::uint16_t engineCtx = kFlowNoContext;
  eMultiPassMode mpMode{};
  eMultiStepMode msMode{};
  bool isLastStep = false;
  std::uint8_t outSel = 0;
  std::uint8_t numBesStrm = 0;
  std::uint32_t dstEn = 0;
  sFlowBaseInputConfig inputConfig;
  flow::Ctf ctf;
  sMsMbnrM$ConfigInfo msMbnrConfig;
  sFlowBasePyramidConfig pyramidConfig;
  flow::Odometry vio;
  bool tileGdc = false;

  flow::SubJob subJobs[kSubJobsMax];
  std::uint8_t numJobs = 0;
  std::uint8_t doneCnt = 0;
  bool started = false;
  bool allDone = false;
  bool failed = false;       // a sub-job did not run, so the outputs hold no image
  bool holdDropped = false;  // the job that would have sent this one's outputs was dropped

  flow::IntermediateBuffers intermediate;
  CBufferRef pyrBuf;
  CBufferRef pyrBuf2;  // chroma
};

struct sChannelInfoTq11 : sChannelInfoBase, flow::JobConfig {
  static constexpr std::uint32_t kManagers = 6;

  flow::Ctf ctf;
  CBufferRef heldPassBuf;  // the Bayer image of a frame's first pass
  sFlowDmaManager dmaMgrRec[kManagers];
  sIspPipelineInfoTq11* lastJob = nullptr;  // whose pyramid step is still to come
  std::uint32_t smallBuffers = 0;  // bits of eVFlowTq11Pool: the last that the host lent had no room for the image
};
