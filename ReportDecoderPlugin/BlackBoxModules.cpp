#include "ReportDecoderPlugin/BlackBoxModules.h"

#include <algorithm>
#include <span>
#include <string_view>

#include "ReportDecoderPlugin/BlobNames.h"

namespace {

constexpr std::size_t kFirstBlockAt = 3;
constexpr std::size_t kFirstOptionAt = 7;
constexpr std::size_t kBlockHeader = 4;
constexpr std::size_t kCounter = 4;

// The end of an event's name. A numbered one stands for that many events, which end in 0, 1 and so on.
struct EventName {
  const char* text;
  int numbered = 0;
};

// An option byte that belongs to no event.
constexpr EventName kReservedOption = {nullptr};

constexpr EventName kBlackBox[] = {
    {"UNKNOWN"}, {"BAD_MODULE_ID"}, {"BAD_EVENT_ID"}, {"BAD_BUFFER_SZ"}, {"THROW_EXTERNAL"}};
constexpr EventName kPse[] = {{"AFE_LDO_FAULT"}, {"FS_PPM_LDO"}, {"AFE_BROWNOUT"},  {"FS_TX_PUP"},  {"FS_LDO_PUP"},
                              {"FS_LDO_2V5"},    {"FS_LDO_5V6"}, {"FS_IDAC_SWING"}, {"FS_DIG_ISO"}, {"FS_IDAC_PUP"}};
constexpr EventName kOpenShort[] = {{"UNKNOWN"},     {"DOUBLE_SHORT"}, {"SINGLE_SHORT"},
                                    {"DOUBLE_OPEN"}, {"SINGLE_OPEN"},  {"WEAK_OS"}};
constexpr EventName kScanLogger[] = {{"FAILED_IMAGE_ALLOC"}};
constexpr EventName kSvcSmgr[] = {
    {"FRAME_TRIG_ERR"}, {"SCANITEM_Q_ERR"}, {"PRODUCT_HANDLER_ERR"}, {"FRAME_TRIG_NOT_READY"}};
constexpr EventName kBlob[] = {{"GOOD_BLOB"},   {"BAD_MAGIC"},   {"BAD_CHECKSUM"}, {"UNSUPPORTED_HEADER_VERSION"},
                               {"OLD_VERSION"}, {"BAD_VERSION"}, {"DEFAULT"}};
constexpr EventName kHidspi[] = {{"ACK_SENT"},
                                 {"NAK_SENT"},
                                 {"BUSY_SENT"},
                                 {"ERR_SENT"},
                                 {"ACK_RECEIVED"},
                                 {"NAK_RECEIVED"},
                                 {"BUSY_RECEIVED"},
                                 {"ERR_RECEIVED"},
                                 {"INVALID_ACK_RECEIVED"},
                                 {"TRANSFER_INVALID_CRC"},
                                 {"TRANSFER_INVALID_LEN"},
                                 {"TRANSFER_INVALID_TYPE"},
                                 {"TRANSFER_INVALID_IFACE_ID"},
                                 {"TRANSFER_RECEIVED"},
                                 {"TRANSFER_SENT"},
                                 {"TRANSFER_RETRY"}};
constexpr EventName kHidspiMaster[] = {{"STRAVO_MISSING"}};
constexpr EventName kHidspiSlave[] = {
    {"SPI_CS_ACTIVATED"}, {"SPI_CS_DEACTIVATED"}, {"SPI_DATA_LOST"}, {"SPI_MODE_FAULT"}, {"SPI_XFER_COMPLETE"},
    {"SPI_XFER_ABORTED"}, {"BUS_PRESLEEP"},       {"BUS_SLEEP"},     {"BUS_RESUME"},     {"BUS_DETACH"}};
constexpr EventName kAlgs[] = {{"MIVRA_ITEM_TIMEOUT"},
                               {"TOUCH_DEADLINE_EXPIRED"},
                               {"FRAME_MISMATCH"},
                               {"MAX_MISSED_TRACKED_TOUCH"},
                               {"DISCARDED_PATH"},
                               {"DISCARDED_DIAG_PACKET"},
                               {"PIXEL_NOISE_RUN_CNT"},
                               {"PIXEL_NOISE_VALID_CNT"},
                               {"PIXEL_NOISE_INVALID_CNT"},
                               {"PIXEL_NOISE_BAD_CH_CNT"},
                               {"PIXEL_NOISE_PRE_HYST_BIN_", 5},
                               {"PIXEL_NOISE_POST_HYST_BIN_", 5},
                               {"PIXEL_NOISE_POST_HYST_BIN_5_10"},
                               {"PIXEL_NOISE_POST_HYST_BIN_11_20"},
                               {"PIXEL_NOISE_POST_HYST_BIN_21_N"},
                               {"PIXEL_NOISE_CNT_CH_", 48},
                               {"C2G_RUN_CNT"},
                               {"C2G_FAIL_CNT"},
                               {"C2G_FIRST_FAIL_CNT"},
                               {"C2G_MAX_FORCE_BIN_PASS"},
                               {"C2G_MAX_FORCE_BIN_FAIL_LOW"},
                               {"C2G_MAX_FORCE_BIN_FAIL_MED"},
                               {"C2G_MAX_FORCE_BIN_FAIL_HIGH"},
                               {"C2G_UNABLE_TO_DETECT"}};
constexpr EventName kSys[] = {{"BSYNC_MISSING"}, {"MISSED_HSPI_CS_EDGE"}};
constexpr EventName kXwq[] = {{"DOWNSTREAM_DEVICE_ABSENT"}, {"DEV_ATTACH_RETRY"},      {"TPT_TX_ERROR_COUNT"},
                              {"MIVRA_TX_ERROR_COUNT"},     {"SYSTEM_TX_ERROR_COUNT"}, {"TPT_TOUCH_RX_COUNT"},
                              {"TPT_XWQ_RX_COUNT"},         {"MIVRA_RX_COUNT"},        kReservedOption,
                              {"TOUCH_ATTACH_TIMEOUT"}};
constexpr EventName kOtp[] = {{"CHECKSUM_MISSING"}, {"POWERUP_FAILED"}, {"TRIM_MISSING"}};
constexpr EventName kPmgr[] = {{"WAKE_SRC_UNKNOWN"}};

struct Source {
  const char* name;
  std::string_view eventPrefix;
  std::span<const EventName> events;
  std::span<const EventName> moreEvents = {};
};

constexpr std::string_view kBlobPrefix = "BLOB";

class Builder {
 public:
  BlackBoxModule add(std::size_t index, const Source& source) {
    BlackBoxModule module = {source.name, source.eventPrefix == kBlobPrefix, index, counterAt_, {}};
    counterAt_ += kBlockHeader;
    for (const auto events : {source.events, source.moreEvents}) {
      for (const EventName& event : events) addEvents(module, std::string(source.eventPrefix), event);
    }
    return module;
  }

 private:
  void addEvents(BlackBoxModule& module, const std::string& prefix, const EventName& event) {
    if (!event.text) {
      ++optionAt_;
    } else if (event.numbered == 0) {
      addEvent(module, prefix, event.text);
    } else {
      for (int i = 0; i < event.numbered; ++i) addEvent(module, prefix, event.text + std::to_string(i));
    }
  }

  void addEvent(BlackBoxModule& module, const std::string& prefix, const std::string& name) {
    const std::string ending = "_EVENT_" + name;
    module.events.push_back({prefix + ending, (module.isBlob ? module.name : prefix) + ending, counterAt_, optionAt_});
    counterAt_ += kCounter;
    optionAt_ += 1;
  }

  std::size_t counterAt_ = kFirstBlockAt;
  std::size_t optionAt_ = kFirstOptionAt;
};

std::vector<BlackBoxModule> build() {
  const Source sources[] = {
      // by index, which is the order in the reports
      {"BLACK_BOX", "BLACK_BOX", kBlackBox},
      {"PSE", "PSE", kPse},
      {"OPEN_SHORT_TEST", "OPEN_SHORT", kOpenShort},
      {"SCAN_LOGGER", "SCAN_LOGGER", kScanLogger},
      {"SVC_SMGR", "SVC_SMGR", kSvcSmgr},
      {blob_names[0], kBlobPrefix, kBlob},
      {blob_names[1], kBlobPrefix, kBlob},
      {blob_names[2], kBlobPrefix, kBlob},
      {blob_names[3], kBlobPrefix, kBlob},
      {blob_names[4], kBlobPrefix, kBlob},
      {blob_names[5], kBlobPrefix, kBlob},
      {blob_names[6], kBlobPrefix, kBlob},
      {blob_names[7], kBlobPrefix, kBlob},
      {blob_names[8], kBlobPrefix, kBlob},
      {"HIDSPI_MASTER", "HIDSPI_MASTER", kHidspi, kHidspiMaster},
      {"ALGS", "ALGS", kAlgs},
      {"SYS", "SYS", kSys},
      {"XWQ", "XWQ", kXwq},
      {"HIDSPI_SLAVE", "HIDSPI_SLAVE", kHidspi, kHidspiSlave},
      {"OTP", "OTP", kOtp},
      {"PMGR", "PMGR", kPmgr},
      {blob_names[9], kBlobPrefix, kBlob},
  };
  std::vector<BlackBoxModule> modules;
  Builder builder;
  for (const Source& source : sources) modules.push_back(builder.add(modules.size(), source));

  // HIDSPI_SLAVE is shown next to HIDSPI_MASTER.
  constexpr int kMaster = 14, kSlave = 18;
  std::rotate(modules.begin() + kMaster + 1, modules.begin() + kSlave, modules.begin() + kSlave + 1);
  return modules;
}

}  // namespace

const std::vector<BlackBoxModule>& blackBoxModules() {
  static const std::vector<BlackBoxModule> modules = build();
  return modules;
}
