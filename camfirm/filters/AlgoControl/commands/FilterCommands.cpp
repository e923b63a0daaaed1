// Joins a channel to its flows, its engine and its tone mapper, and starts a frame that waits for the host's go.

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

using namespace algoctl;

int CAlgoControl::DownstreamInit(std::uint64_t channel, CFlowBase* videoFlow, CFlowBase* stillFlow,
                                 CIspEngineClientTq11* client) {
  return Execute(eAlgoControlCmd::DownstreamInit, channel,
                 [&](Channel& ch) { CmdDownstreamInit(ch, videoFlow, stillFlow, client); });
}

void CAlgoControl::CmdDownstreamInit(Channel& ch, CFlowBase* videoFlow, CFlowBase* stillFlow,
                                     CIspEngineClientTq11* client) {
  ch.ispEngineClient = client;
  ch.link[kVideo].flow = videoFlow;
  ch.link[kStill].flow = stillFlow;
  CreateHWDriver(ch);
  if (!client) return;
  TracePoint(KTRACE_EVENT_HWDriverCreated);
  ProcessingPipeInit(ch);
}

void CAlgoControl::ToneMapperSet(std::uint64_t channel, const CLTM* filter) {
  if (Channel* ch = ChannelAt(channel)) ch->toneMapper = filter;
}

// The go may overtake its frame, which can still be in its pipe or wait for an engine request.
int CAlgoControl::ReProcessingGo(std::uint64_t channel) {
  const int result = Execute(eAlgoControlCmd::ReProcessingGo, channel, [&](Channel& ch) {
    if (ch.State() == kStopped) return;
    ReplyDefer(eAlgoControlCmd::ReProcessingGo, ch);
    if (ch.State() == kWaitingForGo)
      ch.Post(kGoReceived);
    else
      ch.goPending = true;
  });
  if (result != 0) Execute(eAlgoControlCmd::ReProcessingGo, channel, [](Channel& ch) { ch.goPending = false; });
  return result;
}

int CAlgoControl::ReProcessingEnd(std::uint64_t channel) {
  bool waits = false;
  int result = 0;
  do {
    result =
        Execute(eAlgoControlCmd::ReProcessingGo, channel, [&](Channel& ch) { waits = ch.State() == kWaitingForGo; });
    if (waits && result == 0) result = ReProcessingGo(channel);
  } while (waits && result == 0);
  return result;
}
