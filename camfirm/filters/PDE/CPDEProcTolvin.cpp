// Structured light: the engine matches an IR frame of the projector's dots against a reference frame that was recorded
// at about the same projector temperature.

#include <cstdio>
#include <cstring>

#include "camfirm/bases/FrameMessages.h"
#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/filters/PDE/PDEState.h"
#include "camfirm/filters/PDE/ReferenceFrame.h"
#include "camfirm/service/CProcWindowService.h"
#include "camfirm/service/CROIService.h"

using namespace pde;

namespace {

constexpr char kLogSource[] = "filters/PDE/CPDEProcTolvin";

using Section = sCIspMetaDataSharedPDE;
using Detector = ProbingPatternDetection;

// The sub mode whose references and registers a frame uses. One without dots borrows that of its strobe.
std::uint32_t PatternOf(const sMetaData& meta) {
  // The range test relies on the sub modes with dots having neighbouring values. Outside that
  // range the strobe type decides, and a strobe without a case of its own ends up with
  // PATTERN_SPARSE.
  if (SubModeOf(meta) >= PATTERN_SPARSE && SubModeOf(meta) <= PATTERN_DENSE_LOW) return SubModeOf(meta);
  switch (meta.ae.strobe.type) {
    case STROBE_DENSE:
      return PATTERN_DENSE;
    case STROBE_SPARSE_LOW:
      return PATTERN_SPARSE_LOW;
    case STROBE_DENSE_LOW:
      return PATTERN_DENSE_LOW;
    default:
      return PATTERN_SPARSE;
  }
}

std::uint32_t InputModeOf(const InputSet& frame) {
  const auto* input = frame.Host().Get<sCIspMetaDataSharedInput>();
  // A frame without the host's section counts as live, which keeps it off the reprocess path in
  // TolvinAdmit.
  return input ? input->inputMode : sCIspMetaDataSharedInput::kInputSensor;
}

// Face detection gets the first frame of a sequence, or the last of an enrolment, without waiting for its depth.
bool IsSentEarly(const sMetaData& meta) {
  if (RepeatIndexOf(meta) == 0) return meta.ae.bktMode != kAEBracketModeProjector;
  return RepeatIndexOf(meta) == kLastRepeatIndex && meta.ae.bktMode == kPurposeEnrol;
}

void FrameDump(const InputSet& frame, const Scratch& text) {
  const std::uint32_t id = frame.Host() ? frame.Host().Header()->frameNumber : 0;
  CDebugUtility::saveDebugFile(DataOf(frame.buffers[kImage]), frame.buffers[kImage]->size[0], "PDE-IR-%08x.raw", id);
  // The text cannot be cut short: a time stamp of at most 20 digits and one integer stay far below
  // 256, so the returned length is the number of characters written.
  const int length = std::snprintf(reinterpret_cast<char*>(text.data), 256, "TS=%llu, Submodule=%d\n",
                                   static_cast<unsigned long long>(frame.Meta()->timestamp), SubModeOf(*frame.Meta()));
  WriteBackDataCacheRange(text.data, length);
  CDebugUtility::saveDebugFile(text.data, length, "PDE-IR-%08x-Meta.txt", id);
}

void CalibrationReport(Section& section, const sCIspCmdChTolvinCalibration& c) {
  const auto lens = [](const sTolvinIntrinsics& i) {
    // The principal point is divided by the pixel size to give pixels: a cx of 1.5 with a
    // pixelSize of 0.003 becomes 500. The focal length is passed on as it is.
    return Section::Lens{i.focal, i.cx / i.pixelSize, i.cy / i.pixelSize};
  };
  section.ir = lens(c.ir);
  section.rgb = lens(c.rgb);
  // Each copy takes the size of the calibration's array, so the field in the section must be at
  // least as large.
  std::memcpy(section.rgbPose.rotation, c.rgbRotation, sizeof c.rgbRotation);
  std::memcpy(section.rgbPose.position, c.rgbPosition, sizeof c.rgbPosition);
  std::memcpy(section.referencePose.rotation, c.refToCamRotation, sizeof c.refToCamRotation);
  std::memcpy(section.referencePose.position, c.refToCamTranslation, sizeof c.refToCamTranslation);
}

// A view of as much of `size` as the memory holds.
Detector::Image ImageOf(std::uint64_t address, std::uint32_t bytes, std::uint32_t stride, sRectSize size) {
  const auto* data =
      reinterpret_cast<const std::uint16_t*>(address < kCachedView ? BSP_SHARED_CACHED_VIRTUAL_VP(address) : address);
  // The engine writes these images behind the processor's back. Without the invalidation the reads
  // could return stale cache lines.
  InvalidateDataCacheRange(data, bytes);
  // The stride is in bytes and a pixel takes two, hence half the stride as the widest row. With
  // 128000 bytes at a stride of 1280, a request for 640 x 480 gives a view of 640 x 100.
  return {data, std::min(size.width, stride / 2), std::min(size.height, Quotient(bytes, stride)), stride};
}

// Has to make the same choice between pool buffer and scratch memory as TolvinHandleFrame made for
// the write channels, or the detector would read a map that this pass did not write.
Detector::Image MapOf(const CBuffer* buffer, const Scratch& internal, sRectSize size) {
  return buffer ? ImageOf(buffer->address[0], buffer->size[0], buffer->stride[0], size)
                : ImageOf(internal.Address(), internal.size, internal.stride, size);
}

}  // namespace

// Entry for a frame of the Tolvin road. It checks the metadata that the later methods dereference
// without a test, settles the sequence, and hands over to the live or the reprocess path. A live
// frame then runs through TolvinHandleFrame, the engine and TolvinHandleFrameDone. True means that
// the engine was started; false means that there is no pass to wait for.
bool CPDEProc::TolvinAdmit() {
  if (s_.stereo != StereoState::Idle) {
    FreeInputRefs(CPDEPROC_USECASE_FRONT_STEREO);
    FreeOutputRefs(CPDEPROC_USECASE_FRONT_STEREO);
  }
  const InputSet& frame = s_.roads[CPDEPROC_USECASE_TOLVIN].input;
  const sMetaData* meta = frame.Meta();
  if (!meta || !frame.buffers[kHostMetaData]) {
    if (LogsErrors())
      FFW_ERROR("No Metadata(%p) or HostMetaData(%p)! Skiping!", frame.buffers[kMetaData].Get(),
                frame.buffers[kHostMetaData].Get());
    return false;
  }
  // The copied set keeps the frame for GMC. It is not replaced during a scan or while GMC is being
  // waited for, since the work under way still refers to the earlier frame.
  if (AsksForGmc(*meta) && s_.gmc.phase != GmcPhase::Scanning && !s_.WaitsForGmc()) s_.saved = frame;

  // A forced sequence wins over the repeat index. In that case a wanted GMC run also keeps its
  // phase, because only the last branch below gives it up.
  if (s_.properties.forcedSequence != kNone) {
    s_.tolvin.sequence = static_cast<Sequence>(s_.properties.forcedSequence);
  } else if (RepeatIndexOf(*meta) == kNone) {
    s_.tolvin.sequence = Sequence::SingleFrame;
  } else {
    s_.tolvin.sequence = Sequence::Projector;
    if (s_.gmc.phase == GmcPhase::Wanted) s_.gmc.phase = GmcPhase::Failed;
  }
  // Only memory input is reprocessed. Sensor and replay frames both take the live path.
  const bool reprocess = InputModeOf(frame) == sCIspMetaDataSharedInput::kInputMemory;
  return reprocess ? TolvinHandleReprocessFrame(CPDEPROC_USECASE_TOLVIN) : TolvinHandleFrame(CPDEPROC_USECASE_TOLVIN);
}

// Takes the reference nearest in temperature. The first two give the spacing, in whole degrees.
const sCPDEProcTolvinSingleRef& CPDEProc::TolvinReferenceSelect(std::uint32_t subMode, float temperature) {
  TolvinState& tolvin = s_.tolvin;
  // In keep mode the first choice stays, together with its sub mode. That is why the return
  // statement looks up the stored sub mode and not the argument.
  if (s_.properties.selectionMode != Properties::kKeepReference || tolvin.referenceIndex == TolvinState::kNoIndex) {
    const References& references = s_.references[subMode];
    const float first = references.frames[0].temperature;
    const int step = RoundAway(references.frames[1].temperature - first);
    // Adding half a step before dividing rounds to the nearest reference, provided that they are
    // evenly spaced. With references from 20 degrees in steps of 5, a temperature of 33 gives 15.5
    // / 5, so index 3, recorded at 35 degrees.
    const int index = Quotient(Saturate<int>(temperature - first + 0.5 * step), step);
    // Temperatures beyond either end take the first or last reference. The outer bound also turns
    // a count of zero into index 0, so callers have to test `valid` before they use the result.
    tolvin.referenceIndex = std::max(std::min(index, references.count - 1), 0);
    tolvin.referenceSubMode = subMode;
  }
  return s_.references[tolvin.referenceSubMode].frames[tolvin.referenceIndex];
}

bool CPDEProc::TolvinInputFormatSet(const InputSet& frame) {
  const sRawPixelInfo& pixels = frame.Meta()->rawPixelInfo;
  return frame.buffers[kImage] &&
         driver_->SetInputFormat(static_cast<eFEPixelFormat>(pixels.pixelFormat),
                                 static_cast<eFEPixelPackType>(pixels.packing & 15), frame.buffers[kImage]->stride[0]);
}

// Picks the register set by priority: probing, then the first GMC run, then the RGB view. The
// probe mode, the GMC phase and the road's configuration must therefore be settled before the
// call. Only sparse patterns have a set for the first GMC run; a dense one goes on to the RGB view
// test.
void CPDEProc::TolvinReconfigurePDE(eCPDEUseCase useCase, std::uint32_t subMode) {
  const Road& road = s_.roads[useCase];
  const bool sparse = subMode == PATTERN_SPARSE || subMode == PATTERN_SPARSE_LOW;
  eCPDERegsType kind = sparse ? PDE_REGS_SPARSE : PDE_REGS_DENSE;
  if (TolvinPPDRunPossible())
    kind = sparse ? PDE_REGS_SPARSE_PROBING : PDE_REGS_DENSE_PROBING;
  else if (sparse && s_.gmc.WantsIrRun() && s_.gmc.temperature == GmcState::kNoTemperature)
    kind = PDE_REGS_SPARSE_FIRST;
  else if (road.config.flags & sPDEOutputConfig::kRgbView)
    kind = sparse ? PDE_REGS_SPARSE_RGB_VIEW : PDE_REGS_DENSE_RGB_VIEW;
  // With the kind unchanged nothing is programmed, the output format and the bit-exact setting
  // included. A caller that needs the registers written anyway sets regsType to PDE_REGS_NONE
  // first, as the reprocess path does.
  if (kind == s_.regsType) return;
  driver_->SetOutputFormatFP16(road.config.flags & sPDEOutputConfig::kHalfFloat);
  driver_->SetBitExact(s_.properties.bitExact);
  EngineProgram(road, *s_.calibration, kind);
}

void CPDEProc::TolvinWriteChannelsSet(Road& road) {
  road.output.passThrough = road.input.buffers[kHostMetaData];
  // The reset drops the channels of the previous pass. Buffers that replace or add to these, such
  // as the scratch maps for probing, must be set after this method or they would be lost.
  driver_->ResetWMAChannels();
  driver_->SetWMAChannel(PDE_WMA_DEPTH, road.output[CPDEPROC_POOL_DEPTH]);
  driver_->SetWMAChannel(PDE_WMA_NORMALIZED, road.output[CPDEPROC_POOL_NORMALIZED]);
  driver_->SetWMAChannel(PDE_WMA_DX, road.output[CPDEPROC_POOL_DX]);
  driver_->SetWMAChannel(PDE_WMA_DY, road.output[CPDEPROC_POOL_DY]);
  driver_->SetWMAChannel(PDE_WMA_GMS, road.output[CPDEPROC_POOL_GMS_POINTS], CPDEDrv::kGmsHeaderBytes);
}

// Prepares one engine pass for a live frame: choose the reference, program the registers, connect
// the channels, start. The results are picked up in TolvinHandleFrameDone. Frames that need no
// depth leave early with false, having at most filled in the metadata and informed face detection.
bool CPDEProc::TolvinHandleFrame(eCPDEUseCase useCase) {
  Road& road = s_.roads[useCase];
  const InputSet& frame = road.input;
  const sMetaData& meta = *frame.Meta();
  GmcState& gmc = s_.gmc;
  // While the host works on the filter's own maps, a probing pattern can only be checked in those of the pools.
  const bool hasMaps = !s_.hostHasRequest || (road.output[CPDEPROC_POOL_DX] && road.output[CPDEPROC_POOL_DY]);
  // A mode of 0 makes TolvinPPDRunPossible false for the whole pass, so the register choice, the
  // map channels and the detector all agree. It must be set before the first of them asks.
  s_.tolvin.probeMode = hasMaps ? meta.projectorProbeMode : 0;
  s_.startTime = IspTimeCodeGet();
  const auto select = [&]() -> const auto& {
    return TolvinReferenceSelect(PatternOf(meta), meta.projectorTemperature);
  };
  if (!HasDots(meta)) {
    // The metadata report below looks up the reference by the stored index, so one has to be
    // selected even for a frame that is not matched.
    select();
    TolvinHandleFrameDoneMetaData(road, frame, true, 0, false);
    if (!s_.properties.alwaysProcess) return false;
  }
  // Looks at the pools up to and including depth, which relies on their order in the enumeration.
  // A frame with none of these outputs is not worth a pass.
  const bool hasOutput =
      std::ranges::any_of(std::span(road.output.buffers).first(CPDEPROC_POOL_DEPTH + 1), &CBufferRef::Get);
  if (!TolvinInputFormatSet(frame) || !road.config.enabled || !s_.calibration || !hasOutput) return false;
  if (AsksForGmc(meta) && gmc.phase != GmcPhase::Scanning) gmc.phase = GmcPhase::Wanted;

  const sCPDEProcTolvinSingleRef& reference = select();
  if (IsSentEarly(meta) && !s_.properties.noEarlySend) {
    // No depth exists yet, so the verdict is assumed good; this sends a message only if the last
    // state was not already safe. The section is cleared and refilled before the frame is posted,
    // so that the receiver does not read results of an earlier use.
    TolvinFPDNotifySafety(frame, true);
    TolvinHandleFrameDoneMetaData(road, frame, true, 0, false);
    KS_delay(0, 1);
    TolvinSendToFD(road, frame);
    if (!s_.properties.alwaysProcess) return false;
  }
  // Tested only now, so a frame that is sent early reaches face detection even when its reference
  // is unusable.
  if (!reference.valid) return false;

  TolvinReconfigurePDE(useCase, PatternOf(meta));
  TolvinGMCColorRun(frame);
  // Reads regsType, so it has to come after TolvinReconfigurePDE.
  driver_->SetDepthScaleCrop(*s_.calibration, s_.regsType, road.config.width, road.config.height, false, 0, 0,
                             meta.pdeCrop.width, meta.pdeCrop.height);
  if (s_.properties.frameDumps && AsksForDump(meta)) FrameDump(frame, s_.scratch.secondTiles);
  TolvinWriteChannelsSet(road);

  // A GMC run that failed for lack of a face is tried again once there is one, but not within the first frames.
  if (RepeatIndexOf(meta) == kNone && gmc.faceWait) {
    constexpr std::uint32_t kFaceWaitReady = 24;
    TolvinGetLastFace(frame, ColourReadingOf(meta));
    // The wait counts down by one per frame, and a face is accepted from 24 on. Starting at 30,
    // six frames pass whatever they show; the next one with a valid face sets the wait to 0 and
    // asks for GMC. If the count runs out first, the retry is dropped.
    const bool found = s_.tolvin.face.valid && gmc.faceWait <= kFaceWaitReady;
    gmc.faceWait = found ? 0 : gmc.faceWait - 1;
    if (found) gmc.phase = GmcPhase::Wanted;
  }
  const Scratch& tiled = s_.scratch.tiled;
  if (gmc.WantsIrRun() && TolvinGMCRunPossible()) {
    TolvinGMCTargetsSet(road);
    // The filtered copy is written only before the scan. During the scan it can be the engine's
    // own input, chosen further down, and must keep its content.
    if (gmc.phase != GmcPhase::Scanning)
      driver_->SetWMAChannelBufferTiled(PDE_WMA_TILED_FIRST, tiled.Address(), tiled.stride, tiled.size);
    CLogger::Log("GMC Frame Processing Start! SM: %d G: %d\n", SubModeOf(meta), static_cast<int>(gmc.phase));
  }

  if (TolvinPPDRunPossible()) {
    // The detector needs both maps. A pool that supplied no buffer is replaced by scratch memory,
    // which MapOf later reads back under the same condition.
    const Scratch &x = s_.scratch.disparityX, &y = s_.scratch.disparityY;
    if (!road.output[CPDEPROC_POOL_DX]) driver_->SetWMAChannelBuffer(PDE_WMA_DX, x.Address(), x.stride, x.size);
    if (!road.output[CPDEPROC_POOL_DY]) driver_->SetWMAChannelBuffer(PDE_WMA_DY, y.Address(), y.stride, y.size);
  }
  // Outside a sequence the frame that began a scan is gone, and the engine reads its own filtered copy.
  if (s_.SuitsGmc() && s_.tolvin.sequence != Sequence::Projector && gmc.phase == GmcPhase::Scanning)
    driver_->SetRMAChannelDR(PDE_RMA_FIRST, tiled.Address(), tiled.size, tiled.stride / 2);
  else
    driver_->SetRMAChannel(PDE_RMA_FIRST, frame.buffers[kImage]);
  TolvinSetSmartRef(PDE_RMA_SECOND, reference);

  // Written after any clearing above. TolvinHandleFrameDone fills the section without clearing it,
  // so this value survives to the end of the frame.
  if (Section* section = frame.Section()) section->regsType = RegsReport(s_);
  // Starting comes last, since the engine uses the registers and channels set above.
  return EngineStart(Pass::Tolvin, PDE_TRIGGER_BOTH);
}

// After a failure the engine matches against what the last reference has left in the filter's buffer.
void CPDEProc::TolvinSetSmartRef(ePDERMACh channel, const sCPDEProcTolvinSingleRef& reference) {
  TolvinState& tolvin = s_.tolvin;
  const Scratch& decoded = s_.scratch.reference;
  // Decoding is skipped while the buffer still holds this reference. A failed decode stores 0 as
  // the marker, so the next frame with a non-zero DT tries again.
  if (reference.DT != tolvin.decodedDT) {
    tolvin.decodedSize = DecodeLZ4(reference.data, reference.size, decoded.data, decoded.size);
    tolvin.decodedDT = tolvin.decodedSize > 0 ? reference.DT : 0;
    // The engine reads memory and not the processor's cache, so the decoded bytes must be written
    // back before the channel is set.
    if (tolvin.decodedDT) WriteBackDataCacheRange(decoded.data, tolvin.decodedSize);
  }
  if (tolvin.decodedSize != kRefNotAContainer) {
    if (!tolvin.decodedDT && LogsErrors())
      FFW_ERROR("TolvinSetSmartRef LZ4 Error=%d! (DT=%d IDX=%d %f Size=%d)", tolvin.decodedSize, reference.DT,
                reference.index, reference.temperature, reference.size);
    driver_->SetRMAChannel(channel, decoded.Address(), decoded.size);
    return;
  }

  if (reference.size < kRefOuterHeaderBytes && LogsErrors())
    FFW_ERROR("TolvinSetSmartRef size too small (%d %lu)!", reference.size, std::size_t{kRefOuterHeaderBytes});
  // Data that is not an LZ4 container is read straight from where the reference lies, without a
  // copy. An outer header is skipped so that the engine begins at the data behind it.
  std::span raw(reference.data, reference.size);
  if (RefHasOuterHeader(raw)) raw = raw.subspan(kRefOuterHeaderBytes);
  driver_->SetRMAChannel(channel, reinterpret_cast<std::uintptr_t>(raw.data()), raw.size());
}

// Runs when the engine has finished. The order matters: GMC goes first because the metadata
// reports its phase and result, and the metadata is complete before the buffers are posted,
// because the host's metadata buffer travels along with the output.
void CPDEProc::TolvinHandleFrameDone(eCPDEUseCase useCase) {
  const Road& road = s_.roads[useCase];
  const bool stereo = useCase == CPDEPROC_USECASE_FRONT_STEREO;
  const InputSet& frame = stereo ? road.adjacent : road.input;
  GmsCountStore(road.output[CPDEPROC_POOL_GMS_POINTS]);
  if (s_.gmc.WantsIrRun())
    TolvinGMCRun(road, frame);
  else if (s_.gmc.phase != GmcPhase::ColourWanted)
    TolvinGMCCheckReRun(frame);

  const std::uint32_t bin0 = driver_->GetPSBDepthBin0();
  const bool verdict = TolvinFPDRun(SubModeOf(*frame.Meta()), bin0);
  TolvinFPDNotifySafety(frame, verdict);
  TolvinHandleFrameDoneMetaData(road, frame, false, bin0, verdict);
  // While GMC is being waited for, neither the output nor the face detection message goes out for
  // this pass, though its metadata has been written.
  if (s_.WaitsForGmc()) return;
  if (!stereo) OutputPost(road);  // Front stereo goes on writing into the same buffers.
  TolvinSendToFD(road, frame);
}

// Serves two moments. With `clear` set, before or instead of a pass, it resets the section and
// reports only the version, the reference and the calibration. Without it, after a pass, it adds
// the engine's results. Without a calibration both stop after the reference.
void CPDEProc::TolvinHandleFrameDoneMetaData(const Road& road, const InputSet& frame, bool clear, std::uint32_t bin0,
                                             bool verdict) {
  Section* section = frame.Section();
  if (!section) return;
  const TolvinState& tolvin = s_.tolvin;
  if (clear) RecordClear(*section);
  section->version = Section::kVersion;
  // One number carries both the index and the selection mode. They can be told apart only while
  // the index stays below kModeFactor.
  section->referenceIndex = tolvin.referenceIndex + kModeFactor * s_.properties.selectionMode;
  section->referenceType = s_.references[tolvin.referenceSubMode].frames[tolvin.referenceIndex].DT;
  section->frontStereo = 0;
  if (!s_.calibration) return;
  CalibrationReport(*section, *s_.calibration);
  if (clear) return;

  const sRectSize size = driver_->GetRGSize();
  section->width = size.width;
  section->height = size.height;
  section->scale = driver_->Config().scale;
  // A replayed frame keeps the GMC report and controller status that its section already holds.
  if (InputModeOf(frame) != sCIspMetaDataSharedInput::kInputReplay) {
    section->gmc = GmcReport(s_.gmc.reportedPhase, s_.irResult, *s_.calibration);
    section->gmcControllerStatus = Saturate<std::int16_t>(s_.irResult.status);
  }
  section->gmcStatus = s_.gmc.reportedStatus;
  double offset, scale;
  driver_->GetNormalizedDxToCanoncialDisparity(&offset, &scale);
  section->disparityOffset = offset;
  section->disparityScale = scale;
  section->depthBin0 = bin0;
  section->projectorSafe = verdict;
  section->complete = 1;

  bool probingValid = false;
  section->probingRan = TolvinPPDRunPossible();
  // The detector run also refreshes the stored face, so the face fields further down must be
  // filled after it.
  if (TolvinPPDRunPossible()) section->probingResult = TolvinPPDRun(road, frame, probingValid);
  section->probingValid = probingValid;
  section->faceValid = tolvin.face.valid;
  if (!tolvin.face.valid) return;
  section->face = tolvin.face.rect;
  // For a face found in colour a marker takes the place of the size.
  section->faceSize = tolvin.face.fromColour ? Section::kFaceFromColour : tolvin.face.size;
}

int CPDEProc::TolvinDepthPost(const Road& road, const InputSet& frame, std::uint16_t width, std::uint16_t height) {
  const sFrameExtraInfo info = {.width = width, .height = height};
  return BuffersPost(
      OutputIndexGet(road.output.channel, 0, CPDEPROC_OUTPUT_DEPTH),
      {frame.buffers[kImage], frame.buffers[kMetaData], frame.buffers[kHostMetaData], road.output[CPDEPROC_POOL_DEPTH]},
      info);
}

void CPDEProc::TolvinSendToFD(const Road& road, const InputSet& frame) {
  // Without a depth buffer, or under flood light, there is nothing for face detection to use.
  if (!road.output[CPDEPROC_POOL_DEPTH] || SubModeOf(*frame.Meta()) == PATTERN_FLOOD) return;
  // A failed post is logged and not repeated; face detection misses this frame and the pass counts
  // as done all the same.
  if (TolvinDepthPost(road, frame, road.config.width, road.config.height) == 0 || !LogsErrors()) return;
  const unsigned long long captured = frame.Meta()->timestamp, now = IspTimeCodeGet();
  // Time stamp ticks become milliseconds: at a frequency of 1000000, a difference of 33000 prints
  // as 33.000ms.
  FFW_ERROR("PDE2FDDcn full, ic %llx now %llx %.3fms!", captured, now,
            1000.0 * (now - captured) / IspTimestampFrequency());
}

// Computes depth once more for a stored frame, at the size the host requests and into a buffer
// that comes with the input. It borrows the live road, so the configuration and the GMC phase are
// swapped out while the registers are chosen and put back before the engine starts.
bool CPDEProc::TolvinHandleReprocessFrame(eCPDEUseCase useCase) {
  constexpr std::uint16_t kReprocessDepth = 9;
  Road& road = s_.roads[useCase];
  const InputSet& frame = road.input;
  const sMetaData& meta = *frame.Meta();
  const auto* request = frame.Host().Get<sCIspMetaDataSharedOutput>();
  if (!request || request->reprocessKind != kReprocessDepth) return false;
  FFW_ERROR("pDepthCBuf ??? %p\n", road.output[CPDEPROC_POOL_DEPTH]);
  const CBufferRef& depth = frame.buffers[kExtraImage];
  const sCPDEProcTolvinSingleRef& reference = TolvinReferenceSelect(PatternOf(meta), meta.projectorTemperature);
  // All refusals come before the swap below, so returning here leaves the live configuration and
  // the GMC phase untouched.
  if (!depth || !s_.calibration || !reference.valid || !TolvinInputFormatSet(frame)) return false;

  const pde::OutputConfig liveConfig =
      std::exchange(road.config, {true, request->width, request->height, road.config.flags});
  // Keeps the progress of a live GMC run from influencing which registers this frame gets.
  const GmcPhase livePhase = std::exchange(s_.gmc.phase, GmcPhase::Succeeded);
  road.output.buffers[CPDEPROC_POOL_DEPTH] = depth;
  s_.tolvin.probeMode = meta.projectorProbeMode;
  // Forces programming. Should the live frames have used the same kind, TolvinReconfigurePDE would
  // otherwise return early and leave their output size in place.
  s_.regsType = PDE_REGS_NONE;
  CLogger::Print("%s %d w %d h %d, size %zu\n", "TolvinHandleReprocessFrame", 800, road.config.width,
                 road.config.height, std::size_t{depth->size[0]});
  CLogger::Print("submode %d probe mode %d\n", SubModeOf(meta), s_.tolvin.probeMode);

  TolvinReconfigurePDE(useCase, PatternOf(meta));
  driver_->SetDepthScaleCrop(*s_.calibration, s_.regsType, road.config.width, road.config.height, false, 0, 0, 0, 0);
  TolvinWriteChannelsSet(road);
  driver_->SetRMAChannel(PDE_RMA_FIRST, frame.buffers[kImage]);
  // The registers stand; the live frames get their settings back.
  road.config = liveConfig;
  s_.gmc.phase = livePhase;
  // The engine now holds the registers of the stored frame. Forgetting the kind makes the next
  // live frame program its own.
  s_.regsType = PDE_REGS_NONE;
  TolvinSetSmartRef(PDE_RMA_SECOND, reference);
  return EngineStart(Pass::Reprocess, PDE_TRIGGER_BOTH);
}

void CPDEProc::TolvinHandleReprocessFrameDone(eCPDEUseCase useCase) {
  const Road& road = s_.roads[useCase];
  if (!Output(OutputIndexGet(road.output.channel, 0, CPDEPROC_OUTPUT_DEPTH))) {
    if (LogsErrors()) FFW_ERROR("No output pipe! skipping post!");
    return;
  }
  CLogger::Print("TolvinHandleReprocessFrameDone\n");
  // The road has its live size back by now, so the size of this depth image comes from the driver,
  // which still has the one it was programmed with.
  TolvinDepthPost(road, road.input, driver_->Config().outWidth, driver_->Config().outHeight);
}

// Bin 0 counts the pixels with a depth. Dots must give many: something too close to the projector gives none. Flood
// light must give few.
bool CPDEProc::TolvinFPDRun(std::uint32_t subMode, std::uint32_t bin0) {
  // Both bounds are strict and leave a gap: a count of 5000 fails under flood light as well as
  // with dots.
  return subMode == PATTERN_FLOOD ? bin0 < 2500 : bin0 > 10000;
}

void CPDEProc::TolvinFPDNotifySafety(const InputSet& frame, bool verdict) {
  constexpr std::uint32_t kLowPowerIsSafe = 3;  // A safety mode.
  // A good verdict is reported only when the state changes to safe, while a bad one is reported on
  // every frame.
  if (verdict && s_.tolvin.safetyState == 1) return;
  const sMetaData& meta = *frame.Meta();
  // In this mode a low-power sparse frame is reported as safe even when its depth count failed.
  const bool safe = verdict || (s_.properties.safetyMode == kLowPowerIsSafe && SubModeOf(meta) == PATTERN_SPARSE_LOW);
  s_.tolvin.safetyState = safe;
  CPipe* pipe = Output(OutputIndexGet(kInfraredChannel, 0, CPDEPROC_OUTPUT_IC));
  if (!pipe) return;
  // The flag shares a word with the sub mode, so it must lie outside the bits that sub modes use.
  const sPDEProjectorSafety report = {SubModeOf(meta) | (safe ? 0 : sPDEProjectorSafety::kUnsafe), meta.frameNumber,
                                      meta.timestamp};
  ffwMsg message{};
  message.WordSet(MsgWord(sizeof report, messagesDelivered_++, eMsgClass::Data));
  std::memcpy(message.data, &report, sizeof report);
  pipe->Post(&message, 0);
}

void CPDEProc::TolvinGetLastFace(const InputSet& frame, bool colour) {
  constexpr std::uint32_t kColourFaceWidthMin = 400;
  // Resetting first means that each early return below leaves the face invalid instead of keeping
  // an old one.
  sCPDEFace& face = s_.tolvin.face = {};
  face.fromColour = colour;
  if (s_.properties.faceAgeLimit == Properties::kFixedFace) {
    face = {true, {424, 528, 256, 256}, 400, colour};
    return;
  }
  const sMetaData& meta = *frame.Meta();
  const CProcWindowService* windows = CProcWindowService::instance;
  if (!CROIService::instance || !windows || meta.chIndex >= kChannels) return;
  // Colour faces are looked up on the front channel, infrared faces on the channel of the frame
  // itself.
  if (CROIService::instance->GetLatest(colour ? ROI_FACES : ROI_IR_FACES, &s_.faces,
                                       colour ? kFrontChannel : meta.chIndex) != 0)
    return;
  // The age is converted to microseconds, so faceAgeLimit has to be in the same unit.
  const std::uint32_t age = ClockToMicroSecondConvert(Saturate<std::uint32_t>(GetTimePassed(s_.faces.timeCode)));
  if (s_.faces.count == 0 || age > s_.properties.faceAgeLimit) return;

  const sRectSize size = *windows->ProcWindowOutputSizeGet(meta.chIndex, PROC_SIZE_SENSOR, meta.frameNumber);
  const sBTRect sensorCrop = *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_SENSOR, meta.frameNumber);
  const sBTRect alignCrop =
      meta.unscaledInput ? sBTRect{}
                         : *windows->ProcWindowAbsoluteCropGet(meta.chIndex, PROC_CROP_FES_ALIGN, meta.frameNumber);
  // Turns a fraction of the full sensor output into a pixel inside the crop. For 0.25 of 1280 with
  // an origin of 100 this is 320 - 100 = 220. The subtraction is done in 64 bits, so a point
  // before the crop goes negative and saturates to 0 instead of wrapping. Width and height have no
  // origin to subtract.
  const auto pixels = [](float fraction, std::uint32_t full, std::uint32_t origin = 0) {
    return Saturate<std::uint32_t>(std::int64_t{Saturate<std::int32_t>(fraction * full)} -
                                   static_cast<std::int32_t>(origin));
  };
  const sFloatRect& rect = s_.faces.regions[0].rawRect;
  face.rect = {pixels(rect.x, size.width, sensorCrop.x + alignCrop.x),
               pixels(rect.y, size.height, sensorCrop.y + alignCrop.y), pixels(rect.width, size.width),
               pixels(rect.height, size.height)};
  face.size = s_.faces.regions[0].distance;
  // A colour face narrower than 400 pixels stays invalid, though its rectangle and size are filled
  // in. An infrared face has no such minimum.
  face.valid = !colour || face.rect.width >= kColourFaceWidthMin;
}

bool CPDEProc::TolvinPPDRunPossible() const {
  // Asked when choosing registers, setting channels and reading results, so the probe mode must
  // not change between start and end of a pass.
  return !s_.properties.probingDisabled && (s_.tolvin.probeMode == 1 || s_.tolvin.probeMode == 2);
}

int CPDEProc::TolvinPPDRun(const Road& road, const InputSet& frame, bool& valid) {
  enum { kMissingInput = -1, kBadSubMode = -2, kBadProbeMode = -3 };
  constexpr std::uint32_t kPatternTypes[] = {0, 2, 1, 3};
  const TolvinState& tolvin = s_.tolvin;
  const CBuffer* image = frame.buffers[kImage];
  valid = false;
  if (!image || !s_.calibration || !s_.spotDatabase) return kMissingInput;
  TolvinGetLastFace(frame, false);
  const sBTRect& face = tolvin.face.rect;
  const Detector::FaceRoi roi = {float(face.x),
                                 float(face.y),
                                 float(face.width),
                                 float(face.height),
                                 {},
                                 tolvin.face.valid ? Detector::FaceRoi::kFace : Detector::FaceRoi::kWholeImage};
  // A sub mode of 0 wraps to a huge value in the subtraction and is rejected by the same
  // comparison as one that is too large.
  if (tolvin.referenceSubMode - 1 >= std::size(kPatternTypes)) return kBadSubMode;
  if (tolvin.probeMode - 1 > 1) return kBadProbeMode;

  const sRectSize map = driver_->GetRGSize();
  s_.detector.setPceCalib(s_.calibration, sizeof *s_.calibration);
  // Pattern type and index are those of the reference and not of the frame, because the maps hold
  // shifts against that reference. The table is indexed from sub mode 1, so sub mode 3 passes type
  // 1. Probe modes 1 and 2 become 0 and 1.
  const int result = s_.detector.detect(
      ImageOf(image->address[0], image->size[0], image->stride[0], driver_->GetRMASize(PDE_RMA_SECOND)),
      &driver_->Config(), kPatternTypes[tolvin.referenceSubMode - 1], tolvin.referenceIndex, tolvin.probeMode - 1,
      MapOf(road.output[CPDEPROC_POOL_DX], s_.scratch.disparityX, map),
      MapOf(road.output[CPDEPROC_POOL_DY], s_.scratch.disparityY, map), roi);
  // Other results are still returned for the report but marked as not valid.
  valid = result == 0 || result == 1;
  return result;
}
