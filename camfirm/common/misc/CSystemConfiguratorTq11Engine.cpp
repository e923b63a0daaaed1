// The life of the ISP engine, and the register banks around a suspension.
#include <utility>

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspEngineServerTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/misc/CSystemConfiguratorTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CRoot.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CGPIOManager.h"

namespace {

constexpr int kServerPriority = 46;
constexpr std::uint32_t kConnections = 20;
constexpr std::uint32_t kQueueRows = 2, kQueueColumns = 4, kQueueDepth = 10;

// The images that are no job slots: the defaults, the two saved banks, one for each channel, and a spare.
constexpr std::uint32_t kOtherImages = 8;

// The host reads how far a resumption got: one of these plus the section.
constexpr std::uint32_t kRestoringBank[kIspBanks] = {0x5A06'0300, 0x5A06'0380};

}  // namespace

// Without shared memory there is no engine, and CIspEngineServer::pGlobalInstance stays null.
void CSystemConfiguratorTq11::CreateISPEngine(std::uint32_t images) {
  if (CIspHWRegConfigTq11::Init(images, images) != 0 || CIspFDRegConfigTq11::Init(images) != 0) return;
  if (!CIspEngineServer::pGlobalInstance)
    CIspEngineServer::pGlobalInstance = new CIspEngineServerTq11("IspEngServerTq11", CRoot::Instance(), kServerPriority,
                                                                 kConnections, kQueueRows, kQueueColumns, kQueueDepth);
  CSystemConfigurator::CreateISPEngine(images);
  CIspEngineClientTq11::InitShared(images - kOtherImages);
  if (savedBanks_[0]) return;
  savedBanks_[0] = new CIspHWRegConfigTq11("STS0", nullptr, 0, false);
  savedBanks_[1] = new CIspHWRegConfigTq11("STS1", nullptr, 1, false);
}

// The server goes first, since a job that it has accepted refers to a job slot.
void CSystemConfiguratorTq11::DeleteISPEngine() {
  delete std::exchange(CIspEngineServer::pGlobalInstance, nullptr);
  CIspEngineClientTq11::DestroyShared();
  CIspFDRegConfigTq11::Destroy();
  for (CIspHWRegConfigTq11*& saved : savedBanks_) delete std::exchange(saved, nullptr);
  CIspHWRegConfigTq11::Destroy();
}

void CSystemConfiguratorTq11::SaveHWRegConfigs() {
  if (!savedBanks_[0]) return;
  for (std::uint32_t section = 0; section < kIspSections; ++section)
    for (std::uint32_t bank = 0; bank < kIspBanks; ++bank)
      savedBanks_[bank]->CopySectionFrom(CIspHWRegConfig::pHWBank[bank], section, kCopyWhole);
}

void CSystemConfiguratorTq11::LoadHWRegConfigs() {
  if (!savedBanks_[0]) return;
  for (std::uint32_t section = 0; section < kIspSections; ++section) {
    for (std::uint32_t bank = 0; bank < kIspBanks; ++bank) {
      CEnvironment::instance->LogToGPR(kRestoringBank[bank] + section, GPR_PROGRESS);
      CIspHWRegConfig::pHWBank[bank]->CopySectionFrom(savedBanks_[bank], section, kCopyWhole);
    }
  }
}
