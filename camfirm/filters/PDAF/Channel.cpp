/*
 * Turns the image planes of one camera channel into focus results. process() picks a region and a
 * chunk of its tiles, takes a task from the pool and passes it to Run(); the task ends there or
 * later through handleSignal(), and either way Finish() hands its update on before giving the task
 * back. processDone() merges the update into the scene and lets the controller compute the output
 * that getOutput() returns in thousandths. Focus maps take the same route through a slot of their
 * own. Frames are worked on only after configure() has succeeded, and each slot holds at most one
 * task.
 */
#include "camfirm/filters/PDAF/Channel.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/PDAF/Rects.h"

namespace PDAF {
namespace {

using PixelEngine::Task;
using PixelEngine::TaskPool;

// After three updates in a row without data, process() asks for correlation. noDataCount_ stops at
// this value, and one update with data sets it back to 0.
constexpr int kNoDataBeforeCorrelation = 3;

}  // namespace

// A request that is neither photo nor video leaves the current intent in force.
Intent IntentOf(const sCIspCmdVorteChAFFocusNow& request, Intent current) {
  return request.type == request.kPhoto ? PHOTO : request.IsVideo() ? VIDEO : current;
}

Channel::Channel(std::size_t channelIndex, ROIManager& rois)
    : index(channelIndex), rois_(rois), focusMapSupported_(ThisBoard().hasFocusMap) {
  reset();
}

void Channel::reset() {
  // A task that cannot be aborted at once stays in its slot. With enabled_ cleared below, its late
  // result no longer reaches the scene or the controller.
  abortTasks();
  enabled_ = hint_ = flashFocusLatch_ = focusMapActive_ = settings.ignoreUpdates = false;
  sensor_ = {};
  requestedArea_ = {};
  lastShiftMapTime_ = 0;
  duty_ = {};
  intent = PHOTO;
  scene.clear();
  output_ = {};
  lastRequest_ = {};
  lastRequest_.contrastMethod = kHostOneShot;
  lastRequest_.speedHint = PDAFCommandFocusNow().lensMotionSpeedHint;
  lastRequest_.requestId = PDAFCommandFocusNow::kDefaultTag;
  // Version 0 marks the record as empty without wiping it.
  debug_.version = 0;
  focusMap_.Clear();
  focusMapCursor_ = -1;
}

bool Channel::configure(const Sensor& sensor, PDAFCommand* defaults) {
  constexpr std::uint8_t kNoType = 255;
  // A channel that is already running refuses an incomplete sensor and keeps its old one. One that
  // is not running stores what it was given, but still reports failure and stays disabled.
  if (!sensor.descr || !sensor.unit) {
    if (logMask_ & kLogFlow) CLogger::Print("PDAF:CH%zu %-10s Not found!\n", index, "SENSOR");
    if (enabled_) return false;
  }
  intent = sensor.photoConfig ? PHOTO : VIDEO;
  sensor_ = sensor;
  if (!sensor.descr || !sensor.unit) return false;
  if (logMask_ & kLogFlow) {
    sensor.descr->log(index);
    sensor.unit->log(index);
  }
  rois_.categoryMask = ROIManager::kAllButSaliency;
  rois_.intent = intent;
  enabled_ = true;
  lastShiftMapTime_ = 0;

  // The same command starts the controller and goes back through defaults, so the caller learns
  // what the channel begins with.
  PDAFCommand command;
  command.valid = 1;
  command.focusNow.focusMethods[1] = intent == PHOTO ? CBAF_ONESHOT : CBAF_PEAKTRACKING;
  lastRequest_.usePhaseDetection = true;
  controller.reset();
  controller.focusNow(0, command.focusNow);
  output_ = {};
  output_.status = Status::kNoData;
  output_.frame.channel = index;
  output_.focusRegion.type = kNoType;
  if (defaults) *defaults = command;
  return true;
}

// Returns true only when no slot holds a task any more. A task that does not abort immediately
// keeps its slot until handleSignal() sees it end.
bool Channel::abortTasks() {
  for (Task*& task : tasks_) {
    bool aborted = false;
    if (task) task->abort(aborted);
    if (aborted) task = nullptr;
  }
  return std::ranges::count(tasks_, nullptr) == kSlots;
}

// Returns true only for the call that changes the state. A repeated call still aborts tasks but
// leaves the scene alone.
bool Channel::suspend(bool clearScene) {
  abortTasks();
  if (std::exchange(suspended_, true)) return false;
  if (enabled_ && clearScene) scene.clear();
  return true;
}

void Channel::stop() {
  for (Task*& task : tasks_)
    if (task) std::exchange(task, nullptr)->kill();
}

// The intent, the request and the hint are recorded even while the channel is disabled; just the
// controller is left out. The hint waits for the next update that reaches the controller.
void Channel::focusNow(const sCIspCmdVorteChAFFocusNow& request) {
  intent = IntentOf(request, intent);
  lastRequest_ = request;
  hint_ = true;
  if (!enabled_) return;

  const FocusMethod contrast = request.contrastMethod == kHostOneShot        ? CBAF_ONESHOT
                               : request.contrastMethod == kHostPeakTracking ? CBAF_PEAKTRACKING
                                                                             : kMethodNone;
  PDAFCommandFocusNow command;
  command.commandTag = request.requestId;
  // The first method is the preferred one and the second its companion. A one-shot request with
  // phase detection gives {kMethodPdaf, CBAF_ONESHOT}, without it {CBAF_ONESHOT, kMethodNone}.
  command.focusMethods[0] = request.usePhaseDetection ? kMethodPdaf : contrast;
  command.focusMethods[1] = request.usePhaseDetection ? contrast : kMethodNone;
  command.lensMotionSpeedHint = request.speedHint;
  if (request.lockWhenDone) {
    command.focusingMode = LOCK_WHEN_DONE;
    command.timeLimit = request.timeout;
    command.minScanCoverage = 100;
  }
  controller.focusNow(MillisecondsNow(), command);
}

// The texts are indexed by the distance from kEmptyData, so they have to follow the order of the
// Outcome values, and outcomes before kEmptyData must not be passed in.
Channel::Outcome Channel::Skip(const FrameInfo& frame, Outcome reason) const {
  constexpr const char* kReasons[] = {"skip, empty dmas",
                                      "SUSPENDED",
                                      "BYPASSED",
                                      "DISABLED",
                                      "skip, other task in progress",
                                      "skip, no task available in pool",
                                      "skip, no region"};
  if (logMask_ & kLogFlow)
    CLogger::Print("PDAF:CH%d %-10s #%08lld (%s)\n", frame.channel, "DMARECV",
                   static_cast<long long>(frame.frameNumber), kReasons[reason - kEmptyData]);
  return reason;
}

Channel::Outcome Channel::process(const FrameInfo& frame, std::uint32_t kind, CBuffer* const* planes, TaskPool& pool) {
  const bool shiftMap = kind == PixelEngine::kShiftMap;
  const Rect& window = shiftMap ? frame.readoutWindow : frame.afe.dataWindow;
  const Rect& clip = shiftMap ? frame.readoutWindow : frame.afe.regionRect;
  const Slot slot = shiftMap ? kShiftMapSlot : kPixelSlot;
  if (kind >= PixelEngine::kInputKinds || IsEmpty(window)) return Skip(frame, kEmptyData);
  if (suspended_) return Skip(frame, kSuspended);
  if (!frame.afAllowed || !enabled_) {
    // While focusing is off, the positions follow the lens. The distance to the target is then 0,
    // so an old target cannot raise the workload when focusing resumes.
    output_.targetPos = output_.focusPos = output_.focusPosGoal = frame.focusPos;
    return Skip(frame, frame.afAllowed ? kDisabled : kBypassed);
  }
  // A frame that arrives while its slot is busy is dropped, not queued.
  if (tasks_[slot]) return Skip(frame, kBusy);

  if (const Rect& visible = rois_.visibleRect; logMask_ & kLogScene)
    CLogger::Print("PDAF:CH%zu VISIBLE    [ %4d x %4d @ (%+5d, %+5d) ]\n", index, visible.w, visible.h, visible.x,
                   visible.y);
  scene.setRegions(sensor_, intent, shiftMap ? 0 : frame.afe.verticalMode, clip, rois_, requestedArea_);
  if (focusMapActive_) requestedArea_ = clip;
  // The region is chosen before a task is taken, so that a frame without one has no task to give
  // back.
  Region* region = scene.getNextRegionToUpdate(window);
  if (!region) return Skip(frame, kNoRegion);
  Task* task = pool.getTask(index, frame.frameNumber);
  if (!task) return Skip(frame, kNoTask);

  const Rect whole = {0, 0, region->tiling.tiles.x, region->tiling.tiles.y};
  int workload = 0;
  bool correlation = false;
  if (!shiftMap) {
    const bool runsHere = !pool.getRPC(false) || pool.protocol == PixelEngine::LOCAL;
    const float delta = output_.focusPos == Output::kNoPosition ? 0 : std::abs(output_.focusPos - output_.targetPos);
    correlation = noDataCount_ >= kNoDataBeforeCorrelation;
    getPowerParams(Tuning().power[intent], frame, runsHere, delta, workload, correlation);
  }
  const Rect chunk = region->getNextChunk(Tuning().engine, workload);
  Update& update = *task->getUpdate();
  update.Begin(region->index, region->tiling, chunk, frame);
  UpdateSetup(sensor_, kind, region->type, correlation, PixelEngine::kKeepLarger, rois_.miniMap, update);
  if (chunk != whole) region->setGainErrorsOutsideRect(chunk, update.context.output.flare);
  return Run(slot, *task, kind, planes);
}

// The geometry of a replayed frame comes from the host, and may not fit its planes.
Channel::Outcome Channel::Run(Slot slot, Task& task, std::uint32_t kind, CBuffer* const* planes) {
  const Update& update = *task.getUpdate();
  for (int i = 0; i < PixelEngine::PlaneCount(kind); ++i) {
    if (planes[i]->size[0] >= PixelEngine::PlanePartOf(update.context, i).end) continue;
    Skip(update.header.frame, kEmptyData);
    task.reset();
    return kEmptyData;
  }
  // The slot is filled before the task starts, because Finish() takes the task from there if it
  // completes within this call.
  tasks_[slot] = &task;
  if (!task.process(kind, planes)) return kRunning;
  Finish(slot);
  return kFinished;
}

// The slot is emptied first, but the task is reset last: the update being processed lives inside
// the task.
void Channel::Finish(Slot slot) {
  Task& task = *std::exchange(tasks_[slot], nullptr);
  if (slot == kFocusMapSlot)
    processDoneFocusMap(*task.getUpdate());
  else
    processDone(*task.getUpdate());
  task.setState(Task::FINALIZED);
  task.reset();
}

// The first task that recognises the signal ends the search. The return value says that the signal
// was ours, while finished tells whether the work is complete; an aborted task leaves its slot
// without its update being processed.
bool Channel::handleSignal(SemaphoreId signal, bool& finished) {
  finished = false;
  for (const Slot slot : {kPixelSlot, kShiftMapSlot, kFocusMapSlot}) {
    bool aborted = false;
    if (!tasks_[slot] || !tasks_[slot]->handleSignal(signal, finished, aborted)) continue;
    if (finished) Finish(slot);
    if (aborted) tasks_[slot] = nullptr;
    return true;
  }
  return false;
}

// The farther the lens is from its target, the more work an update may do. The level stays up until the lens is there.
void Channel::getPowerParams(const FocusTuning::Power& power, const FrameInfo& frame, bool force, float delta,
                             int& workload, bool& correlation) {
  constexpr int kModestLevel = 1, kLowLightLevel = -1;
  if (power.enabled) {
    const int last = power.levelCount - 1;
    // Finds the first level whose maxDelta covers the distance; the last level takes whatever is
    // left. With limits of 10, 40 and 100, a distance of 25 gives level 1.
    int level = 0;
    while (level < last && delta > power.levels[level].maxDelta) ++level;
    // Holds on to a higher earlier level: after level 2, a distance that asks for 1 stays at 2,
    // and only one that asks for 0 lets it drop.
    if (level > 0) level = Clamp(powerLevel_, level, last);
    powerLevel_ = power.dutyLimit < AverageDuty() ? kModestLevel : level;
    // A limit of 0 switches its test off. Low light replaces levels 0 and 1 but not a higher one,
    // so a lens far from its target keeps its larger allowance.
    const bool dark = (power.gainLimit != 0 && frame.NoiseGain() >= power.gainLimit) ||
                      (power.brightnessLimit != 0 && frame.brightness <= power.brightnessLimit);
    if (dark && powerLevel_ <= kModestLevel) powerLevel_ = kLowLightLevel;
    const FocusTuning::Power::Level& chosen =
        powerLevel_ == kLowLightLevel ? power.lowLight : power.levels[powerLevel_];
    workload = chosen.workload;
    correlation |= chosen.correlation;
  }
  // The order sets the priority: running here cuts the workload to 1, yet a setting of 1 or more
  // overrides even that. A negative correlation setting leaves the choice made above.
  if (force) workload = 1;
  if (settings.maxWorkload >= 1) workload = settings.maxWorkload;
  if (settings.correlation >= 0) correlation = settings.correlation;
}

// Keeps a running sum by replacing the oldest sample. Loads are stored in eighths, rounded up, so
// 20 becomes 3; a load of 0 is not recorded and does not pull the average down.
void Channel::DutyAdd(int load) {
  if (load == 0) return;
  std::uint8_t& oldest = duty_.samples[duty_.next++];
  duty_.sum -= oldest;
  duty_.sum += oldest = Saturate<std::uint8_t>((load + 7) / 8);
}

// A shift map comes ready-made, so it costs nothing; while shift maps arrive, they alone drive the controller.
void Channel::processDone(const Update& update) {
  const FrameInfo& frame = update.header.frame;
  const std::uint64_t now = MillisecondsNow();
  const int tiles = update.header.ChunkTiles();
  const bool shiftMap = update.context.inputKind == PixelEngine::kShiftMap, correlated = update.context.correlation.on;
  // Correlation counts double: 12 correlated tiles are a load of 24. The load is added before the
  // early return below, since a discarded update has cost its work too.
  DutyAdd(correlated ? 2 * tiles : shiftMap ? 0 : tiles);
  if (shiftMap) lastShiftMapTime_ = now;
  if (!enabled_ || (!shiftMap && frame.shiftMapAvailable && useShiftMap())) return;

  scene.update(Tuning(), intent, update, settings.weightMap >= 0, settings.ignoreUpdates);
  if (logMask_ & kLogScene) scene.info(index);
  // The exchange passes each hint to the controller once. The run replaces the whole output, so
  // the fields below have to be filled in after it.
  output_ = controller.run(Tuning(), std::exchange(hint_, false), intent, frame, scene.chains[Scene::kMain].defocus,
                           scene.chains[Scene::kCorrection].defocus, tiles, now);
  output_.workload = tiles;
  output_.tilesProcessed = !shiftMap;
  output_.correlated = correlated;
  output_.tilesSkipped = shiftMap;
  output_.duty = AverageDuty();
  output_.focusRegion = scene.focusRegion;
  if (output_.status != Status::kTracking && output_.status != Status::kLocked) {
    output_.focusRegion.index = -1;
    output_.DetailRectsClear();
  }
  noDataCount_ = output_.status == Status::kNoData ? std::min(noDataCount_ + 1, kNoDataBeforeCorrelation) : 0;
  if (settings.debugMask & 1)
    debug_.Save(State());
  else
    debug_.version = 0;
}

bool Channel::useShiftMap() const {
  constexpr std::uint64_t kLifeMs = 500;
  const std::uint64_t now = MillisecondsNow();
  // Zero means that no shift map has come yet, and the comparison with now keeps the unsigned
  // difference from wrapping. A map from 1000 ms still counts at 1499 ms, but not at 1500 ms.
  return lastShiftMapTime_ != 0 && lastShiftMapTime_ <= now && now - lastShiftMapTime_ < kLifeMs;
}

Output Channel::getOutput() const {
  Output output;
  if (enabled_ && !suspended_) {
    output = output_;
  } else {
    output.frame.channel = index;
    // A suspended channel still reports its focus region, though without the detail rectangles; a
    // disabled one reports defaults.
    if (enabled_) output.focusRegion = output_.focusRegion;
    output.DetailRectsClear();
  }
  // At least 1, so that a channel without a sensor does not divide by zero. On a sensor 4000 wide
  // that starts at 0, a rectangle at x 1000 with width 500 becomes 250 and 125.
  const int width = std::max(sensor_.width, 1), height = std::max(sensor_.height, 1);
  for (Rect& rect : output.focusRegion.rects)
    rect = {std::max((rect.x - sensor_.x) * 1000 / width, 0), std::max((rect.y - sensor_.y) * 1000 / height, 0),
            std::min(rect.w * 1000 / width, 1000), std::min(rect.h * 1000 / height, 1000)};
  output.focusRegion.index = -1;
  return output;
}

const Debug::Metadata* Channel::getDebug() const {
  return settings.debugMask & 1 && enabled_ && !suspended_ ? &debug_ : nullptr;
}

// The setting wins if it is not negative. Otherwise an active focus map asks for the mode it was
// tuned for, and processFocusMap() passes over frames until they arrive in that mode.
std::uint16_t Channel::VerticalMode() const {
  if (settings.verticalMode >= 0) return settings.verticalMode;
  return focusMapActive_ && sensor_.descr ? Tuning().focusMapVerticalMode : 0;
}

Channel::Outcome Channel::processFocusMap(const FrameInfo& frame, std::uint32_t kind, CBuffer* const* planes,
                                          TaskPool& pool) {
  const bool wanted = enabled_ && frame.focusMapRequest && Tuning().focusMapSize.x >= 1 &&
                      Tuning().focusMapSize.y >= 1 && !IsEmpty(frame.afe.dataWindow);
  if (wanted && !focusMapSupported_)
    CLogger::Error("WRN: ", "channel", 1076, "focus map enabled but not supported by this device\n");
  focusMapActive_ = wanted && focusMapSupported_;
  if (!focusMapActive_) focusMap_.Clear();
  if (!focusMapActive_ || tasks_[kFocusMapSlot] || frame.afe.verticalMode != Tuning().focusMapVerticalMode)
    return kFinished;

  const FocusTuning& tuning = Tuning();
  const Vector2& size = tuning.focusMapSize;
  // Centres the map on the sensor: a map 3000 wide on a sensor 4000 wide starts 500 in from its
  // left edge.
  const Rect area = {sensor_.x + (sensor_.width - size.x) / 2, sensor_.y + (sensor_.height - size.y) / 2, size.x,
                     size.y};
  Tiling tiling;
  if (GetTiling(sensor_, frame.afe.dataWindow, area, FocusMap::kTilesMax, tiling)) return kFinished;
  Task* task = pool.getTask(index, frame.frameNumber);
  if (!task) return kFinished;

  const auto chosen = [](int setting, int tuned) { return setting < 0 ? tuned : setting; };
  // A negative setting takes the tuned workload, and 0 is raised to 1.
  const int workload = settings.focusMapWorkload < 0 ? tuning.focusMapWorkload : std::max(settings.focusMapWorkload, 1);
  Update& update = *task->getUpdate();
  update.Begin(UpdateHeader::kFocusMap, tiling, GetNextChunk(tuning.engine, tiling.tiles, workload, focusMapCursor_),
               frame);
  FocusMapLog("FOCUSMAP-", update.header);
  UpdateSetup(sensor_, kind, DEFAULT, chosen(settings.focusMapCorrelation, tuning.focusMapCorrelation),
              chosen(settings.focusMapMergeMethod, tuning.focusMapMergeMethod), rois_.miniMap, update);
  return Run(kFocusMapSlot, *task, kind, planes);
}

void Channel::processDoneFocusMap(const Update& update) {
  // The map may have been switched off while the task ran; its result is then dropped and the
  // stored map cleared.
  if (!enabled_ || !focusMapActive_) return focusMap_.Clear();
  focusMap_.Store(sensor_, update);
  FocusMapLog("FOCUSMAP", update.header);
}

void Channel::FocusMapLog(const char* event, const UpdateHeader& update) const {
  if (!(logMask_ & kLogFocusMap)) return;
  // The names bind by position, so they depend on the order of the members in Tiling.
  const auto& [rect, tileSize, tiles] = update.tiling;
  const Rect &part = update.sensorRect, &chunk = update.chunk;
  CLogger::Print(
      "PDAF:CH%zu %-10s #%08lld [%04dx%04d @ (%04d, %04d) : %02dx%02d, %03dx%03d px] [SUB %04dx%04d @ (%04d, %04d) : "
      "%02dx%02d @ (%02d, %02d)]\n",
      index, event, static_cast<long long>(update.frame.frameNumber), rect.w, rect.h, rect.x, rect.y, tiles.x, tiles.y,
      tileSize.x, tileSize.y, part.w, part.h, part.x, part.y, chunk.w, chunk.h, chunk.x, chunk.y);
}

}  // namespace PDAF
