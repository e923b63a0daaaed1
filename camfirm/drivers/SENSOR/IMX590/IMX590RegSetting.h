/*
 * Names the IMX590's registers and bank commands and builds, at compile time, the register writes
 * that start the sensor, train its link and fill its spot banks. Order is part of the data, since
 * several lists write one address more than once. The bank lists open bank 0, write its fields and
 * commit, and two of them then append kOtherBanks. kDefaultSpots neither opens nor commits a bank,
 * so it belongs inside such a list. Each RegisterListBuilder argument equals the number of entries
 * and has to be recounted after an edit.
 */
#pragma once

#include "camfirm/bases/TofRecords.h"
#include "camfirm/drivers/SENSOR/RegisterList.h"

namespace IMX590 {

inline constexpr char kLogSource[] = "drivers/SENSOR/IMX590/CImageSensorIMX590";
inline constexpr std::size_t kGridSide = 12, kMaxBurstBytes = 59;

enum Register : std::uint16_t {
  kRevision = 0x0008,
  kStandby = 0x0022,
  kTemperatureRequest = 0x0108,
  kTemperature = 0x010C,
  kStreamStatus = 0x0110,
  kPllMultiplier = 0x0122,
  kFrameRunning = 0x01D1,
  kBankBusy = 0x01E4,
  kBankError = 0x01E6,
  kFrameStart = 0x01F8,
  kBankCommand = 0x01FC,
  kLinkPower = 0x0200,
  kLinkEnable = 0x0210,
  kDriveLevel = 0x0218,
  kLinkState = 0x02C4,  // followed by the auxiliary channel's error, the last training's result, and its error
  kLanePolarity = 0x02D4,
  kBank = 0x0300,
  kSoftwareSync = 0x4004,
  kAnalogOn = 0x5EC3,
  kTrainingPattern = 0xA598,
};

// A command's word also has a bank and a context, a CRC, or two shifts.
enum BankCommandWord : std::uint32_t {
  // The top byte is the command and the bank's number starts at bit 16, so opening bank 2 is
  // 0x0102'0000.
  kOpenBank = 0x0100'0000,
  kCommitChecked = 0x0200'0000,
  kCommitUnchecked = 0x0201'0000,
  kShiftSpots = 0x0300'0000,
};

// clang-format off
inline constexpr sSensorRegister kLinkSetUp[] = {
    {0x0250, 0x01}, {0x02EC, 0x00}, {0x02ED, 0x36}, {0x022C, 0x01}, {0x0211, 0x80}, {0x0218, 0x0C}, {0x0251, 0x02},
    {0x0254, 0x03}, {0x0255, 0xE8}, {0x0256, 0x03}, {0x0257, 0xE8}, {0x0264, 0x3E}, {0x0267, 0x02}, {0x0260, 0x03},
    {0x0261, 0xE8}, {0x0262, 0x03}, {0x0263, 0xE8}, {0x0224, 0x01}, {0x0225, 0x01}, {0x0200, 0x01}};
inline constexpr sSensorRegister kTrainingES1[] = {
    {0x485A, 0}, {0x485B, 3}, {0x485C, 3}, {0x485D, 3}, {0x485E, 3}, {0x485F, 2}, {0x40C4, 0}, {0x40C5, 0}, {0x483D, 0}};
inline constexpr sSensorRegister kFullTraining[] = {{0x0224, 1}, {0x0225, 1}, {kLinkPower, 1}, {kLinkEnable, 1}};
// Some plain addresses have names above: 0x0218 is kDriveLevel, 0xA598 kTrainingPattern and 0x0210
// kLinkEnable, which comes last, once the rest is in place. The drive level 0x0C also stands in
// kLinkSetUp and kStartES2, so a new default has to change in all three.
inline constexpr sSensorRegister kFastTraining[] = {
    {0x022C, 0x00}, {0x0251, 0x00}, {0xA598, 0x07}, {0x021D, 0x00}, {0x0218, 0x0C}, {0x0219, 0x0C}, {0x0254, 0x04},
    {0x0255, 0x65}, {0x0260, 0x04}, {0x0261, 0x65}, {0x0224, 0x01}, {0x0225, 0x01}, {0x0210, 0x01}};

// How the first revision starts, with the rest of the settings for each use.
inline constexpr sSensorRegister kStartES1[] = {
    {0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0x6C}, {0x300B, 0x5F}, {0x30EB, 0x05}, {0x30EB, 0x09}, {0x0032, 0x71},
    {0x0033, 0x48}, {0x0038, 0x3E}, {0x0039, 0xFF}, {0x003A, 0x46}, {0x003B, 0xFF}, {0x0040, 0x07}, {0x0041, 0x27},
    {0x0042, 0x0E}, {0x0043, 0x00}};
inline constexpr sSensorRegister kFourBanksRest[] = {
    {0x012F, 0x00}, {0x0131, 0x30}, {0x0132, 0xFF}, {0x0133, 0xFF}, {0x01C9, 0x00}, {0x01CA, 0x1F}, {0x01D0, 0x04},
    {0x01EB, 0x19}, {0x01EC, 0x64}, {0x01EE, 0x1E}, {0x01F0, 0x01}, {0x01F5, 0x18}, {0x0214, 0x18}, {0xD213, 0x00}};
inline constexpr sSensorRegister kOneBankRest[] = {
    {0x012F, 0x00}, {0x0132, 0xFF}, {0x0133, 0xFF}, {0x01C9, 0x00}, {0x01CA, 0x1F}, {0x01CD, 0x04}, {0x01CE, 0x04},
    {0x01CF, 0x04}, {0x01D0, 0x01}, {0x01EB, 0x19}, {0x01EC, 0x64}, {0x01EE, 0x1E}, {0x01F0, 0x01}, {0x01F5, 0x18},
    {0x0214, 0x18}, {0xD213, 0x00}};
inline constexpr sSensorRegister kSequencedRest[] = {
    {0x01EB, 0x19}, {0x01EC, 0x64}, {0x01EE, 0x1E}, {0x01F0, 0x01}, {0xD213, 0x00}, {0xD300, 0x00}};
inline constexpr sSensorRegister kSetting0End[] = {{0xB901, 0x01}, {0xB902, 0x02}, {0xB903, 0x01}};
inline constexpr sSensorRegister kSetting1End[] = {{0x4844, 0x01}, {0x484B, 0x2E}, {0x484D, 0x0A}, {0x4920, 0x10}};

inline constexpr sSensorRegister kMakerAccessES2[] = {
    {0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF}, {0x300B, 0xFF}, {0x30EB, 0x05}, {0x30EB, 0x09}};
inline constexpr sSensorRegister kStartES2[] = {
    {0x0022, 0x01}, {0x0124, 0x01}, {0x0218, 0x0C}, {0x0214, 0x18}, {0x003C, 0x00}, {0x01EB, 0x19}, {0x01EC, 0x64},
    {0x01EE, 0x1E}, {0x01F0, 0x01}, {0xD300, 0x00}, {0x4113, 0x07}, {0x4123, 0x01}, {0x4126, 0x01}, {0x643C, 0x01}};
// clang-format on

// The patch comes from the sensor's maker. It holds zeros until a product supplies the values.
inline constexpr auto kPatchES2 = [] {
  // The 394 entries are 3 + 352 + 3, then 2, then four groups of 5 + 3, then 2. In a group the
  // upper run goes first and the lower one overlaps it by a register: 0xF003 to 0xF007, then
  // 0xF001 to 0xF003.
  RegisterListBuilder<394> list;
  list.Run(0x3E24, {0x00, 0x18, 0x30}).Zeros(0x9600, 352).Run(0x3E24, {0x00, 0x20, 0x90});
  list.Add({{0xF083, 0x05}, {0xF083, 0x0C}});
  for (const std::uint16_t group : {0xF000, 0xF008, 0xF010, 0xF018}) list.Zeros(group + 3, 5).Zeros(group + 1, 3);
  return list.Add({{0xF083, 0x05}, {0xF083, 0x09}}).Done();
}();

// An even grid of spots, as a bank holds it from its third byte on.
inline constexpr auto kDefaultSpots = [] {
  constexpr std::uint8_t kX[] = {0, 12, 24, 36, 48, 60, 72, 84, 96, 108, 120, 130};
  constexpr std::uint8_t kY[] = {1, 15, 29, 45, 61, 77, 93, 109, 125, 139, 153, 167};
  sCIspTofBankSpCfg spots = {};
  for (std::size_t i = 0; i < kTofSpots; ++i) {
    // Spots run along a row first: spot 14 has column 14 % 12 = 2 and row 14 / 12 = 1, so it lies
    // at x 24, y 15.
    spots.spx[i] = kX[i % kGridSide];
    spots.spy[i] = kY[i / kGridSide];
    spots.setting[i] = 0x36;
  }
  RegisterListBuilder<sizeof spots + 2> list;
  // The bank holds all x values, then all y values, then all settings, not one record after
  // another.
  list.Run(kBank + 2, spots.spx).Run(kBank + 2 + kTofSpots, spots.spy).Run(kBank + 2 + 2 * kTofSpots, spots.setting);
  return list.Run(kBank + 2 + 3 * kTofSpots, {0x00, 0x8A, 0x03, 0x03}).Done();
}();

// Gives banks 1 to 3 their numbers.
inline constexpr auto kOtherBanks = [] {
  RegisterListBuilder<33> list;
  for (std::uint16_t bank = 1; bank < kTofBanks; ++bank) {
    // A bank takes 1 + 4 + 2 + 4 = 11 entries, so three take 33. The command's byte goes out alone
    // before the whole word, which for bank 3 is 0x0103'0000.
    list.Value(kBankCommand, 1, kOpenBank >> 24).Value(kBankCommand, 4, kOpenBank | bank << 16);
    list.Add({{kBank + 1, bank}, {kBank + 1, bank}}).Value(kBankCommand, 4, kCommitUnchecked);
  }
  return list.Done();
}();

inline constexpr std::uint32_t kOpenFirstBank = kOpenBank | sCIspTofBankCommandParams::kContextOfBank;

inline constexpr auto kFourBanks = [] {
  // Of the 491 entries, 436 are kDefaultSpots and 33 are kOtherBanks. Bank 0 alone gets spots
  // here.
  RegisterListBuilder<491> list;
  list.Value(kBankCommand, 4, kOpenFirstBank).Zeros(kBank + 1, 1).Zeros(kBank + 1, 1).Add(kDefaultSpots);
  list.Run(0x093D, {0x02, 0xDC, 0x6C, 0x74}).Add({{0x0945, 5}, {0x0947, 0}, {0x0949, 5}, {0x094B, 5}, {0x094D, 0}});
  return list.Run(0x094F, {0x06, 0x13, 0xDC}).Value(kBankCommand, 4, kCommitUnchecked).Add(kOtherBanks).Done();
}();

inline constexpr auto kOneBank = [] {
  RegisterListBuilder<459> list;
  list.Value(kBankCommand, 4, kOpenFirstBank).Run(kBank, {0x10, 0x00}).Add(kDefaultSpots);
  list.Run(0x0939, {0x01, 0x96, 0xD6}).Run(0x093D, {0x01, 0x55, 0xCC, 0x74});
  list.Add({{0x0947, 0}, {0x094B, 0}, {0x094D, 0}}).Run(0x094F, {0x00, 0x13, 0xDC});
  return list.Value(kBankCommand, 4, kCommitUnchecked).Done();
}();

inline constexpr auto kBanksWithoutSpots = [] {
  RegisterListBuilder<50> list;
  list.Value(kBankCommand, 4, kOpenFirstBank).Zeros(kBank, 1).Zeros(kBank, 2);
  list.Run(0x0939, {0x03, 0x0D, 0x40}).Run(0x093D, {0x02, 0xDC, 0x6C});
  return list.Value(kBankCommand, 4, kCommitUnchecked).Add(kOtherBanks).Done();
}();

}  // namespace IMX590
