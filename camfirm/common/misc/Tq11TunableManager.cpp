#include "camfirm/common/misc/Tq11TunableManager.h"

#include <algorithm>

#include "camfirm/IspEngine/DefaultImageTune.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/PowerControlService/CPowerControlService.h"
#include "hardware/Hw.h"

using namespace tunables;

namespace {

constexpr char kLogSource[] = "common/misc/Tq11TunableManager";

constexpr std::uint32_t kSaveSetCapacity = 510;

constexpr std::uint64_t kPipeBases[] = {0x2'2B80'0000, 0x2'2B90'0000};
constexpr std::uint64_t kDepthBases[] = {0x2'2BA0'0000, 0x2'2BA1'0000};
constexpr std::uint64_t kFabricBridge = 0x2'2A00'0000;
constexpr std::uint64_t kProcessor = 0x2'2B00'0000;
constexpr std::uint64_t kProcessorWrapper = 0x2'2B40'0000;
constexpr std::uint64_t kPioDmaBases[] = {0x2'2BA8'4000, 0x2'2BA8'6000};
constexpr std::uint64_t kSmbBases[] = {0x2'2BAB'0000, 0x2'2BAB'1000, 0x2'2BAB'2000, 0x2'2BAB'3000};
constexpr std::uint64_t kCsi2Bases[] = {0x2'2BAB'8000, 0x2'2BAB'A000};

struct Mode {
  eTunableMode mode;
  const ModeTable* tunables;
  const RTDmaTable* dmas;
};
constexpr Mode kModes[] = {
    {TUNABLE_DEFAULT, &mTunableTableDefault, &mRTDmaConfigDefault},
    {TUNABLE_DEFAULT_FRONT, &mTunableTableDefault, &mRTDmaConfigDefault},
    {TUNABLE_M2M, &mTunableTableM2M, &mRTDmaConfigM2M},
    {TUNABLE_M2M_FRONT, &mTunableTableM2M, &mRTDmaConfigM2M},
    {TUNABLE_FACE_ID, &mTunableTableVUK, &mRTDmaConfigVUK},
    {TUNABLE_M2M_PIPE0, &mTunableTableM2MStats0, &mRTDmaConfigM2MStats0},
    {TUNABLE_M2M_PIPE1, &mTunableTableM2MStats1, &mRTDmaConfigM2MStats1},
};

const Mode* ModeFind(eTunableMode mode) {
  const Mode* found = std::ranges::find(kModes, mode, &Mode::mode);
  return found == std::end(kModes) ? nullptr : found;
}

void LoadAt(std::span<const std::uint64_t> bases, std::span<const sTunable> table) {
  for (const std::uint64_t base : bases) TunableManager::LoadStaticTunables(base, table);
}

template <typename Predicate>
std::uint32_t BandwidthOf(const RTDmaTable& dmas, Predicate counts, std::uint32_t& read, std::uint32_t& write) {
  read = write = 0;
  for (const sRTDmaConfig& dma : dmas)
    if (dma.active && counts(dma)) (dma.read ? read : write) += dma.bwr;
  return read + write;
}

}  // namespace

TunableManager* TqxTunableManager(CObject* parent, std::uint32_t sets) { return new Tq11TunableManager(parent, sets); }

Tq11TunableManager::Tq11TunableManager(CObject* parent, std::uint32_t sets)
    : TunableManager("Tq11TunableMgr", parent, sets, kSaveSetCapacity) {
  Tq11TunableManager::ReLoadAllTunables();
  std::ranges::fill(loaded_, false);
}

void Tq11TunableManager::ReLoadAllTunables() {
  ChipRevGet() == 0 ? LoadAt(kPipeBases, mTunableTableStatic) : LoadAt(kPipeBases, mTunableTableStaticB0);
  LoadAt(kDepthBases, mTunableTableTolvin);
  LoadStaticTunables(kFabricBridge, mTunableTableIspAXI2AF);
  LoadStaticTunables(kProcessor, mTunableTableAscLorvix);
  LoadStaticTunables(kProcessorWrapper, mTunableTableASCWrap);
  LoadAt(kPioDmaBases, mTunableTablePIODMA);
  LoadAt(kSmbBases, mTunableTableSMB);
  LoadAt(kCsi2Bases, mTunableTableMIPICSI2ISP);

  // The default image still holds the tunables of the mode that was current.
  if (mode_ != TUNABLE_DEFAULT) DefaultImageTune(mTunableTableDefault);
  std::ranges::fill(loaded_, false);
  mode_ = TUNABLE_DEFAULT;
  for (std::uint32_t pipe = 0; pipe < kPipes; ++pipe) LoadTunables(pipe, TUNABLE_DEFAULT);
}

void Tq11TunableManager::ReLoadStaticTunables(eStaticTunables which) {
  if (which == STATIC_TUNABLES_ISP)
    LoadAt(kPipeBases, mTunableTableStatic);
  else if (which == STATIC_TUNABLES_DEPTH)
    LoadAt(kDepthBases, mTunableTableTolvin);
  else if (LogsErrors())
    FFW_ERROR("unsupported staticTunable=%d", which);
}

void Tq11TunableManager::Unsupported(eTunableMode mode) const {
  if (LogsErrors()) FFW_ERROR("unsupported tunableMode=%d", mode);
}

std::span<const sTunable> Tq11TunableManager::GetTunableTable(eTunableMode mode) const {
  if (const Mode* found = ModeFind(mode)) return *found->tunables;
  Unsupported(mode);
  return {};
}

void Tq11TunableManager::LoadTunables(std::uint32_t pipe, eTunableMode mode) {
  if (pipe >= kPipes || (loaded_[pipe] && mode == mode_)) return;
  const std::span<const sTunable> table = GetTunableTable(mode);
  if (mode != mode_) {
    std::ranges::fill(loaded_, false);
    DefaultImageTune(table);
  }
  if (const Mode* found = ModeFind(mode)) expected_ = found->dmas;
  mode_ = mode;

  // The engine shares the domain, so the loader counts as one more client.
  CPowerControlService* power = CPowerControlService::instance;
  const bool client = power && power->RegisterDomainClientPriv(POWER_DOMAIN_BACK_END, true);
  for (const sTunable& tunable : table)
    HwWrite32(kPipeBases[pipe] + tunable.offset,
              tunable.AppliedTo(TunableRegisterRead(pipe, kPipeBases[pipe], tunable.offset)));
  if (client) power->RegisterDomainClientPriv(POWER_DOMAIN_BACK_END, false);
  loaded_[pipe] = true;
  CompleteLoading(pipe);
}

void Tq11TunableManager::ConfigRTDma(std::uint64_t channel, bool active, std::uint64_t dma, std::uint32_t bwr) {
  if (dma >= live_.size()) return;
  sRTDmaConfig& entry = live_[dma];
  const sRTDmaConfig& expected = (*expected_)[dma];
  const bool changes = entry.channel != channel || entry.active != active;
  if (bwr == 0) bwr = changes && entry.bwr == 0 ? expected.bwr : entry.bwr;
  entry = {static_cast<std::uint32_t>(channel), active, expected.read, bwr};
}

void Tq11TunableManager::InitRTDmaConfig(std::uint64_t channel, bool deactivate) {
  for (std::size_t dma = 0; dma < live_.size(); ++dma) {
    sRTDmaConfig& entry = live_[dma];
    const sRTDmaConfig& expected = (*expected_)[dma];
    if (expected.channel != channel) continue;
    if (deactivate) {
      entry.active = false;
    } else if (!entry.active) {
      if (entry.bwr > expected.bwr && LogsWarnings())
        FFW_WARNING("ch=%ld, actual BWR=%d is bigger than expected BWR=%d", channel, entry.bwr, expected.bwr);
      entry = expected;
    }
  }
}

std::uint32_t Tq11TunableManager::GetRTBWR(std::uint64_t channel, std::uint32_t& read, std::uint32_t& write) const {
  return BandwidthOf(
      live_, [channel](const sRTDmaConfig& dma) { return dma.channel == channel; }, read, write);
}

std::uint32_t Tq11TunableManager::GetRTBWR(std::uint32_t& read, std::uint32_t& write) const {
  return BandwidthOf(
      live_, [](const sRTDmaConfig&) { return true; }, read, write);
}

std::uint32_t Tq11TunableManager::GetRTBWR() const {
  std::uint32_t read, write;
  return GetRTBWR(read, write);
}

void Tq11TunableManager::DumpRTDmaConfig(std::uint64_t channel) const {
  for (std::size_t dma = 0; dma < live_.size(); ++dma)
    if (live_[dma].active && live_[dma].channel == channel)
      outputter_("    RTDmaId=%ld: BWR=%d\n", dma, live_[dma].bwr);
}

void Tq11TunableManager::DumpDmaInfo(bool verbose) {
  constexpr std::uint32_t kDmaConfigMask = 0x0F00'00F0;  // only the record of a DMA's first register has it
  constexpr std::uint32_t kDmaEnabled = 1;
  if (mode_ != TUNABLE_DEFAULT) Unsupported(mode_);
  int enabled = 0;
  for (const sTunable& tunable : mTunableTableDefault) {
    const std::uint32_t first = HwRead32(kPipeBases[0] + tunable.offset);
    const std::uint32_t second = HwRead32(kPipeBases[1] + tunable.offset);
    const bool isEnabledDma = tunable.mask == kDmaConfigMask && ((first | second) & kDmaEnabled);
    enabled += isEnabledDma;
    if (verbose)
      CLogger::Print("%#x: %#x, %#x\n", tunable.offset, first, second);
    else if (isEnabledDma)
      CLogger::Print("DMACfg=%#x:\t(%#x,%#x)\n", tunable.offset, first, second);
  }
  CLogger::Print("%d DMA Chanels Enabled\n", enabled);
}
