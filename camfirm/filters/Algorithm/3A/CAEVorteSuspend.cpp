// A channel's exposure is held while the host has locked it, and while a partner starts up. It then goes on measuring
// and reporting, but leaves the exposure as it is.

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/Algorithm/3A/AEChannel.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAEVorte";

bool IsChanging(const sCAERec& rec) {
  return !rec.stopped && !rec.paused && UpdatesLater(rec.sequenceNumber, rec.incomingCounter) > 0;
}

bool HasSettled(const sCAERec& rec) { return !rec.firstFrame && rec.IsEchoed() && rec.algorithm->HasConverged(); }

}  // namespace

bool CAEVorte::IsToBeHeld(const sCAERec& rec) const {
  return rec.locked || (autoResumeMask_ != 0 && rec.channel == autoResumeMaster_);
}

// Flashes, brackets and fast searches have exposures of their own, a camera that follows has the leader's, and one that
// has just started has none that is worth a lock. The lock begins when that has ended.
bool CAEVorte::AwaitsHold(const sCAERec& rec) const {
  const bool isOrdinary = !rec.last.isKnown || (!rec.last.isFastFocus && !rec.last.isBracket);
  return IsToBeHeld(rec) && !rec.held && rec.State() <= kStateNormal && !rec.desc.awaitsFlash && isOrdinary &&
         rec.previousFrameActive && (!rec.settling || rec.manual.IsWhole());
}

// Decides whether exposure is held, after each event that matters to it. `isOnFrame` tells that a frame shows the
// exposure. Otherwise a change that is on its way to the sensor is waited for, and with it the command's answer.
void CAEVorte::HoldFollow(sCAERec& rec, bool isOnFrame) {
  const bool isWanted = IsToBeHeld(rec);
  if (isOnFrame) rec.settling &= isWanted && !HasSettled(rec) && rec.framesProcessed < kSkippedFramesMax;
  if (rec.held && !isWanted) {
    if (rec.State() <= kStateNormal) rec.algorithm->RestoreAEParams(&rec.saved);
    rec.forceFullUpdate = true;
    rec.held = false;
  } else if (AwaitsHold(rec) && (isOnFrame || !IsChanging(rec))) {
    rec.algorithm->StoreAEParams(&rec.saved);
    rec.heldEIT = rec.algorithm->currentEIT();
    rec.heldBias = rec.algorithm->target.hostExposureBias;
    rec.sent = {rec.heldBias, rec.minFrameSize, rec.maxFrameSize, {}, rec.sequenceNumber};
    rec.held = true;
  }
  if (!AwaitsHold(rec)) CmdAcknowledgeDeferred(kSuspendToken + rec.channel);
}

void CAEVorte::HoldBegin(sCAERec& rec) {
  if (rec.last.isKnown && rec.last.isFastFocus && LogsErrors())
    FFW_ERROR("%s: Lock AE in the middle of fast AF!", Name());
  HoldFollow(rec, false);
  if (AwaitsHold(rec)) CmdDefer(kSuspendToken + rec.channel);
}

// Sends what is to be held, if the sensor lacks it: the host's manual exposure or the locked one, with the host's bias
// and within its frame rates. What a manual exposure leaves open is that of the locked one.
bool CAEVorte::HeldExposureSend(sCAERec& rec) {
  CAEAFE& algorithm = *rec.algorithm;
  const sHeldExposure wanted = {algorithm.target.hostExposureBias, rec.minFrameSize, rec.maxFrameSize, rec.manual,
                                rec.sequenceNumber};
  if (!rec.held || rec.desc.awaitsFlash || autoResumeMask_ != 0 || rec.sent == wanted) return false;
  rec.sent = wanted;
  ++rec.sent.sequenceNumber;
  const FrameInWork& frame = rec.frame;
  frame.out->csTransition = frame.meta->ae.csTransition;
  algorithm.EstimateCurrentBrightness();
  if (rec.manual.IsWhole()) {
    CAEManualExposureGainSet request = rec.manual;
    algorithm.GetMetaDataExpManual(frame.meta, frame.out, &request, frame.hostAE, nullptr, &rec.sensor);
  } else {
    BiasApply(rec, wanted.bias);
    if (rec.manual.parts != 0)
      algorithm.GetMetaDataExpParts(frame.meta, rec.heldEIT, frame.out, rec.manual, frame.hostAE);
    else
      algorithm.GetMetaDataExpBias(frame.meta, rec.heldEIT, frame.out, frame.hostAE, nullptr, true);
  }
  algorithm.StoreAEParams(&rec.saved);
  return true;
}

// Flashes and brackets end with the time and gains from before them, but a manual exposure can be more than that.
void CAEVorte::HeldExposureRestored(sCAERec& rec) {
  if (rec.manual.parts == 0) rec.sent.sequenceNumber = rec.sequenceNumber;
}

// A held exposure changes by the difference to the bias that it has.
void CAEVorte::BiasApply(sCAERec& rec, std::uint32_t bias) {
  if (rec.held) rec.algorithm->target.exposureBiasRef = rec.heldBias;
  rec.algorithm->SetExposureBiasInternal(static_cast<std::uint16_t>(bias), rec.biasTransition, rec.held);
}

// Holds a master's exposure while a slave starts up.
void CAEVorte::CmdSuspendAutoResume(std::uint64_t master, std::uint64_t slave) {
  if (master == slave || !Record(master) || slave >= kChannelsMax) return;
  autoResumeMaster_ = static_cast<std::uint8_t>(master);
  autoResumeMask_ |= 1 << slave;
  HoldBegin(*Record(master));
}

void CAEVorte::AutoResumeRelease(std::uint8_t channels, bool savesMaster) {
  if (!(autoResumeMask_ & channels)) return;
  autoResumeMask_ &= ~channels;
  if (autoResumeMask_ != 0) return;
  sCAERec& master = *Record(autoResumeMaster_);
  if (savesMaster && !master.locked) master.algorithm->StoreAEParams(&master.saved);
  HoldFollow(master, false);
}
