// What connects a camera module: its control bus, the frequencies of its link and the format of the sensor interface.

#include <iterator>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/common/controller/target/commands/ExposureValues.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProperties.h"
#include "camfirm/filters/IC/IcProperties.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

using dsc::Traced;
using std::uint16_t;
using std::uint32_t;
using std::uint8_t;

constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";

constexpr int kLastBus = 3;
constexpr uint32_t kBusTimeout = 0x7fffffff;
constexpr std::uint64_t kBootArgFeatures = 16;
constexpr uint32_t kFeatureReplayWithoutDMA = 1 << 2;
constexpr uint32_t kChipWithoutCompression = 10;  // in its first revision
constexpr uint32_t kExplicitList = 0xffffffff;
constexpr int kLpdpFrequencyTraceLine = 7516;

struct sCIspCmdChI2C {
  sCIspControllerCmdHdrCh header;
  uint16_t device;
  uint32_t subAddress;
  uint32_t subAddressBytes;
  uint32_t data;
  uint32_t dataBytes;

  bool LengthsFit() const { return subAddressBytes <= sizeof subAddress && dataBytes >= 1 && dataBytes <= sizeof data; }
};
static_assert(sizeof(sCIspCmdChI2C) == 32);

// The low bytes of a number in the order of the bus: the most significant first.
struct BusBytes {
  BusBytes(uint32_t value, uint32_t count) {
    for (uint32_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>(value >> 8 * (count - 1 - i));
  }
  uint8_t bytes[4] = {};
};

struct InterfaceFormat {
  uint8_t pixelFormat;
  uint8_t packType;
  uint8_t compressed;
  uint8_t companded;
};

// Queries with an argument answer behind it.
constexpr uint16_t kAnswer = kPayloadOf<uint32_t>;

struct sCIspCmdChLpdpEqualization {
  sCIspControllerCmdHdrCh header;
  uint16_t mode;
  uint32_t settings[5];
  uint32_t reserved;
  uint16_t dfeMode;
};
static_assert(offsetof(sCIspCmdChLpdpEqualization, dfeMode) == 40);

// The record has room for more lanes than the receiver has.
struct EqualizerCoefficients {
  struct {
    CLPDPTq11::Coefficients lanes;
    uint32_t spare[12 - LPDPRegisters::kLanes];
  } taps[6];
};

enum eCameraControl : uint32_t {
  CONTROL_LPDP,
  CONTROL_VISION,
  CONTROL_SAVED_STREAM,
  CONTROL_RAW_OUTPUT,
  CONTROL_RAW_POOL
};

struct CameraControl {
  eCameraControl control;
  uint32_t value;
};

CLPDPTq11* LinkReceiver() {
  return CSystemConfigurator::instance ? CSystemConfigurator::instance->LPDPInstanceGet() : nullptr;
}

CSMBusController* BusOrLog(std::size_t bus) {
  CSMBusController* const controller =
      CSystemConfigurator::instance ? CSystemConfigurator::instance->SMBInstanceGet(bus) : nullptr;
  if (!controller) CLogger::Print("SMB controller %zu does not exisit!", bus);
  return controller;
}

bool CanCompress(std::uint64_t channel) {
  if (ChipIDGet() == kChipWithoutCompression && ChipRevGet() == 0) return false;
  const sConnectivity* const wiring = CSystemConfigurator::ConnectivitiesGet(channel);
  return wiring && wiring->SIF != 2 && wiring->SIF != 3;
}

// Replayed frames that bypass the interface's DMA keep the format in which they were recorded.
InterfaceFormat ReplayedFormat(const sDSCChannelInfo& info, const InterfaceFormat& asked) {
  eFEPixelFormat format = {};
  eFEPixelPackType packing = {};
  bool compressed = false;
  eDMACompandExpandType companding = DMA_COMPAND_OFF;
  info.capture->ReplayPixelFormatGet(info.channel, &format, &packing, &compressed, &companding);
  const InterfaceFormat replayed = {static_cast<uint8_t>(format), static_cast<uint8_t>(packing), compressed,
                                    companding != DMA_COMPAND_OFF};
  CLogger::Print("Reply with SIFDMA disable\n");
  CLogger::Print(
      "Forcing this format:  Fmt %d (was %d) packType %d (was %d) DmaCompress %d (was %d) Companding %d (was %d)\n",
      replayed.pixelFormat, asked.pixelFormat, replayed.packType, asked.packType, replayed.compressed, asked.compressed,
      replayed.companded, asked.companded);
  return replayed;
}

}  // namespace

struct CDSControllerBase::LinkHandlers {
  using Controller = CDSControllerBase;

  static bool BusExists(const Controller& controller, std::size_t bus) {
    if (bus > kLastBus && controller.LogsErrors()) FFW_ERROR("invalid I2C: [0, %d]", kLastBus);
    return bus <= kLastBus;
  }

  static int BusRead(Controller& controller, CmdContext& command) {
    auto record = command.Read<sCIspCmdChI2C>();
    const uint16_t number = command.Channel();
    if (controller.switches_.traceI2C)
      controller.Print("[%s] CH = 0x%x I2C read addr %#x subAddr %#x subAddrLen %u dataLen %u\n", controller.Name(),
                       number, record.device, record.subAddress, record.subAddressBytes, record.dataBytes);
    if (!BusExists(controller, number) || !record.LengthsFit()) return kFailed;
    CSMBusController* const bus = BusOrLog(number);
    if (!bus) return kFailed;

    uint8_t data[sizeof record.data] = {};
    const int result = bus->Read(record.device, BusBytes(record.subAddress, record.subAddressBytes).bytes,
                                 record.subAddressBytes, data, record.dataBytes, kBusTimeout);
    if (result != 0) return result;
    record.data = uint32_t{data[0]} << 24 | data[1] << 16 | data[2] << 8 | data[3];
    command.Write(record);
    return 0;
  }

  static int BusWrite(Controller& controller, CmdContext& command) {
    const auto record = command.Read<sCIspCmdChI2C>();
    const uint16_t number = command.Channel();
    if (controller.switches_.traceI2C)
      controller.Print("[%s] CH = 0x%x I2C write addr %#x subAddr %#x subAddrLen %u data %#x dataLen %u\n",
                       controller.Name(), number, record.device, record.subAddress, record.subAddressBytes, record.data,
                       record.dataBytes);
    if (!BusExists(controller, number) || !record.LengthsFit()) return kFailed;
    if (number < controller.channels_ && command.info.capture) {
      bool allowed = false;
      command.info.capture->DevAccessAllowed(number, record.device, &allowed);
      if (!allowed) {
        CLogger::Print("I2C access to (%lu %02x) don't allowed", static_cast<unsigned long>(number), record.device);
        return kFailed;
      }
    }
    CSMBusController* const bus = BusOrLog(number);
    if (!bus) return kFailed;
    return bus->Write(record.device, BusBytes(record.subAddress, record.subAddressBytes).bytes, record.subAddressBytes,
                      BusBytes(record.data, record.dataBytes).bytes, record.dataBytes, kBusTimeout);
  }

  static int PixelFormatSet(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    auto format = command.Value<InterfaceFormat>();
    if (info.reprocess.mode == sDSCReprocess::kReplay && (BootArgOrZero(kBootArgFeatures) & kFeatureReplayWithoutDMA))
      format = ReplayedFormat(info, format);

    sDSCConfiguration& configuration = info.configuration;
    const uint8_t override = info.overrides.rawCompressed;
    const bool wanted = (override == sDSCOverrides::kUnset ? format.compressed : override) != 0;
    const bool compressed = wanted && CanCompress(info.channel);
    if (format.companded && controller.LogsWarnings())
      FFW_WARNING("SIF companding currently not supported for Tq10/Tq11");
    format.companded = configuration.companded = false;
    command.SetValue<InterfaceFormat>(format);

    configuration.hostFormat = {format.pixelFormat, format.packType, compressed};
    const int result = info.flow.HasStarted() ? 0 : InterfaceFormatApply(info);
    return Traced(controller, command, result,
                  "[%s] CH = 0x%x   Sif Pixel Format%x, type %x DmaCompress %d Companding %d %s\n", format.pixelFormat,
                  format.packType, compressed, configuration.companded);
  }

  // The index of the frequency in use, or how many there are to choose from.
  template <typename Answer, int (CICBase::*operation)(std::uint64_t, Answer*)>
  static int Query(Controller&, CmdContext& command) {
    Answer answer;
    const int result = (command.info.capture->*operation)(command.info.channel, &answer);
    command.SetValue<Answer>(answer);
    return result;
  }

  template <typename Answer, int (CICBase::*operation)(std::uint64_t, Answer*, uint32_t)>
  static int FrequencyGet(Controller&, CmdContext& command) {
    Answer answer;
    const int result = (command.info.capture->*operation)(command.info.channel, &answer, command.Value<uint32_t>());
    command.Set<Answer>(kAnswer, answer);
    return result;
  }

  static int LpdpFrequencyGet(Controller& controller, CmdContext& command) {
    CLogger::Print("CISP_CMD_CH_CAMERA_LPDP_FREQUENCY_GET: Line:%d \n", kLpdpFrequencyTraceLine);
    return FrequencyGet<sCICLpdpFreq, &CICBase::SensorLpdpFrequencyGet>(controller, command);
  }

  template <typename... Values>
  static int TracedInConfiguration(Controller& controller, CmdContext& command, int result, const char* format,
                                   Values... values) {
    const sDSCConfiguration& configuration = command.info.configuration;
    return Traced(controller, command, result, format, values..., configuration.requested, configuration.selected);
  }

  static int MipiSelect(Controller& controller, CmdContext& command) {
    const auto request = command.Value<sCICCmdSensorCurrentMipiFreqSet>();
    const int result = command.info.capture->SensorMipiFreqSet(command.info.channel, &request);
    return TracedInConfiguration(controller, command, result,
                                 "[%s] CH = 0x%x   MIPI FREQ Set [%u] in config [%u/%u] %s\n", request.index);
  }

  static int ChargePumpSelect(Controller& controller, CmdContext& command) {
    const auto request = command.Value<sCICCmdSensorCurrentChargePumpFreqSet>();
    const int result = command.info.capture->SensorChargePumpFreqSet(command.info.channel, &request);
    return TracedInConfiguration(controller, command, result,
                                 "[%s] CH = 0x%x   ChargePump Freq Set [%u] in config [%u/%u] %s\n", request.index);
  }

  // Another pixel clock changes the frame sizes that stand for the host's frame rates. They come last, because exposure
  // is configured with the mode's own.
  static int PixelClockSelect(Controller& controller, CmdContext& command) {
    sDSCChannelInfo& info = command.info;
    sDSCConfiguration& configuration = info.configuration;
    const auto request = command.Value<sCICCmdSensorCurrentPixFreqSet>();
    int result = info.capture->SensorPixFreqSet(info.channel, &request);
    if (!info.IsConfigured() || !info.ae) return result;
    result |= info.capture->ConfigurationGet(info.channel, configuration.selected, &configuration.answer, CONTEXT_NONE);
    controller.AEConfigure(info, configuration.selected, configuration.answer);
    if (const uint16_t rate = info.exposure.maxFrameRate) result |= controller.AEMinMaxFrameRateSet(info, rate, true);
    if (const uint16_t rate = info.exposure.minFrameRate) result |= controller.AEMinMaxFrameRateSet(info, rate, false);
    return result;
  }

  static int AgileListSet(Controller& controller, CmdContext& command) {
    struct {
      sCIspCmdChCameraAgileFreqArraySet head;
      uint32_t values[64];
    } record = command.Read<decltype(record)>();
    const uint32_t* const values = record.values;
    const bool isExplicit = record.head.index == kExplicitList;
    if (!isExplicit) record.head.count = 0;
    const uint32_t count = record.head.count;
    if (count > std::size(record.values) || !command.Holds(sizeof record.head + count * sizeof *values)) return kFailed;

    const int result = command.info.capture->SensorCurrentAgileFreqArraySet(command.info.channel, &record.head);
    if (!isExplicit)
      return TracedInConfiguration(controller, command, result,
                                   "[%s] CH = 0x%x  AGILE_FREQ_ARRAY Set [%u] in config [%u/%u] %s\n",
                                   record.head.index);
    if (count < 4) return result;
    return TracedInConfiguration(controller, command, result,
                                 "[%s] CH = 0x%x  AGILE_FREQ_ARRAY Set [%u %u, %u %u] in config [%u/%u] %s\n",
                                 values[0], values[1], values[2], values[3]);
  }

  static int ErrorCountGet(Controller& controller, CmdContext& command) {
    const auto source = command.Value<uint16_t>();
    if (source > CIC_ERROR_STROBE) return kFailed;
    uint32_t count = 0;
    const int result = command.info.capture->ErrorCountGet(command.info.channel, eCICErrorSource{source}, &count);
    command.Set<uint32_t>(kAnswer, count);
    controller.Print("CISP_CMD_CH_CAMERA_ERR_COUNT_GET ch %zu src %d count %d\n", command.info.channel, source, count);
    return result;
  }

  static int ControlWrite(Controller& controller, sDSCChannelInfo& info, const CameraControl& request) {
    constexpr uint32_t kProperties[] = {IC_PROPERTY_LPDP_EXTERNAL_FILTER, algoctl::kPropertyVisionFlag,
                                        IC_PROPERTY_SAVED_STREAM, IC_PROPERTY_SIFR_RAW_OUTPUT, IC_PROPERTY_SIFR_POOL};
    const auto [control, value] = request;
    if (control > CONTROL_RAW_POOL) return 0;
    if (control < CONTROL_RAW_OUTPUT) return controller.PropertyWrite(info.channel, kProperties[control], value);
    if (const int result = info.capture->PropertyWrite(info.channel, kProperties[control], value)) return result;
    if (control == CONTROL_RAW_OUTPUT) info.buffers.rawReadout = value;
    info.buffers.rawReadoutFull = control == CONTROL_RAW_OUTPUT || value != 0;
    return 0;
  }

  static int Control(Controller& controller, CmdContext& command) {
    const auto request = command.Value<CameraControl>();
    return Traced(controller, command, ControlWrite(controller, command.info, request),
                  "[%s] CH = 0x%x   Camera Control  [0x%x = 0x%x] %s\n", request.control, request.value);
  }

  static int ReceiverTuningSet(Controller&, CmdContext& command) {
    const auto count = command.Value<uint32_t>();
    const auto* const values = static_cast<const uint32_t*>(command.At(kAnswer, count * sizeof(uint32_t)));
    return values && LinkReceiver() ? LinkReceiver()->ReceiverTuningSet(values, count) : kFailed;
  }

  static int Equalize(Controller&, CmdContext& command) {
    if (!LinkReceiver()) return kFailed;
    const auto record = command.Read<sCIspCmdChLpdpEqualization>();
    const auto& [a, b, c, d, e] = record.settings;
    LinkReceiver()->PHYAdaptiveEqualization(record.mode, a, b, c, d, e, record.dfeMode);
    return 0;
  }

  static int CoefficientsGet(Controller&, CmdContext& command) {
    if (!LinkReceiver()) return kFailed;
    EqualizerCoefficients answer = {};
    auto& taps = answer.taps;
    LinkReceiver()->GetAdaptiveEqualizationCoefficients(taps[0].lanes, taps[1].lanes, taps[2].lanes, taps[3].lanes,
                                                        taps[4].lanes, taps[5].lanes);
    command.SetValue<EqualizerCoefficients>(answer);
    return 0;
  }
};

CmdResult CDSControllerBase::LinkCommands(CmdContext& command) {
  using H = LinkHandlers;
  constexpr uint16_t kWord = kPayloadOf<uint32_t>;
  constexpr uint16_t kTwoWords = kPayloadOf<uint32_t[2]>;
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_I2C_READ, sizeof(sCIspCmdChI2C), H::BusRead},
      {CISP_CMD_CH_I2C_WRITE, sizeof(sCIspCmdChI2C), H::BusWrite},
      {CISP_CMD_CH_SIF_PIXEL_FORMAT_SET, kPayloadOf<InterfaceFormat>, H::PixelFormatSet},
      {CISP_CMD_CH_CAMERA_ERR_COUNT_GET, kTwoWords, H::ErrorCountGet},
      {CISP_CMD_CH_CAMERA_CONTROL, kPayloadOf<CameraControl>, H::Control},

      {CISP_CMD_CH_CAMERA_MIPI_FREQ_CURRENT_GET, kWord, H::Query<sCICCurrentMipi, &CICBase::SensorCurrentMipiFreqGet>},
      {CISP_CMD_CH_CAMERA_MIPI_FREQUENCY_TOTAL_GET, kWord,
       H::Query<sCICCurrCfgMIPITotal, &CICBase::SensorCurrentMipiFrequencyTotalGet>},
      {CISP_CMD_CH_CAMERA_MIPI_FREQUENCY_GET, kTwoWords,
       H::FrequencyGet<sCICMipiFreq, &CICBase::SensorMipiFrequencyGet>},
      {CISP_CMD_CH_CAMERA_MIPI_FREQ_SELECT, kWord, H::MipiSelect},

      {CISP_CMD_CH_CAMERA_PIX_FREQ_CURRENT_GET, kWord, H::Query<sCICCurrentPix, &CICBase::SensorCurrentPixFreqGet>},
      {CISP_CMD_CH_CAMERA_PIX_FREQUENCY_GET, kTwoWords, H::FrequencyGet<sCICPixFreq, &CICBase::SensorPixFrequencyGet>},
      {CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT, kWord, H::PixelClockSelect},

      {CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_CURRENT_GET, kWord,
       H::Query<sCICCurrentChargePump, &CICBase::SensorCurrentChargePumpFreqGet>},
      {CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQUENCY_TOTAL_GET, kWord,
       H::Query<sCICCurrCfgChargePumpTotal, &CICBase::SensorCurrentChargePumpFrequencyTotalGet>},
      {CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQUENCY_GET, kTwoWords,
       H::FrequencyGet<sCICChargePumpFreq, &CICBase::SensorChargePumpFrequencyGet>},
      {CISP_CMD_CH_CAMERA_CHARGEPUMP_FREQ_SELECT, kWord, H::ChargePumpSelect},

      {CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_CURRENT_GET, kWord,
       H::Query<sCICCurrentAgileFreqArray, &CICBase::SensorCurrentAgileFreqArrayGet>},
      {CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_TOTAL_GET, kWord,
       H::Query<sCICAgileFreqArrayTotal, &CICBase::SensorAgileFreqArrayTotalGet>},
      {CISP_CMD_CH_CAMERA_AGILE_FREQ_ARRAY_CURRENT_SET, kWord, H::AgileListSet},

      {CISP_CMD_CH_CAMERA_LPDP_FREQUENCY_GET, kAnswer + sizeof(sCICLpdpFreq), H::LpdpFrequencyGet},
      {CISP_CMD_CH_LPDP_HS_RECEIVER_TUNING_SET, kWord, H::ReceiverTuningSet},
      {CISP_CMD_CH_LPDP_EQUALIZTION, offsetof(sCIspCmdChLpdpEqualization, dfeMode) + sizeof(uint16_t), H::Equalize},
      {CISP_CMD_CH_LPDP_EQUALIZTION_COE_GET, kPayloadOf<EqualizerCoefficients>, H::CoefficientsGet},
  };
  return RunCommand(kCommands, *this, command);
}
