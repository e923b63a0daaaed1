// The host's commands, properties and data files.

#include <cstring>

#include "camfirm/bases/FilterCommand.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/PDE/PDEProperties.h"
#include "camfirm/filters/PDE/PDEState.h"
#include "camfirm/protocol/DataFile.h"

using namespace pde;

namespace {

constexpr char kLogSource[] = "filters/PDE/CPDEProcTolvin";

// The calibration's commands carry the host's record.
using CalDataGetCmd = ValueCmd<1, std::uint8_t*>;
using OutputConfigCmd = ValueCmd<2, sPDEOutputConfig>;
using PropertyWriteCmd = PropertyCmd<3>;
using PropertyReadCmd = PropertyCmd<4>;
using CalDataSetCmd = ValueCmd<5, const std::uint8_t*>;
using OutOfBoundDepthCmd = ValueCmd<6, bool>;

// Links a property's number to the field that holds it, so PropertyApply can store a plain value
// without a case of its own.
struct StoredProperty {
  std::uint32_t id;
  std::uint32_t Properties::*member;
};
// A new property needs a row here, and a case in PropertyApply only if the change must also take
// effect at once. The register value has no row because it is passed on to the engine, not kept.
constexpr StoredProperty kStoredProperties[] = {{PDE_PROPERTY_REGISTER_OFFSET, &Properties::registerOffset},
                                                {PDE_PROPERTY_SELECTION_MODE, &Properties::selectionMode},
                                                {PDE_PROPERTY_ALWAYS_PROCESS, &Properties::alwaysProcess},
                                                {PDE_PROPERTY_ADJUSTMENT_MODE, &Properties::adjustmentMode},
                                                {PDE_PROPERTY_GMC_FLAGS, &Properties::gmcFlags},
                                                {PDE_PROPERTY_FACE_AGE_LIMIT, &Properties::faceAgeLimit},
                                                {PDE_PROPERTY_PROBING_DISABLED, &Properties::probingDisabled},
                                                {PDE_PROPERTY_FORCED_SEQUENCE, &Properties::forcedSequence},
                                                {PDE_PROPERTY_DUMP_MASK, &Properties::dumpMask},
                                                {PDE_PROPERTY_RESULT_DUMP_PERIOD, &Properties::resultDumpPeriod},
                                                {PDE_PROPERTY_FRAME_DUMPS, &Properties::frameDumps},
                                                {PDE_PROPERTY_COLOUR_FLAGS, &Properties::colourFlags},
                                                {PDE_PROPERTY_NO_EARLY_SEND, &Properties::noEarlySend},
                                                {PDE_PROPERTY_SPARE0, &Properties::spare0},
                                                {PDE_PROPERTY_SPARE1, &Properties::spare1},
                                                {PDE_PROPERTY_INPUT_DUMP_PERIOD, &Properties::inputDumpPeriod},
                                                {PDE_PROPERTY_SAFETY_MODE, &Properties::safetyMode},
                                                {PDE_PROPERTY_BIT_EXACT, &Properties::bitExact}};

// Gives a pointer into the host's file, not a copy. The calibration, the reference frames and the
// spot database all keep such pointers, which is why the files must stay in place.
std::uint8_t* FileOf(const sCIspCmdChDataFileLoad& load) {
  return reinterpret_cast<std::uint8_t*>(BSP_SHARED_CACHED_VIRTUAL_VP(load.address));
}

std::uint32_t VersionOf(const sCIspCmdChDataFileLoad& load) {
  std::uint32_t version = 0;
  // The version is the file's first four bytes. A shorter file fills only as many as it has and
  // the rest stay zero, so this also works when logging a file that was refused.
  std::memcpy(&version, FileOf(load), std::min<std::size_t>(load.size, sizeof version));
  return version;
}

// The host's record has no alignment.
void CalibrationReport(std::uint8_t* record, const sCIspCmdChTolvinCalibration* calibration, const CPDEDrv& driver) {
  using Reply = sPDECalDataGet;
  const auto put = [record](std::size_t offset, const auto& value) {
    std::memcpy(record + offset, &value, sizeof value);
  };
  // Without a calibration this is the only field written, and the rest of the host's record keeps
  // its former content.
  put(offsetof(Reply, loaded), calibration != nullptr);
  if (!calibration) return;
  put(offsetof(Reply, predOffsetX), driver.Config().predOffsetX);
  put(offsetof(Reply, predOffsetY), driver.Config().predOffsetY);
  put(offsetof(Reply, calibration), *calibration);
  put(offsetof(Reply, shiftParams), driver.GetShiftParams());
  put(offsetof(Reply, config), driver.Config());
}

}  // namespace

int CPDEProc::PropertyWrite(std::uint64_t channel, std::uint32_t id, std::uint32_t value) {
  return CChannelCmd::Send(*this, channel, PropertyWriteCmd{id, value});
}

int CPDEProc::PropertyRead(std::uint64_t channel, std::uint32_t id, std::uint32_t* value) {
  // The caller's value goes along, so it comes back unchanged when CmdProcessor sends no reply,
  // which is the case for every property but PDE_PROPERTY_POWERED.
  PropertyReadCmd command{id, *value};
  const int result = CChannelCmd::Ask(*this, channel, &command);
  *value = command.value;
  return result;
}

int CPDEProc::OutputConfig(std::uint64_t channel, const sPDEOutputConfig* config) {
  return CChannelCmd::Send(*this, channel, OutputConfigCmd{*config});
}

int CPDEProc::EnableOutOfBoundDepth(std::uint64_t channel, bool enable) {
  return CChannelCmd::Send(*this, channel, OutOfBoundDepthCmd{enable});
}

int CPDEProc::CalDataGet(std::uint64_t channel, void* record, std::uint32_t length) {
  // The length is checked here because the command carries only the pointer, and CmdProcessor
  // could no longer tell how long the record is. The record must remain valid until the command
  // has run.
  if (length < sizeof(sPDECalDataGet)) return kFailed;
  return CChannelCmd::Send(*this, channel, CalDataGetCmd{static_cast<std::uint8_t*>(record)});
}

int CPDEProc::CalDataSet(std::uint64_t channel, void* record, std::uint32_t length) {
  if (length < sizeof(sPDECalDataSet)) return kFailed;
  return CChannelCmd::Send(*this, channel, CalDataSetCmd{static_cast<std::uint8_t*>(record)});
}

// Runs the commands sent by the methods above. Unknown codes, and requests that are ignored, also
// return 0, so the result does not tell the host whether anything changed.
int CPDEProc::CmdProcessor(std::int32_t code, std::uint64_t, std::uint64_t, void* data) {
  const CChannelCmd command(data);
  switch (code) {
    case CalDataGetCmd::kCode:
      CalibrationReport(command.Get<CalDataGetCmd>().value, s_.calibration, *driver_);
      break;
    case OutputConfigCmd::kCode:
      OutputConfigApply(command.Channel(), command.Get<OutputConfigCmd>().value);
      break;
    case PropertyWriteCmd::kCode: {
      const auto [id, value] = command.Get<PropertyWriteCmd>();
      PropertyApply(id, value);
      break;
    }
    case PropertyReadCmd::kCode:
      if (const std::uint32_t id = command.Get<PropertyReadCmd>().id; id == PDE_PROPERTY_POWERED)
        command.Reply(PropertyReadCmd{id, s_.powered});
      break;
    case CalDataSetCmd::kCode:
      // The pointer is moved to the calibration inside the host's record; CalDataSet has already
      // made sure that the record reaches that far.
      CalibrationReplace(command.Get<CalDataSetCmd>().value + offsetof(sPDECalDataSet, calibration));
      break;
    case OutOfBoundDepthCmd::kCode:
      // The flags exist only for the two rear channels, and the check also keeps the index within
      // them.
      if (command.Channel() <= kTeleChannel) s_.outOfBound[command.Channel()] = command.Get<OutOfBoundDepthCmd>().value;
      break;
  }
  return 0;
}

void CPDEProc::CalibrationReplace(const std::uint8_t* calibration) {
  // The new values are written over the loaded file, so without one there is no place for them and
  // the command has no effect.
  if (!s_.calibration) return;
  // A running scan is based on the old values, and its outcome must not be applied to the new
  // ones.
  TolvinGMCScanAbandon();
  // EngineProgram holds this lock while it reads the calibration, and must see either the old
  // values or the new ones, not a mixture.
  const CResourceLock lock(s_.calibrationLock);
  std::memmove(s_.calibration, calibration, sizeof *s_.calibration);
  s_.CalibrationChanged();
}

void CPDEProc::PropertyApply(std::uint32_t id, std::uint32_t value) {
  // The value is stored before its effects are applied below, so these already see the new
  // setting.
  for (const StoredProperty& property : kStoredProperties)
    if (property.id == id) s_.properties.*property.member = value;
  switch (id) {
    // A register is written in two steps: the offset property first, then the value. The offset is
    // forgotten afterwards, even if the engine had no power and nothing was written, so each write
    // needs its own offset.
    case PDE_PROPERTY_REGISTER_VALUE:
      if (s_.powered) driver_->RegisterWrite(s_.properties.registerOffset, value);
      s_.properties.registerOffset = kNone;
      break;
    case PDE_PROPERTY_ADJUSTMENT_MODE:
      // The mode takes effect only when the registers are calculated, so the next frame has to
      // program them again.
      s_.regsType = PDE_REGS_NONE;
      break;
    case PDE_PROPERTY_GMC_FLAGS:
      TolvinGMCScanAbandon();
      // New flags start the correction from the beginning. The temperature of the last one is
      // forgotten too, unlike with the colour flags below.
      s_.gmc.phase = GmcPhase::Wanted;
      s_.gmc.temperature = GmcState::kNoTemperature;
      break;
    case PDE_PROPERTY_COLOUR_FLAGS:
      TolvinGMCScanAbandon();
      s_.gmc.phase = GmcPhase::ColourWanted;
      break;
  }
}

void CPDEProc::OutputConfigApply(std::uint64_t channel, const sPDEOutputConfig& config) {
  // Only the IR channel and the rear pair have a configuration of their own; a request for another
  // channel is ignored.
  if (channel != kInfraredChannel && channel > kTeleChannel) return;
  pde::OutputConfig& stored =
      s_.roads[channel == kInfraredChannel ? CPDEPROC_USECASE_TOLVIN : CPDEPROC_USECASE_SDOF].config;
  // Any output switches the road on, but only a result output may set the size of its map.
  stored.enabled = true;
  // For the disparity maps the format decides. Output 1 (DY) with format 5 has bit 4 set and gives
  // the size; with format 1 it only enables the road.
  const bool isResult = config.output == CPDEPROC_POOL_NORMALIZED || config.output == CPDEPROC_POOL_DEPTH ||
                        (config.output <= CPDEPROC_POOL_DY && config.format & sPDEOutputConfig::kGmsMode);
  if (isResult) {
    const pde::OutputConfig wanted = {true, config.width, config.height, config.format};
    // Sending the same configuration again does not cost a new programming of the registers.
    if (stored != wanted) s_.regsType = PDE_REGS_NONE;
    stored = wanted;
  }
  // Front stereo has no configuration command of its own and follows the IR channel.
  if (channel == kInfraredChannel) s_.roads[CPDEPROC_USECASE_FRONT_STEREO].config = stored;
}

// Registers a reference frame whose description stands in a trailer at the end of the file. The
// trailer names the sub-mode and the place in that mode's list; if either is out of range, the
// file is ignored and the lists stay as they were.
int CPDEProc::TolvinSetRef(const sCIspCmdChDataFileLoad* load) {
  sTolvinRefTrailer trailer;
  if (load->size < sizeof trailer) return 0;
  // The frame's data is what precedes the trailer, so a file of exactly the trailer's size gives a
  // frame of 0 bytes.
  const std::uint32_t size = load->size - sizeof trailer;
  std::memcpy(&trailer, FileOf(*load) + size, sizeof trailer);
  if (trailer.subMode >= std::size(s_.references)) return 0;
  References& references = s_.references[trailer.subMode];
  if (trailer.index >= std::size(references.frames)) return 0;

  sCPDEProcTolvinSingleRef& frame = references.frames[trailer.index];
  // Loading a place a second time replaces its frame and must not count it twice. This has to come
  // before the assignment, which marks the place as valid.
  if (!frame.valid) ++references.count;
  frame = {load->type,
           FileOf(*load),
           size,
           trailer.word,
           static_cast<std::uint8_t>(trailer.index),
           static_cast<float>(trailer.temperature),
           true};
  // A frame of the type decoded last may have changed, so that type no longer counts as decoded.
  if (s_.tolvin.decodedDT == load->type) s_.tolvin.decodedDT = 0;
  return 0;
}

int CPDEProc::TolvinSetCalib(const sCIspCmdChDataFileLoad* load) {
  using Calibration = sCIspCmdChTolvinCalibration;
  // The file is used in place as the structure, so its size must match exactly and its address
  // must be aligned.
  if (load->size != sizeof(Calibration) || load->address % alignof(Calibration)) {
    if (LogsErrors())
      FFW_ERROR("PCE Calibration loading failed! (%x, %d != %lu)", VersionOf(*load), load->size, sizeof(Calibration));
    // A refused file also discards the calibration in use: CalDataGet then reports that none is
    // loaded, and CalDataSet has no effect.
    s_.calibration = nullptr;
    return 0;
  }
  s_.calibration = reinterpret_cast<Calibration*>(FileOf(*load));
  // The registers still hold values derived from the former calibration, so they must be
  // programmed again.
  s_.regsType = PDE_REGS_NONE;
  const std::uint8_t* u = s_.calibration->uuid;
  CLogger::Print(
      "[PDE] PCE Calibration v%d loaded! (UUID: "
      "%02X%02X%02X%02X-%02X%02X-%02X%02X-%02X%02X-%02X%02X%02X%02X%02X%02X)\n",
      s_.calibration->version, u[0], u[1], u[2], u[3], u[4], u[5], u[6], u[7], u[8], u[9], u[10], u[11], u[12], u[13],
      u[14], u[15]);
  return 0;
}

int CPDEProc::TolvinSetSpotDB(const sCIspCmdChDataFileLoad* load) {
  // The detector decides whether the file is usable. If it refuses, the pointer becomes null and
  // does not go on referring to an earlier database.
  s_.spotDatabase = s_.detector.setSpotDB(FileOf(*load), load->size) ? FileOf(*load) : nullptr;
  if (s_.spotDatabase)
    CLogger::Print("[PDE] PPD v%s: Spot DB v%d loaded!\n", ProbingPatternDetection::kVersion, VersionOf(*load));
  else if (LogsErrors())
    FFW_ERROR("Spot DB loading failed! (%x)", VersionOf(*load));
  return 0;
}
