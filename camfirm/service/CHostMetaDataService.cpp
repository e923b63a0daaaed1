#include "camfirm/service/CHostMetaDataService.h"

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

namespace {

constexpr char kLogSource[] = "service/CHostMetaDataService";

}  // namespace

constinit CHostMetaDataService* CHostMetaDataService::instance = nullptr;

CHostMetaDataService::CHostMetaDataService(const char* name, CObject* parent) : CObject(name, parent) {
  instance = this;
}

CHostMetaDataService::~CHostMetaDataService() { instance = nullptr; }

sHostDmaConfig* CHostMetaDataService::DMAConfigOneSectionGet(std::uint64_t channel, const HostMetaData& metaData) {
  FFW_ASSERT(channel < kServiceChannels);
  auto* section = metaData.Get<sCIspMetaDataSharedDmaConfig>();
  if (!section) return nullptr;
  const CResourceLock lock(locks_[channel]);
  const std::uint32_t used = section->count;
  if (used >= sCIspMetaDataSharedDmaConfig::kEntriesMax) return nullptr;
  section->count = used + 1;
  return &section->entries[used];
}
