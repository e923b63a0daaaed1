// The state machine of a white-balance channel.
//
// A flash picture has up to two preflashes and the main flash. Each preflash is measured until the result is stable or
// its frames are used up, which the result tells capture. The first frame of the main flash gets a result of its own,
// and the first normal frame afterwards gets the result from before the flash. Bracket frames get no result.

#include <algorithm>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/AWB/BayerGains.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/Algorithm/3A/AWBChannel.h"

using namespace awb;

namespace {

constexpr char kLogSource[] = "filters/Algorithm/3A/CAWBVorte";
constexpr std::uint32_t kEventRing = 8;
// Bits 1 to 3 and 6 to 11 are set. Type 1 gives 0x7e7 after the shift, whose low bit is 1, so it
// is projected; type 4 gives 0xfc and is not.
constexpr std::uint32_t kProjectedLedTypes = 0xfce;  // A bit for each eFlashLEDType.

void LockedReport(const Channel& channel, bool locked) {
  if (channel.hostSection) channel.hostSection->locked = locked;
}

}  // namespace

struct CAWBVorte::Machine {
  static void FSMStart(Channel& channel) {
    channel.owner.InputsCount(channel);
    channel.driver.MinimalReset();
  }

  static void FSMProcess(Channel& channel) {
    const sMetaData& meta = channel.Meta();
    // The preflash burns some frames before white balance is to look at it.
    CAWBAFE& driver = channel.driver;
    driver.SetLitByFlash(meta.flash.preflashActive);
    channel.owner.Process(channel);
    LockedReport(channel, driver.IsSuspended() || meta.ae.bktValid || meta.ae.bktStartsNext);
    sAWBMetaData& result = channel.Result();
    result.flashSequenceDone = 0;
    // Only a frame without flash light may become the reference. FSMReturnToNormal sends this
    // result again after the flash, and MainFlashForecast compares the preflash with normalLight.
    if (!driver.IsLitByFlash()) {
      channel.normalResult = channel.result;
      if (channel.hostSection) channel.normalHostSection = *channel.hostSection;
      if (!meta.frontEndStatistics) channel.normalLight = channel.Light();
    }
    if (meta.ae.bktValid) {
      result.reflowRequest = meta.awbReflowRequest;
      result.reflowMerge = meta.awbReflowMerge;
    }
    channel.owner.ResultSend(channel, channel.result, CAWB_OUTPUT_CAPTURE);
    if (meta.awbReflowRequest) channel.owner.ResultSend(channel, channel.result, CAWB_OUTPUT_ALGOCONTROL);
  }

  // The back end measures no still, so it never sees the main flash. That adds a multiple of the preflash's light, and
  // the white balance moves with the colour of the whole, unless it is locked. Algorithm control gives it to the still.
  static void MainFlashForecast(Channel& channel) {
    if (channel.driver.IsSuspended() || !channel.normalResult) return;
    const sFlashMetaData& flash = channel.Meta().flash;
    // Both factors have 8 fractional bits, so a strength of 256 (1.0) and a gain of 1024 (4.0)
    // give a ratio of 4.
    const float ratio = FixedToFloat<8>(flash.preflashStrength) * FixedToFloat<8>(flash.flashGain);
    Rgb change = channel.Light();
    for (std::size_t i = 0; i < change.size(); ++i) {
      // If the preflash makes a channel 1.5 times as bright, added is 0.5, and a ratio of 4 gives
      // 1 + 4 * 0.5 = 3. A channel that got darker counts as unchanged, with a factor of 1.
      const float added = Quotient(change[i], channel.normalLight[i]) - 1;
      change[i] = 1 + ratio * std::max(added, 0.0f);
    }
    // The forecast starts from the gains before the flash, copied into this result's reflow part,
    // so the stored normal result stays intact for FSMReturnToNormal.
    sAWBSettings& still = channel.Result().reflow = *BufferRecord<sAWBMetaData>(channel.normalResult);
    for (std::uint16_t* gains : {still.gains, still.calibratedGains}) {
      // Green is the reference. With green up by 2 and red by 3, a red gain of 600 becomes 600 * 2
      // / 3 = 400. Saturation keeps a large product from wrapping in 16 bits.
      gains[0] = Saturate<std::uint16_t>(gains[0] * change[kGreen] / change[kRed]);
      gains[3] = Saturate<std::uint16_t>(gains[3] * change[kGreen] / change[kBlue]);
    }
    GainsNormalise(still);
  }

  static void FSMInitForPreflash1(Channel& channel) {
    // FSMInitForPreflash2 does not set this flag again, as the second preflash can only be reached
    // through the first.
    channel.driver.SetLitByFlash(true);
    channel.preflashCountdown = channel.preflash1Frames;
    FSMProcessPreflash(channel);
  }

  static void FSMInitForPreflash2(Channel& channel) {
    channel.preflashCountdown = channel.preflash2Frames;
    FSMProcessPreflash(channel);
  }

  static void FSMProcessPreflash(Channel& channel) {
    channel.owner.Process(channel);
    LockedReport(channel, false);
    // The frame that starts a preflash counts too. A setting of 3 goes to 2, 1 and 0, so the third
    // frame ends the preflash even if the result never settles. A setting of 0 ends it on the
    // first frame.
    if (channel.preflashCountdown > 0) --channel.preflashCountdown;
    channel.Result().flashSequenceDone = channel.driver.GetStability() || channel.preflashCountdown == 0;
    if (!channel.Meta().frontEndStatistics) MainFlashForecast(channel);
    channel.owner.ResultSend(channel, channel.result, CAWB_OUTPUT_CAPTURE);
  }

  // Turns the done flag of the latest result into an event, so that the change to the done state
  // is made by the table and not in this callback.
  template <Event finished>
  static int CheckDone(void* context, int) {
    const Channel& channel = *static_cast<Channel*>(context);
    if (channel.Result().flashSequenceDone) channel.Post(finished);
    return 0;
  }
  static constexpr sCFSMElem::EntryExit FSMCheckAWBDone1 = CheckDone<kPreflash1Finished>;
  static constexpr sCFSMElem::EntryExit FSMCheckAWBDone2 = CheckDone<kPreflash2Finished>;

  static void FSMFlashInTransition(Channel& channel) { LockedReport(channel, false); }

  // Drives the driver directly instead of through the owner's Process. Statistics, flash state and
  // frame rate are set up before the driver runs, and the projection comes before the result is
  // read out.
  static void FSMCalcParamsMainFlash(Channel& channel) {
    const sMetaData& meta = channel.Meta();
    channel.driver.SetLitByFlash(true);
    channel.StatisticsBind();
    channel.FlashStateGive(true);
    channel.driver.SetFrameRateForHistAWB(meta.frameRate);
    channel.driver.Process(meta);
    if (ShiftRight(kProjectedLedTypes, meta.flash.ledType) & 1) channel.FlashProject();

    sAWBMetaData& result = channel.Result();
    channel.driver.GetMetaData(result, channel.hostSection);
    channel.owner.ProcessMatchingSlaveCameraAWBParam(channel, result, channel.hostSection);
    LockedReport(channel, false);
    // Set after GetMetaData, which is given the same record and could otherwise overwrite these
    // fields.
    result.flashSequenceDone = 1;
    result.suspended = 0;
    for (const eCAWBOutput output : {CAWB_OUTPUT_CAPTURE, CAWB_OUTPUT_ALGOCONTROL})
      channel.owner.ResultSend(channel, channel.result, output);
  }

  // Runs for the first normal frame after a flash state. That frame is not measured; FSMProcess
  // starts again with the next one. The host section is restored so that it agrees with the result
  // sent again.
  static void FSMReturnToNormal(Channel& channel) {
    channel.driver.SetLitByFlash(false);
    if (channel.hostSection) *channel.hostSection = channel.normalHostSection;
    if (channel.normalResult) channel.owner.ResultSend(channel, channel.normalResult, CAWB_OUTPUT_CAPTURE);
  }

  static void FSMBracketingInit(Channel&) {}

  static void FSMBracketingProcess(Channel& channel) {
    // With a count of 3, three normal frames pass without a result and the third posts the end.
    // BracketingRequest refuses a count of 0, which this decrement would take past zero.
    if (--channel.bracketing.count == 0) channel.Post(kBracketingOver);
  }

  // The lambda captures nothing, so it converts to a plain function pointer and the table can be
  // built at compile time.
  template <void (*action)(Channel&)>
  static constexpr sCFSMElem Do(Event event, State next) {
    return sCFSMElem::Transition(event, next, [](void* context) {
      action(*static_cast<Channel*>(context));
      return 0;
    });
  }

  static const sCFSMElem m_staAWBFSMDefinition[];
};

// Each state is followed by its own transitions. A normal frame in any flash state abandons the
// sequence through FSMReturnToNormal. A stop during bracketing or flash leads to kNormal, and
// another stop from there reaches kStopped. Further main flash frames give no new result.
constinit const sCFSMElem CAWBVorte::Machine::m_staAWBFSMDefinition[] = {
    sCFSMElem::Header(),

    sCFSMElem::State(kStopped),
    Do<FSMStart>(awb::kStart, kNormal),
    sCFSMElem::Transition(awb::kStop, kStopped),

    sCFSMElem::State(kNormal),
    Do<FSMProcess>(kNormalFrame, kNormal),
    Do<FSMInitForPreflash1>(kPreflash1Frame, kPreflash1),
    Do<FSMBracketingInit>(kBracketingRequested, kBracketing),
    Do<FSMCalcParamsMainFlash>(kMainFlashFrame, kMainFlash),
    sCFSMElem::Transition(awb::kStop, kStopped),

    sCFSMElem::State(kBracketing),
    Do<FSMBracketingProcess>(kNormalFrame, kBracketing),
    sCFSMElem::Transition(kBracketingOver, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::State(kPreflash1, FSMCheckAWBDone1),
    Do<FSMProcessPreflash>(kPreflash1Frame, kPreflash1),
    sCFSMElem::Transition(kPreflash1Finished, kPreflash1Done),
    Do<FSMCalcParamsMainFlash>(kMainFlashFrame, kMainFlash),
    Do<FSMReturnToNormal>(kNormalFrame, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::State(kPreflash1Done),
    Do<FSMFlashInTransition>(kPreflash1Finished, kPreflash1Done),
    Do<FSMInitForPreflash2>(kPreflash2Frame, kPreflash2),
    Do<FSMCalcParamsMainFlash>(kMainFlashFrame, kMainFlash),
    Do<FSMReturnToNormal>(kNormalFrame, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::State(kPreflash2, FSMCheckAWBDone2),
    Do<FSMProcessPreflash>(kPreflash2Frame, kPreflash2),
    sCFSMElem::Transition(kPreflash2Finished, kPreflash2Done),
    Do<FSMCalcParamsMainFlash>(kMainFlashFrame, kMainFlash),
    Do<FSMReturnToNormal>(kNormalFrame, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::State(kPreflash2Done),
    Do<FSMFlashInTransition>(kPreflash2Finished, kPreflash2Done),
    Do<FSMCalcParamsMainFlash>(kMainFlashFrame, kMainFlash),
    Do<FSMReturnToNormal>(kNormalFrame, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::State(kMainFlash),
    sCFSMElem::Transition(kMainFlashFrame, kMainFlash),
    Do<FSMReturnToNormal>(kNormalFrame, kNormal),
    sCFSMElem::Transition(awb::kStop, kNormal),

    sCFSMElem::End(),
};

Channel::Channel(CAWBVorte& filter, std::uint64_t number, const char* driverName)
    : owner(filter),
      slot(number),
      driver(driverName, &filter, CEnvironment::instance ? CEnvironment::instance->PlatformIdGet() : 0) {
  char name[CObject::kNameBytes];
  // The machine gets this channel as its context, and the callbacks cast it straight back to
  // Channel, so exactly this pointer type must be passed.
  fsm = CFSM::instance->Create(CAWBVorte::Machine::m_staAWBFSMDefinition, owner.NameAppend(name, "FSM", slot), this,
                               kStopped, kEventRing, 0, 0);
  FFW_ASSERT(fsm != nullptr);
}

Channel::~Channel() { CFSM::instance->Delete(fsm); }

void Channel::BracketingRequest(const sAWBBracketingParams& params) {
  // A running bracket keeps its count, which a new request would otherwise overwrite halfway.
  if (CFSM::instance->Get(fsm) == kBracketing || params.count == 0) return;
  bracketing = params;
  Post(kBracketingRequested);
}
