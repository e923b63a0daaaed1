/*
 * Programs a vision unit for a raw frame and sends on the images that its DMA has written.
 * BufferProcessor puts a descriptor in frameQ_, and the state machine lets InputProcess move one
 * at a time into current_ and set up the registers. The DMA interrupt signals a semaphore,
 * SignalProcessor makes an event of it, and ProcessCompleted posts the images and gives the
 * descriptor back. Skipped frames take the same way with an event posted by hand. A stop during a
 * frame is answered after that frame has been finished and the queue emptied.
 */
#include "camfirm/filters/VisionProc/CVisionResizeTq11.h"

#include <algorithm>
#include <cstring>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/FE/CConfigDrv.h"
#include "camfirm/drivers/FE/CVisionStatsDrvTq11.h"
#include "camfirm/drivers/FE/VisionRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/VisionProc/VisionResizePlan.h"

namespace {

constexpr char kLogSource[] = "filters/VisionProc/CVisionResizeTq11";
constexpr std::uint64_t kStackBytes = 4096;
constexpr std::uint32_t kDmaDoneBit = 1u << 2;
constexpr Ticks kLastFrameWait = 250;
constexpr std::size_t kMmsResultsOffset = 4 * 2331;  // in the host's section of faces

// The input selections of the two units, by channel.
constexpr std::uint32_t kResizeInputs[] = {0, 1, 2, 12};
// These selections are consecutive, so the channel is simply added: channel 1 takes 10.
constexpr std::uint32_t kFirstIRCopyInput = 9;

// A stop during a frame passes through kStopping instead of going straight to kIdle, because the
// unit may still be writing to the image.
enum eState { kIdle = 0, kReady = 1, kBusy = 2, kStopping = 4 };
// kDmaDone doesn't always stem from an interrupt. InputProcess posts it for a skipped frame, and
// StopDefer after its own wait.
enum eEvent { kStarted = 0, kStopped = 1, kFrame = 2, kDmaDone = 4 };

// The IR camera's frame has settings of its own.
namespace FixedIR {
constexpr sRectSize kInput{1104, 1312};
// Frames of this height are accepted too, but FixedIRSetup uses the lines of kInput for both.
constexpr std::uint32_t kLongInputHeight = 1315;
constexpr sRectSize kOutput{216, 256};
constexpr std::uint32_t kStep = 0x1'4800;  // 328 / 256, 16.16
// This is 256 / 328 in 16.16: 65536 * 256 / 328 = 51150. It must change together with kStep.
constexpr std::uint32_t kInverseStep = 0xC7CE;

bool Applies(const sMetaData& meta) {
  return meta.IsFromIRCamera() && meta.frameWidth == kInput.width &&
         (meta.frameHeight == kInput.height || meta.frameHeight == kLongInputHeight);
}
}  // namespace FixedIR

std::unique_ptr<CVisionStatsDrvTq11> UnitCreate(const char* name, CObject* parent, int unit) {
  // The driver gets the unit's address in both register banks, and RegisterBankSelect later picks
  // one of them for each frame.
  const std::uint32_t offset = VisionRegisters::kUnits[unit];
  return std::make_unique<CVisionStatsDrvTq11>(name, parent, IspBankAddress(0) + offset, IspBankAddress(1) + offset);
}

sRectSize RawSize(const sMetaData& meta) { return {meta.frameWidth, meta.frameHeight}; }

// The part of the frame that the sensor reads. A zoom leaves the others out.
sBTRect ReadPart(const sMetaData& meta) {
  const sBTRect& read = meta.activeRect;
  // An active rectangle without width or height counts as not set, and the whole frame is taken.
  return read.width && read.height ? read : sBTRect{0, 0, meta.frameWidth, meta.frameHeight};
}

// Makes a crop relative to the part. One that lies outside takes all of it.
sBTRect Within(const sBTRect& crop, const sBTRect& part) {
  // For a crop {100, 50, 400, 300} and a part {200, 0, 600, 200} the overlap runs from 200 to 500
  // and from 50 to 200, which gives {0, 50, 300, 150}.
  const std::uint32_t left = std::max(crop.x, part.x), right = std::min(crop.x + crop.width, part.x + part.width);
  const std::uint32_t top = std::max(crop.y, part.y), bottom = std::min(crop.y + crop.height, part.y + part.height);
  // This test must come before the subtractions. They are unsigned and would wrap if the
  // rectangles didn't meet. An empty crop ends here as well.
  if (left >= right || top >= bottom) return {0, 0, part.width, part.height};
  return {left - part.x, top - part.y, right - left, bottom - top};
}

void InputSetup(CVisionStatsDrvTq11& unit, const sMetaData& meta, std::uint32_t select, std::uint8_t port) {
  const sRawPixelInfo& raw = meta.rawPixelInfo;
  // The unit is told the size of the part that is read, so ResizeSetup has to make its crop
  // relative to the same part.
  const sBTRect read = ReadPart(meta);
  const sVisionDrvIOConfig config{static_cast<std::uint16_t>(read.width), static_cast<std::uint16_t>(read.height),
                                  raw.sensorFirstPixel, eFEPixelFormat{raw.pixelFormat},
                                  eFEPixelPackType{raw.packing & 0xFu}};
  unit.InputConfig(&config, eVisionDrvConfigInSelTq11{select}, port);
}

void OutputSetup(CVisionStatsDrvTq11& unit, const CBuffer& image, sRectSize size, eDMAPixelFormat format) {
  CDMADrv& dma = unit.Pipe0ResOut();
  dma.Config(size.width, size.height, format, FE_UNPACKED, DMA_COMPAND_OFF);
  dma.DMAConfig(reinterpret_cast<const void*>(image.address[0]), image.stride[0], 0, 0);
  // The DMA is enabled last, when size, format and address are already those of this frame's
  // image.
  dma.Enable(true);
}

// This has to run before FixedIRSetup, which turns the MMS on again. It also undoes that setting
// for a following frame of another kind.
void FiltersOff(CVisionStatsDrvTq11& unit) {
  unit.GlobalLutConfig(false);
  unit.VNFEnable(false);
  unit.MMSEnable(false);
}

// Returns a buffer that has room for the image, or nothing.
CBufferRef ImageGet(CBufferPool* pool, sRectSize size, eDMAPixelFormat format) {
  CBufferRef image = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  // The stride depends on the format, so it is updated before the room is checked. DMA_RAW8 takes
  // one byte per pixel and the others two: 216 pixels are 432 bytes.
  if (image) image->LinesUpdate(0, size.width * (format == DMA_RAW8 ? 1 : 2), size.height);
  // The product is formed in 64 bits. A stride of 432 bytes and 256 lines need 110592 bytes; a
  // smaller buffer is given up, and the caller sees an empty reference.
  if (image && std::uint64_t{image->stride[0]} * size.height > image->size[0]) image.Reset();
  return image;
}

}  // namespace

// Each state is followed by the transitions that leave it, with event, next state and action. In
// kBusy a new frame just stays in the queue, as ReadyEntry looks there again later. In kStopping
// it is thrown away at once.
constexpr sCFSMElem CVisionResizeTq11::kMachine[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kIdle),
    sCFSMElem::Transition(kStarted, kReady, Action<&CVisionResizeTq11::InterruptsUnmask>),
    sCFSMElem::State(kReady, ReadyEntry),
    sCFSMElem::Transition(kStopped, kIdle, Action<&CVisionResizeTq11::StopAcknowledge>),
    sCFSMElem::Transition(kFrame, kBusy, Action<&CVisionResizeTq11::InputProcess>),
    sCFSMElem::State(kBusy),
    sCFSMElem::Transition(kFrame, kBusy),
    sCFSMElem::Transition(kDmaDone, kReady, Action<&CVisionResizeTq11::ProcessCompleted>),
    sCFSMElem::Transition(kStopped, kStopping, Action<&CVisionResizeTq11::StopDefer>),
    sCFSMElem::State(kStopping),
    sCFSMElem::Transition(kFrame, kStopping, Action<&CVisionResizeTq11::QueueFlush>),
    sCFSMElem::Transition(kDmaDone, kIdle, Action<&CVisionResizeTq11::StopAfterFrame>),
    sCFSMElem::End(),
};

// Members are initialised in the order of their declaration. dmaDone_ stands before
// interruptHandle_, so the semaphore exists when the callback that signals it is registered.
CVisionResizeTq11::CVisionResizeTq11(const char* name, CObject* parent, int priority, std::uint64_t count,
                                     std::uint64_t channel, bool withIROutput)
    : CVisionResize(name, parent, priority, count, channel),
      unit_(UnitCreate("VisionStatsDrv", this, 0)),
      irUnit_(withIROutput ? UnitCreate("VisionStatsDrv1", this, 1) : nullptr),
      dmaDone_(CSemaphorePool::instance->ObjectAcquire()),
      interruptHandle_(
          CConfigDrv::Instance()->InterruptRegister(eAispInterruptSource::VisionDmaDone, DmaDoneCallback, this)) {
  // The channel is an index into kResizeInputs later, so it must be 0 to 3.
  FFW_ASSERT(channel < std::size(kResizeInputs));
  char machineName[kNameBytes];
  // The machine has to exist before the task is spawned, because SignalProcessor posts events to
  // it.
  fsm_ = CFSM::instance->Create(kMachine, NameAppend(machineName, "FSM"), this, kIdle, 8, 128, kDbgErrors);
  CSignalPool::instance->Acquire();
  Spawn(kStackBytes, 1, &dmaDone_, true);
  Setup();
}

CVisionResizeTq11::~CVisionResizeTq11() {
  // Outside kIdle the interrupt is still unmasked. It is silenced and unregistered before the
  // things that its callback leads to are taken apart.
  if (CFSM::instance->Get(fsm_) != kIdle) InterruptsMask();
  CConfigDrv::Instance()->InterruptUnregister(interruptHandle_);
  // The unit may still be writing, so its DMA is switched off before the descriptor that holds the
  // image goes back.
  if (current_) DmasDisable();
  framePool_.Return(current_);
  QueueFlush();
  CFSM::instance->Delete(fsm_);
}

int CVisionResizeTq11::Info() const {
  CVisionResize::Info();
  CFSM::instance->Log(fsm_, outputter_);
  return 0;
}

// Events.

void CVisionResizeTq11::Post(int event) { CFSM::instance->PostCallback(fsm_, event, nullptr); }
void CVisionResizeTq11::Started() { Post(kStarted); }
void CVisionResizeTq11::Stopped() { Post(kStopped); }
void CVisionResizeTq11::InterruptsMask() { CConfigDrv::Instance()->Mask(eAispInterruptSource::VisionDmaDone); }
void CVisionResizeTq11::InterruptsUnmask() { CConfigDrv::Instance()->Unmask(eAispInterruptSource::VisionDmaDone); }

void CVisionResizeTq11::BufferProcessor(std::uint64_t pin, std::uint64_t count, CBuffer** buffers, std::uint64_t,
                                        void* info) {
  const std::span received(buffers, count);
  if (pin != 0) return BuffersRelease(received);
  // There are four descriptors, and the one in current_ counts. When all are in use the new frame
  // is dropped.
  sVisionResizeFrameDescr* frame = framePool_.Get();
  if (frame) {
    BuffersAdopt(frame->buffers, received);
    frame->info = sFrameExtraInfo::From(info);
    // The frame is queued before the event is posted, because InputProcess uses what it gets from
    // the queue without testing for null.
    frameQ_.Put(frame);
    Post(kFrame);
  } else if (LogsErrors()) {
    FFW_ERROR("%s: Buffer reference cannot be put to the queue!\n", Name());
  }
  BuffersRelease(received);
}

int CVisionResizeTq11::DmaDoneCallback(void* filter, std::uint32_t bits, eAispInterruptSource) {
  // This is interrupt context, so the callback does no more than signal. The state machine gets
  // its event from SignalProcessor.
  if (bits & kDmaDoneBit) KS_ISRsignal(static_cast<CVisionResizeTq11*>(filter)->dmaDone_);
  return 0;
}

int CVisionResizeTq11::SignalProcessor(SemaphoreId semaphore) {
  if (semaphore == dmaDone_) Post(kDmaDone);
  return 0;
}

int CVisionResizeTq11::ReadyEntry(void* context, int) {
  auto& filter = *static_cast<CVisionResizeTq11*>(context);
  // Events for frames that came during kBusy had no effect, so a new one is posted here if any are
  // waiting. The queue is thus worked off one frame per round.
  if (!filter.frameQ_.IsEmpty()) filter.Post(kFrame);
  return 0;
}

// Starting a frame.

void CVisionResizeTq11::InputProcess() {
  current_ = frameQ_.Get();
  const auto* meta = BufferRecord<sMetaData>(current_->buffers[ICVisionSlot::kMetaData]);
  const bool running = meta && InputProcessCommon(*current_, *meta);
  // The signal is given for a skipped frame too, or capture would go on waiting for a unit that
  // nobody programs.
  if (current_->info.programmed) KS_signal(current_->info.programmed);
  // No interrupt will come for this frame. ProcessCompleted then finds no image and just returns
  // the descriptor.
  if (!running) Post(kDmaDone);
}

// Returns false if the frame is skipped. It then holds no images, because nothing would have been written to them.
bool CVisionResizeTq11::InputProcessCommon(sVisionResizeFrameDescr& frame, const sMetaData& meta) {
  // The frame's word is relative to the bank from which the channel's front end runs.
  const bool upper = frame.info.bank == (ChannelBank(channel_) == eRegisterBank::Bank0 ? 1 : 0);
  // A word of 0 stands for the channel's own bank and 1 for the other. For a channel in bank 1,
  // word 0 gives bank 1 and word 1 gives bank 0.
  const eRegisterBankSelection selection = upper ? REGISTER_BANK_1 : REGISTER_BANK_0;
  unit_->RegisterBankSelect(selection);
  InputSetup(*unit_, meta, kResizeInputs[channel_], 0);
  if (WritesIRCopy()) {
    irUnit_->RegisterBankSelect(selection);
    InputSetup(*irUnit_, meta, kFirstIRCopyInput + channel_, 1);
  }
  // Up to here only the inputs are set up. On failure no DMA is enabled and no data is fed to the
  // units.
  if (!OutputBuffersGet(frame, meta)) return false;

  const auto feed = [&](eDataDestination destination) {
    CConfigDrv::Instance()->DataDestinationConfig(eDataSource{meta.engineSourceMode}, destination,
                                                  upper ? eRegisterBank::Bank1 : eRegisterBank::Bank0);
  };
  OutputSetup(*unit_, *frame.image.Get(), frame.outputSize, outputFormat_);
  PhasePixelsSetup(*unit_, meta);
  FiltersOff(*unit_);
  if (FixedIR::Applies(meta))
    FixedIRSetup();
  else
    ResizeSetup(meta);
  // Data is directed to the unit when the rest of it has been programmed.
  feed(eDataDestination::VisionPipe0);
  if (frame.irImage) {
    IRCopySetup(*frame.irImage.Get(), meta);
    feed(eDataDestination::VisionPipe1);
  }
  return true;
}

// Takes all the images that the frame needs, or none.
bool CVisionResizeTq11::OutputBuffersGet(sVisionResizeFrameDescr& frame, const sMetaData& meta) {
  // The size is kept with the frame, since a command may change outputSize_ before OutputFrame
  // reports it.
  frame.outputSize = outputSize_;
  CBufferRef irImage = WritesIRCopy() ? ImageGet(Pool(kPoolIR), RawSize(meta), outputFormat_) : CBufferRef();
  // The host's pool is tried first, and the filter's own pool is the fallback.
  CBufferRef image = ImageGet(Pool(kPoolHostImage), outputSize_, outputFormat_);
  if (!image) image = ImageGet(Pool(kPoolImage), outputSize_, outputFormat_);
  if (!image && LogsWarnings())
    FFW_WARNING("%s: output buffer unavailable, Bra [%d, %d] prj %d", Name(), meta.ae.bktValid, meta.ae.bktIndex,
                static_cast<int>(meta.ae.strobe.type));
  // Both references are still local here, so if one image is missing the other is released on
  // return.
  if (!image || (WritesIRCopy() && !irImage)) return false;
  frame.image = std::move(image);
  frame.irImage = std::move(irImage);
  return true;
}

void CVisionResizeTq11::PhasePixelsSetup(CVisionStatsDrvTq11& unit, const sMetaData& meta) const {
  // Without parameters for this frame the stage is turned off, so that it can't run with those of
  // an earlier one.
  const bool on = pdpEnable_ && meta.pdpParams;
  if (on) {
    unit.PDPSetParams(*meta.pdpParams, meta.zoomCrop.x, meta.zoomCrop.y);
    unit.PDPSetBlackLevel(static_cast<std::int16_t>(meta.blackLevel));
  }
  unit.PDPEnable(on);
}

void CVisionResizeTq11::FixedIRSetup() {
  using namespace FixedIR;
  unit_->MMSEnable(true);
  unit_->MMSConfig({0, 0, kOutput.width, kOutput.height}, 0, UINT16_MAX, kOutput.width);
  unit_->PreProcessingConfig(VISION_PIXELS_MONO, VISION_DOWNSIZE_MONO);
  unit_->PreProcessingLumaCoeffSet(0, 0, 0);
  unit_->PreProcessingSubsampleFactorSet(1, 1, false);
  CVisionResDrvTq11& resampler = unit_->Pipe0Res();
  resampler.Enable(true);
  resampler.SetResMode(/*upscaleX=*/false, /*upscaleY=*/false);
  // Pre-processing has reduced each axis by four at this point, which leaves 1104 / 4 = 276
  // columns and 1312 / 4 = 328 lines. With kStep, 328 lines become 256.
  resampler.SetSrcSize(kInput.width / 4, kInput.height / 4);
  resampler.SetupRes(0, 0, kStep, kStep, kInverseStep, kInverseStep, kOutput.width, kOutput.height);
}

void CVisionResizeTq11::ResizeSetup(const sMetaData& meta) {
  const sBTRect read = ReadPart(meta);
  // For a full crop of 4032 x 3024 and an output of 216 x 256 the reductions are 18.7 and 11.8, so
  // both levels are 2. The resampler then sees 1008 x 756, and both subsample factors are 1.
  const sVisionResizePlan plan =
      VisionResizePlan({read.width, read.height}, Within(inputCrop_, read), outputSize_, forceSubsampling_);
  unit_->PreProcessingConfig(VISION_PIXELS_BAYER, plan.PreProcesses() ? VISION_DOWNSIZE_BAYER : VISION_DOWNSIZE_OFF);
  unit_->PreProcessingLumaCoeffSet(lumaWeights_[0], lumaWeights_[1], lumaWeights_[2]);
  unit_->PreProcessingSubsampleFactorSet(plan.FactorX(), plan.FactorY(), plan.wide);
  CVisionResDrvTq11& resampler = unit_->Pipe0Res();
  const sBTRect& crop = plan.crop;
  resampler.Enable(true);
  resampler.SetSrcSize(plan.source.width, plan.source.height);
  resampler.SetupRes(crop.x, crop.y, crop.width, crop.height, outputSize_.width, outputSize_.height);
  // What counts is the crop left after pre-processing. One of 300 columns that was halved to 150
  // has to be scaled up to reach 216.
  resampler.SetResMode(crop.width < outputSize_.width, crop.height < outputSize_.height);
}

void CVisionResizeTq11::IRCopySetup(const CBuffer& image, const sMetaData& meta) {
  // This must be the size with which OutputBuffersGet checked the buffer, or the DMA could write
  // past its end.
  const sRectSize size = RawSize(meta);
  OutputSetup(*irUnit_, image, size, outputFormat_);
  PhasePixelsSetup(*irUnit_, meta);
  FiltersOff(*irUnit_);
  CVisionResDrvTq11& resampler = irUnit_->Pipe0Res();
  resampler.Enable(false);
  resampler.SetSrcSize(size.width, size.height);
  resampler.SetupRes(0, 0, size.width, size.height, size.width, size.height);
}

// Finishing a frame.

void CVisionResizeTq11::DmasDisable() {
  unit_->Pipe0ResOut().Enable(false);
  // The test is for the unit and not for WritesIRCopy, whose answer may have changed since the
  // frame was started.
  if (irUnit_) irUnit_->Pipe0ResOut().Enable(false);
}

void CVisionResizeTq11::ProcessCompleted() {
  DmasDisable();
  // The image is missing if the frame was skipped, or if StopDefer found that it was never
  // written.
  if (current_->image) OutputFrame(*current_);
  // A null current_ means that no frame is in the unit. The destructor relies on that.
  framePool_.Return(std::exchange(current_, nullptr));
}

void CVisionResizeTq11::OutputFrame(const sVisionResizeFrameDescr& frame) {
  CBuffer* const metaData = frame.buffers[ICVisionSlot::kMetaData];
  CBuffer* const hostMetaData = frame.buffers[ICVisionSlot::kHostMetaData];
  if (std::uint8_t* faces = HostMetaDataOf(hostMetaData).Bytes(kHostMetaFaces)) {
    const sVisionMmsResults mms = unit_->MMSReadBack();
    std::memcpy(faces + kMmsResultsOffset, mms.results, sizeof mms.results);
  }

  const sFrameExtraInfo info{.frameNumber = frame.info.frameNumber,
                             .width = static_cast<std::uint16_t>(frame.outputSize.width),
                             .height = static_cast<std::uint16_t>(frame.outputSize.height)};
  const auto send = [&](eOutput output, CBuffer* image, std::initializer_list<CBuffer*> buffers) {
    if (!image || !Output(output)) return;
    image->Invalidate();
    // If the post fails, the frame is lost on this output alone, and the other one is still
    // served.
    if (BuffersPost(output, buffers, info) != 0 && LogsWarnings()) FFW_WARNING("%s: Output pipe full", Name());
  };
  send(kOutputImage, frame.image, {frame.buffers[ICVisionSlot::kRaw], metaData, hostMetaData, frame.image});
  send(kOutputIR, frame.irImage, {frame.irImage, metaData, hostMetaData});
}

// Stopping.

// Capture has stopped before, so the frame is under way or will never come. Then its images hold nothing.
void CVisionResizeTq11::StopDefer() {
  // The stop command stays unanswered until StopAcknowledge runs at the end of the frame.
  CmdDeferringRequest();
  // This wait takes the signal away from SignalProcessor, which is why the event is posted below,
  // whether the DMA has finished or not.
  if (KS_waitt(dmaDone_, kLastFrameWait) != RC_GOOD) {
    if (LogsErrors()) FFW_ERROR("%s: frame=%d was not written", Name(), current_->info.frameNumber);
    current_->image.Reset();
    current_->irImage.Reset();
  }
  Post(kDmaDone);
}

void CVisionResizeTq11::StopAfterFrame() {
  // The order matters: when the stop is acknowledged, neither the current frame nor the queue
  // holds buffers any more.
  ProcessCompleted();
  QueueFlush();
  StopAcknowledge();
}

void CVisionResizeTq11::StopAcknowledge() {
  InterruptsMask();
  CmdAcknowledge();
}

// Returns the waiting frames without processing them. The one in current_ is not touched.
void CVisionResizeTq11::QueueFlush() {
  while (sVisionResizeFrameDescr* frame = frameQ_.Get()) framePool_.Return(frame);
}
