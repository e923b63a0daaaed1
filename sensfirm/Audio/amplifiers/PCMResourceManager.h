#pragma once

#include "sensfirm/Audio/amplifiers/PCMMemoryManager.h"
#include "sensfirm/Audio/amplifiers/VorteXWQAudioResource.h"
#include "sensfirm/Audio/graph/VorteXWQAudioNodeBase.h"

// Keeps the sounds that the host has uploaded. The subscribers hear of an upload when its sound is stored; otherwise
// the old sound stays, and the host gets an error.
class PCMResourceManager final : public VorteXWQAudioNodeBase {
 public:
  static constexpr std::uint32_t AssetCount = 1;
  enum Property : std::uint32_t { kAssetCount = 200, kUpload = 201, kFreeBytes = 202, kUsedBytes = 203 };

  PCMResourceManager(VorteXWQAudioPropertyTable& table, PCMMemoryManager& memory);

  VnxStatus ready(RunLoop* runLoop) override;

  VorteXWQAudioPCMResource* getAsset(std::uint32_t index);    // null for a bad index
  VnxStatus lockWriteAccess(std::uint32_t index, bool lock);  // a locked asset is not replaced

 private:
  static VnxStatus checkAssetIndex(std::uint32_t index) { return index < AssetCount ? VNX_ST_OK : VNX_ST_BAD_ARGUMENT; }

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus _updateResourceWithData(std::span<const std::uint8_t> descriptor);
  VnxStatus enlarge(VorteXWQAudioPCMResource* asset, std::size_t size);
  void publishMemoryUse();

  VorteXWQAudioPCMResource mAssets[AssetCount];
  PCMMemoryManager& mMemory;
};
