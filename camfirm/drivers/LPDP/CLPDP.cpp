#include "camfirm/drivers/LPDP/CLPDP.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "drivers/LPDP/CLPDP";

constexpr unsigned long kTuningValues = 1;
constexpr std::uint32_t kMaxTrim = 15;

}  // namespace

int CLPDP::ReceiverTuningSet(const std::uint32_t* values, std::uint32_t count) {
  if (!values) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Invalid NULL tuning param", Name(), __func__);
    return 1;
  }
  if (count < kTuningValues) {
    if (LogsWarnings())
      FFW_WARNING("%s: %s: Not enough tuning values for each PHY RX, expect %lu got %u", Name(), __func__,
                  kTuningValues, count);
    return 1;
  }
  if (count > kTuningValues && LogsWarnings())
    FFW_WARNING("%s: %s: Number of tuning values exceed supported max %lu", Name(), __func__, kTuningValues);
  if (values[0] == 0 || values[0] > kMaxTrim) {
    if (LogsErrors()) FFW_ERROR("%s: %s: Illegal LPDP iTrim value: 0x%x", Name(), __func__, values[0]);
    return 1;
  }
  currentTrim_ = values[0];
  return 0;
}
