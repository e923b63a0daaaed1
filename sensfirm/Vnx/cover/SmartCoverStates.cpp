// The state machine of the flap. The magnet begins a change, and the radar or a time-out decides what came of it.

#include "sensfirm/Vnx/cover/SmartCover.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "SmartCover";

enum Condition : std::uint8_t { kAlways, kNear, kFar };  // of the flap, or as the radar sees it
enum Action : std::uint8_t { kSilent, kReportOpen, kReportClosed, kReportUnknown };

constexpr struct {
  SmartCover::State state;
  SmartCover::Event event;
  Condition condition;
  SmartCover::State next;
  Action action;
} kTransitions[] = {
    {SmartCover::kOpen, SmartCover::kCoverChanged, kNear, SmartCover::kWaitForClose, kSilent},
    {SmartCover::kWaitForClose, SmartCover::kTimedOut, kAlways, SmartCover::kOpen, kSilent},
    {SmartCover::kWaitForClose, SmartCover::kRadarUpdated, kNear, SmartCover::kClosed, kReportClosed},
    {SmartCover::kWaitForClose, SmartCover::kCoverChanged, kFar, SmartCover::kOpen, kSilent},
    {SmartCover::kClosed, SmartCover::kCoverChanged, kFar, SmartCover::kWaitForOpen, kReportUnknown},
    {SmartCover::kWaitForOpen, SmartCover::kTimedOut, kAlways, SmartCover::kClosedUnknown, kSilent},
    {SmartCover::kWaitForOpen, SmartCover::kRadarUpdated, kFar, SmartCover::kOpen, kReportOpen},
    {SmartCover::kWaitForOpen, SmartCover::kCoverChanged, kNear, SmartCover::kClosed, kReportClosed},
    {SmartCover::kClosedUnknown, SmartCover::kCoverChanged, kNear, SmartCover::kWaitUnknown, kSilent},
    {SmartCover::kWaitUnknown, SmartCover::kTimedOut, kAlways, SmartCover::kClosed, kReportClosed},
    {SmartCover::kWaitUnknown, SmartCover::kCoverChanged, kFar, SmartCover::kWaitForOpen, kSilent},
};

constexpr const char* kNames[] = {
    "Detached", "Open", "Wait for Close", "Closed", "Wait for Open (Unknown)", "Closed (Unknown)", "Wait (Unknown)"};

}  // namespace

void SmartCover::onEvent(Time time, Event event) {
  const State before = state_;
  const Condition level = (event == kCoverChanged ? isCoverNear_ : isRadarNear_) ? kNear : kFar;
  for (const auto& each : kTransitions) {
    if (each.state != state_ || each.event != event) continue;
    if (each.condition != kAlways && each.condition != level) continue;
    setState(each.next);
    if (each.action != kSilent) reportCover(coverChange_, each.action != kReportOpen, each.action == kReportUnknown);
    break;
  }
  profile(kStateMachine, before, state_, event);
  if (isVerbose_)
    Vnx_log(1, kSource, __LINE__, "New state:%s ts:%llu cover:0x%x tarvek:0x%x, event:%u", kNames[state_], time,
            isCoverNear_, isRadarNear_, event);
}

void SmartCover::setState(State state) {
  state_ = state;
  subscribeRadar(state == kWaitForClose || state == kWaitForOpen || state == kWaitUnknown);
}

void SmartCover::subscribeRadar(bool on) {
  if (hold_) return;
  radarTimeoutTimer_.cancel();  // an earlier wait may have ended unserved
  if (on && radarTimeout_) radarTimeoutTimer_.start(radarTimeout_, 0);

  const ProximitySubscription request{ProximitySubscription::kState, record(), on};
  const VnxStatus status = radar_
                               ? Vnx_service_command(radar_, ProximitySubscription::kCommand, &request, sizeof request)
                               : VNX_ST_NOT_READY;
  if (status != VNX_ST_OK) Vnx_log_failure(kSource, __LINE__, status);
  profile(kRadarSubscribed, on, status);
  if (isVerbose_)
    Vnx_log(1, kSource, __LINE__, "%s tarvek success:%s", on ? "Subscribe to" : "Unsubscribe from",
            status == VNX_ST_OK ? "YES" : "NO");
}
