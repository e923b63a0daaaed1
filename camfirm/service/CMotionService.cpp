#include "camfirm/service/CMotionService.h"

#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

constinit CMotionService* CMotionService::instance = nullptr;

CMotionService::CMotionService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard)
    : CObject(name, parent) {
  motion_.Create(capacity, guard);
  proximity_.Create(capacity, guard);
  detectionMode_.Create(capacity, guard);
  instance = this;
}

CMotionService::~CMotionService() { instance = nullptr; }

int CMotionService::AddMotionData(const sMotionDataMeta* sample) {
  motion_.Append(*sample);
  return 0;
}

void CMotionService::Reset() { motion_.Reset(); }

int CMotionService::GetIndexByTs(std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate) const {
  return motion_.Find(time, lo, hi, extrapolate, eLoneRecord::kFails);
}

CMotionService::Bracket CMotionService::SamplesAround(std::uint64_t time, bool allowExtrapolate) const {
  std::uint64_t lo = 0;
  std::uint64_t hi = 0;
  bool extrapolate = allowExtrapolate;
  if (GetIndexByTs(time, lo, hi, extrapolate) != 0) return {};
  const sMotionDataMeta& before = motion_[lo];
  if (extrapolate || lo == hi) return {.before = &before};
  const sMotionDataMeta& after = motion_[hi];
  return {&before, &after,
          static_cast<float>(time - before.timeCode) / static_cast<float>(after.timeCode - before.timeCode)};
}

int CMotionService::GetGravityByTs(std::uint64_t time, _sVector3d* gravity, bool allowExtrapolate) const {
  const auto [before, after, t] = SamplesAround(time, allowExtrapolate);
  if (!before) return kFailed;
  *gravity = before->gravity;
  if (!after) return 0;
  gravity->x += (after->gravity.x - gravity->x) * t;
  gravity->y += (after->gravity.y - gravity->y) * t;
  gravity->z += (after->gravity.z - gravity->z) * t;
  return 0;
}

int CMotionService::GetQuaternionByTs(std::uint64_t time, _sQuaternion* attitude, bool allowExtrapolate) const {
  const auto [before, after, t] = SamplesAround(time, allowExtrapolate);
  if (!before) return kFailed;
  *attitude = after ? GVSInterpolateQuaternionsByAngle(&before->attitude, &after->attitude, t, 0.0) : before->attitude;
  return 0;
}

bool CMotionService::GetLatestIndex(std::uint64_t& index) const {
  if (motion_.IsEmpty()) return false;
  index = motion_.NewestIndex();
  return true;
}

const sMotionDataMeta* CMotionService::GetRawMotionDataByIndex(std::uint64_t index) const {
  const sMotionDataMeta* sample = motion_.At(index);
  return sample && sample->IsValid() ? sample : nullptr;
}

int CMotionService::AddTarvekState(const sTarvekState* state) {
  const CResourceLock lock(tarvekLock_);
  lastTarvek_ = {*state, state->time};
  return TarvekRing(state->type).AppendIfLater(lastTarvek_);
}

int CMotionService::GetLatestTarvekState(sTarvekState* state, eMotionCaptureTarvekMessageType type) {
  const CResourceLock lock(tarvekLock_);
  const TarvekEntry* newest = TarvekRing(type).Newest();
  if (!newest) return kFailed;
  lastTarvek_ = *newest;
  *state = lastTarvek_.state;
  return 0;
}
