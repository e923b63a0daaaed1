// The memory that pools get when the host or a command asks for it.

#include <algorithm>

#include "camfirm/common/imageflow/BufferShapes.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowAssert.h"
#include "camfirm/common/imageflow/FlowPins.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlowTq11";

constexpr std::uint64_t kAlignment = 64;
constexpr std::uint32_t kMinHueMaps = 8;
constexpr std::uint32_t kFDMapBytes = 1054624;
constexpr sRectSize kLargestImage = {4224, 3176};

std::uint32_t Capacity(const CBufferPool* pool) { return static_cast<std::uint32_t>(pool->Capacity()); }

// Enters a channel among the users of a family. Buffers that outlived the family's last user have that user's shape, so
// they must go first; the channel is refused while they are still in use.
bool FamilyJoin(std::uint64_t& users, std::uint64_t channel, std::initializer_list<CPoolBuffers*> family) {
  if (users == 0 && !std::ranges::all_of(family, &CPoolBuffers::ReleaseIfIdle)) return false;
  users |= std::uint64_t{1} << channel;
  return true;
}

// Whether a raw frame fits into the pool's buffers. Capture writes its lines at the pool's strides, not at the frame's.
bool HoldsRawFrame(const CBufferPool& pool, const sBufferShape& frame, std::uint64_t lines) {
  const sCompressBufferConfig* layout = pool.Compression();
  const sCompressBufferConfig& needed = frame.compression[0];
  const std::uint64_t stride = pool.BlockStride(0);
  const std::uint64_t dataBytes = layout ? layout->dataSize : pool.BlockSize(0);
  if ((needed.type != 0) != (layout != nullptr)) return false;
  if (stride < frame.strides[0] || stride * lines > dataBytes) return false;
  return !layout || (layout->headerStride >= needed.headerStride && layout->headerStride * lines <= layout->headerSize);
}

// Whether an image of that shape fits into the pool's buffers.
bool Holds(const CBufferPool& pool, const sBufferShape& shape) {
  const sCompressBufferConfig* layout = pool.Compression();
  if (pool.Blocks() < shape.blocks) return false;
  for (std::uint64_t block = 0; block < shape.blocks; ++block) {
    const sCompressBufferConfig& needed = shape.compression[block];
    if (pool.BlockStride(block) < shape.strides[block] || pool.BlockSize(block) < shape.sizes[block]) return false;
    if (layout && (layout[block].headerStride < needed.headerStride || layout[block].headerSize < needed.headerSize ||
                   layout[block].dataSize < needed.dataSize))
      return false;
  }
  return true;
}

constexpr int kLastFramesTicks = 200;  // in which a camera that has just paused finishes its frames

}  // namespace

void CImageFlowTq11::LocalRawPoolSelect(std::uint64_t channel, eLocalRawPool pool) {
  chDescrTq11[channel].rawPool = pool;
}

// What the other streaming channels have asked for in the common pools.
std::uint32_t CImageFlowTq11::CommonRawBuffersOfOthers(std::uint64_t channel) const {
  std::uint32_t count = 0;
  for (std::uint64_t other = 0; other < channels_; ++other)
    if (other != channel && chDescr[other].streaming && chDescrTq11[other].rawPool == RAW_POOL_SHARED)
      count += chDescrTq11[other].rawBuffers;
  return count;
}

// A common pool keeps the shape that its first channel gave it, and each channel adds its buffers, or the cameras would
// take them from each other. A channel whose frames don't fit uses its own pool if others stream from the common one
// when it starts or wakes, or some of those buffers are still in use, as by the frame history.
int CImageFlowTq11::ImageCaptureLocalRawOutEnable(std::uint64_t channel, std::uint32_t stride, std::uint32_t width,
                                                  std::uint32_t lines, std::uint32_t count, bool compressed,
                                                  bool still) {
  sChannelTq11& entry = chDescrTq11[channel];
  const bool common = entry.rawPool == RAW_POOL_SHARED;
  const eCICPool pin = still ? CIC_POOL_STILL_LOCAL_RAW : CIC_POOL_LOCAL_RAW;
  const eRawPool index = still ? RAW_POOL_COMMON_DUAL_PRIME_STILL : RAW_POOL_COMMON_DUAL_PRIME;
  CBufferPool* pool = common ? commonRawPool[index] : PoolGet(channel, {FILTER_IC, pin});
  if (!pool) return kFailed;
  CPoolBuffers& buffers = common ? commonRawBuffer[index] : still ? entry.icStillRawBufferOut : entry.icRawBufferOut;

  const sBufferShape shape = RawShape(stride, width, lines, compressed);
  const sMemorySource source = {SharedMemoryTag(common ? "LRAW" : "SRAW"), CACHE_MODE_PACKED};
  const std::uint32_t ofOthers = common && buffers.Count() != 0 ? CommonRawBuffersOfOthers(channel) : 0;
  const bool fits = buffers.Count() != 0 && HoldsRawFrame(*pool, shape, lines);
  const bool resumes = !common && !buffers.IsIdle();  // from standby, in which capture has kept a buffer
  if (!fits || !(common || resumes)) {
    if (ofOthers != 0 || (common && !buffers.IsIdle())) {
      entry.rawPool = RAW_POOL_OWN;
      return ImageCaptureLocalRawOutEnable(channel, stride, width, lines, count, compressed, still);
    }
    if (!buffers.IsIdle()) {
      if (LogsErrors()) FFW_ERROR("%s: %s is in use and cannot be resized", Name(), pool->Name());
      return kFailed;
    }
    const std::uint32_t wanted = std::min(count, Capacity(pool));
    buffers.Reshape(wanted, shape);
    if (!buffers.Fill(pool, wanted, shape, source)) {
      if (LogsErrors()) FFW_ERROR("%s: the host has no memory for the buffers of %s", Name(), pool->Name());
      buffers.Release();
      return kFailed;
    }
  } else if (ofOthers != 0) {
    buffers.Fill(pool, std::min(ofOthers + count, Capacity(pool)), shape, source);  // It can do with fewer.
  }
  entry.rawBuffers = count;
  return ICGet(channel)->BindBufferPool(channel, 0, pin, pool);
}

// Frees what is idle in the channel's own pools, and in the common ones unless others use them: since it first started,
// it may have changed from one to the other.
int CImageFlowTq11::ImageCaptureLocalRawOutDisable(std::uint64_t channel) {
  sChannelTq11& entry = chDescrTq11[channel];
  entry.icRawBufferOut.ReleaseIfIdle();
  entry.icStillRawBufferOut.ReleaseIfIdle();
  if (CommonRawBuffersOfOthers(channel) == 0)
    for (CPoolBuffers& buffers : commonRawBuffer) buffers.ReleaseIfIdle();
  return 0;
}

void CImageFlowTq11::ThumbnailBufCountSet(std::uint64_t, std::uint32_t count) { descrCommon->thumbnailCount = count; }

int CImageFlowTq11::AllocateBufForSifr(std::uint64_t channel, std::uint32_t width, std::uint32_t height) {
  constexpr sMemorySource kThumbnails = {SharedMemoryTag("HRTN")}, kHueMaps = {SharedMemoryTag("HRHM")};
  const std::uint32_t thumbnails = descrCommon->thumbnailCount;
  const std::uint32_t hueMaps = std::max(thumbnails, kMinHueMaps);
  const bool common = chDescr[channel].commonHRBuffer;
  CBufferPool* thumbnailPool =
      common ? buffPools[BUFFPOOL_THUMBNAIL] : PoolGet(channel, {FILTER_IC, CIC_POOL_THUMBNAIL});
  CBufferPool* hueMapPool =
      common ? buffPools[BUFFPOOL_HUEMAP] : PoolGet(channel, {FILTER_QUORLITH, CQUORLITH_POOL_HUE_MAP});
  CPoolArea& thumbnailMemory = common ? descrCommon->thumbnailBuffer : chDescrTq11[channel].thumbnailBuffer;
  CPoolArea& hueMapMemory = common ? descrCommon->hueMapBuffer : chDescrTq11[channel].hueMapBuffer;
  const sBufferShape thumbnail = ThumbnailShape(width, height), hueMap = HueMapShape(width, height);
  // A camera that returns from standby may still use the hue maps of its last stills.
  const auto isRenewable = [](CPoolArea& memory, const CBufferPool* pool, const sBufferShape& shape) {
    return memory.ReleaseIfIdle() || Holds(*pool, shape);
  };
  if (!common &&
      !(isRenewable(thumbnailMemory, thumbnailPool, thumbnail) && isRenewable(hueMapMemory, hueMapPool, hueMap)))
    return kFailed;

  if (!thumbnailMemory.Exists() && !thumbnailMemory.Allocate(thumbnailPool, thumbnails, thumbnail, kThumbnails))
    return kFailed;
  ICGet(channel)->BindBufferPool(channel, 0, CIC_POOL_THUMBNAIL, thumbnailPool);
  if (!hueMapMemory.Exists() && !hueMapMemory.Allocate(hueMapPool, hueMaps, hueMap, kHueMaps)) return kFailed;
  return hQuorlith->BindBufferPool(channel, 0, CQUORLITH_POOL_HUE_MAP, hueMapPool);
}

int CImageFlowTq11::ReleaseBufForSifr(std::uint64_t channel) {
  chDescrTq11[channel].thumbnailBuffer.ReleaseIfIdle();
  chDescrTq11[channel].hueMapBuffer.ReleaseIfIdle();
  if (startedCnt != 0) return 0;
  descrCommon->thumbnailBuffer.ReleaseIfIdle();
  descrCommon->hueMapBuffer.ReleaseIfIdle();
  return 0;
}

// Fills a flow-wide pool to its capacity. `failure` takes the size and the index of the buffer that the host refused.
// While channels share the buffers, these keep their shape, and a channel whose images don't fit is refused.
int CImageFlowTq11::FamilyFill(CPoolBuffers& buffers, eCommonPool pool, const sBufferShape& shape, bool shared,
                               const char* tag, const char* failure) {
  if (buffers.Count() != 0 && !Holds(*buffPools[pool], shape) && (shared || !buffers.ReleaseWithin(kLastFramesTicks))) {
    if (LogsErrors())
      FFW_ERROR("%s: the buffers of %s are too small for this channel", Name(), buffPools[pool]->Name());
    return kFailed;
  }
  if (buffers.Fill(buffPools[pool], Capacity(buffPools[pool]), shape, {SharedMemoryTag(tag)})) return 0;
  if (LogsErrors()) FFW_ERROR(failure, static_cast<long>(buffers.BufferBytes()), static_cast<int>(buffers.Count()));
  return kFailed;
}

// Tells whether another channel works with a family's buffers. One that rests takes those that it finds when it wakes.
bool CImageFlowTq11::FamilyIsShared(std::uint64_t users, std::uint64_t channel) const {
  for (std::uint64_t other = 0; other < channels_; ++other)
    if (other != channel && (users >> other & 1) && !chDescrTq11[other].rests) return true;
  return false;
}

void CImageFlowTq11::FamiliesLeave(std::uint64_t channelMask) {
  if (!descrCommon) return;
  if ((descrCommon->mbnrUsers &= ~channelMask) == 0) ReleaseMBNRBuffers();
  if ((descrCommon->pyramidUsers &= ~channelMask) == 0) ReleaseAuxsclPYRBuffers();
  if ((descrCommon->tileUsers &= ~channelMask) == 0) descrCommon->tiles.ReleaseIfIdle();
}

// The buffers that carry the multi-band noise reduction from one half of a side-by-side frame to the other. They are
// sized for the largest image.
int CImageFlowTq11::RequestMBNRBuffers(std::uint64_t channel, std::uint32_t, std::uint32_t) {
  constexpr std::uint32_t kAllLevels = 5, kFewLevels = 2;
  sCommon& common = *descrCommon;
  if (!FamilyJoin(common.mbnrUsers, channel, {&common.mbnrLow, &common.mbnrHigh})) return kFailed;
  if (common.mbnrLow.IsComplete() && common.mbnrHigh.IsComplete()) return 0;

  sMsMbnrM$ConfigInfo all{}, few{};
  mpAlgoControl->MsMBNRM$ConfigGet(channel, kLargestImage.width, kLargestImage.height, kAllLevels, &all);
  mpAlgoControl->MsMBNRM$ConfigGet(channel, kLargestImage.width, kLargestImage.height, kFewLevels, &few);
  sBufferShape low, high;
  low.AppendPlane(few.strides[sMsMbnrM$ConfigInfo::kTop], few.lines[sMsMbnrM$ConfigInfo::kTop]);
  low.AppendPlane(all.strides[0], all.lines[0]);
  for (std::uint32_t plane = 1; plane < kAllLevels; ++plane) high.AppendPlane(all.strides[plane], all.lines[plane]);

  if (FamilyFill(common.mbnrLow, Tq11BUFFPOOL_SBS_LOW, low, true, "LOWB",
                 "Shared Malloc failed for SBSLow buf: mallocSize=%ld, %dth buffer") != 0)
    return kFailed;
  return FamilyFill(common.mbnrHigh, Tq11BUFFPOOL_SBS_HIGH, high, true, "HIGB",
                    "Shared Malloc failed for SBSHigh buf: mallocSize=%ld, %dth buffer");
}

int CImageFlowTq11::ReleaseMBNRBuffers() {
  descrCommon->mbnrLow.ReleaseIfIdle();
  descrCommon->mbnrHigh.ReleaseIfIdle();
  return 0;
}

int CImageFlowTq11::RequestAuxsclPYRBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                            bool wantUV, std::uint32_t levels, eCIspOutputFormats format,
                                            std::uint32_t) {
  sCommon& common = *descrCommon;
  const std::uint64_t others = common.pyramidUsers;
  if (!FamilyJoin(common.pyramidUsers, channel, {&common.pyramidY, &common.pyramidUV})) return kFailed;
  const bool shared = FamilyIsShared(common.pyramidUsers, channel);
  int result =
      FamilyFill(common.pyramidY, Tq11BUFFPOOL_AUXSCL_PYR_Y, PyramidShape(width, height, levels, format, false), shared,
                 "PYRY", "Shared Malloc failed for AuxsclPyrY buf: mallocSize=%ld, %dth buffer");
  if (result == 0 && wantUV)
    result = FamilyFill(common.pyramidUV, Tq11BUFFPOOL_AUXSCL_PYR_UV, PyramidShape(width, height, levels, format, true),
                        shared, "PYRU", "Shared Malloc failed for AuxsclPyrUV buf: mallocSize=%ld, %dth buffer");
  if (result != 0) common.pyramidUsers = others;
  return result;
}

int CImageFlowTq11::ReleaseAuxsclPYRBuffers() {
  descrCommon->pyramidY.ReleaseIfIdle();
  descrCommon->pyramidUV.ReleaseIfIdle();
  return 0;
}

int CImageFlowTq11::RequestClrBeTileBuffers(std::uint64_t channel, std::uint32_t width, std::uint32_t height,
                                            std::uint32_t, eCIspOutputFormats format) {
  sCommon& common = *descrCommon;
  const std::uint64_t others = common.tileUsers;
  if (!FamilyJoin(common.tileUsers, channel, {&common.tiles})) return kFailed;
  const int result = FamilyFill(common.tiles, Tq11BUFFPOOL_CLRBE_TILE, TileShape(width, height, format),
                                FamilyIsShared(common.tileUsers, channel), "TILE",
                                "Shared Malloc failed for ClrBe Tile buf: mallocSize=%ld, %dth buffer");
  if (result != 0) common.tileUsers = others;
  return result;
}

// The reference frames of the temporal filter.
void* CImageFlowTq11::CTFBufferMalloc(std::uint64_t channel, std::uint32_t size, std::uint32_t stride) {
  CPoolBuffers& buffers = chDescrTq11[channel].ctfBuffers;
  CBufferPool* pool = PoolGet(channel, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CTF});
  buffers.Release();
  if (!pool || size == 0) return nullptr;
  sBufferShape shape = sBufferShape::Single(size, kAlignment, stride);
  shape.Append(size, kAlignment, stride);
  FlowAssert(buffers.Fill(pool, Capacity(pool), shape, {SharedMemoryTag("TFRE")}), "pRefBuf");
  return buffers.Buffer(1);
}

int CImageFlowTq11::CTFBufferFree(std::uint64_t channel) {
  chDescrTq11[channel].ctfBuffers.Release();
  return 0;
}

void CImageFlowTq11::AllocatePDEBuffers() {
  if (descrCommon->pdeBuffer.Exists()) return;
  const sRectSize frame = ThisBoard().depthFrame;
  CBufferPool* pool = buffPools[Tq11BUFFPOOL_PDE];
  const sBufferShape shape = sBufferShape::Single(frame.width * frame.height, kAlignment, frame.width);
  FlowAssert(descrCommon->pdeBuffer.Allocate(pool, Capacity(pool), shape, {SharedMemoryTag("PDE")}),
             "descrCommon->pdeBuffer");
}

void CImageFlowTq11::AllocateFDMapPool() {
  if (pFDMapMem.Exists() || !fdMapPool) return;
  const unsigned long reserved = ahfdSize, alignment = fdAlignment;
  const std::uint64_t bytes =
      RoundUp(CBufferPoolStatic::PoolSizeGet(kFDMaps, 1, &reserved, &alignment), ArmDataCacheLineLength());
  FlowAssert(pFDMapMem.AllocateCached(fdMapPool, bytes, kFDMaps, sBufferShape::Single(kFDMapBytes, fdAlignment),
                                      {SharedMemoryTag("FD--")}),
             "pFDMapMem != 0");
}

void CImageFlowTq11::FreeFDMapPool() { pFDMapMem.ReleaseIfIdle(); }
