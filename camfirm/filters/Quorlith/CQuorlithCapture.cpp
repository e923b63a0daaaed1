// A request for stills: which frames of a history it means, and in how many passes they are processed.

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";

enum eMultiPassState { kIdle, kBetweenPasses, kOutput };
enum eMultiPassEvent { kBegin, kNextPass, kWait, kDone };

void UpdateCaptureMode(ChQuorlithDescr& channel) {
  const eQuorlithCaptureMode mode = channel.requestedCaptureMode;
  if (std::exchange(channel.captureMode, mode) == mode) return;
  if (mode <= QUORLITH_CAPTURE_SINGLE_PASS) channel.passes = mode == QUORLITH_CAPTURE_TWO_PASS ? 2 : 1;
}

bool IsIn(const ChQuorlithDescr& channel, eMultiPassState state) {
  return (channel.multiPass ? CFSM::instance->Get(channel.multiPass) : kIdle) == state;
}

}  // namespace

constinit const sCFSMElem CQuorlith::multiPassChFSMDefinition[] = {
    sCFSMElem::Header(),
    sCFSMElem::State(kIdle, FSMChMultiPassInit),
    sCFSMElem::Transition(kBegin, kOutput),
    sCFSMElem::State(kBetweenPasses),
    sCFSMElem::Transition(kNextPass, kOutput),
    sCFSMElem::State(kOutput, FSMChMultiPassOutput),
    sCFSMElem::Transition(kNextPass, kOutput),
    sCFSMElem::Transition(kWait, kBetweenPasses),
    sCFSMElem::Transition(kDone, kIdle),
    sCFSMElem::End(),
};

int CQuorlith::FSMChMultiPassInit(void* context, int) {
  auto& channel = *static_cast<ChQuorlithDescr*>(context);
  UpdateCaptureMode(channel);
  channel.pass = 0;
  channel.abort = false;
  channel.owner->ReleaseOneFrame(std::exchange(channel.frameInOutput, nullptr));
  return 0;
}

int CQuorlith::FSMChMultiPassOutput(void* context, int) {
  auto& channel = *static_cast<ChQuorlithDescr*>(context);
  const bool twoPass = channel.captureMode == QUORLITH_CAPTURE_TWO_PASS;
  sMultiPassProcessing passes = {.count = channel.passes,
                                 .index = channel.pass,
                                 .neutralInput = twoPass && channel.pass == 0,
                                 .mode = twoPass ? MULTI_PASS_RAW_FIRST : MULTI_PASS_NONE};
  channel.owner->StillOutput(channel, *channel.frameInOutput, passes, CISP_CAPTURE_FRAME_MAIN, channel);
  channel.continueInEffect = channel.continueBetweenPasses;
  const bool waits =
      channel.continueInEffect && !channel.abort && !quorlith::IsOfBracket(channel.frameInOutput->Meta());
  CFSM::instance->PostCallback(channel.multiPass,
                               ++channel.pass >= channel.passes ? kDone
                               : waits                          ? kWait
                                                                : kNextPass,
                               nullptr);
  return 0;
}

void CQuorlith::MultiPassAbort(ChQuorlithDescr& channel) {
  if (!IsIn(channel, kBetweenPasses)) return;
  channel.abort = true;
  CFSM::instance->PostCallback(channel.multiPass, kNextPass, nullptr);
}

void CQuorlith::CmdCaptureConfig(ChQuorlithDescr& channel, eQuorlithCaptureMode mode) {
  channel.requestedCaptureMode = mode;
  if (IsIn(channel, kIdle)) UpdateCaptureMode(channel);
}

void CQuorlith::CaptureParamsTake(ChQuorlithDescr& channel, const sQuorlithSnapShot& request) {
  channel.retainQueue = request.retain != 0;
  channel.captureTag = request.captureTag;
  channel.selection = request.selection;
}

void CQuorlith::ResetCaptureParams(ChQuorlithDescr& channel) {
  channel.referenceLtm.Reset();
  channel.referenceMetaData.Reset();
  channel.captureTag = 0;
  channel.retainQueue = false;
  channel.outputCount = 0;
}

int CQuorlith::CmdSnapShot(ChQuorlithDescr& channel, const sQuorlithSnapShot& request) {
  CaptureParamsTake(channel, request);
  if (!IsIn(channel, kIdle)) {
    if (LogsErrors()) FFW_ERROR("Previous capture in progress. Discard capture request!\n");
    return QuorlithCmd::kRefused;
  }
  const int status = RequestServe(channel, request);
  if (!(request.captureTag & sQuorlithSnapShot::kKeepParams)) ResetCaptureParams(channel);
  return status;
}

int CQuorlith::RequestServe(ChQuorlithDescr& channel, const sQuorlithSnapShot& request) {
  if (request.requestForm != 0) return RequestListServe(channel, request);
  const int index = PickQuorlithFrame(channel, request.timestamp);
  if (index < 0) return QuorlithCmd::kRefused;
  const int frames = request.numOfReqFrames;
  FramesProcess(channel, {.last = index,
                          .count = frames != 0 && request.numOfReqFrames <= framePoolSize_ ? frames : 1,
                          .reference = std::max(index - frames + 1, 0),
                          .bracketingMode = request.bracketingMode,
                          .type = CISP_CAPTURE_FRAME_MAIN});
  return 0;
}

// The indices count the history as it was before the request, so they allow for the frames that have left it since.
int CQuorlith::RequestListServe(ChQuorlithDescr& channel, const sQuorlithSnapShot& request) {
  const std::span indices(request.frameIndex, std::min<std::size_t>(request.numOfReqFrames, request.kFramesMax));
  const int initialLength = channel.history.Count();
  int reference = 0, status = 0;
  for (const int index : indices) reference = std::min(reference, index);

  channel.outputCount = 0;
  for (std::size_t i = 0; i < indices.size(); ++i) {
    const bool wantedAgain = i + 1 < indices.size() && indices[i + 1] == indices[i];
    channel.retainQueue = request.retain || wantedAgain;
    channel.requestedIndex = indices[i];
    const int length = channel.history.Count();
    int index = indices[i] == 0 ? 0 : indices[i] - (initialLength - length);
    if (index < 0 || index >= length) {
      if (LogsWarnings())
        FFW_WARNING("request index %d is not available in the queue, Qsize is %zu\n", indices[i], std::size_t(length));
      if (length == 0) {
        status = QuorlithCmd::kRefused;
        continue;
      }
      index = length - 1;
      if (LogsWarnings()) FFW_WARNING("send latest frame in the queue, index %zu", std::size_t(index));
    }
    FramesProcess(channel, {index, 1, reference, request.bracketingMode, request.frameType[i]});
  }
  channel.requestedIndex = ChQuorlithDescr::kNoRequestedIndex;
  return status;
}

int CQuorlith::PickQuorlithFrame(const ChQuorlithDescr& channel, std::uint64_t time) const {
  const int last = static_cast<int>(channel.history.Count()) - 1;
  if (last < 0) return -1;
  const auto timeOf = [&](int index) { return channel.history.Peek(index)->Meta().timestamp; };
  switch (channel.selection) {
    case QUORLITH_SELECT_OLDEST:
      return 0;
    case QUORLITH_SELECT_LATEST:
      return last;
    case QUORLITH_SELECT_BY_PTS:
      for (int index = 0; index <= last; ++index)
        if (timeOf(index) >= time)
          return index > 0 && time - timeOf(index - 1) < timeOf(index) - time ? index - 1 : index;
      return last;
  }
  if (LogsErrors()) FFW_ERROR("%s: frame selection type is not supported, %d", Name(), channel.selection);
  return -1;
}

void CQuorlith::FramesProcess(ChQuorlithDescr& channel, const FrameRun& run) {
  const bool retain = channel.retainQueue;
  const int first = std::max(run.last - run.count + 1, 0);
  for (int index = retain ? first : 0; index < first + run.count; ++index) {
    sFrameDescriptor* frame = retain ? channel.history.Peek(index) : channel.history.Get();
    if (!frame) return;
    if (index < first) {
      FrameSkipped(channel);
    } else {
      sMetaData& meta = frame->Meta();
      meta.ae.bktMode = static_cast<std::uint8_t>(run.bracketingMode);
      meta.captureFrameType = meta.sifrFrameType = run.type;
      meta.takesReference = run.bracketingMode != sQuorlithSnapShot::kNoBracketing;
      if (meta.takesReference && index == run.reference) {
        channel.referenceLtm = frame->ltm;
        channel.referenceMetaData = frame->metaData;
      }
      FrameSelected(channel, *frame, run.type);
    }
    if (!retain) ReleaseOneFrame(frame);
  }
}

void CQuorlith::FrameSelected(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type) {
  LoneStillOutput(channel, frame, type);
}

void CQuorlith::LoneStillOutput(ChQuorlithDescr& channel, sFrameDescriptor& frame, eCIspCaptureFrameType type) {
  channel.channelsInSync = 1;
  CaptureProcess(channel, frame, type, channel);
}
