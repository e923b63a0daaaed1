// The health check, the self-test and the debug commands.
#include <algorithm>
#include <cstring>

#include "camfirm/common/Debug/CDebugUtility.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camfirm/drivers/SENSOR/IMX590/IMX590RegSetting.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

using namespace IMX590;
using BitField = CImageSensorIMX590::BitField;

namespace {

struct Meaning {
  std::uint8_t value;
  const char* text;
};
constexpr Meaning kTrainingErrors[] = {
    {17, "Full Link Training is NG (CR error)"},
    {18, "Full Link Training is NG (EQ error)"},
    {21, "Full Link Training is NG (Link Rate error)"},
    {33, "Test Automation is NG (CR error)"},
    {34, "Test Automation is NG (EQ error)"},
    {37, "Test Automation is NG (Link Rate error, Lane Count error)"},
    {54, "FAST_LT_NG_PARAM_ERROR"},
    {113, "AUX CH error in Link Training"},
    {114, "Lane Count error in Link Training"},
    {115, "Lane Swap error in Link Training"},
};
constexpr Meaning kLinkStates[] = {
    {'r', "State Reset"},       {'B', "State Boot"},          {'V', "State VT-PLL Start"},
    {'v', "State VT-PLL Stop"}, {'O', "State OT-PLL Start"},  {'o', "State OT-PLL Stop"},
    {'R', "State Re-Training"}, {'L', "State Link-Training"}, {'M', "State Link Maintenance"},
    {'A', "State ALPM"},        {'C', "State VC Change"},     {'G', "State PLL Agile"},
    {'D', "State Manual DPCD"}, {'Y', "State Standby"},       {'E', "State Error"},
};
constexpr Meaning kStreamStates[] = {{0, "Not streaming, No Aux"}, {1, "Not streaming"}, {2, "No Aux"}};

void FaultLog(unsigned reg, const char* text) { CLogger::Log("IMX590 Fault Decode 0x%X: %s\n", reg, text); }

void FaultDecode(unsigned reg, std::span<const Meaning> meanings, std::uint8_t value) {
  if (const auto found = std::ranges::find(meanings, value, &Meaning::value); found != meanings.end())
    FaultLog(reg, found->text);
}

// The configurations of the self-test: one that starts with the first phase, one for each of the four, and one for all.
enum SelfTestConfig : std::uint32_t { kStart = 6, kFirstPhase = 8, kLastPhase = 11, kAllPhases = 14 };
constexpr std::uint32_t kCombinedPhase = 4;

constexpr bool IsPhase(std::uint32_t config) { return config >= kFirstPhase && config <= kLastPhase; }
constexpr bool IsSelfTest(std::uint32_t config) { return config == kStart || config == kAllPhases || IsPhase(config); }

constexpr BitField Low(std::uint16_t reg, std::uint16_t width, int value) {
  return {reg, width, 0, static_cast<std::uint16_t>(value)};
}
constexpr BitField Byte(std::uint16_t reg, int value) { return Low(reg, 8, value); }

// clang-format off
constexpr BitField kUnlock[] = {
    Low(0x30EB, 4, 5), Low(0x30EB, 4, 12), Byte(0x300A, 0xFF), Byte(0x300B, 0xFF), Low(0x30EB, 4, 5), Low(0x30EB, 4, 9)};
constexpr BitField kTestBias[] = {Low(0x5E88, 7, 0x50), {0x5E88, 1, 7, 1}};
constexpr BitField kTestFrame[] = {
    Low(0x0939, 5, 1), Byte(0x093A, 0x21), Byte(0x093B, 0x10), Low(0x093D, 5, 0), Byte(0x093E, 0xFE), Byte(0x093F, 0xE8),
    Low(0x6B00, 1, 0), Byte(0x484B, 0x30), Byte(0x0065, 0xFF), Byte(0x094F, 0xFF), Low(0x492C, 3, 3), {0x492C, 1, 4, 1},
    Low(0x5EC3, 1, 1)};

constexpr sSensorRegister kReference[] = {
    {0x022C, 0x01}, {0x0211, 0x80}, {0x0212, 0x00}, {0x0214, 0x18}, {0x0218, 0x0C}, {0x021C, 0x00}, {0x021D, 0x00},
    {0x0228, 0x34}, {0x0229, 0xBC}, {0x022A, 0x00}, {0x0270, 0x20}, {0x0271, 0x00}, {0x0250, 0x01}, {0x0251, 0x02},
    {0x0254, 0x03}, {0x0255, 0xE8}, {0x0256, 0x03}, {0x0257, 0xE8}, {0x0264, 0x3E}, {0x0267, 0x02}, {0x0252, 0x02},
    {0x0260, 0x03}, {0x0261, 0xE8}, {0x0262, 0x03}, {0x0263, 0xE8}, {0x02EC, 0x00}, {0xD2B1, 0x00}};

constexpr std::uint16_t kSpotValues = 0xD2A8;  // four numbers of twelve bits, of which a phase sets one
constexpr std::uint8_t kVariants[] = {0xD1, 0x21, 0x13};  // register 0x0950, by the configuration's index
using PhaseList = std::array<BitField, 75>;

constexpr PhaseList PhaseListMake(std::uint32_t phase, std::uint8_t variant) {
  constexpr int kPaths[] = {1, 2, 1, 2, 3}, kRanges[] = {0, 0, 3, 3, 3};
  PhaseList list = {};
  auto* next = list.data();
  const auto add = [&next](std::initializer_list<BitField> fields) { next = std::ranges::copy(fields, next).out; };
  add({Low(0xA598, 3, 3), Byte(0xD299, 0), Low(0x5E88, 7, 0x74), {0x5E88, 1, 7, 1}, Byte(0xD309, 0), Byte(0xD30B, 0),
       Byte(0x0300, 0xCC), Byte(0x0301, phase), Low(0x0064, 2, 1), Byte(0x0065, 0xD8), Byte(0x0066, 0x0D),
       Byte(0x0067, 1), Byte(0x0131, 0x6C), Low(0x0280, 1, 1), Low(0x0284, 1, 1), Low(0x0939, 6, 9), Byte(0x093A, 0x89),
       Byte(0x093B, 0x68), Low(0x093D, 6, 8), Byte(0x093E, 0xD9), Byte(0x093F, 0x80), Low(0x094E, 2, 1),
       Byte(0x094F, 0xD8), Low(0x0950, 4, variant & 0x0F), {0x0950, 4, 4, static_cast<std::uint16_t>(variant >> 4)},
       Low(0x0952, 5, 0x10), Low(0x0953, 5, 0x17), Byte(0x4060, 0x35), Low(0x4814, 3, 4), Byte(0x4815, 0xA6),
       Low(0x4816, 2, 2), Byte(0x4817, 0xFF), Low(0x64E2, 2, kPaths[phase]), Low(0x6B00, 1, 0),
       Low(0x6B21, 2, kRanges[phase]), Byte(0x6B22, 0), Byte(0x6B23, 0)});
  for (std::uint16_t i = 0; i < kCombinedPhase; ++i) {
    const int value = phase == i || phase == kCombinedPhase ? 0xFFF : 0;
    add({Low(kSpotValues + 2 * i, 4, value >> 8), Byte(kSpotValues + 2 * i + 1, value & 0xFF)});
  }
  add({Byte(0xD290, 0x64), Low(0x5EC3, 1, 1)});
  for (std::uint16_t reg = 0xD3D1; reg <= 0xD3F7; reg += 2) add({Byte(reg, 0)});
  add({Low(0x6411, 6, 8), Byte(0x6412, 0xD9), Byte(0x6413, 0x7E), Byte(0xD88D, 0), Low(0x4005, 1, 1), Low(0x0280, 1, 0),
       Low(0x0284, 1, 0), Low(0xA598, 3, 0)});
  return list;
}
static_assert(PhaseListMake(0, 0).back().reg == 0xA598);
// clang-format on

// A self-test frame's record is a bank and the global settings as the host would have sent them, but little-endian.
constexpr std::size_t kRecordSpotValues = 442, kRecordReadBack = 1621;
constexpr struct {
  std::size_t offset;
  std::uint16_t firstRegister, bytes;
} kRecordFields[] = {{4, 0x0300, 2},    {1596, 0x0939, 3}, {1600, 0x093D, 3}, {1618, 0x094E, 2}, {1620, 0x0950, 1},
                     {1622, 0x0952, 1}, {1623, 0x0953, 1}, {1642, 0x0131, 1}, {1791, 0x0064, 2}};

void RecordMake(const PhaseList& list, std::span<std::uint8_t> record) {
  const auto put = [&](std::size_t offset, std::uint16_t firstRegister, int bytes) {
    for (const BitField& field : list) {
      const int fromTop = field.reg - firstRegister;
      if (fromTop >= 0 && fromTop < bytes) record[offset + bytes - 1 - fromTop] |= field.value << field.lowestBit;
    }
  };
  std::ranges::fill(record, 0);
  for (const auto& field : kRecordFields) put(field.offset, field.firstRegister, field.bytes);
  for (std::size_t i = 0; i < kCombinedPhase * kTofSpots; ++i)
    put(kRecordSpotValues + 2 * i, static_cast<std::uint16_t>(kSpotValues + i / kTofSpots * 2), 2);
}

}  // namespace

std::uint32_t CImageSensorIMX590::ValidateConfig() {
  constexpr std::uint32_t kLinkFault = 0x10'0000, kVbdFault = 0x20'0000;
  constexpr std::uint8_t kFirstWriteError = 246, kStreamingWithAux = 3;
  constexpr std::uint64_t kLeastVbdCount = 31;
  constexpr float kMostVbdMean = 1020;
  std::uint8_t link[4] = {}, stream = 0;
  ReadBytes(kLinkState, link);
  if (const int result = ReadBytes(kStreamStatus, {&stream, 1})) {
    CLogger::Log("IMX590 I2C error! (%x)\n", result);
    return kLinkFault;
  }
  const auto [state, auxError, trainingFailed, trainingError] = link;
  CLogger::Log("IMX590 (%x): Stat 0x2C4=0x%x 0x2C5=0x%x 0x2C6=0x%x 0x2C7=0x%x 0x110=0x%x VBD=%f,%llu\n", 0, state,
               auxError, trainingFailed, trainingError, stream, vbdMean_, static_cast<unsigned long long>(vbdCount_));

  std::uint32_t faults = auxError || trainingFailed || trainingError ? kLinkFault : 0;
  if (auxError) FaultLog(kLinkState + 1, auxError < kFirstWriteError ? "AUX Read Error" : "AUX Write Error");
  if (trainingFailed) FaultLog(kLinkState + 2, "Last Link Training is NG");
  FaultDecode(kLinkState + 3, kTrainingErrors, trainingError);
  if (!streaming_) {
    CLogger::Log("IMX590 Not streaming, Skipping state checks!\n");
  } else if ((state != 'A' && state != 'M') || stream != kStreamingWithAux) {
    faults |= kLinkFault;
    FaultDecode(kLinkState, kLinkStates, state);
    FaultDecode(kStreamStatus, kStreamStates, stream);
  }
  if (vbdCount_ >= kLeastVbdCount) return vbdMean_ > kMostVbdMean ? faults | kVbdFault : faults;
  CLogger::Log("IMX590 Not enough frames, Skipping VBDMON check!\n");
  return faults;
}

// Fields of consecutive registers go out as one burst. A field of less than a byte keeps the register's other bits.
void CImageSensorIMX590::sendSensorBistConfig(std::span<const BitField> fields) {
  while (!fields.empty()) {
    const std::uint16_t first = fields[0].reg;
    std::uint8_t run[kMaxBurstBytes] = {};
    std::size_t length = 0;
    for (; length < std::min(fields.size(), sizeof run) && fields[length].reg == first + length; ++length) {
      const auto [reg, width, lowestBit, value] = fields[length];
      const std::uint32_t mask = width < 8 ? ShiftLeft((1u << width) - 1, lowestBit) : 0;
      run[length] = static_cast<std::uint8_t>(
          width < 8 ? (ReadOneByte(reg) & ~mask) | (ShiftLeft<std::uint32_t>(value, lowestBit) & mask) : value);
    }
    WriteBytes(first, {run, length});
    EventLog(EVT_I2C_WRITE, __builtin_bswap16(first), run[1] << 8 | run[0]);
    fields = fields.subspan(length);
  }
}

void CImageSensorIMX590::SelfTestBitsSend() {
  sendSensorBistConfig(kUnlock);
  ISP_delay(0, 2);
  sendSensorBistConfig(kTestBias);
  ISP_delay(0, 2);
  sendSensorBistConfig(kTestFrame);
}

// A sensor that does not stream only gets its records.
void CImageSensorIMX590::SelfTestRun(std::uint32_t setting) {
  static constexpr sSensorRegister kRestart[] = {{kAnalogOn, 0}, {0x0103, 1}};
  if (setting == kStart) selfTestEnabled_ = 1;
  if (!IsES2() || !IsSelfTest(setting)) return;
  const std::uint8_t variant = kVariants[selfTestIndex_];
  for (std::uint32_t phase = 0; phase < kSelfTestLists; ++phase)
    RecordMake(PhaseListMake(phase, variant), selfTestRecords_[phase]);
  if (!streaming_) return;

  Send({kRestart, kMakerAccessES2, kStartES2});
  LinkSetUp();
  RawTemperatureRead(true, &selfTestTemperature_);
  sendSensorBistConfig(kUnlock);
  ISP_delay(0, 2);
  if (setting != kStart)
    sendSensorBistConfig(PhaseListMake(IsPhase(setting) ? setting - kFirstPhase : kCombinedPhase, variant));
  WriteValue(kLinkEnable, 1);
}

// Returns the phase that the sensor is then in.
std::uint32_t CImageSensorIMX590::ApplyDnlBistPhase(std::uint32_t phase) {
  std::uint32_t config = configIndex_;
  if (!IsSelfTest(config)) return phase;
  if (config == kStart)
    config = kFirstPhase;
  else if (config != kAllPhases && selfTestEnabled_ && phase < kCombinedPhase)
    config = kFirstPhase + phase;
  configIndex_ = static_cast<std::int16_t>(config);
  WriteValue(kLinkEnable, 0);
  InitSettingsSet(config);
  WriteValue(kLinkEnable, 1);
  return config == kAllPhases ? kCombinedPhase : config - kFirstPhase;
}

void CImageSensorIMX590::RegistersCheck() {
  for (const auto& [reg, expected] : kReference) {
    const std::uint8_t value = ReadOneByte(reg);
    CLogger::Print("Reg %02x%02x = %02x vs %02x -- %s\n", reg >> 8, reg & 0xFF, value, expected,
                   value == expected ? "match" : "mismatch");
  }
}

int CImageSensorIMX590::TofRegisterDump() {
  constexpr std::size_t kDumpBytes = 0xF833;
  auto* const dump = static_cast<std::uint8_t*>(CSharedMemory::Malloc(
      kDumpBytes, SharedMemoryTag("MISC"), this, nullptr, CACHE_MODE_LEGACY, kLogSource, __LINE__));
  if (!dump) return 1;
  WriteValue(kSoftwareSync, 1);
  ISP_delay(0, 200);
  int result = 0;
  for (std::size_t reg = 0; result == 0 && reg < kDumpBytes; reg += kMaxBurstBytes)
    result = ReadBytes(static_cast<std::uint16_t>(reg), {dump + reg, std::min(kMaxBurstBytes, kDumpBytes - reg)});
  if (result == 0) CDebugUtility::saveDebugFile(dump, kDumpBytes, "KestrovalRegs.bin");
  CSharedMemory::Free(dump);
  return result;
}

std::uint64_t CImageSensorIMX590::VbdStatistic(std::uint64_t operation, std::uint64_t sample) {
  enum : std::uint64_t { kReset, kAdd, kPrint };
  if (operation == kReset) {
    vbdMean_ = 0;
    vbdCount_ = 1;
  }
  if (operation == kAdd) vbdMean_ += (static_cast<float>(sample) - vbdMean_) / static_cast<float>(vbdCount_++);
  if (operation != kPrint) return 0;
  CLogger::Print("IM590 VBD Stats: Val=%f Num=%lld", vbdMean_, static_cast<long long>(vbdCount_));
  return Saturate<std::uint32_t>(vbdMean_);
}

std::uint64_t CImageSensorIMX590::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b, std::uint64_t) {
  enum : std::uint64_t {
    kSyncModeSet,
    kRegisters,
    kVbdStatistic,
    kBitsSend,
    kIndexSet,
    kRecordGet,
    kPhaseApply,
    kIsSelfTest,
    kMultiplierGet,
    kEnableSet,
    kEnableGet,
    kIndexGet,
  };
  switch (code) {
    case kSyncModeSet:
      if (a <= 1) SetSyncMode(a ? SENSOR_SYNC_EXTERNAL : SENSOR_SYNC_SOFTWARE);
      return 0;
    case kRegisters:
      if (a == 0) TofRegisterDump();
      if (a == 1) RegistersCheck();
      return 0;
    case kVbdStatistic:
      return VbdStatistic(a, b);
    case kBitsSend:  // The host can name any address, but only its own memory is read.
      if (a <= UINT32_MAX && b % alignof(BitField) == 0 && InSharedWindow(b, a * sizeof(BitField)))
        sendSensorBistConfig({reinterpret_cast<const BitField*>(b), a});
      return 0;
    case kIndexSet:
      a &= 0xFFFF;
      CLogger::Log("IMX590 DNL BIST Config index = %ul\n", static_cast<unsigned>(a));
      if (a < std::size(kVariants)) selfTestIndex_ = static_cast<std::uint32_t>(a);
      return 0;
    case kRecordGet:
      if (a >= kSelfTestLists) return 0;
      selfTestRecords_[a][kRecordReadBack] = ReadOneByte(0x0951);
      return reinterpret_cast<std::uintptr_t>(selfTestRecords_[a]);
    case kPhaseApply:
      return ApplyDnlBistPhase(static_cast<std::uint32_t>(a));
    case kIsSelfTest:
      return IsSelfTest(configIndex_);
    case kMultiplierGet:
      return pllMultiplier_;
    case kEnableSet:
      selfTestEnabled_ = a;
      return 0;
    case kEnableGet:
      return selfTestEnabled_;
    case kIndexGet:
      return selfTestIndex_;
    default:
      return 0;
  }
}
