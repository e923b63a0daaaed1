// The waveform that the amplifier plays from its own memory, when a pin or a register triggers it.

#include <algorithm>

#include "sensfirm/Audio/amplifiers/CS35L27Amp.h"

namespace {

constexpr AudioLog kLog("CS35L27Amp");
using Key = AmpProperties;

constexpr std::uint32_t widthCode(std::uint32_t bitDepth) {
  return bitDepth == 8 ? 1 : bitDepth == 12 ? 2 : bitDepth == 24 ? 5 : 3;
}

constexpr std::uint32_t rateCode(std::uint32_t hertz) {
  return hertz == 16000 ? 0x48 : hertz == 12000 ? 0x04 : hertz == 8000 ? 0x44 : 0x0c;
}

}  // namespace

VnxStatus CS35L27Amp::loadAsset(std::span<const std::uint8_t> descriptor) {
  const AudioLog::Place place("setAmpConfig");
  VorteXWQAudioPCMResource resource;
  AUDIO_PASS(kLog.call("assetResource.updateWithResource(inResourceDataSize, inResourceData)",
                       resource.updateWithResource(descriptor), place));
  AUDIO_PASS(kLog.call("_configureGPIMemoryPlayback(&assetResource, false)",
                       _configureGPIMemoryPlayback(&resource, kWriteSamplesNow), place));
  return kLog.call("_enableGPIMemoryPlayback(true)", _enableGPIMemoryPlayback(), place);
}

VnxStatus CS35L27Amp::_configureGPIMemoryPlayback(const VorteXWQAudioPCMResource* resource, SampleUpload upload) {
  if (!resource) return kLog.null("inPCMResource", VNX_ST_BAD_ARGUMENT);
  const VorteXWQAudioPCMResourceV2_t& format = resource->format();
  const std::uint32_t sampleBytes = resource->bytesPerSample();
  const std::uint32_t samples = sampleBytes ? resource->getBufferSize() / sampleBytes + format.postSilenceFrames : 0;
  if (format.preSilenceFrames)
    AUDIO_LOG("%s PreSilenceFrameCnt(%zu) will be ignored", name(), std::size_t{format.preSilenceFrames});
  if (!samples) return kLog.condition("mpNumberOfTotalSamples > 0", VNX_ST_BAD_ARGUMENT);
  if (samples * sampleBytes > kRegisterSizeInBytes * (CS35L27_4KB_SHARED_MEMORY_COUNT - mPACProgramWords))
    return kLog.condition(
        "(availableSharedMemorySize * kRegisterSizeInBytes) >= (mpNumberOfTotalSamples * (inPCMResource->getBitDepth() "
        "/ "
        "kVorteXWQAudioBitDepth_8))",
        VNX_ST_BAD_ARGUMENT);

  VnxStatus status = writeFields({{CS35L27_MPB_MPB_COUNT, 0x3ff, format.loopCount},
                                  {CS35L27_MPB_MPB_SAMPLE_RATE, 0x7c, rateCode(format.sampleRate)},
                                  {CS35L27_MPB_MPB_SAMPLE_DATA, 0x7, widthCode(format.bitDepth)},
                                  {CS35L27_MPB_MPB_SAMPLE_DATA, 0xf'ff00, (samples - 1) << 8},
                                  {CS35L27_MPB_MPB_SAMPLE_LOC, kWholeRegister, waveformAddress()}});
  if (status == VNX_ST_OK) value(Key::kMemoryPlaybackBytes) = samples * sampleBytes;
  if (status == VNX_ST_OK && upload == kWriteSamplesNow) status = writeWaveform(*resource);
  if (status != VNX_ST_OK) value(Key::kMemoryPlaybackState) = kLoadFailed;
  return status;
}

VnxStatus CS35L27Amp::writeWaveform(const VorteXWQAudioPCMResource& resource) {
  static constexpr std::uint32_t kSilence[50] = {};
  value(Key::kMemoryPlaybackState) = kWriteSamples;
  const std::span<const std::uint8_t> samples = resource.getData();
  std::uint32_t address = waveformAddress();
  if (const std::uint32_t words = samples.size() / kRegisterSizeInBytes) {
    AUDIO_PASS(_writeMultipleRegisters(address, samples.data(), words, kVerifyI2CWrite));
    address += kRegisterSizeInBytes * words;
  }
  AUDIO_PASS(writeLastSampleBytes(samples, &address));

  for (std::uint32_t left = silenceWords(resource); left;) {
    const auto words = std::min<std::uint32_t>(left, std::size(kSilence));
    AUDIO_PASS(_writeMultipleRegisters(address, kSilence, words, kVerifyI2CWrite));
    address += kRegisterSizeInBytes * words;
    left -= words;
  }
  value(Key::kMemoryPlaybackState) = kLoaded;
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::writeLastSampleBytes(std::span<const std::uint8_t> samples, std::uint32_t* address) {
  const std::span last = samples.last(samples.size() % kRegisterSizeInBytes);
  if (last.empty()) return VNX_ST_OK;
  AUDIO_PASS(_write32Reg({*address, CS35L27_PAC_PRAM.name}, firstWord(last.data(), last.size())));
  *address += kRegisterSizeInBytes;
  return VNX_ST_OK;
}

std::uint32_t CS35L27Amp::silenceWords(const VorteXWQAudioPCMResource& resource) {
  const auto wordsFor = [](std::uint32_t bytes) { return (bytes + kRegisterSizeInBytes - 1) / kRegisterSizeInBytes; };
  const std::uint32_t sound = resource.getBufferSize();
  return wordsFor(sound + resource.format().postSilenceFrames * resource.bytesPerSample()) - wordsFor(sound);
}

VnxStatus CS35L27Amp::_enableGPIMemoryPlayback() {
  constexpr std::uint32_t kPlaybackOverridesEnable = 1u << 5;
  if (mMemoryPlaybackEnabled) return VNX_ST_OK;
  AUDIO_PASS(writeFields({{CS35L27_GLOBAL_MPB_TRIG_CTRL1, 1, 1}, {CS35L27_GLOBAL_GPI_STANDBY_CFG, 1, 1}}));
  AUDIO_TRY("_enablePowerBlock(CS35L27AmpBlock::MemorPlayback, true)",
            _enablePowerBlock(CS35L27AmpBlock::MemorPlayback, true));
  AUDIO_PASS(_maskWrite32Reg({CS35L27_GLOBAL_GLOBAL_OVERRIDES, kPlaybackOverridesEnable, kPlaybackOverridesEnable}));
  mMemoryPlaybackEnabled = true;
  return VNX_ST_OK;
}

VnxStatus CS35L27Amp::_trigerMemoryPlayback() {
  if (!mMemoryPlaybackEnabled) return kLog.condition("mMemoryPlaybackEnabled", VNX_ST_UNSUPPORTED);
  return _maskWrite32Reg({CS35L27_GLOBAL_MPB_TRIG_CTRL2, 1, 1}, kDontVerifyI2CWrite);
}
