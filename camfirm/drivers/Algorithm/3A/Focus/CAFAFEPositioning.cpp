// Moves to a position that is given: by the host, by the other camera or by phase detection.

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/bases/CPDAFResult.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/drivers/Algorithm/3A/Focus/CAFAFE.h"

using namespace af;
using PDAF::Status;

namespace {

bool AsksForNoMove(Status status) {
  return status == Status::kNotAvailable || status == Status::kNoData || status == Status::kLocked;
}

}  // namespace

void CAFAFE::PositionScoreRecord(const Scores& scores, bool multiFilter, std::uint16_t position) {
  if (multiFilter) settled_.scores = scores;
  settled_.scores.weighted = scores.weighted;
  settledPosition_ = position;
}

void CAFAFE::MoveBegin(Move& move, std::uint16_t position, bool clearHistories) {
  ActivitiesEnd();
  move = {kMoveSet, position};
  scan_.stepCount = 0;
  RecordClear(scan_.positions);
  history_.Clear(clearHistories);
}

// The first step moves the lens, and the second records the score there.
void CAFAFE::MoveProcess(Move& move, bool multiFilter, eMoveState last) {
  if (move.state == kMoveSet) {
    position_ = move.target;
    move.state = kMoveMeasure;
  } else if (move.state == kMoveMeasure) {
    PositionScoreRecord(frame_.whole, multiFilter, position_);
    move.state = last;
  }
}

void CAFAFE::ManualPositionSet(std::uint32_t requestId, std::uint16_t position, bool clearHistories) {
  manualRequestId_ = requestId;
  MoveBegin(manual_, position, clearHistories);
}

void CAFAFE::ProcessManualPosition(bool multiFilter) { MoveProcess(manual_, multiFilter, kMoveIdle); }

void CAFAFE::FollowPositionSet(std::uint16_t position, bool clearHistories) {
  MoveBegin(follow_, position, clearHistories);
}

void CAFAFE::ProcessFollowPosition(bool multiFilter) { MoveProcess(follow_, multiFilter, kMoveDone); }

bool CAFAFE::IsPdafSteering() const { return pdaf_.status == Status::kTracking || pdaf_.status == Status::kPending; }

void CAFAFE::ResetPdafState(Status status) {
  pdaf_.status = status;
  if (status == Status::kNotAvailable || status == Status::kNoData) pdaf_.active = false;
}

// The estimates pass a first-order filter, in which the result's smoothing is the weight of the past.
void CAFAFE::UpdatePDAF(const CPDAFResult& result) {
  constexpr float kStayHere = -1;
  const float past = pdaf_.confidence = result.smoothing;
  pdaf_.estimate = past == kStayHere ? position_ : result.targetPosition;
  const bool restarts = pdaf_.filtered == Pdaf::kNoEstimate || past <= 0;
  pdaf_.filtered = restarts ? pdaf_.estimate : (pdaf_.estimate + pdaf_.filtered * past) / (past + 1);
  pdaf_.target =
      AsksForNoMove(result.status) ? result.focusPositionGoal : Clamp(RoundAway(pdaf_.filtered), 0, kMaxPosition);
}

// The lens goes a share of the way that depends on the distance, within the result's limits for a step.
void CAFAFE::ProcessPDAF(const CPDAFResult& result) {
  const int from = position_, target = pdaf_.target, distance = std::abs(from - target);
  const float share = PDAF::EstimateCurve(result.blendCurve, CPDAFResult::kBlendPoints, distance);
  int move = Saturate<std::int16_t>(share * target + (1 - share) * from) - from;
  if (result.minStep != 0 && distance <= result.minStep)
    move = target - from;
  else if (std::abs(move) < result.minStep)
    move = move >= 0 ? result.minStep : -result.minStep;
  if (result.maxStep != 0) move = Clamp(move, -result.maxStep, result.maxStep);
  const std::uint16_t next = Clamp(from + move, 0, kMaxPosition);

  pdaf_.previousPosition = position_;
  if (AsksForNoMove(result.status))
    PositionScoreRecord(frame_.designated, true, next);
  else if (std::exchange(position_, next) != next)
    expected_ = {};
  pdaf_.status = result.status;
  pdaf_.active = result.focusStable;
}
