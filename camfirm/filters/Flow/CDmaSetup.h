#pragma once

#include <initializer_list>

#include "camfirm/IspEngine/driver/Tq11/CISPLogicalDMAManagerTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/filters/Flow/CVideoFlowTq11.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"
#include "camfirm/filters/Flow/VideoFlowRecords.h"

class CIspHWRegConfigTq11;

namespace flow {

// Where a DMA reads or writes. Without an address there is nothing to transfer.
struct Memory {
  std::uint64_t address = 0;
  std::uint32_t stride = 0;
  std::uint32_t size = 0;
};

// What it finds or puts there. The window's origin is its position within the buffer.
struct Picture {
  sFlowWindow window;
  eDMAPixelFormat format = DMA_RAW8;
  eFEPixelPackType pack = FE_UNPACKED;
};

// All of these accept a null buffer. An area that does not lie within the buffer's first plane is no memory.
Memory PlaneOf(const CBuffer* buffer, std::uint32_t plane = 0);
Memory AreaOf(const CBuffer* buffer, sFlowArea area);

constexpr sFlowWindow WindowOf(sFlowSize size) { return {0, 0, size.width, size.height}; }
constexpr Picture PictureOf(const sFlowBaseOutStrmConfig& stream) {
  return {{stream.x, stream.y, stream.width, stream.height}, stream.dmaFmt, stream.pType};
}

// Programs the logical DMAs of one job, routes its source to the blocks that it uses, and takes the buffers that those
// write. Multi-scale noise reduction and tiled distortion correction each add a sub-job; the blocks after them in the
// pipeline are programmed on it.
//
// A manager keeps its DMAs' settings from job to job. So a block's DMAs are all disabled when its mask has changed, and
// a DMA is disabled whenever it has no buffer. The job then runs without that transfer.
class CDmaSetup {
 public:
  // The job has its output buffers and its first sub-job, and the channel has two more free managers.
  CDmaSetup(const CVideoFlowTq11& flow, std::uint32_t flowIndex, sChannelInfoTq11& channel, sIspPipelineInfoTq11& job)
      : flow_(flow), flowIndex_(flowIndex), channel_(channel), job_(job) {}

  void Prepare();

 private:
  using Dma = CISPLogicalDMATq11;
  using DmaId = _eISPHWTq11DMAId;
  struct Rescaler;
  struct StatsUnit;

  // The job kinds.
  void PrepareDmaRaw2Yuv();
  void PrepareDmaYuv2Yuv();
  void PrepareDmaYuvReplay();
  void PrepareDmaBitExactCopy();
  void PrepareDmaSif2BesBitPerfect();

  // The blocks.
  void PrepareDmaHueMap();
  void PrepareDmaStats();
  void PrepareDmaRsclProc();
  void PrepareDmaBayerProc();
  void PrepareDmaRsmProc();
  void PrepareDmaMsProc();
  void PrepareDmaNoiProc();
  void PrepareDmaClrProc();
  void PrepareDmaFDProc();
  void PrepareDmaBesProc();
  void PrepareDmaAuxSclPyramid();
  void PrepareDmaVisProc();

  void StatsUnitPrepare(std::uint32_t instance, const StatsUnit& unit);
  void RawInputsPrepare();
  std::uint32_t LinesBeforeSource() const;
  void RescalerPrepare(std::uint32_t instance, const Rescaler& rescaler);
  void ClrOutputPrepare();
  void RsmPlanePrepare(DmaId id, bool on);
  void BesStreamPrepare(SubJob& subJob, std::uint32_t index, CBuffer* buffer);
  void BesReadBackPrepare();
  void MeshPrepare();
  bool PyramidInputPrepare(const sIspPipelineInfoTq11& images);
  void PyramidLevelsPrepare(std::initializer_list<std::pair<DmaId, bool>> dmas, CBuffer* buffer,
                            std::uint32_t firstLevel);
  bool PyramidMatchesMask() const;
  bool HoldsPyramid(const CBuffer& buffer) const;
  bool HasVisionOutputs() const;
  void VisionMaskRefresh();
  void KeyDetectionPrepare();
  void VisionRoute();

  // These work on the last sub-job unless they are given another.
  SubJob& Current() const { return job_.LastSubJob(); }
  void SubJobAdd(eDataSource source);
  // Sets every field of a DMA, and enables it if there is memory.
  static Dma& Program(const SubJob& subJob, DmaId id, const Memory& memory, const Picture& picture = {},
                      bool compressed = false);
  Dma& Program(DmaId id, const Memory& memory, const Picture& picture = {}) const {
    return Program(Current(), id, memory, picture);
  }
  static Dma& ProgramPlane(const SubJob& subJob, DmaId id, const CBuffer* buffer, std::uint32_t plane,
                           const Picture& picture, bool compressed);
  Dma& ProgramTable(DmaId id, bool on, const sFlowGridTable& table) const;
  void Disable(DmaId id) const { Program(id, {}); }
  void Compand(Dma& dma, bool on, std::uint32_t entry) const;
  // Disables the blocks' DMAs, and returns true, if the group's mask is not the one last programmed on the manager.
  bool MaskRefresh(eFlowBaseDmaGroup group, std::uint32_t mask, std::initializer_list<eDataDestination> blocks) const;
  bool MaskRefresh(eFlowBaseDmaGroup group, std::initializer_list<eDataDestination> blocks) const {
    return MaskRefresh(group, job_.dmaEn[group], blocks);
  }
  void Route(eDataDestination block) const { Route(Current().src, block); }
  void Route(eDataSource source, eDataDestination block) const;
  // Fills an empty slot from a pool when `wanted`, and returns the slot's buffer only then.
  CBuffer* Take(CBufferRef& slot, eVFlowTq11Pool pool, bool wanted = true) const;
  CBuffer* Source() const { return job_.input[FlowSlot::kImage]; }
  Picture InputPicture() const;
  static DmaId InputDmaOf(eDataSource source);
  CIspHWRegConfigTq11& Request() const;

  const CVideoFlowTq11& flow_;
  const std::uint32_t flowIndex_;
  sChannelInfoTq11& channel_;
  sIspPipelineInfoTq11& job_;
};

// The layout of a compressed plane. Each value that is read from a pool without a valid one is logged, and is 0.
class CompressedLayout {
 public:
  CompressedLayout(const CBuffer& buffer, std::uint32_t plane);
  std::uint64_t operator[](std::uint64_t sCompressBufferConfig::*value) const;
  // Completes a DMA that was programmed with the plane's address. It starts `skip` bytes into the header.
  void Apply(CISPLogicalDMATq11& dma, std::uint64_t skip = 0) const;

 private:
  const sCompressBufferConfig* layout_ = nullptr;
};

}  // namespace flow
