#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/service/CServiceResource.h"

class HostMetaData;
struct sHostDmaConfig;

// Hands out the entries of a frame's DMA-configuration section, for which several drivers of a channel may ask at once.
class CHostMetaDataService : public CObject {
 public:
  CHostMetaDataService(const char* name, CObject* parent);
  ~CHostMetaDataService() override;

  // Returns the next free entry, or null if the record lacks the section or its entries are used up. A channel above 3
  // is a programming error.
  sHostDmaConfig* DMAConfigOneSectionGet(std::uint64_t channel, const HostMetaData& metaData);

  static CHostMetaDataService* instance;

 private:
  CServiceResource locks_[kServiceChannels];
};
