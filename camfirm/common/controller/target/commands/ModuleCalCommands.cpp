// The factory calibration that the host keeps in the device's storage and hands to the firmware.

#include <algorithm>
#include <iterator>
#include <numeric>
#include <optional>
#include <span>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/IC/CModulePower.h"
#include "camfirm/filters/LensController/CLensController.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

using dsc::Traced;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;
using Data = std::span<const uint8_t>;

// Takes calibration data from the host and gives them to the capture object, the lens controller
// or the receiver. Some kinds have a command of their own, and KeySet accepts a typed key whose
// data follow its header; alignment, recalibration and the extended stroke can come either way and
// end in the same calls. Data of variable length are fetched through DataAt, which refuses a size
// that the record does not hold. Only the ISO table is kept in the channel's configuration, from
// where IsoGet reads it back.
constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

struct sCIspCmdChISOParams {
  sCIspControllerCmdHdrCh header;
  uint32_t gainStep;
  uint32_t iso[2];
};

// The values count up from 0 in this order and arrive from the host as they are, so a new key goes
// at the end; one put in between would renumber those after it.
enum eSysCfgKey : uint16_t {
  SYSCFG_PROJECTOR_CURRENT,
  SYSCFG_CAMERA_ALIGNMENT,
  SYSCFG_APS_RECALIBRATION,
  SYSCFG_RECEIVER_TUNING,
  SYSCFG_OIS_EXTENDED_STROKE,
  SYSCFG_PROJECTOR_SERIAL,
  SYSCFG_LED_CALIBRATION,
};

// The data follow.
struct sCIspCmdChSysCfgKeySet {
  sCIspControllerCmdHdrCh header;
  uint16_t reserved;
  eSysCfgKey type;
  uint32_t size;
};
// The header takes 12 bytes, and the two halfwords and the size make it 20. The data start here,
// and the table also uses this as the shortest record.
constexpr uint16_t kKeyData = sizeof(sCIspCmdChSysCfgKeySet);
static_assert(kKeyData == 20);

// The fields fill 2 + 2 + 11 + 1 = 16 bytes, so the check is the last byte of the key.
struct ProjectorCurrentKey {
  static constexpr uint16_t kVersion = 0x200;

  uint16_t version;
  uint16_t current;
  uint8_t reserved[11];
  uint8_t check;  // makes the sum of the key's bytes zero
};

// Returns nothing if the record ends before the data do.
std::optional<Data> DataAt(const CmdContext& command, uint32_t offset, uint32_t size) {
  // The size is the host's word, so the span is made only after At has confirmed that the record
  // holds that many bytes.
  const auto* const bytes = static_cast<const uint8_t*>(command.At(offset, size));
  return bytes ? std::optional(Data(bytes, size)) : std::nullopt;
}

std::optional<Data> SizedData(const CmdContext& command) {
  // The payload begins with the size, so the length of a record with one word is also the offset
  // of the data.
  return DataAt(command, kPayloadOf<uint32_t>, command.Value<uint32_t>());
}

int ReceiverTune(Data data) {
  uint32_t values[255];
  CLPDP* const receiver = CSystemConfigurator::instance ? CSystemConfigurator::instance->LPDPInstanceGet() : nullptr;
  // The buffer limits the data to 255 bytes, and this must be known before the copy.
  if (!receiver || data.size() > std::size(values)) return kFailed;
  // Each byte becomes a word of its own, without packing: 0x10, 0xFF, 0x02 turn into three words,
  // 16, 255 and 2, and the count passed on is 3.
  std::ranges::copy(data, values);
  return receiver->ReceiverTuningSet(values, static_cast<uint32_t>(data.size()));
}

}  // namespace

struct CDSControllerBase::ModuleCalHandlers {
  using Controller = CDSControllerBase;

  static int IsoSet(Controller&, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChISOParams>();
    auto& table = command.info.configuration.iso;
    // The step indexes the table directly, so one past its end is refused before anything is
    // stored.
    if (record.gainStep >= std::size(table)) return kFailed;
    // The pair is stored before the sensor side is told, so IsoGet returns it even if that call
    // fails.
    std::ranges::copy(record.iso, table[record.gainStep]);
    return command.info.capture->ISOChareterizationSet(command.info.channel, static_cast<uint8_t>(record.gainStep),
                                                       record.iso[0], record.iso[1]);
  }

  static int IsoGet(Controller&, CmdContext& command) {
    // The host's record is read first for its gain step and reused for the answer, which keeps its
    // header.
    auto record = command.Read<sCIspCmdChISOParams>();
    const auto& table = command.info.configuration.iso;
    if (record.gainStep >= std::size(table)) return kFailed;
    std::ranges::copy(table[record.gainStep], record.iso);
    command.Write(record);
    return 0;
  }

  static int AlignmentSet(Controller&, CmdContext& command) {
    const auto data = SizedData(command);
    if (!data) return kFailed;
    return command.info.capture->CameraAlignmentCalSet(command.info.channel, data->data(), data->size());
  }

  static int ExtendedStrokeSet(Controller&, CmdContext& command) {
    return command.info.capture->CameraOisVideoExtendedStroke(command.info.channel, command.Value<uint8_t>() != 0);
  }

  static int Recalibrate(Controller& controller, std::uint64_t channel, Data data) {
    if (!controller.lensController_) return kFailed;
    return controller.lensController_->ApsReCalSet(channel, data.data(), static_cast<uint32_t>(data.size()));
  }

  static int RecalibrationSet(Controller& controller, CmdContext& command) {
    const auto data = SizedData(command);
    if (!data) return kFailed;
    // The sensor and focus rails are held until the function returns, so they span the
    // recalibration. A record that is too short is refused above without touching the power.
    const CModulePower power(command.info.channel, {RAIL_SENSOR, RAIL_FOCUS});
    return Recalibrate(controller, command.info.channel, *data);
  }

  static int ProjectorCurrentSet(Controller& controller, CmdContext& command, Data data) {
    // Empty data must be refused before the sum, which stops one short of the end. The key is read
    // at its full size whatever size the host gave, so the record has to hold 20 + 16 = 36 bytes.
    if (data.empty() || !command.Holds(kKeyData + sizeof(ProjectorCurrentKey))) return kFailed;
    const auto key = command.Get<ProjectorCurrentKey>(kKeyData);
    // Only the low byte of the negated sum counts. Version 0x200 and current 500 (0x1F4) with
    // zeros in reserved add up to 0x02 + 0x01 + 0xF4 = 0xF7, so the check must be 0x09, which
    // brings the total to 0x100.
    const auto check = static_cast<uint8_t>(-std::accumulate(data.begin(), data.end() - 1, 0u));
    if (key.check != check || key.version != ProjectorCurrentKey::kVersion) {
      CLogger::Print("SysCfgKey corrupted. %x %x %x\n", check, key.check, key.version);
      return kFailed;
    }
    // The capture object takes five currents and the key holds only the third; the others are sent
    // as 0.
    const uint32_t currents[5] = {0, 0, key.current};
    const int result = command.info.capture->ProjectorCalCurrentSet(command.info.channel, currents);
    return Traced(controller, command, result, "[%s] CH = 0x%x   SysCfg Vastrel Calibrated Current[2] %u %s\n",
                  key.current);
  }

  static int KeySet(Controller& controller, CmdContext& command) {
    const auto key = command.Read<sCIspCmdChSysCfgKeySet>();
    const std::uint64_t channel = command.info.channel;
    controller.Print("Data Type %x, ch %d, size %d\n", key.type, static_cast<int>(channel), key.size);
    // One length check serves the keys below that take their data as a block; those that read a
    // fixed layout also check for its size.
    const auto data = DataAt(command, kKeyData, key.size);
    if (!data) return kFailed;

    CICBase& capture = *command.info.capture;
    // There is no default case, so that a compiler can warn of a key without one. Any 16-bit value
    // may arrive as the type, and an unknown one drops out of the switch to the error.
    switch (key.type) {
      case SYSCFG_PROJECTOR_CURRENT:
        return ProjectorCurrentSet(controller, command, *data);
      case SYSCFG_CAMERA_ALIGNMENT:
        return capture.CameraAlignmentCalSet(channel, data->data(), key.size);
      case SYSCFG_APS_RECALIBRATION:
        return Recalibrate(controller, channel, *data);
      case SYSCFG_RECEIVER_TUNING:
        return ReceiverTune(*data);
      case SYSCFG_OIS_EXTENDED_STROKE:
        // A size below 4 passes the check above, so the word needs its own.
        if (!command.Holds(kKeyData + sizeof(uint32_t))) return kFailed;
        return capture.CameraOisVideoExtendedStroke(channel, command.Get<uint32_t>(kKeyData) != 0);
      case SYSCFG_PROJECTOR_SERIAL:
        return Traced(controller, command, capture.ProjectorSerialNumSet(channel, 0, data->data(), key.size),
                      "[%s] CH = 0x%x   SysCfg Vastrel SN %u %s\n", key.size);
      case SYSCFG_LED_CALIBRATION:
        return capture.LEDPerModuleCalibDataSet(channel, data->data(), key.size);
    }
    if (controller.LogsErrors()) FFW_ERROR("[%s]: UNKNOWN SysCfgKey %d\n", controller.Name(), key.type);
    return kFailed;
  }
};

CmdResult CDSControllerBase::ModuleCalCommands(CmdContext& command) {
  using H = ModuleCalHandlers;
  // The sizes cover only the fixed part of a record; where data follow, the handler checks the
  // rest. The handlers use info.capture unasked, so the channel must have one.
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_ISO_PARAMS_SET, sizeof(sCIspCmdChISOParams), H::IsoSet},
      {CISP_CMD_CH_ISO_PARAMS_GET, sizeof(sCIspCmdChISOParams), H::IsoGet},
      {CISP_CMD_CH_CAMERA_ALIGNMENT_CAL_SET, kPayloadOf<uint32_t>, H::AlignmentSet},
      {CISP_CMD_CH_OIS_EXTENDED_STROKE_SET, kPayloadOf<uint8_t>, H::ExtendedStrokeSet},
      {CISP_CMD_CH_CAMERA_APS_RECAL_SET, kPayloadOf<uint32_t>, H::RecalibrationSet},
      {CISP_CMD_CH_SYSCFG_KEY_SET, kKeyData, H::KeySet},
  };
  return RunCommand(kCommands, *this, command);
}
