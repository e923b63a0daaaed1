#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "sensfirm/Vnx/service/Vnx_status.h"

// The registers and configuration records of the CS35L27 boosted class-D amplifier. PAC is its programmable audio core,
// MPB its memory playback, and ASP its serial port.

struct CS35L27Register {
  std::uint32_t address;
  const char* name;  // for the log
};

// Some bits of a register, and their new value in place.
struct CS35L27Field {
  CS35L27Register reg;
  std::uint32_t mask;
  std::uint32_t value;
};
inline constexpr std::uint32_t kWholeRegister = 0xffffffff;

#define CS35L27_REGISTER(name, address) \
  inline constexpr CS35L27Register name { address, #name }
CS35L27_REGISTER(CS35L27_DEVID_SFT_RESET_DEVICE_ID_REG, 0x0000);
CS35L27_REGISTER(CS35L27_DEVID_SFT_RESET_REVISION_ID_REG, 0x0004);
CS35L27_REGISTER(CS35L27_DEVID_SFT_RESET_SOFTWARE_ID_REG, 0x0010);
CS35L27_REGISTER(CS35L27_TEST_MODE, 0x0060);
CS35L27_REGISTER(CS35L27_PAC_CTRL_PAC_CTRL_1, 0x0c00);
CS35L27_REGISTER(CS35L27_PAC_CTRL_PAC_CTRL_3, 0x0c08);
CS35L27_REGISTER(CS35L27_GLOBAL_GLOBAL_ENABLE, 0x2000);
CS35L27_REGISTER(CS35L27_GLOBAL_GLOBAL_OVERRIDES, 0x2004);
CS35L27_REGISTER(CS35L27_GLOBAL_BLOCK_ENABLES, 0x2008);
CS35L27_REGISTER(CS35L27_GLOBAL_GPI_STANDBY_CFG, 0x202c);
CS35L27_REGISTER(CS35L27_GLOBAL_MPB_TRIG_CTRL1, 0x2030);
CS35L27_REGISTER(CS35L27_GLOBAL_MPB_TRIG_CTRL2, 0x2034);
CS35L27_REGISTER(CS35L27_OTP_I2C_OTP_TRIM_OPTIONS, 0x2404);
CS35L27_REGISTER(CS35L27_VPBR_PAC_INT_INT_REGISTER_6, 0x2824);
CS35L27_REGISTER(CS35L27_CLOCKING_REFCLK_PLL_CONFIG, 0x3000);
CS35L27_REGISTER(CS35L27_CLOCKING_GLOBAL_SAMPLE_RATE, 0x3004);
CS35L27_REGISTER(CS35L27_BST_CLG_SPWR_VBST_RATIO_CTL, 0x3800);
CS35L27_REGISTER(CS35L27_BST_CLG_SPWR_BOOST_CURRENT_LIMIT, 0x3804);
CS35L27_REGISTER(CS35L27_BST_CLG_SPWR_CLASSG_CONFIG, 0x3820);
CS35L27_REGISTER(CS35L27_BST_CLG_SPWR_CLASSG_HDRM_CONFIG, 0x3824);
CS35L27_REGISTER(CS35L27_A0_CAPACITIVE_STARTUP_ROBUSTNESS_1, 0x3874);
CS35L27_REGISTER(CS35L27_A0_CAPACITIVE_BOOST_ROBUSTNESS_1, 0x38a4);
CS35L27_REGISTER(CS35L27_A0_CAPACITIVE_BOOST_ROBUSTNESS_2, 0x38cc);
CS35L27_REGISTER(CS35L27_A0_CAPACITIVE_STARTUP_ROBUSTNESS_2, 0x38ec);
CS35L27_REGISTER(CS35L27_A0_ECO12_27_WORKAROUND, 0x38f0);
CS35L27_REGISTER(CS35L27_VPBR_TEMP_WARN_AMP_ERROR_VOL_SEL, 0x4000);
CS35L27_REGISTER(CS35L27_VPBR_CONFIG_1, 0x4010);
CS35L27_REGISTER(CS35L27_VPBR_CONFIG_2, 0x4014);
CS35L27_REGISTER(CS35L27_WKFET_NG_NG_CONFIG, 0x4404);
CS35L27_REGISTER(CS35L27_AMP_PCM_AMP_PCM_CONTROL, 0x5000);
CS35L27_REGISTER(CS35L27_AMP_PDM_AMP_PDM_CONTROL, 0x5400);
CS35L27_REGISTER(CS35L27_AMP_GAIN_DRE_AMP_GAIN, 0x5800);
CS35L27_REGISTER(CS35L27_AMP_NFS_WD_AMP_PDM_PCM_CFG, 0x5c00);
CS35L27_REGISTER(CS35L27_A0_ECO6_WORKAROUND, 0x5c4c);
CS35L27_REGISTER(CS35L27_MPB_MPB_COUNT, 0x6800);
CS35L27_REGISTER(CS35L27_MPB_MPB_SAMPLE_RATE, 0x6804);
CS35L27_REGISTER(CS35L27_MPB_MPB_SAMPLE_LOC, 0x6808);
CS35L27_REGISTER(CS35L27_MPB_MPB_SAMPLE_DATA, 0x680c);
CS35L27_REGISTER(CS35L27_PCM_ROUTER_AMP_PCM_RX_SEL_REG, 0x7000);
CS35L27_REGISTER(CS35L27_PCM_ROUTER_ASP_TX_CH1_SEL_REG, 0x7020);  // one for each channel
CS35L27_REGISTER(CS35L27_ASP_ASP_CHANNEL_ENABLES, 0x7200);
CS35L27_REGISTER(CS35L27_ASP_ASP_CLK_CTRL, 0x7208);
CS35L27_REGISTER(CS35L27_ASP_ASP_SDOUT_CTRL, 0x720c);
CS35L27_REGISTER(CS35L27_ASP_ASP_TX_CH_LOCATION, 0x7210);  // one for every two channels
CS35L27_REGISTER(CS35L27_ASP_ASP_RX_CH_LOCATION, 0x7230);
CS35L27_REGISTER(CS35L27_ASP_ASP_TX_CH_WIDTH, 0x7250);
CS35L27_REGISTER(CS35L27_ASP_ASP_RX_CH_WIDTH, 0x7258);
CS35L27_REGISTER(CS35L27_SYNC_SYNC_TX_RX_ENABLES, 0x7400);
CS35L27_REGISTER(CS35L27_DIG_IO_SDOUT_PAD_CONTROL, 0x7c18);
CS35L27_REGISTER(CS35L27_VPBR_PAC_GLOBAL_VPBR_PAC_UPDT_EN, 0x1'9004);
CS35L27_REGISTER(kCS35L27VSenseFaultStatusReg, 0xe0'0404);
CS35L27_REGISTER(CS35L27_VPBR_PAC_CTRL_VPBR_PAC_THLD, 0xe0'0600);
CS35L27_REGISTER(CS35L27_PAC_PRAM, 0xe0'8000);  // the program, and behind it the waveform
CS35L27_REGISTER(CS35L27_PAC_REV_PAC_REV, 0xe0'8008);
#undef CS35L27_REGISTER

inline constexpr std::uint32_t kRegisterSizeInBytes = 4;
inline constexpr std::uint32_t CS35L27_4KB_SHARED_MEMORY_COUNT = 1024;  // words
inline constexpr std::uint32_t kCS35L27NumberOfTxChannels = 6;
inline constexpr std::uint32_t kCS35L27NumberOfRxChannels = 2;

// Bits of CS35L27_GLOBAL_BLOCK_ENABLES.
enum class CS35L27AmpBlock : std::uint32_t {
  MemorPlayback = 5,
  ClassGCompanion = 8,
  ClassG = 10,
  BoostCurrentLimit = 14,
  VoltageMonitor = 20,
  CurrentMonitor = 21,
  SupplyMonitor = 22,
  MDSync = 28,
};

// What the router can connect.
enum CS35L27Source : std::uint8_t {
  kNoSource = 0,
  ASP_RX1 = 0x08,
  ASP_RX2 = 0x09,
  kVoltageMonitorSource = 0x18,
  kCurrentMonitorSource = 0x19,
  kSupplyMonitorSource = 0x22,
};

enum CS35L27ConfigId : std::uint32_t { kAmpConfigId, kClassGConfigId, kVpbrConfigId, kPCMAssetConfigId };

// The fields of the PCM or the PDM path's control register.
struct [[gnu::packed]] CS35L27PathControl {
  std::uint16_t volume;  // 11 bits
  std::uint8_t fieldA;   // 3 bits
  std::uint8_t fieldB;   // 1 bit, as the next
  std::uint8_t fieldC;
};

struct [[gnu::packed]] CS35L27AmpConfig {
  struct TxChannel {
    std::uint8_t mTxChannelSource;
    std::uint8_t mTxChannelLocation;
  };

  std::uint32_t mAmplifier;
  std::uint8_t mDefaultAudioInputSource;  // 0 is PCM
  std::uint8_t mDefaultPcmGain;
  CS35L27PathControl mPcm;
  std::uint8_t mPdmGain;
  CS35L27PathControl mPdm;
  std::uint8_t mMDSyncRxTxEnables;  // bit 0 powers the block, and the next four enable its lines
  std::uint8_t mRxBitWidth;
  std::uint8_t mTxBitWidth;
  std::uint8_t mRxChannelLocation[kCS35L27NumberOfRxChannels];
  TxChannel mTxChannelConfig[kCS35L27NumberOfTxChannels];
  std::uint8_t mErrorVolumeSelection;
};
static_assert(sizeof(CS35L27AmpConfig) == 35 && offsetof(CS35L27AmpConfig, mMDSyncRxTxEnables) == 17);

// These two hold the fields of their registers, in an order of their own.
struct [[gnu::packed]] CS35L27AmpClassGConfig {
  std::uint32_t mAmplifier;
  std::uint8_t mFields[4];
};
struct [[gnu::packed]] CS35L27AmpVpbrConfig {  // brown-out prevention
  std::uint32_t mAmplifier;
  std::uint8_t mFirstFields[3];
  std::uint8_t mSecondFields[6];
};
static_assert(sizeof(CS35L27AmpClassGConfig) == 8 && sizeof(CS35L27AmpVpbrConfig) == 13);

struct CS35L27FirmwareSection {
  const char* name;
  std::uint32_t address;
  std::span<const std::uint32_t> words;
};
using CS35L27Firmware = std::span<const CS35L27FirmwareSection>;
extern const CS35L27Firmware sVemporIMONFirmware;  // calibrates the current monitor
extern const CS35L27Firmware sActuatorProtectionFirmware;
extern const CS35L27Firmware sSpeakerProtectionFirmware;

// The fields of the serial port's channels. Each refuses a channel that the chip doesn't have.
namespace CS35L27Helper {
enum Direction : bool { kOutput, kInput };

// Adds to the field's mask and value. Widths are 8, 12, 16, 20 or 24 bits.
VnxStatus updateASPChannelWidthRegValue(Direction direction, std::uint32_t channel, std::uint32_t width,
                                        CS35L27Field* field);
VnxStatus updateASPChannelEnableRegValue(Direction direction, std::uint32_t channel, bool enable, CS35L27Field* field);
VnxStatus updateASPChannelLocationRegValue(Direction direction, std::uint32_t channel, std::uint8_t location,
                                           CS35L27Field* field);
}  // namespace CS35L27Helper
