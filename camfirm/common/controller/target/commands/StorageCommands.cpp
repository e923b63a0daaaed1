// The camera module's memory chip and its sections.

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CaptureReplies.h"
#include "camfirm/common/controller/target/CDSControllerBase.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/HostCommands.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBaseChannelCmd";
constexpr std::uint32_t kDevices = CIC_DEVICE_DISPLAY_ALS_CAL - CIC_DEVICE_STORAGE + 1;

// The data follows.
struct sCIspCmdChNVStorageData {
  sCIspControllerCmdHdrCh header;
  std::uint32_t device;
  std::uint32_t offset;
  std::uint32_t bytes;  // wanted, and in the reply those that were read
};
static_assert(sizeof(sCIspCmdChNVStorageData) == 24);

bool DeviceExists(const CDSControllerBase& c, std::uint32_t device) {
  if (device >= kDevices && c.LogsErrors()) FFW_ERROR("[%s] Unknown NVStorage device %d.\n", c.Name(), device);
  return device < kDevices;
}

int InfoGet(CDSControllerBase&, CmdContext& command) {
  sCICNVStorageInfo storage;
  const int result = command.info.capture->NVStorageInfoGet(&storage);
  command.SetValue<sCICNVStorageInfo>(storage);
  return result;
}

int DataGet(CDSControllerBase& c, CmdContext& command) {
  auto record = command.Read<sCIspCmdChNVStorageData>();
  if (!DeviceExists(c, record.device)) return kFailed;
  record.bytes = std::min<std::uint32_t>(record.bytes, command.Length() - sizeof record);
  const int result = command.info.capture->DeviceNVMGet(
      command.info.channel, static_cast<eCICDevice>(CIC_DEVICE_STORAGE + record.device),
      static_cast<std::uint8_t*>(command.At(sizeof record, record.bytes)), record.offset, &record.bytes);
  command.Write(record);
  return result;
}

int DataSet(CDSControllerBase& c, CmdContext& command) {
  return DeviceExists(c, command.Value<std::uint32_t>()) ? 0 : kFailed;
}

}  // namespace

CmdResult CDSControllerBase::StorageCommands(CmdContext& command) {
  static constexpr CmdRow<CDSControllerBase> kCommands[] = {
      {CISP_CMD_CH_NVSTORAGE_INFO_GET, kPayloadOf<sCICNVStorageInfo>, InfoGet},
      {CISP_CMD_CH_NVSTORAGE_DATA_GET, sizeof(sCIspCmdChNVStorageData), DataGet},
      {CISP_CMD_CH_NVSTORAGE_DATA_SET, kPayloadOf<std::uint32_t>, DataSet},
  };
  return RunCommand(kCommands, *this, command);
}
