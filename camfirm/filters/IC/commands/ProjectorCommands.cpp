// Commands to the structured-light projector and to the time-of-flight laser.

#include <algorithm>
#include <bit>

#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/IC/IcCommand.h"

namespace {

// Serves the host's commands to the projector and the time-of-flight laser, which share the strobe
// driver pointer. HasProjector() and HasTofEmitter() decide which of the two is meant, and they
// also stand in for a null test before the driver is used. Queries that touch the hardware first
// create a CModulePower object for the rails they need. General requests are told apart by a kind
// and a sub-kind, and their answers are written through pointers supplied by the host, which may
// be null in places.
constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Cmd";

constexpr std::uint32_t kModes = ic::ProjectorSequence::kModes;
// Tells ProjectorLUTUpdate that the entry is about a slot of the sequence, with the slot number in
// pulseWidth.
constexpr std::uint32_t kOnlySequenceSlot = ProjectorMode::kKeepsGroups | ProjectorMode::kWritesSlot;
constexpr std::uint16_t kOldestVersionAllowed = 0x102;
// Put into the first two results before a request is served, so a word that still holds it was not
// answered.
constexpr std::uint32_t kNoResult = 0xffffffff;
constexpr std::uint32_t kMicroPerMilli = 1000;
constexpr std::size_t kFloodOutput = 2;

// The kinds and sub-kinds of ProjectorRequest.
constexpr std::uint64_t Request(std::uint32_t kind, std::uint32_t subKind) {
  // Packs both numbers into one value so that a single switch can select on the pair: kind 3 with
  // sub-kind 4 gives 0x300000004.
  return std::uint64_t{kind} << 32 | subKind;
}
enum eRequest : std::uint64_t {
  kRequestCapacitance = Request(0, 1),
  kRequestCapacitanceStatus = Request(0, 8),
  kRequestStatus = Request(1, 0),
  kRequestLastStatus = Request(1, 5),
  kRequestPukko = Request(2, 2),
  kRequestSafety = Request(3, 4),
  kRequestLaserErrors = Request(4, 6),
  kRequestLaserState = Request(4, 9),
  kRequestLaserSupply = Request(5, 7),
};

// Functions of the drivers' SpecialFn.
constexpr std::uint64_t kFnTemperatureSample = 2, kFnCapacitance = 3, kFnLaserState = 4, kFnPukko = 8, kFnStatus = 9;

void Store(std::uint32_t* to, std::uint64_t value) {
  // A null pointer means that the host does not want this word. Of a 64-bit value the low half is
  // stored, so callers shift the high half down first.
  if (to) *to = static_cast<std::uint32_t>(value);
}

void TemperaturesCopy(const sProjectorTemperature& from, sCICProjectorTemp& to) {
  // Both arrays follow the order standby, idle, active, which the host's arrays take over by
  // position. The pukko field is not set here.
  const float ntc[] = {from.ntc.standby, from.ntc.idle, from.ntc.active};
  const float die[] = {from.die.standby, from.die.idle, from.die.active};
  std::ranges::copy(ntc, to.ntc);
  std::ranges::copy(die, to.die);
}

void LaserRequestServe(CStrobeDriver& laser, const ICCmd::ProjectorRequest& request) {
  switch (Request(request.kind, request.subKind)) {
    case kRequestLaserSupply:
      // This call reports success with a nonzero value, the reverse of GetProjectorErrors below,
      // where 0 is success. A missing power supply counts as a failure.
      if (std::uint32_t value = 0;
          CPowerSupply::instance && CPowerSupply::instance->MiscOutputParamGet(0, &value) != 0) {
        Store(request.firstResult, value);
      } else {
        CLogger::Print("Error: Vunzo projector request failed.\n");
      }
      break;
    case kRequestLaserErrors:
      if (ProjectorError errors; laser.GetProjectorErrors(&errors) == 0) {
        std::uint32_t word;
        // Copying the bytes reads the first four interrupt bytes as one word without breaking the
        // rules on alignment and aliasing.
        std::memcpy(&word, errors.interrupts, sizeof word);
        Store(request.firstResult, word);
      } else {
        CLogger::Print("Error: Garvex projector request failed.\n");
      }
      break;
    case kRequestLaserState:
      // The state is 64 bits wide and split over both results, low half first. If either pointer
      // is missing, the driver is not asked at all.
      if (request.firstResult && request.secondResult) {
        const std::uint64_t state = laser.SpecialFn(kFnLaserState, 0, 0, 0);
        Store(request.firstResult, state);
        Store(request.secondResult, state >> 32);
      }
      break;
  }
}

}  // namespace

std::span<const IcCommand> CImageCaptureTq6::ProjectorCommands() {
  using ic::Immediate;
  using Ic = CImageCaptureTq6;
  static constexpr IcCommand kTable[] = {
      Immediate([](Ic& ic, const ICCmd::ProjectorScriptSet& c) { ic.CmdProjectorScriptSet(c.address, c.bytes); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorWDTSet& c) {
        // Either device will do, and in both cases the driver is reached through the same pointer.
        if (ic.HasProjector() || ic.HasTofEmitter()) ic.devices_.strobe->SetWDTInterval(c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::ProjectorForceOff&) {
        if (!ic.HasProjector()) return;
        // The power goes off first, and then the driver is locked.
        ic.ProjectorPowerOff();
        ic.devices_.strobe->LockDown();
      }),
      Immediate([](Ic& ic, const ICCmd::ProjectorAllowOn&) { ic.CmdProjectorAllowOn(); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorLUTSet& c) {
        const std::uint32_t index = c.mode.pulseWidth;  // A table entry carries its index in this word.
        // An index outside the table is dropped without a report to the host.
        if (index < kModes) ic.ProjectorLUTUpdate(&c.mode, index, c.parameter);
      }),
      Immediate(
          [](Ic& ic, const ICCmd::ProjectorSequenceSet& c) { ic.CmdProjectorSequenceSet(c.indices, c.parameters); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorCalCurrentSet& c) {
        if (ic.HasProjector()) ic.devices_.strobe->SetCalCurrents(c.value);
      }),
      Immediate([](Ic& ic, const ICCmd::ProjectorSerialNumSet& c) {
        // Serial numbers of another kind, of no length or without data are ignored.
        if (ic.HasProjector() && c.kind == 0 && c.bytes != 0 && c.serial)
          ic.devices_.strobe->SetVastrelSN(static_cast<const std::uint8_t*>(c.serial));
      }),
      Immediate([](Ic& ic, const ICCmd::ZemraParamsSet& c) {
        if (ic.HasProjector()) ic.devices_.strobe->SetZemraParams(c.params, c.bytes);
      }),
      Immediate([](Ic& ic, const ICCmd::ProjectorTemperatureGet& c) { ic.CmdProjectorTemperatureGet(*c.value); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorSpecGet& c) { ic.CmdProjectorSpecGet(c); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorRequest& c) { ic.CmdProjectorRequest(c); }),
      Immediate([](Ic& ic, const ICCmd::ProjectorUsageGet& c) {
        if (!ic.devices_.strobe) return;
        c.value->counters = ic.projector_.pulses.usage;
        std::ranges::copy(ic.pause_.histogram, c.value->pauses);
      }),
      Immediate([](Ic& ic, ICCmd::ProjectorChangeOTPPage& c) {
        CStrobeDriver* strobe = ic.StrobeOrLog();
        // Without a driver the result is 1, so the host sees a failure. ProjectorValidateConfig
        // below reports 0 in the same case.
        c.result = strobe ? strobe->ChangeOTPPage(c.page) : 1;
      }),
      Immediate([](Ic& ic, ICCmd::ProjectorEnableTestMode& c) {
        CStrobeDriver* strobe = ic.StrobeOrLog();
        c.result = strobe ? strobe->EnableTestMode(c.on) : 1;
      }),
      Immediate([](Ic& ic, ICCmd::ProjectorValidateConfig& c) {
        c.result = 0;
        if (!ic.devices_.strobe) return;
        // Created after the test for a driver, so no rails are asked for in vain, and it lives
        // until the result has been stored.
        const CModulePower power(ic.channel_, {RAIL_SENSOR, RAIL_STROBE});
        c.result = ic.devices_.strobe->ValidateConfig(c.selector);
      }),
  };
  return kTable;
}

CStrobeDriver* CImageCaptureTq6::StrobeOrLog() const {
  if (!devices_.strobe) CLogger::Print("%s: CIC_CMD_PROJECTOR_CHANGE_OTP_PAGE - There is no device", Name());
  return devices_.strobe;
}

void CImageCaptureTq6::CmdProjectorAllowOn() {
  // The emitter is allowed without a look at any specification; the version test below concerns
  // the projector alone.
  if (HasTofEmitter()) {
    CLogger::Print("allow on projector.\n");
    devices_.strobe->AllowOn();
  }
  if (!HasProjector()) return;
  const ProjectorSpec& spec = projector_.supervision.Spec();
  // The specification is read before its version is compared, and a failed read ends the test.
  // Version 0x102 is allowed and 0x101 is not.
  if (projector_.supervision.SpecRead(*devices_.strobe) == 0 && spec.hardwareVersion >= kOldestVersionAllowed) {
    CLogger::Print("allow on projector. %04x  %02x %04d\n", spec.hardwareVersion, spec.build,
                   spec.calibratedFloodWidth);
    ProjectorAllow();
  } else {
    CLogger::Print("Cannot allow on projector. %04x  %02x %04d\n", spec.hardwareVersion, spec.build,
                   spec.calibratedFloodWidth);
  }
}

void CImageCaptureTq6::CmdProjectorSequenceSet(const std::uint16_t* indices, const std::uint16_t* parameters) {
  if (!HasProjector()) return;
  std::uint32_t slot = 0;
  // The slot is tested before the array is read, so a full list needs no end mark. In a shorter
  // list the first index that is not below kModes ends it.
  for (; slot < kModes && indices[slot] < kModes; ++slot) {
    const ProjectorMode mode = {.widthMarker = kOnlySequenceSlot, .pulseWidth = slot, .groups = {}};
    // The list {4, 7, kModes} puts entry 4 into slot 0 and entry 7 into slot 1, and leaves slot at
    // 2.
    ProjectorLUTUpdate(&mode, indices[slot], parameters[slot]);
  }
  // Marks the end after the last slot used, slot 2 in the example above. When all the slots are
  // taken there is no place for a mark and none is needed.
  if (slot < kModes) ProjectorSequenceEnd(slot);
  ProjectorSeqCreate(false);
}

void CImageCaptureTq6::CmdProjectorTemperatureGet(sCICProjectorTemp& temperatures) {
  CStrobeDriver* strobe = devices_.strobe;
  sProjectorTemperature reading;
  if (HasProjector()) {
    // While streaming, the driver is asked for its last reading. Otherwise a new sample is
    // requested first, and that must come before the read.
    reading.useLastReading = stream_.streaming;
    if (!stream_.streaming) strobe->SpecialFn(kFnTemperatureSample, ~std::uint64_t{0}, 0, 0);
    strobe->ProjectorTemperatureReadGet(&reading);
    TemperaturesCopy(reading, temperatures);
    temperatures.pukko =
        stream_.streaming ? reading.pukko : static_cast<std::int32_t>(strobe->SpecialFn(kFnPukko, 5, 0, 0));
  } else if (HasTofEmitter()) {
    // The laser needs both rails for the reading, and the object keeps its hold until the values
    // have been copied. No pukko value is written on this path.
    const CModulePower power(channel_, {RAIL_SENSOR, RAIL_STROBE});
    strobe->ProjectorTemperatureReadGet(&reading);
    TemperaturesCopy(reading, temperatures);
  } else if (LogsErrors()) {
    FFW_ERROR("%s: Cannot get projector temperature. Exist?\n", Name());
  }
}

void CImageCaptureTq6::CmdProjectorSpecGet(const ICCmd::ProjectorSpecGet& answer) {
  if (!HasProjector()) return;
  const ProjectorSpec& spec = projector_.supervision.Spec();
  // Read before the answers below are filled in, so that they rest on a fresh read of the
  // specification.
  projector_.supervision.SpecRead(*devices_.strobe);
  *answer.id = spec.configuration;
  *answer.version = spec.hardwareVersion;
  *answer.flags = spec.build;
  for (std::size_t i = 0; i < ProjectorMode::kGroups; ++i) {
    // Currents go out multiplied by 1000: a stored 150 is reported as 150000.
    answer.calibratedCurrents[i] = spec.calibratedCurrent[i] * kMicroPerMilli;
    answer.maxCurrents[i] = spec.maxCurrent[i] * kMicroPerMilli;
  }
  // Of the periods just this one is written; the host's other elements keep their contents.
  answer.periods[kFloodOutput] = spec.calibratedFloodWidth;
}

void CImageCaptureTq6::CmdProjectorRequest(const ICCmd::ProjectorRequest& request) {
  // Written before any branch, so an unknown request or a failed one leaves 0xffffffff in both
  // words. The third result is not preset.
  Store(request.firstResult, kNoResult);
  Store(request.secondResult, kNoResult);
  if (HasProjector()) {
    // The rail object lives until the request has been served, as the handler talks to the driver.
    const CModulePower power(channel_, {RAIL_STROBE});
    ProjectorRequestServe(request);
  } else if (HasTofEmitter()) {
    const CModulePower power(channel_, {RAIL_SENSOR, RAIL_STROBE});
    LaserRequestServe(*devices_.strobe, request);
  } else if (Request(request.kind, request.subKind) == kRequestLastStatus && request.secondResult) {
    // With neither device present, the last status is the one request still answered. It comes
    // from memory, and 0 takes the place of the word that the driver would supply.
    Store(request.firstResult, 0);
    Store(request.secondResult, projector_.lastStatus);
  }
}

void CImageCaptureTq6::ProjectorRequestServe(const ICCmd::ProjectorRequest& request) {
  CStrobeDriver& projector = *devices_.strobe;
  switch (Request(request.kind, request.subKind)) {
    case kRequestCapacitanceStatus:
      return Store(request.firstResult, projector.SpecialFn(kFnCapacitance, 3, 0, 0));
    case kRequestCapacitance:
      if (request.firstResult && request.secondResult) {
        // The selector depends on whether the sensor streams. The high half goes to the first
        // result and the low half to the second, the opposite of the laser state above:
        // 0x0000000500000007 gives 5 and then 7.
        const std::uint64_t values = projector.SpecialFn(kFnCapacitance, stream_.streaming ? 2 : 1, 0, 0);
        Store(request.firstResult, values >> 32);
        Store(request.secondResult, values);
      }
      return;
    case kRequestStatus: {
      Store(request.firstResult, projector.SpecialFn(kFnStatus, 3, 0, 0));
      // Asks the driver for the status now, whereas the request below returns the one kept in
      // projector_.lastStatus.
      const std::uint32_t status = projector.GetProjectorStatus(COMPONENT_FLOOD, false);
      Store(request.secondResult, status);
      outputter_("GVZ Status: %x\n", status);
      return;
    }
    case kRequestLastStatus:
      Store(request.firstResult, projector.SpecialFn(kFnStatus, 3, 0, 0));
      Store(request.secondResult, projector_.lastStatus);
      outputter_("Last GVZ Status: %x\n", projector_.lastStatus);
      return;
    case kRequestPukko:
      return Store(request.firstResult, projector.SpecialFn(kFnPukko, 4, 0, 0));
    case kRequestSafety:
      // The one request that uses the third result and the argument.
      return ProjectorSafetyQuery(request.firstResult, request.secondResult, request.thirdResult, request.argument);
  }
}
