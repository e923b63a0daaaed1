// Depth from two cameras. The first frame of a pair waits as the adjacent set until its partner arrives.

#include <cstdio>
#include <cstring>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDE/GMSLineFitting.h"
#include "camfirm/filters/PDE/PDEState.h"

using namespace pde;

namespace {

constexpr char kLogSource[] = "filters/PDE/CPDEProcSDoF";
constexpr eCPDEUseCase kRear = CPDEPROC_USECASE_SDOF, kFront = CPDEPROC_USECASE_FRONT_STEREO;

// Bits of the dump mask.
enum Dump {
  kWide,
  kTele,
  kPairText,
  kNormalized,
  kPoints,
  kDx,
  kDy,
  kCalibration = 11,
  kNormalized2 = 13,
  kShiftParams = 14
};

bool IsDue(const State& s, Dump dump, std::uint32_t period) {
  // With a period of 30 the pairs numbered 0, 30, 60 and so on are dumped. The counter advances
  // once a pair is finished, so both input frames and the results of a pair see the same number.
  return s.properties.dumpMask >> dump & 1 && Remainder(s.sdof.frameCounter, period) == 0;
}

void ResultDump(const State& s, Dump dump, std::uint32_t frame, const char* name, const void* data,
                std::uint32_t bytes) {
  if (IsDue(s, dump, s.properties.resultDumpPeriod))
    CDebugUtility::saveDebugFile(data, bytes, "PDE-SDOF-%08x-%s.raw", frame, name);
}

void ResultDump(const State& s, Dump dump, std::uint32_t frame, const char* name, const CBuffer* buffer) {
  if (buffer) ResultDump(s, dump, frame, name, DataOf(buffer), buffer->size[0]);
}

void PairDump(const State& s, const sMetaData& tele, const sMetaData& wide) {
  // A frame that asks for a dump gets the period 1, which makes it due at once, but the bit in the
  // mask must still be set.
  const bool asked = s.properties.frameDumps && AsksForDump(tele);
  if (!IsDue(s, kPairText, asked ? 1 : s.properties.resultDumpPeriod)) return;
  constexpr int kTextBytes = 256;
  // The text needs memory that the host can read. The tiles serve front stereo, and the rear
  // passes do not use them.
  char* text = reinterpret_cast<char*>(s.scratch.secondTiles.data);
  const sPDEGMSFit& fit = s.sdof.fit;
  const sRect16& crop = wide.pdeCrop;
  const int length = std::snprintf(
      text, kTextBytes,
      "TS=%llu,%llu CID=%d PPX=%f PPY=%f EFL=%f CROP=%d,%d,%d,%d FOCUS=%d,%d, SyncTagWide=%d, SyncTagTele=%d\n",
      static_cast<unsigned long long>(tele.timestamp), static_cast<unsigned long long>(wide.timestamp), fit.counter,
      fit.ppx, fit.ppy, fit.efl, crop.x, crop.y, crop.width, crop.height, wide.af.moveKind, tele.af.moveKind,
      wide.SyncTag(), tele.SyncTag());
  WriteBackDataCacheRange(text, kTextBytes);
  // snprintf returns the length that the whole text would need, so a text of 300 characters is
  // saved as the 255 that fit.
  CDebugUtility::saveDebugFile(text, std::min(length, kTextBytes - 1), "PDE-SDOF-%08x-Meta.txt", tele.SyncTag());
}

bool IsStill(const InputSet& set) {
  return sFrameExtraInfo::From(set.context.data()).kind == sFrameExtraInfo::kKindStill;
}

// Whether the set belongs to a later pair than the frame that was stored last. A still may have been taken before the
// preview frames that it comes after.
bool FollowsStored(const SDoFState& pair, const InputSet& set) {
  // A set without metadata counts as frame 0.
  const std::uint32_t frame = set.Meta() ? set.Meta()->SyncTag() : 0;
  // With preview frame 100 stored, 101 follows and 99 does not, but a still numbered 98 does.
  // After a still, another still follows if its number is merely different.
  if (IsStill(set) != pair.storedStill) return true;
  return pair.storedStill ? frame != pair.storedFrame : frame > pair.storedFrame;
}

// For the host, into the frame's own metadata.
void ImageCopy(const InputSet& frame) {
  auto* section = frame.Host().Get<sCIspMetaDataSharedDepth>();
  const CBuffer* image = frame.buffers[kImage];
  if (section && image)
    std::memcpy(section->reserved4, DataOf(image), std::min<std::size_t>(image->size[0], sizeof section->reserved4));
}

// Builds metadata that has only the input section of `full`, and a depth section. Returns false if it does not fit.
bool ReducedMetaDataBuild(const CBuffer* buffer, const HostMetaData& full) {
  // The layout is the header, the table of offsets, the input section and then the depth section.
  constexpr std::uint32_t kHeaderBytes = offsetof(sCIspMetaDataShared, offsets),
                          kInputBytes = sizeof(sCIspMetaDataSharedInput);
  const std::uint8_t* input = full.Bytes(kHostMetaInput);
  if (!buffer || !input) return false;
  // The table must reach the depth entry even if the full metadata has fewer sections, and must
  // not grow past the known ones if its count is too large.
  const std::uint32_t sections =
      Clamp<std::uint32_t>(full.Header()->sectionCount, kHostMetaDepthFace + 1, kHostMetaSectionCount);
  const std::uint32_t inputOffset = kHeaderBytes + sections * sizeof(std::uint32_t),
                      depthOffset = inputOffset + kInputBytes;
  const std::uint32_t bytes = depthOffset + sizeof(sCIspMetaDataSharedPDE);
  if (bytes > buffer->size[0]) return false;
  // Clearing leaves the offsets of the sections that are not carried over at zero, and the depth
  // section empty.
  auto* reduced = static_cast<sCIspMetaDataShared*>(std::memset(DataOf(buffer), 0, bytes));
  std::memcpy(DataOf(buffer), full.Header(), kHeaderBytes);
  // Must follow the copy of the header, which brings the count of the full metadata.
  reduced->sectionCount = sections;
  reduced->offsets[kHostMetaInput] = inputOffset;
  reduced->offsets[kHostMetaDepthFace] = depthOffset;
  std::memcpy(static_cast<std::uint8_t*>(DataOf(buffer)) + inputOffset, input, kInputBytes);
  return true;
}

// So that the frame reaches the host without waiting for its depth.
void HostBuffersRelease(InputSet& frame) {
  frame.buffers[kHostMetaData].Reset();
  frame.buffers[kExtraImage].Reset();
}

sCIspMetaDataSharedPDE* SectionOf(const OutputSet& output) {
  // Looks in the metadata that goes out with the depth, so passThrough must be set first. Without
  // it callers get null and skip their fields.
  return HostMetaDataOf(output.passThrough).Get<sCIspMetaDataSharedPDE>();
}

// Where structured light found no disparity, the map takes that of the stereo pair.
void HolesFill(const CBuffer* map, const CBuffer* stereo, const pde::OutputConfig& config) {
  constexpr std::uint16_t kInvalid = 8191;
  if (!map || !stereo) return;
  // The stride is in bytes and the map in 16-bit values, so the pitch is half of it.
  const std::uint32_t bytes = std::min(map->size[0], stereo->size[0]), pitch = map->stride[0] / 2;
  // Both maps were written by the engine, so stale cache lines are dropped before the processor
  // reads them.
  auto* to = static_cast<std::uint16_t*>(InvalidateDataCacheRange(DataOf(map), bytes));
  const auto* from = static_cast<const std::uint16_t*>(InvalidateDataCacheRange(DataOf(stereo), bytes));
  for (std::size_t row = 0; row < config.height; ++row)
    for (std::size_t i = row * pitch; i < std::min<std::size_t>(row * pitch + config.width, bytes / 2); ++i)
      if (to[i] == kInvalid) to[i] = from[i];
  WriteBackDataCacheRange(to, bytes);
}

}  // namespace

// True for the next frame of the camera whose last one still waits for its partner.
bool CPDEProc::SDoFMustWait(const InputSet& set) const {
  // A frame of the other camera may be the partner and so does not wait, nor does one that is no
  // later than the stored frame.
  return s_.sdof.stored && s_.sdof.storedChannel == set.Channel() && FollowsStored(s_.sdof, set);
}

// Returns false if the set is stale. One that follows takes the place of the other camera's frame.
bool CPDEProc::SDoFAdmit(const InputSet& set) {
  if (!set.Meta()) return false;
  // With tele frame 50 stored, wide frame 50 is admitted as its partner and 49 is refused. Frame
  // 51 is admitted too, but first the references held for 50 are given up.
  const bool follows = FollowsStored(s_.sdof, set);
  if (s_.sdof.stored && follows) {
    FreeInputRefs(kRear);
    FreeOutputRefs(kRear);
  }
  return follows || s_.sdof.storedFrame == set.Meta()->SyncTag();
}

void CPDEProc::SDoFInputCopy(const InputSet& frame) {
  const bool wide = frame.Channel() == kWideChannel;
  const CBuffer* image = frame.buffers[kImage];
  if (image && IsDue(s_, wide ? kWide : kTele, s_.properties.inputDumpPeriod))
    CDebugUtility::saveDebugFile(DataOf(image), image->size[0],
                                 wide ? "PDE-SDOF-%08x-Wide.raw" : "PDE-SDOF-%08x-Tele.raw", frame.Meta()->SyncTag());
  // Must come before HostBuffersRelease, which takes the frame's metadata away. Both handlers
  // therefore call this method first.
  ImageCopy(frame);
}

void CPDEProc::SDoFFrameStore() {
  const InputSet& frame = s_.roads[kRear].input;
  // Makes this frame the one that FollowsStored and the handlers compare with. No engine pass has
  // been started for it, so busy is cleared here to let the next frame in.
  s_.sdof.stored = true;
  s_.sdof.storedFrame = frame.Meta()->SyncTag();
  s_.sdof.storedStill = IsStill(frame);
  s_.sdof.storedChannel = frame.Channel();
  StoreAdjacentInputBuffers(kRear);
  s_.busy = false;
}

// Returns true if the frame was stored or a pass was started with it, and false if it is of no
// use. Without prevMS it may complete a waiting tele frame of the same number or wait for one
// itself. With prevMS it can only replace a wide frame that waits already.
bool CPDEProc::SDoFHandleFrameWide() {
  InputSet& frame = s_.roads[kRear].input;
  const sMetaData& meta = *frame.Meta();
  const SDoFState& pair = s_.sdof;
  const bool outOfBound = s_.outOfBound[kTeleChannel];
  SDoFInputCopy(frame);
  if (!meta.prevMS && (!pair.stored || (pair.TeleWaits() && pair.storedFrame == meta.SyncTag()))) {
    if (outOfBound) HostBuffersRelease(frame);
    if (pair.stored) return SDoFProduceTeleWideDepth(kWideChannel);
    if (!(s_.startedChannels >> kTeleChannel & 1)) return false;  // Its partner will not come.
    SDoFFrameStore();
    // The depth outputs are those of the road when the pair is complete, so a wide frame that
    // waits holds none.
    FreeOutputRefs(kRear);
    return true;
  }
  if (pair.stored && !pair.TeleWaits()) {
    SDoFCheckAndUseOutOfBoundMetaData(outOfBound, meta.prevMS);
    SDoFFrameStore();
    return true;
  }
  if (LogsWarnings())
    FFW_WARNING("SDoF Wide frame. MP:%d, ST:%d Adjacent ST:%d CH:%d STORED:%d", meta.prevMS, meta.SyncTag(),
                pair.storedFrame, static_cast<int>(pair.storedChannel), pair.stored);
  return false;
}

bool CPDEProc::SDoFHandleFrameTele() {
  Road& road = s_.roads[kRear];
  const sMetaData& meta = *road.input.Meta();
  const SDoFState& pair = s_.sdof;
  SDoFInputCopy(road.input);
  // Depth goes out with the tele frame's metadata by default. The next call replaces this when the
  // tele channel is out of bound, so the order matters.
  road.output.passThrough = road.input.buffers[kHostMetaData];
  SDoFCheckAndUseOutOfBoundMetaData(s_.outOfBound[kTeleChannel], meta.prevMS);
  const bool wideWaits = pair.stored && !pair.TeleWaits();
  // A wide frame of the same number waits, and this one completes the pair.
  if (wideWaits && pair.storedFrame == meta.SyncTag()) return SDoFProduceTeleWideDepth(kTeleChannel);
  // While the wide camera leads, no frame of it will complete this one.
  if (!wideWaits && meta.prevMS) {
    // The outputs stay with the road, unlike for a wide frame, because passThrough was set above
    // and the pass will need it.
    SDoFFrameStore();
    return true;
  }
  if (LogsWarnings())
    FFW_WARNING("SDoF Tele frame. MP:%d, ST:%d Adjacent ST:%d CH:%d STORED:%d", meta.prevMS, meta.SyncTag(),
                pair.storedFrame, static_cast<int>(pair.storedChannel), pair.stored);
  return false;
}

// Out of bound, depth reaches the host apart from its frame, with metadata of its own.
bool CPDEProc::SDoFCheckAndUseOutOfBoundMetaData(bool flag, bool mp) {
  // In bound, the metadata chosen by the caller stands.
  if (!flag) return true;
  Road& road = s_.roads[kRear];
  // The reduced metadata is built from the frame's own, so this must happen before
  // HostBuffersRelease. On failure the frame keeps its buffers.
  if (mp && !ReducedMetaDataBuild(road.output[CPDEPROC_POOL_META], road.input.Host())) {
    if (LogsErrors()) FFW_ERROR("No output Depth Meta Buffer");
    return false;
  }
  // The reference is moved out of the pool's slot, so that the buffer has one holder among the
  // outputs. Without mp no metadata goes out.
  road.output.passThrough = mp ? std::exchange(road.output.buffers[CPDEPROC_POOL_META], {}) : CBufferRef();
  HostBuffersRelease(road.input);
  return true;
}

// Starts the engine on a complete pair, whichever camera came last: the frame just arrived is the
// road's input, the one that waited is the adjacent set. Returns false if nothing was started.
bool CPDEProc::SDoFProduceTeleWideDepth(std::uint64_t completingChannel) {
  const Road& road = s_.roads[kRear];
  const OutputSet& output = road.output;
  const InputSet& tele = completingChannel == kTeleChannel ? road.input : road.adjacent;
  const InputSet& wide = completingChannel == kTeleChannel ? road.adjacent : road.input;
  // Cleared before the checks, so that a pair that fails one of them does not leave its first
  // frame waiting.
  s_.sdof.stored = false;
  if (!road.adjacent.Meta() || !tele.buffers[kImage] || !wide.buffers[kImage]) return false;
  PairDump(s_, *tele.Meta(), *wide.Meta());

  const std::uint64_t poolIndex = PoolIndexGet(completingChannel, 0, CPDEPROC_POOL_GMS_INTERNAL);
  if (CBufferPool* pool = Pool(poolIndex)) {
    // The points serve the correction loop and not the depth itself. Without the buffer the pass
    // still runs, and the line fit is skipped.
    s_.gmsInternal = CBufferRef::Adopt(pool->Get(0));
    if (!s_.gmsInternal && LogsErrors()) FFW_ERROR("buffer unavailable for SDoF GMS Loop");
  } else if (LogsErrors()) {
    FFW_ERROR("no PDE output buffer pool for CPDEPROC_POOL_GMS_INTERNAL, shifts=%d", static_cast<int>(poolIndex));
  }
  const CBuffer *dx = output[CPDEPROC_POOL_DX], *dy = output[CPDEPROC_POOL_DY];
  // A pass with none of these maps to write would yield no depth, so it is not started.
  if (!road.config.enabled || !(dx || dy || output[CPDEPROC_POOL_NORMALIZED])) return false;
  s_.startTime = IspTimeCodeGet();
  if (auto* section = SectionOf(output)) section->disparityOffset = section->disparityScale = 0;

  // In this mode depth takes two passes. The first leaves its maps in scratch memory, and
  // SDoFHandleFramesSIP0Done makes the second read them and write the output buffers. Otherwise
  // one pass writes the outputs directly.
  const bool gmsMode = road.config.flags & sPDEOutputConfig::kGmsMode;
  if (gmsMode) {
    PDEPowerUp(completingChannel);
    driver_->GmsImageLoad(s_.regsType = PDE_REGS_REAR_GMS);
    driver_->ResetWMAChannels();
    // Scratch maps take stride and size from the output they stand in for, cut to the scratch that
    // exists. The half map uses the divisor 2: a stride of 1280 becomes 640. Without an output the
    // channel stays reset.
    const auto set = [this](ePDEWMACh channel, const Scratch& to, const CBuffer* like, std::uint32_t divisor) {
      if (like)
        driver_->SetWMAChannelBuffer(channel, to.Address(), like->stride[0] / divisor,
                                     std::min(like->size[0] / divisor, to.size));
    };
    set(PDE_WMA_SIP_X, s_.scratch.disparityX, dx, 1);
    set(PDE_WMA_SIP_HALF, s_.scratch.tiled, dx, 2);
    set(PDE_WMA_SIP_Y, s_.scratch.disparityY, dy, 1);
  } else {
    EngineProgram(road, *reinterpret_cast<sCIspCmdChTolvinCalibration*>(s_.scratch.rearCalibration.data),
                  PDE_REGS_REAR);
    driver_->ResetWMAChannels();
    driver_->SetWMAChannel(PDE_WMA_DX, dx);
    driver_->SetWMAChannel(PDE_WMA_DY, dy);
    driver_->SetWMAChannel(PDE_WMA_NORMALIZED, output[CPDEPROC_POOL_NORMALIZED]);
  }
  driver_->SetWMAChannel(PDE_WMA_GMS, s_.gmsInternal, CPDEDrv::kGmsHeaderBytes);
  driver_->SetRMAChannel(PDE_RMA_FIRST, tele.buffers[kImage]);
  driver_->SetRMAChannel(PDE_RMA_SECOND, wide.buffers[kImage]);
  // Names the result dumps, which are written after the pass has finished.
  s_.sdof.lastPairedFrame = road.input.Meta()->SyncTag();
  return EngineStart(gmsMode ? Pass::RearGms : Pass::Rear, PDE_TRIGGER_BOTH);
}

void CPDEProc::SDoFGMSPointsTake() {
  s_.sdof.gmsPoints = GmsCountStore(s_.gmsInternal);
  if (!s_.gmsInternal) return;
  // The range covers the header and the points found, and not the rest of the buffer.
  const std::uint32_t bytes = CPDEDrv::kGmsHeaderBytes + s_.sdof.gmsPoints * sizeof(sCIspGMSPoint);
  InvalidateDataCacheRange(DataOf(s_.gmsInternal), bytes);
  CBuffer* copy = s_.roads[kRear].output[CPDEPROC_POOL_GMS_POINTS];
  if (!copy) return;
  // The pool's buffer may be smaller than the points need, and then the copy is cut short.
  std::memcpy(DataOf(copy), DataOf(s_.gmsInternal), std::min(bytes, copy->size[0]));
  GmsCountStore(copy);
}

// Starts the second pass of the two. The points come from the first, so they are taken here, and
// SDoFHandleFramesDone does not take them again.
void CPDEProc::SDoFHandleFramesSIP0Done() {
  const Road& road = s_.roads[kRear];
  SDoFGMSPointsTake();
  PDEPowerUp(road.input.Channel());
  driver_->GmsImageLoad(s_.regsType = PDE_REGS_REAR_SIP0);
  driver_->ResetWMAChannels();
  const CBuffer* dx = road.output[CPDEPROC_POOL_DX];
  // Without a horizontal map the sizes of the channels read are zero. The half map has half the
  // bytes, as when it was written.
  const std::uint32_t bytes = dx ? dx->size[0] : 0;
  driver_->SetWMAChannel(PDE_WMA_SIP_X, dx);
  driver_->SetWMAChannel(PDE_WMA_SIP_Y, road.output[CPDEPROC_POOL_DY]);
  driver_->SetRMAChannel(PDE_RMA_SIP_X, s_.scratch.disparityX.Address(), bytes);
  driver_->SetRMAChannel(PDE_RMA_SIP_Y, s_.scratch.disparityY.Address(), bytes);
  driver_->SetRMAChannel(PDE_RMA_SIP_HALF, s_.scratch.tiled.Address(), bytes / 2);
  // No completion will follow a start that failed, so the frame has to be ended here.
  if (!EngineStart(Pass::RearSip0, PDE_TRIGGER_SIP)) FrameEnd(kRear);
}

void CPDEProc::SDoFHandleFramesDone() {
  constexpr std::int16_t kPredictionOffset = -56;
  const Road& road = s_.roads[kRear];
  // After two passes the points were already taken when the first one finished.
  if (s_.pass == Pass::Rear) SDoFGMSPointsTake();
  if (auto* section = SectionOf(road.output)) section->predOffsetX = kPredictionOffset;

  const std::uint32_t frame = s_.sdof.lastPairedFrame;
  ResultDump(s_, kNormalized, frame, "NormDX", road.output[CPDEPROC_POOL_NORMALIZED]);
  ResultDump(s_, kDx, frame, "DX", road.output[CPDEPROC_POOL_DX]);
  ResultDump(s_, kDy, frame, "DY", road.output[CPDEPROC_POOL_DY]);
  if (s_.gmsInternal)
    ResultDump(s_, kPoints, frame, "GMC", DataOf(s_.gmsInternal),
               CPDEDrv::kGmsHeaderBytes + s_.sdof.gmsPoints * sizeof(sCIspGMSPoint));
  ResultDump(s_, kCalibration, frame, "PCECalib", s_.scratch.rearCalibration.data, s_.scratch.rearCalibration.size);
  // The host can only read shared memory.
  void* shifts = std::memcpy(s_.scratch.secondTiles.data, &driver_->GetShiftParams(), sizeof(sShiftParams));
  ResultDump(s_, kShiftParams, frame, "ShiftParams", WriteBackDataCacheRange(shifts, sizeof(sShiftParams)),
             sizeof(sShiftParams));

  OutputPost(road, {CPDEPROC_POOL_META});
  SDoFGMSLoopFitLine();
  // Advanced last, because the dumps above and those of the input frames decide by this number.
  ++s_.sdof.frameCounter;
}

// A fit is only taken from frames that show the last correction, with both lenses at rest.
void CPDEProc::SDoFGMSLoopFitLine() {
  // A measured error is corrected by 60 percent at a time, so one bad fit cannot throw the loop
  // far off, and the limits bound what many can add up to.
  constexpr double kLoopGain = 0.6, kPpyMax = 28, kEflMin = 0.9f, kEflMax = 1.1f, kEngineWidth = 640;
  const sMetaData &completing = *s_.roads[kRear].input.Meta(), &stored = *s_.roads[kRear].adjacent.Meta();
  sPDEGMSFit& fit = s_.sdof.fit;
  // correctionId tells which correction the frame was taken with. An older one would have the same
  // error corrected twice.
  if (completing.lensCal.correctionId != fit.counter || completing.af.moveKind || stored.af.moveKind || !s_.gmsInternal)
    return;

  // Source pixels for each engine pixel: a source 1280 wide gives 2. The constant is a double, so
  // the quotient keeps its fraction.
  s_.sdof.ratio = stored.pdeSourceRect.width / kEngineWidth;
  std::uint32_t columns, rows;
  driver_->GetRgROI0(&columns, &rows);
  const auto* points = reinterpret_cast<const sCIspGMSPoint*>(s_.gmsInternal->address[0] + CPDEDrv::kGmsHeaderBytes);
  // The results are optional and used independently. The region's columns and rows are in the
  // upper halves of their words.
  const auto [step, scale, offset] =
      GMSLineFittingCalcScaleOffset(s_.sdof.gmsPoints, points, s_.sdof.ratio, columns >> 16, rows >> 16);
  // The counter is unchanged, so a later frame with the same correction can be tried again.
  if (!step && !scale && !offset) return;

  // Runs from 1 to 65535 and back to 1, so a new correction does not get the number 0.
  fit.counter = fit.counter % UINT16_MAX + 1;
  // An offset of 10 moves ppy by 6, and a scale of 1.05 multiplies efl by 1.03.
  if (offset) fit.ppy = Clamp(fit.ppy + kLoopGain * *offset, -kPpyMax, kPpyMax);
  if (scale) fit.efl = Clamp(fit.efl * (1 + kLoopGain * (*scale - 1)), kEflMin, kEflMax);
  // A turned pair gets both axes swapped and negated: ppx 0 and ppy 5 are sent as -5 and 0. The
  // stored fit keeps its own axes, on which the next correction builds.
  const sPDEGMSFit message = ThisBoard().hasTurnedRearPair ? sPDEGMSFit{-fit.ppy, -fit.ppx, fit.efl, fit.counter} : fit;
  BuffersPost(OutputIndexGet(kWideChannel, 0, CPDEPROC_OUTPUT_IC), {nullptr}, message);
}

void CPDEProc::SDoFUpdateGMSLoopResults(const sPDE_GMSOutputConfig& result) {
  // An equal counter means that the fit is already known. Otherwise it is taken over whole, and
  // the inverse must not be zero.
  if (result.counter != s_.sdof.fit.counter)
    s_.sdof.fit = {result.ppx, result.ppy, 1 / result.inverseEfl, static_cast<std::uint16_t>(result.counter)};
}

// Front stereo begins with the IR frame's pass of structured light.
bool CPDEProc::FrontStereoHandleFrameIr() {
  const InputSet& frame = s_.roads[kFront].input;
  if (!frame.buffers[kImage] || !frame.Meta() || !frame.buffers[kHostMetaData]) return false;
  if (frame.Section()) frame.Section()->version = sCIspMetaDataSharedPDE::kVersion;
  s_.stereo = StereoState::IrPass;
  if (!TolvinHandleFrame(kFront)) return false;
  // The RGB frame becomes the road's next input, so from here on the IR frame is found in the
  // adjacent set.
  StoreAdjacentInputBuffers(kFront);
  return true;
}

// The RGB image is filtered into tiles first, and then matched against the IR image.
bool CPDEProc::FrontStereoHandleFrameRGB() {
  const Road& road = s_.roads[kFront];
  const CBuffer* image = road.input.buffers[kImage];
  const Scratch& tiles = s_.scratch.secondTiles;
  s_.stereo = StereoState::RgbPass;
  if (!image || !road.adjacent.buffers[kImage] ||
      sFrameExtraInfo::From(road.input.context.data()).kind == sFrameExtraInfo::kKindStill)
    return false;
  // Each 16 pixels of a row, or part of them, take 8 bytes: a width of 640 needs 320 bytes a row
  // and 650 needs 328.
  const std::uint32_t tileBytes = QuotientUp<std::uint32_t>(road.config.width, 16) * 8 * road.config.height;
  if (!road.config.enabled || !road.output[CPDEPROC_POOL_NORMALIZED2] || tileBytes > tiles.size || !s_.calibration)
    return false;
  if (!driver_->SetInputFormat(FE_RAW10, FE_PACKED, image->stride[0])) return false;

  s_.startTime = IspTimeCodeGet();
  EngineProgram(road, *s_.calibration, PDE_REGS_STEREO_RGB);
  // The tiles stay in scratch memory until the next pass reads them as its second image.
  driver_->setMemForOutputTileWma(PDE_WMA_TILED_SECOND, tiles.Address());
  driver_->SetRMAChannel(PDE_RMA_SECOND, image);
  ImageCopy(road.input);
  // This pass reads just the second image, so that trigger alone is used.
  return EngineStart(Pass::StereoRgb, PDE_TRIGGER_SECOND);
}

void CPDEProc::FrontStereoHandleFrameFirstPassDone() {
  if (!s_.calibration) return FrameEnd(kFront);
  const Road& road = s_.roads[kFront];
  const CBuffer* ir = road.adjacent.buffers[kImage];
  const auto* exposure = road.input.Host().Get<sCIspMetaDataSharedAE>();
  // The colour correction waits for a frame with stable exposure. Its pass uses registers of its
  // own.
  const bool colourGmc = exposure && exposure->isStable && s_.gmc.phase == GmcPhase::ColourWanted;
  // The RGB pass left the engine set to packed RAW10, which does not fit the IR image.
  driver_->SetInputFormat(FE_RAW14, FE_UNPACKED, ir->stride[0]);
  if (!EngineProgram(road, *s_.calibration, colourGmc ? PDE_REGS_STEREO_IR_GMC : PDE_REGS_STEREO_IR)) {
    if (LogsErrors()) FFW_ERROR("no stereo map of %u x %u", road.config.width, road.config.height);
    // Structured light may already have filled its outputs, so these go out even though the stereo
    // map cannot be made.
    OutputPost(road);
    return FrameEnd(kFront);
  }
  s_.startTime = IspTimeCodeGet();

  // Takes away the tile target of the pass before, which would otherwise stay set while its tiles
  // are read.
  driver_->ResetWMAChannels();
  driver_->SetRMAChannel(PDE_RMA_FIRST, ir);
  driver_->SetRMAChannel(PDE_RMA_SECOND, s_.scratch.secondTiles.Address(), s_.scratch.secondTiles.size);
  driver_->SetWMAChannel(PDE_WMA_GMS, road.output[CPDEPROC_POOL_GMS_POINTS], CPDEDrv::kGmsHeaderBytes);
  driver_->SetWMAChannel(PDE_WMA_DX, road.output[CPDEPROC_POOL_DX]);
  driver_->SetWMAChannel(PDE_WMA_DY, road.output[CPDEPROC_POOL_DY]);
  // Fills in scratch targets just where the outputs have no buffer, so the pool's own targets
  // above stay.
  if (colourGmc && TolvinGMCRunPossible()) TolvinGMCTargetsSet(road);
  driver_->SetWMAChannel(PDE_WMA_NORMALIZED, road.output[CPDEPROC_POOL_NORMALIZED2]);
  if (!EngineStart(Pass::StereoIr, PDE_TRIGGER_BOTH)) FrameEnd(kFront);
}

void CPDEProc::FrontStereoHandleFrameSecondPassDone() {
  constexpr std::uint32_t kMergedOutput = 2;
  const Road& road = s_.roads[kFront];
  GmsCountStore(road.output[CPDEPROC_POOL_GMS_POINTS]);
  // Sent before the metadata is filled in, but the answer comes later, so this frame reports the
  // last colour result received.
  if (s_.gmc.phase == GmcPhase::ColourWanted && TolvinGMCRunPossible()) TolvinGMCRun(road, road.adjacent);
  FrontStereoHandleFrameDoneMetaData(driver_->GetPSBDepthBin0());

  if (CSystemConfigurator::instance && CSystemConfigurator::instance->IrRgbStereoDepthGet() == kMergedOutput) {
    // Must precede the post, after which others may read the map.
    HolesFill(road.output[CPDEPROC_POOL_NORMALIZED], road.output[CPDEPROC_POOL_NORMALIZED2], road.config);
    OutputPost(road);
  } else {
    OutputPost(road, {CPDEPROC_POOL_NORMALIZED2});
  }
  const std::uint32_t frame = road.adjacent.Meta()->SyncTag();
  ResultDump(s_, kNormalized, frame, "NormDx", road.output[CPDEPROC_POOL_NORMALIZED]);
  ResultDump(s_, kNormalized2, frame, "NormDx2", road.output[CPDEPROC_POOL_NORMALIZED2]);
}

void CPDEProc::FrontStereoHandleFrameDoneMetaData(std::uint32_t bin0) {
  auto* section = s_.roads[kFront].adjacent.Section();
  // The calibration is needed for its pixel size, by which the report divides.
  if (!section || !s_.calibration) return;
  const sShiftParams& shifts = driver_->GetShiftParams();
  section->frontStereo = 1;
  section->stereoDepthBin0 = bin0;
  // Uses colourPhase, since phase may by now stand for a run that is still in flight.
  section->colourGmc = GmcReport(s_.gmc.colourPhase, s_.colourResult, *s_.calibration);
  section->colourControllerStatus = Saturate<std::int16_t>(s_.colourResult.status);
  section->predOffsetX = shifts.predOffsetX;
  section->predOffsetY = shifts.predOffsetY;
  section->engineScale = shifts.engineScale;
  section->s2dOffset = shifts.s2dOffset;
  section->s2dScale = shifts.s2dScale;
}
