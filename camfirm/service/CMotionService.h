#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CHistoryRing.h"
#include "camfirm/service/CServiceResource.h"
#include "camfirm/service/sMotionDataMeta.h"
#include "camfirm/service/sTarvekState.h"

// The recent motion of the device and the latest reports of the proximity radar. Times are ISP time codes, and time 0
// means the newest sample. The motion history has one writer, the motion input's task, and is read without a lock.
class CMotionService : public CObject {
 public:
  CMotionService(const char* name, CObject* parent, std::uint32_t capacity, std::uint32_t guard);
  ~CMotionService() override;

  int AddMotionData(const sMotionDataMeta* sample);
  void Reset();

  // See CHistoryRing::Find.
  int GetIndexByTs(std::uint64_t time, std::uint64_t& lo, std::uint64_t& hi, bool& extrapolate) const;
  // Interpolate between the samples around the time. They return kFailed and write nothing if the history does not
  // cover it; `allowExtrapolate` answers a later time with the newest sample.
  int GetGravityByTs(std::uint64_t time, _sVector3d* gravity, bool allowExtrapolate) const;
  int GetQuaternionByTs(std::uint64_t time, _sQuaternion* attitude, bool allowExtrapolate) const;

  // Returns false while there is no sample.
  bool GetLatestIndex(std::uint64_t& index) const;
  // Returns null for a sample that is out of reach or not parsed. Later samples overwrite it: copy it at once.
  const sMotionDataMeta* GetRawMotionDataByIndex(std::uint64_t index) const;

  // Returns kFailed for a state that is not later than the newest one of its type.
  int AddTarvekState(const sTarvekState* state);
  // Returns kFailed and writes nothing if no state of that type has arrived.
  int GetLatestTarvekState(sTarvekState* state, eMotionCaptureTarvekMessageType type);

  static CMotionService* instance;

 private:
  struct TarvekEntry {
    sTarvekState state;
    std::uint64_t timeCode = 0;  // the state's own time
  };
  struct Bracket {
    const sMotionDataMeta* before = nullptr;  // null: the time is not covered
    const sMotionDataMeta* after = nullptr;   // null: `before` is the answer
    float fraction = 0;
  };

  Bracket SamplesAround(std::uint64_t time, bool allowExtrapolate) const;
  CHistoryRing<TarvekEntry>& TarvekRing(eMotionCaptureTarvekMessageType type) {
    return type == TARVEK_MESSAGE_PROXIMITY ? proximity_ : detectionMode_;
  }

  CHistoryRing<sMotionDataMeta> motion_;
  CServiceResource tarvekLock_;
  CHistoryRing<TarvekEntry> proximity_;
  CHistoryRing<TarvekEntry> detectionMode_;
  TarvekEntry lastTarvek_;  // the state last stored or read
};
