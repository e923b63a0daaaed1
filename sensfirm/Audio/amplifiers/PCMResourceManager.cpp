#include "sensfirm/Audio/amplifiers/PCMResourceManager.h"

namespace {
constexpr AudioLog kLog("VorteXWQAudioResource");
}

PCMResourceManager::PCMResourceManager(VorteXWQAudioPropertyTable& table, PCMMemoryManager& memory)
    : VorteXWQAudioNodeBase(MVK_tag("pcmM"), MVK_tag("gRMn"), table, kAttachable), mMemory(memory) {
  table.define(kAssetCount, AssetCount);
}

VnxStatus PCMResourceManager::ready(RunLoop*) {
  publishMemoryUse();
  return VNX_ST_OK;
}

void PCMResourceManager::publishMemoryUse() {
  value(kFreeBytes) = mMemory.getFreeBytes();
  value(kUsedBytes) = mMemory.getUsedBytes();
}

VorteXWQAudioPCMResource* PCMResourceManager::getAsset(std::uint32_t index) {
  return checkAssetIndex(index) == VNX_ST_OK ? &mAssets[index] : nullptr;
}

VnxStatus PCMResourceManager::lockWriteAccess(std::uint32_t index, bool lock) {
  AUDIO_PASS(checkAssetIndex(index));
  locked([&] { mAssets[index].lockWriteAccess(lock); });
  return VNX_ST_OK;
}

VnxStatus PCMResourceManager::_setProperty(std::uint32_t key, const void* data, std::uint32_t size) {
  if (!data) return kLog.null("inPropertyData", VNX_ST_BAD_ARGUMENT);
  if (key == kAssetCount) return kLog.condition("!(true)", VNX_ST_UNSUPPORTED);
  if (key != kUpload) return VorteXWQAudioNodeBase::_setProperty(key, data, size);

  const auto descriptor = AssetUploadHeader::unpack(data, size);
  if (!descriptor) return kLog.condition("!(true)", VNX_ST_BAD_ARGUMENT);
  return _updateResourceWithData(*descriptor);
}

VnxStatus PCMResourceManager::_updateResourceWithData(std::span<const std::uint8_t> descriptor) {
  VorteXWQAudioPCMResource resource;
  AUDIO_TRY("resource.updateWithResource(inDataSize, inData)", resource.updateWithResource(descriptor));
  VorteXWQAudioPCMResource* const asset = getAsset(resource.index());
  if (!asset) return kLog.condition("!(resourceIndex >= AssetCount)", VNX_ST_BAD_ARGUMENT);
  if (asset->isWriteAccessLocked()) return kLog.condition("!(targetAsset->isWriteAccessLocked())", VNX_ST_WRITE_LOCKED);
  if (asset->memory().size() < resource.getBufferSize()) AUDIO_PASS(enlarge(asset, resource.getBufferSize()));
  *asset = resource;
  return VNX_ST_OK;
}

// The old samples stay when there is no room for the new ones beside them.
VnxStatus PCMResourceManager::enlarge(VorteXWQAudioPCMResource* asset, std::size_t size) {
  const AudioLog::Place place("_updateResourceWithData");
  const PCMMemoryManager::Block old = asset->memory();
  const PCMMemoryManager::Block block = mMemory.allocate(size);
  if (!block.data()) return kLog.null("newMemoryDescription.mMemoryAddress", VNX_ST_NO_MEMORY, place);
  if (block.size() < size)
    return kLog.condition("!(newMemoryDescription.mMemorySize < resource.getBufferSize())", VNX_ST_NO_MEMORY, place);
  AUDIO_PASS(kLog.call("targetAsset->relocate(newMemoryDescription.mMemorySize, newMemoryDescription.mMemoryAddress)",
                       asset->relocate(block), place));
  if (old.data()) mMemory.free(old);
  publishMemoryUse();
  return VNX_ST_OK;
}
