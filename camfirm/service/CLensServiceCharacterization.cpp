// Finds out how a module's lens answers to its actuator, from the platform's own list or from what the host sends.

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Platform.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/service/CLensService.h"

namespace {

using enum sLensCharacterization::eCoefficient;

constexpr float kDacMax = 255;
constexpr std::uint32_t kVendorBits = 0xF0;  // of a lens, actuator or integrator identifier

constexpr sLensSetFileEntry BuiltIn(std::uint32_t sensor, std::uint32_t lens, std::uint32_t actuator,
                                    std::uint8_t integrator, const std::array<float, kCoefficients>& coefficients) {
  sLensSetFileEntry entry{
      lens,
      actuator,
      {.sensorID = sensor, .integratorInfo = integrator, .lensCoefficientsValid = 1, .gravityFactor = 36.67f}};
  std::ranges::copy(coefficients, entry.value.lensCoefficients);
  return entry;
}

constexpr sLensCharacterization kDefault = BuiltIn(4, 0, 0, 3, {48, 2742.1f, 0.9846f, 2750.2f, 0.7917f}).value;

constexpr sLensSetFileEntry kSetFileA[] = {
    BuiltIn(0x229, 0x20, 0x20, 0x10, {48, 2956.4f, 0.1069f, 2919.8f, 0.9021f}),
    BuiltIn(0x229, 0x10, 0x20, 0x10, {52, 2940.8f, 0.2074f, 2903.8f, 0.9461f}),
    BuiltIn(0x229, 0x10, 0x20, 0x20, {48, 2938.9f, 0.101f, 2904.9f, 0.7923f}),
    BuiltIn(0x229, 0x10, 0x10, 0x20, {48, 2950, 0.0596f, 2902.8f, 1.0433f}),
    BuiltIn(0x229, 0x10, 0x10, 0x10, {52, 2947, 0.0689f, 2897, 1.0106f}),
};
constexpr sLensSetFileEntry kSetFileB[] = {
    BuiltIn(0x237, 0x10, 0x10, 0x10, {48, 2746.7f, 0.8952f, 2749.6f, 0.9086f}),
    BuiltIn(0x237, 0x10, 0x20, 0x10, {28, 2766.6f, 0.3263f, 2752.2f, 0.9899f}),
    BuiltIn(0x237, 0x10, 0x20, 0x20, {24, 2760.6f, 0.5059f, 2753.1f, 0.9893f}),
    BuiltIn(0x237, 0x20, 0x20, 0x10, {24, 2738.1f, 0.0086f, 2717.1f, 1.0286f}),
    BuiltIn(0x237, 0x10, 0x10, 0x20, {32, 2765.1f, 0.0986f, 2738.4f, 1.0716f}),
};
constexpr sLensSetFileEntry kSetFileC[] = {
    BuiltIn(0x237, 0x10, 0x10, 0x10, {48, 2746.7f, 0.8952f, 2749.6f, 0.9086f}),
    BuiltIn(0x237, 0x10, 0x20, 0x10, {48, 2757.2f, 0.9139f, 2764.8f, 0.7499f}),
    BuiltIn(0x237, 0x10, 0x20, 0x20, {48, 2748.3f, 1.019f, 2761.1f, 0.7745f}),
    BuiltIn(0x237, 0x30, 0x20, 0x20, {48, 2722.4f, 0.564f, 2709.9f, 0.8161f}),
    BuiltIn(0x237, 0x30, 0x20, 0x10, {48, 2726.3f, 0.5577f, 2715.2f, 0.7924f}),
};

// Returns nothing for the platforms whose host supplies the list.
std::span<const sLensSetFileEntry> BuiltInSetFile() {
  switch (PlatformId()) {
    case 37:
    case 56:
    case 57:
    case 59:
    case 60:
    case 61:
    case 62:
      return kSetFileA;
    case 26:
      return kSetFileB;
    case 42:
      return kSetFileC;
    default:
      return {};
  }
}

bool Agrees(std::uint32_t wanted, std::uint32_t actual, std::uint32_t mask) {
  return wanted == 0 || ((wanted ^ actual) & mask) == 0;
}

sLensSetFileEntry FromHost(const sCIspLensCalibrationData& data) {
  sLensSetFileEntry entry{data.lensId,
                          data.actuatorId,
                          {.sensorID = data.sensorId,
                           .integratorInfo = static_cast<std::uint8_t>(data.integratorInfo),
                           .lensCoefficientsValid = 1,
                           .gravityFactor = FixedToFloat<16>(data.gravityFactor)}};
  for (int i = 0; i < kCoefficients; ++i) entry.value.lensCoefficients[i] = FixedToFloat<16>(data.lensCoefficients[i]);
  return entry;
}

sCIspLensCalibrationData ToHost(const sLensSetFileEntry& entry) {
  sCIspLensCalibrationData data{.lensId = entry.lensId,
                                .actuatorId = entry.actuatorId,
                                .sensorId = entry.value.sensorID,
                                .integratorInfo = entry.value.integratorInfo,
                                .lensCoefficients = {},
                                .gravityFactor = FloatToFixed<16, std::uint32_t>(entry.value.gravityFactor)};
  for (int i = 0; i < kCoefficients; ++i) data.lensCoefficients[i] = FloatToFixed<16>(entry.value.lensCoefficients[i]);
  return data;
}

}  // namespace

bool CLensService::Module::Matches(const sLensSetFileEntry& entry, std::uint32_t partMask) const {
  return Agrees(entry.value.sensorID, sensorId, ~0u) && Agrees(entry.lensId, lensId, partMask) &&
         Agrees(entry.value.integratorInfo, integratorId, partMask) && Agrees(entry.actuatorId, actuatorId, partMask);
}

void CLensService::SetSensorModuleInfo(std::uint64_t channel, std::uint32_t sensorId, std::uint32_t lensId,
                                       std::uint32_t actuatorId, std::uint32_t integratorId) {
  if (channel >= kServiceChannels) return;
  const CResourceLock lock(lock_);
  Channel& lens = channels_[channel];
  lens.module = {true, sensorId, lensId, actuatorId, integratorId};

  std::span<const sLensSetFileEntry> list = BuiltInSetFile();
  if (list.empty()) list = {hostEntries_, hostEntryCount_};
  for (std::uint32_t i = 0; i < list.size(); ++i) {
    if (!lens.module.Matches(list[i], kVendorBits)) continue;
    CLogger::Log("Matched one here for the sensorId (%x) lenID (%d) actuatorId (%d) integratorId (%d) in item %d\n",
                 sensorId, lensId, actuatorId, integratorId, i);
    lens.entry = list[i];
    lens.characterized = true;
    return;
  }
}

void CLensService::SetLensCalibrationInfo(std::uint64_t channel,
                                          const sCIspCmdChSensorLensCalibrationDataSet* command) {
  Channel& lens = ChannelGet(channel);
  const CResourceLock lock(lock_);
  if (hostEntryCount_ >= kHostEntriesMax) return;
  const sLensSetFileEntry entry = FromHost(command->data);
  const Module& module = lens.module;
  if (!module.known) {
    hostEntries_[hostEntryCount_++] = entry;
    return;
  }
  if (lens.characterized || !module.Matches(entry, ~0u)) return;
  CLogger::Log("Matched one here for the sensorId (0x%x) lenID (0x%x) actuatorId (%d) integratorId (%d) in item %d\n",
               module.sensorId, module.lensId, module.actuatorId, module.integratorId, hostEntryCount_);
  lens.entry = entry;
  lens.characterized = true;
}

void CLensService::GetLensCalibrationInfo(std::uint64_t channel,
                                          sCIspCmdChSensorLensCalibrationDataGet* command) const {
  const Channel& lens = ChannelGet(channel);
  const CResourceLock lock(lock_);
  const bool valid = lens.module.known && lens.characterized;
  command->valid = valid;
  if (valid) command->data = ToHost(lens.entry);
}

const sLensCharacterization* CLensService::GetLenCharacterizationData(std::uint64_t channel) const {
  if (channel >= kServiceChannels) return nullptr;
  return channels_[channel].characterized ? &channels_[channel].entry.value : &kDefault;
}

int CLensService::GetLenPosition(float* position, std::uint64_t channel, std::uint32_t dac, float gravity) const {
  if (channel >= kServiceChannels || !channels_[channel].characterized) return kFailed;
  const sLensCharacterization& lens = channels_[channel].entry.value;
  const float code =
      std::floor(std::clamp(static_cast<float>(dac) - lens.gravityFactor * gravity, 0.0f, kDacMax) + 0.5f);
  const float* c = lens.lensCoefficients;
  *position = code < c[kKnee] ? code * c[kSlopeBelow] + c[kOffsetBelow] : code * c[kSlopeAbove] + c[kOffsetAbove];
  return 0;
}

int CLensService::Info() const {
  CObject::Info();
  constexpr int kChannel = 0;
  const CResourceLock lock(lock_);
  if (!channels_[kChannel].characterized) return 0;
  const sLensSetFileEntry& entry = channels_[kChannel].entry;
  outputter_(" pSetFileList[%d].actuatorId = 0x%x\n", kChannel, entry.actuatorId);
  outputter_(" pSetFileList[%d].lensId = 0x%x\n", kChannel, entry.lensId);
  outputter_(" pSetFileList[%d].value.gravityFactor = %f\n", kChannel, entry.value.gravityFactor);
  outputter_(" pSetFileList[%d].value.integratorInfo = 0x%x\n", kChannel, entry.value.integratorInfo);
  outputter_(" pSetFileList[%d].value.sensorID = 0x%x\n", kChannel, entry.value.sensorID);
  outputter_(" pSetFileList[%d].value.lensCoefficientsValid = 0x%d\n", kChannel, entry.value.lensCoefficientsValid);
  for (int i = 0; i < kCoefficients; ++i)
    outputter_(" pSetFileList[%d].value.lensCoefficients[%d] = %f\n", kChannel, i, entry.value.lensCoefficients[i]);
  return 0;
}
