// General-process sessions, in which the host hands frames of its own to algorithm control or to strip processing.

#include <algorithm>

#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Quorlith/HostFrame.h"
#include "camfirm/filters/Quorlith/QuorlithChannel.h"
#include "camfirm/filters/Quorlith/QuorlithCommands.h"

using quorlith::At;

namespace {

constexpr char kLogSource[] = "filters/Quorlith/CQuorlith";

// Returns the first free place for an output of the request, or null if the frame has none for it.
sGeneralProcessOutput* PlaceFor(sGeneralProcessBuffers& buffers, std::uint16_t format, bool anyIsImage) {
  using enum sGeneralProcessBuffers::eOutput;
  constexpr std::uint16_t kImageFormats[] = {0, 1, 18, 25};
  constexpr std::uint16_t kRawFormat = 3, kStatisticsFormat = 13, kAuxiliaryFormat = 16;
  const auto free = [&](std::uint32_t index) {
    return buffers.outputs[index].buffer ? nullptr : &buffers.outputs[index];
  };
  if (anyIsImage || std::ranges::count(kImageFormats, format)) return free(kImage0) ? free(kImage0) : free(kImage1);
  if (format == kRawFormat) return free(kRaw);
  if (format == kStatisticsFormat) return free(kStatistics);
  return format == kAuxiliaryFormat ? free(kAuxiliary) : nullptr;
}

std::span<sGeneralProcessOutput> OutputsOf(sGeneralProcessDescr& request) {
  return {request.outputs, std::min(request.outputCount, sGeneralProcessDescr::kOutputsMax)};
}

}  // namespace

void CQuorlith::CmdSessionStart(const CChannelCmd& command) {
  Session* session = std::ranges::find(sessions_, false, &Session::active);
  if (session == std::end(sessions_)) {
    if (LogsErrors()) FFW_ERROR("%s: Maximum general process sessions reached!\n", Name());
    return;
  }
  auto start = command.Get<QuorlithCmd::SessionStart>();
  *session = {start.type, true};
  start.session = session - sessions_;
  start.status = 0;
  command.Reply(start);
}

void CQuorlith::CmdSessionStop(const CChannelCmd& command) {
  auto stop = command.Get<QuorlithCmd::SessionStop>();
  if (Session* session = SessionOf(stop.session)) {
    session->active = false;
    stop.status = 0;
  }
  stop.active = std::ranges::count(sessions_, true, &Session::active);
  command.Reply(stop);
}

CQuorlith::Session* CQuorlith::SessionOf(std::uint16_t number) {
  if (number < kSessions) return &sessions_[number];
  if (LogsErrors()) FFW_ERROR("%s: Invalid session ID!\n", Name());
  return nullptr;
}

void CQuorlith::GeneralProcessing(ChQuorlithDescr& channel, Buffers buffers) {
  auto* request = BufferRecord<sGeneralProcessDescr>(At(buffers, GeneralProcessSlot::kDescriptor));
  if (!request) return;
  if (const Session* session = SessionOf(request->session); session && session->active)
    HostFrameSend(channel, session->type, *request, buffers);
  else if (session && LogsErrors())
    FFW_ERROR("%s: Session not started!\n", Name());
  // Outputs that did not move into the frame go back to the host unwritten.
  request->Release();
}

void CQuorlith::HostFrameSend(ChQuorlithDescr& channel, eGeneralProcessingType type, sGeneralProcessDescr& request,
                              Buffers buffers) {
  for (ChQuorlithDescr* each : channels_)
    if (!each->cached) CacheSetting(*each, 0);

  CBuffer* parameters = At(buffers, GeneralProcessSlot::kParameters);
  quorlith::HostFrame frame;
  if (!frame.Parse(parameters)) {
    if (LogsErrors()) FFW_ERROR("%s: Invalid general process parameters!\n", Name());
    return;
  }
  CBufferPool* pool = PoolOf(channel, CQUORLITH_POOL_META);
  const CBufferRef metaData = CBufferRef::Adopt(pool ? pool->Get(0) : nullptr);
  auto* meta = BufferRecord<sMetaData>(metaData);
  if (!meta) {
    if (LogsErrors()) FFW_ERROR("%s: Meta data buffer unavailable!\n", Name());
    return;
  }
  quorlith::GenerateMetaData(*this, channel.channel, frame, request, *meta);

  sGeneralProcessBuffers& carried = meta->generalProcess;
  parameters->Retain();
  carried.parameters = meta->recordedDpcBuffer = parameters;
  for (sGeneralProcessOutput& output : OutputsOf(request))
    if (sGeneralProcessOutput* place = PlaceFor(carried, output.format, type == GENERAL_PROCESSING_STRIP_DUAL))
      *place = std::exchange(output, {});

  const sFrameExtraInfo info = {.frameNumber = frame.processing ? frame.processing->FrameNumber() : 0,
                                .width = request.width,
                                .height = request.height,
                                .bank = channel.bank,
                                .kind = sFrameExtraInfo::kKindHostSettings};
  if (!HostFramePost(channel, type, buffers, metaData, info)) carried.Release();
}

// Returns true when a receiver has taken the frame, and with it the buffers inside its record.
bool CQuorlith::HostFramePost(const ChQuorlithDescr& channel, eGeneralProcessingType type, Buffers buffers,
                              CBuffer* metaData, const sFrameExtraInfo& info) {
  const std::uint64_t output =
      OutputOf(channel, type == GENERAL_PROCESSING_FULL ? CQUORLITH_OUTPUT_FRAME : CQUORLITH_OUTPUT_BES_STRIP_PROCESS);
  if (!Output(output)) return false;
  const sGeneralProcessBuffers& carried = BufferRecord<sMetaData>(metaData)->generalProcess;
  CBuffer* image = At(buffers, GeneralProcessSlot::kImage);
  CBuffer* results = At(buffers, GeneralProcessSlot::kOutputMetaData);
  CBuffer* first = carried.outputs[sGeneralProcessBuffers::kImage0].buffer;
  CBuffer* second = carried.outputs[sGeneralProcessBuffers::kImage1].buffer;
  switch (type) {
    case GENERAL_PROCESSING_FULL:
      return BuffersPost(output, {image, metaData, results, {}, {}, {}, {}, {}, {}, {}}, info) == 0;
    case GENERAL_PROCESSING_STRIP:
      return BuffersPost(output, {image, first, carried.parameters, metaData, results}, info, kForEver) == 0;
    case GENERAL_PROCESSING_STRIP_DUAL:
      return BuffersPost(output, {image, first, second, carried.parameters, metaData, results}, info) == 0;
  }
  return false;
}

void CQuorlith::CacheSetting(ChQuorlithDescr& channel, std::uint32_t frameNumber) {
  channel.cached = {channel.latest, frameNumber};
}

void CQuorlith::ClearCachedSetting(ChQuorlithDescr& channel) {
  channel.latest = {};
  channel.cached.reset();
}
