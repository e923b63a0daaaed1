/*
 * A record with a distance is compared by pace with the one or two before it. Those that fit form
 * a run of at most four, from whose sums pace and cadence are taken, so a longer record weighs
 * more. A break clears the run but leaves the averages standing until they are replaced or reset.
 */
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepConsistency.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kNegligible = 0.04f;

}  // namespace

void QvmStepConsistency::update(float steps, float seconds, float metres) {
  constexpr float kSlowestPace = 1.31f;
  if (metres < kNegligible) {
    if (++misses_ >= 3) *this = {};
    return;
  }
  misses_ = 0;
  if (breaks_ > 3) *this = {};
  const Entry entry{steps, seconds, metres};
  if (entry.pace() > kSlowestPace) return;
  recent_.push(entry);
  if (recent_.count() < 2) return;
  if (!continuesRun()) {
    ++breaks_;
    run_.clear();
    return;
  }
  breaks_ = 0;
  if (run_.empty()) run_.push(recent_.newest(1));
  run_.push(entry);
  average();
}

bool QvmStepConsistency::continuesRun() const {
  const float tolerance = established_ ? 0.1f * pace_ : 0.1f;
  const auto change = [this](std::size_t back) {
    return recent_.newest(back).pace() - recent_.newest(back + 1).pace();
  };
  // Before a pace is established, paces of 0.50, 0.65 and 0.80 fit, since both changes are 0.15.
  return std::fabs(change(0)) <= tolerance || (recent_.full() && std::fabs(change(0) - change(1)) <= tolerance / 2);
}

void QvmStepConsistency::average() {
  Entry sum{};
  for (const Entry& entry : run_)
    sum = {sum.steps + entry.steps, sum.seconds + entry.seconds, sum.metres + entry.metres};
  established_ = std::min({sum.steps, sum.seconds, sum.metres}) / run_.count() > kNegligible;
  pace_ = established_ ? sum.pace() : 0;
  cadence_ = established_ ? sum.steps / sum.seconds : 0;
}
