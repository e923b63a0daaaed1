// A suspended channel goes on measuring and reporting, but leaves the exposure as it is.

#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

}  // namespace

// While a change is on its way to the sensor, the sender waits for the frame that shows it.
void CAEVorte::UpdateSuspendHelper(sCAERec& rec) {
  const LastFrame& last = rec.last;
  if (last.isKnown && last.isFastFocus) {
    if (LogsErrors()) FFW_ERROR("%s: Lock AE in the middle of fast AF!", Name());
    return;
  }
  // The answer doesn't wait, because the first frame may depend on the host's next commands.
  if (!rec.suspended && rec.framesProcessed == 0) {
    rec.desc.suspendsOnceSettled = true;
    return;
  }
  const bool isChanging = rec.desc.updateInFlight || rec.desc.biasChanged;
  if (!last.isKnown || !last.isActive || last.isBracket || rec.stopped || rec.paused || !isChanging)
    return SuspensionComplete(rec);
  rec.desc.suspendRequested = true;
  CmdDefer(kSuspendToken + rec.channel);
}

bool CAEVorte::SuspensionIsDue(const sCAERec& rec) {
  if (rec.desc.suspendRequested) return true;
  const bool hasSettled = !rec.firstFrame && rec.IsEchoed() && rec.algorithm->HasConverged();
  return rec.desc.suspendsOnceSettled && (hasSettled || rec.framesProcessed >= kSkippedFramesMax);
}

void CAEVorte::SuspensionComplete(sCAERec& rec) {
  if (!rec.suspended) rec.algorithm->StoreAEParams(&rec.saved);
  rec.desc.suspendRequested = rec.desc.suspendsOnceSettled = false;
  rec.desc.suspendedEIT = rec.algorithm->currentEIT();
  rec.suspended = true;
  CmdAcknowledgeDeferred(kSuspendToken + rec.channel);
}

void CAEVorte::CmdUpdateResume(sCAERec& rec) {
  // A suspension that still waits for its frame doesn't come any more.
  if (std::exchange(rec.desc.suspendRequested, false)) CmdAcknowledgeDeferred(kSuspendToken + rec.channel);
  rec.desc.suspendsOnceSettled = false;
  if (!rec.suspended) return;
  if (rec.State() <= kStateNormal) rec.algorithm->RestoreAEParams(&rec.saved);
  rec.desc.forceFullUpdate = true;
  rec.suspended = false;
}

// Holds a master's exposure while a slave starts up.
void CAEVorte::CmdSuspendAutoResume(std::uint64_t master, std::uint64_t slave) {
  if (master == slave || !Record(master) || slave >= kChannelsMax) return;
  autoResumeMaster_ = static_cast<std::uint8_t>(master);
  autoResumeMask_ |= 1 << slave;
  UpdateSuspendHelper(*Record(master));
}

void CAEVorte::AutoResumeRelease(std::uint8_t channels, bool savesMaster) {
  if (!(autoResumeMask_ & channels)) return;
  autoResumeMask_ &= ~channels;
  if (autoResumeMask_ != 0) return;
  sCAERec& master = *Record(autoResumeMaster_);
  if (master.desc.suspendRequested) SuspensionComplete(master);
  if (savesMaster) master.algorithm->StoreAEParams(&master.saved);
  CmdUpdateResume(master);
}
