/*
 * Turns pin edges, radar updates and a timeout into events for onEvent, and posts cover and attach
 * reports to the host. start registers the sources and ready enables those that are needed at
 * once. A pin handler takes the time, reads the level and records both; attach and cover changes
 * then drive the state machine or, with attachOnly_, are reported as they are. state_ and the last
 * reports tie the handlers together.
 */
#include "sensfirm/Vnx/cover/SmartCover.h"

#include <utility>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/profile/SmartCoverProfiler.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/service/Vnx_wake_hint.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

VnxService* Services::smartCover() {
  static SmartCover service;
  return &service;
}

namespace {

constexpr char kSource[] = "SmartCover";

enum Pin : std::uint16_t { kAttachPin = 30, kCoverPin = 34, kCasePin = 49 };

constexpr std::uint16_t kClosedBit = 0x100;  // of the cover's report
constexpr std::uint16_t kUnknownBit = 0x200;
constexpr std::uint32_t kReportFlags = 21 << 16 | VNX_FLAG_WAKE;

SmartCover::Time timeOf(const GpioRunLoopEventSource& sensor) {
  // A handler can be signalled with no edge seen yet, as ready does; the current time then stands
  // in.
  return sensor.lastEdge ? sensor.lastEdge : Vnx_get_current_timestamp();
}

}  // namespace

VnxStatus SmartCover::start(RunLoop* runLoop) {
  constexpr std::uint32_t kBothEdges = MVK_GPIO_KEEP_PULL | MVK_GPIO_BOTH_EDGES;
  const struct {
    GpioRunLoopEventSource* source;
    Pin pin;
    RunLoopEventSource::Action action;
  } kSensors[] = {
      {&attachSensor_, kAttachPin, methodAction<&SmartCover::attachSensorChanged>},
      {&coverSensor_, kCoverPin, methodAction<&SmartCover::coverSensorChanged>},
      {&caseSensor_, kCasePin, methodAction<&SmartCover::caseSensorChanged>},
  };
  for (const auto& sensor : kSensors) {
    sensor.source->init(sensor.action, this);
    sensor.source->setPin(sensor.pin);
    sensor.source->triggerMode = kBothEdges;
    runLoop->addEventSource(sensor.source);
  }
  radarUpdate_.init(methodAction<&SmartCover::radarUpdated>, this);
  simulation_.init(methodAction<&SmartCover::simulateNext>, this);
  radarTimeoutTimer_.init(methodAction<&SmartCover::radarTimedOut>, this);
  for (RunLoopEventSource* source :
       std::initializer_list<RunLoopEventSource*>{&radarUpdate_, &simulation_, &radarTimeoutTimer_})
    runLoop->addEventSource(source);
  return VNX_ST_OK;
}

void SmartCover::ready(RunLoop*) {
  // The cover's pin stays off here; attachChanged enables it once a cover is attached.
  attachSensor_.enable();
  caseSensor_.enable();
  radarUpdate_.enable();
  if (!Vnx_service_find_by_name("prox", &radar_))
    Vnx_log(3, kSource, __LINE__, "Warning: Tarvek service was not found.");
  // Edges tell of changes alone, so the handlers are signalled once to pick up a cover or case
  // that was there at the start.
  attachSensor_.signal();
  caseSensor_.signal();
  Vnx_log(1, kSource, __LINE__, "SmartCover service ready!");
}

void SmartCover::profile(Step step, std::uint32_t first, std::uint32_t second, std::uint32_t third) {
  constexpr std::uint32_t kGroup = 0;
  SmartCoverProfiler::logSnapshotEvent(kGroup, step, first, second, third);
}

bool SmartCover::readPin(const GpioRunLoopEventSource& sensor) const {
  std::uint8_t level = 0;
  MVK_dev_call(MVK_gpio, MVK_GPIO_GET_LEVEL, sensor.pin, &level);
  return level;
}

void SmartCover::attachSensorChanged() {
  const Time time = timeOf(attachSensor_);
  isAttached_ = readPin(attachSensor_);
  if (isVerbose_) Vnx_log(1, kSource, __LINE__, "Attach HES:0x%x ts:%llu", isAttached_, time);
  profile(kAttachSensed, isAttached_, attachOnly_);
  note(kAttachMoment, isAttached_, time);
  // state_ keeps its old value here; setProperty makes up for it when attachOnly_ is switched off.
  if (attachOnly_) return reportAttach(time, isAttached_);
  attachChanged(time);
}

void SmartCover::attachChanged(Time time) {
  if (isAttached_) {
    // While hold_ is set, the last known level is kept instead of the pin's.
    if (!hold_) isCoverNear_ = readPin(coverSensor_);
    coverChange_ = timeOf(coverSensor_);
    state_ = kOpen;
    onEvent(time, kCoverChanged);  // the flap may be closed already
    coverSensor_.enable();
  } else {
    coverSensor_.disable();
    subscribeRadar(false);
    // States 3 to 6 get an open report before the detached one, so that the host isn't left with a
    // closed or unknown cover. kOpen and kWaitForClose get none, which rests on the order of
    // State.
    if (state_ >= kClosed) reportCover(time, /*closed=*/false, /*unknown=*/false);
    state_ = kDetached;
  }
  reportAttach(time, isAttached_);
}

void SmartCover::coverSensorChanged() {
  const Time time = timeOf(coverSensor_);
  isCoverNear_ = readPin(coverSensor_);
  if (isVerbose_) Vnx_log(1, kSource, __LINE__, "Cover HES:0x%x ts:%llu", isCoverNear_, time);
  profile(kCoverSensed, isCoverNear_, attachOnly_);
  note(kCoverMoment, isCoverNear_, time);
  coverChange_ = time;
  if (!attachOnly_) return onEvent(time, kCoverChanged);
  reportCover(time, isCoverNear_, /*unknown=*/false);
  if (state_ != kDetached) setState(isCoverNear_ ? kClosed : kOpen);  // goes on from what the host knows
}

void SmartCover::caseSensorChanged() {
  const Time time = timeOf(caseSensor_);
  isCaseNear_ = readPin(caseSensor_);
  if (isVerbose_) Vnx_log(1, kSource, __LINE__, "Case HES:0x%x ts:%llu", isCaseNear_, time);
  profile(kCaseSensed, isCaseNear_, true);
  note(kCaseMoment, isCaseNear_, time);
  // The case shares the attach report, so the host can't tell from it which of the two sensors
  // spoke.
  reportAttach(time, isCaseNear_);
}

void SmartCover::radarUpdated() {
  RadarEvent event;
  {
    // sendData writes radarEvent_ from another thread, so it is copied under the lock, which is
    // released before onEvent runs. Of several updates that arrive before this runs, the last one
    // counts.
    const ScopedLock guard(&lock_);
    event = radarEvent_;
  }
  isRadarNear_ = (event.flags & ProximityState::kNear) != 0;
  profile(kRadarSensed, event.flags);
  note(kRadarMoment, isRadarNear_, event.time);
  onEvent(event.time, kRadarUpdated);
}

void SmartCover::radarTimedOut() {
  const Time now = Vnx_get_current_timestamp();
  if (isVerbose_) Vnx_log(1, kSource, __LINE__, "Tarvek timeout ts:%llu", now);
  profile(kRadarTimedOut);
  // A timeout has one slot rather than a pair, so the time is stored without note.
  times_[kTimeoutMoment] = now;
  onEvent(now, kTimedOut);
}

void SmartCover::reportCover(Time time, bool closed, bool unknown) {
  // The low byte keeps the report's number: closed gives 0x0180, unknown 0x0280, both 0x0380 and
  // neither 0x0080.
  coverReport_ =
      static_cast<std::uint16_t>((coverReport_ & 0xff) | (closed ? kClosedBit : 0) | (unknown ? kUnknownBit : 0));
  profile(kCoverReported, closed, unknown);
  if (!closed) Vnx_post_wake_hint();
  times_[closed ? kClosedReportMoment : kOpenReportMoment] = Vnx_get_current_timestamp();
  if (isVerbose_)
    Vnx_log(1, kSource, __LINE__, "Cover report state:0x%x unknown:0x%x options:0x%x ts:%llu", closed, unknown,
            kReportFlags, time);
  Vnx_service_post_wake_hint(record(), kReportFlags, time, &coverReport_, sizeof coverReport_);
}

void SmartCover::reportAttach(Time time, bool attached) {
  profile(kAttachReported, attached);
  // Attached gives 0x0101 and detached 0x0001.
  attachReport_ = static_cast<std::uint16_t>((attachReport_ & 0xff) | attached << 8);
  if (isVerbose_)
    Vnx_log(1, kSource, __LINE__, "Attach report state:0x%x options:0x%x ts:%llu", attached, kReportFlags, time);
  Vnx_service_post_wake_hint(record(), kReportFlags, time, &attachReport_, sizeof attachReport_);
}
