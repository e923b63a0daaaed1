#pragma once

#include <initializer_list>
#include <optional>

#include "sensfirm/Audio/amplifiers/CS35L27TypeDefs.h"
#include "sensfirm/Audio/amplifiers/VorteXWQAudioAmpBase.h"
#include "sensfirm/Audio/amplifiers/VorteXWQAudioResource.h"

class QuarnSMBDevice;

// The register driver of a CS35L27 amplifier. It needs its configuration and class-G records before the bring-up, after
// which the output stays off until an amp state asks for it. Every access waits for the bus, under the node's lock.
class CS35L27Amp : public VorteXWQAudioAmpBase {
 public:
  static constexpr std::uint32_t kActuator = MVK_tag("arc ");
  static constexpr std::uint32_t kBottomSpeaker = MVK_tag("btm ");

  // Values of AmpProperties::kBringUpStatus.
  enum BringUpStatus : std::uint32_t {
    kInReset = MVK_tag("Rst "),
    kSupplyRising = MVK_tag("InPg"),
    kPowered = MVK_tag("Done"),
    kSupplyFailed = MVK_tag("Err "),
  };

  // Values of AmpProperties::kMemoryPlaybackState, in the order of a waveform's load.
  enum LoadState : std::uint32_t {
    kLockResource = 1,
    kConfigurePlayback,
    kBeginSamples,
    kWriteSamples,
    kBeginSilence,
    kWriteSilence,
    kLoaded,
    kLoadFailed = 0xffffffff,
  };

  struct Wiring {
    std::uint32_t busDevice;  // an item of the board's configuration
    std::optional<std::uint16_t> resetPin;
  };

  CS35L27Amp(std::uint32_t identifier, VorteXWQAudioPropertyTable& table, Wiring wiring);

  VnxStatus init(VorteXWQAudioController* provider, RunLoop* runLoop) override;
  VnxStatus start() override;
  using VorteXWQAudioAmpBase::setProperty;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus setAmpConfig(std::uint32_t id, std::span<const std::uint8_t> data) override;  // copies the record

 protected:
  enum Verification : bool { kDontVerifyI2CWrite, kVerifyI2CWrite };
  enum SampleUpload : bool { kWriteSamplesNow, kDeferSamples };

  ~CS35L27Amp() = default;

  VnxStatus enableHardware() override;

  // Failed transfers are repeated, ten times in all for one call. A verified write counts when every 1 reads back.
  VnxStatus _readMultipleRegisters(std::uint32_t address, void* out, std::uint32_t count);
  VnxStatus _writeMultipleRegisters(std::uint32_t address, const void* words, std::uint32_t count,
                                    Verification verification);
  VnxStatus _read32Reg(CS35L27Register reg, std::uint32_t* word, AudioLog::Place place = {});
  VnxStatus _write32Reg(CS35L27Register reg, std::uint32_t word, Verification verification = kVerifyI2CWrite,
                        AudioLog::Place place = {});
  VnxStatus _maskWrite32Reg(const CS35L27Field& field, Verification verification = kVerifyI2CWrite,
                            AudioLog::Place place = {});

  VnxStatus _configureGPIMemoryPlayback(const VorteXWQAudioPCMResource* resource, SampleUpload upload);
  VnxStatus _enableGPIMemoryPlayback();
  // Writes the 1 to 3 bytes behind the whole words of the samples, if there are any, and moves the address on.
  VnxStatus writeLastSampleBytes(std::span<const std::uint8_t> samples, std::uint32_t* address);
  static std::uint32_t silenceWords(const VorteXWQAudioPCMResource& resource);  // that follow those
  std::uint32_t waveformAddress() const { return CS35L27_PAC_PRAM.address + kRegisterSizeInBytes * mPACProgramWords; }

 private:
  static constexpr std::uint32_t kUnknownFirmware = 0xffffffff;

  VnxStatus _setProperty(std::uint32_t key, const void* data, std::uint32_t size) override;
  VnxStatus _readRegister(std::uint64_t address, std::uint32_t size, void* out) override;
  VnxStatus _writeRegister(std::uint64_t address, std::uint32_t size, const void* data) override;
  VnxStatus _setAmpStateInternal(std::uint32_t state) override { return _updateSpeakerAmpState(state); }
  VnxStatus _getRegisterDump(void* out, std::uint32_t* size) override;
  std::uint32_t _getRegisterDumpSize() const override;

  VnxStatus readWithRetries(std::uint32_t address, std::span<std::uint32_t> words);
  VnxStatus tryWrite(std::uint32_t address, std::uint32_t word, Verification verification);
  VnxStatus writeFields(std::initializer_list<CS35L27Field> fields, AudioLog::Place place = {});

  void requestPowerBlock(
      CS35L27AmpBlock block);  // takes effect with the next change, or when the output is switched on
  VnxStatus _enablePowerBlock(CS35L27AmpBlock block, bool enable);
  VnxStatus _applyPowerBlockEnables(std::uint32_t enables);
  VnxStatus _updateSpeakerAmpState(std::uint32_t state);
  VnxStatus _updateSpeakerAmpStateForDevice(std::uint32_t state);
  VnxStatus _enableDevice(bool enable);

  VnxStatus _ping();
  VnxStatus _configureAmp();
  VnxStatus _applyPowerUpWorkArounds();
  VnxStatus _applyEarlySiliconWorkArounds(bool* needsFirmware);
  VnxStatus _calibrateAndLoadFirmware();
  VnxStatus _calibrateIMON();
  VnxStatus _loadPACFirmware(CS35L27Firmware sections);
  VnxStatus _enablePAC(bool enable, bool reset);
  VnxStatus _configPACFirmware();
  VnxStatus _configureDefaultPowerBlockEnables();
  VnxStatus _configureBoostConverter();
  VnxStatus _configureClassG();
  VnxStatus _configureVPBrownOutPrevention();
  VnxStatus _configureNoiseGateControls();
  VnxStatus _configureMDSyncControls();
  VnxStatus _updateSampleRate();
  VnxStatus _configurePcmAndPdmControls();
  VnxStatus _configureASPBus();
  VnxStatus configureChannelWidths(CS35L27Helper::Direction direction, std::uint32_t channels, std::uint32_t width);
  VnxStatus _selectSpeakerInputSource(CS35L27Source source);
  VnxStatus _enableSpeakerInputSource(CS35L27Source source, bool enable);
  VnxStatus _enableAmpInputMonitoring();
  VnxStatus routeMonitor(std::uint32_t channel, CS35L27AmpConfig::TxChannel setting);
  VnxStatus applySdoutDriveStrength();
  VnxStatus _configureInputRefClock();
  VnxStatus _enableClosedLoopPLL();

  VnxStatus loadAsset(std::span<const std::uint8_t> descriptor);
  VnxStatus writeWaveform(const VorteXWQAudioPCMResource& resource);
  VnxStatus _trigerMemoryPlayback();

  const Wiring mWiring;
  QuarnSMBDevice* mIODevice = nullptr;
  std::optional<CS35L27AmpConfig> mAmpConfig;
  std::optional<CS35L27AmpClassGConfig> mClassGConfig;
  std::optional<CS35L27AmpVpbrConfig> mVpbrConfig;

  std::uint32_t mSpeakerAmpState = 0;
  bool mSpeakerIsEnabled = false;
  CS35L27Source mSpeakerInputSource = kNoSource;
  std::uint32_t mPowerBlockEnables = 0;  // as the chip has them
  std::uint32_t mPendingPowerBlockEnables = 0;
  std::uint32_t mPACProgramWords = 0;
  std::uint32_t mCurrentFW = kUnknownFirmware;
  bool mVpbrThresholdIsSet = false;
  bool mMemoryPlaybackEnabled = false;
};
