// Test patterns, the status dump and the debug commands.
#include <algorithm>
#include <utility>

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace IMXx14;

// Writes the sensor's test patterns and answers debug commands by logging the boot lists, the
// frame count, the keys and the status registers. SpecialFn picks the print routine from a command
// number. StatusRegistersDump also serves the link code, which calls it when training fails.
// PatternWrite sets the pattern's window before the mode that shows it, and hands link patterns to
// the derived class through LinkPatternWrite.
int CImageSensorIMXx14::PatternWrite(std::uint32_t pattern, bool enable) {
  constexpr std::uint16_t kSolid = 1;
  static constexpr std::uint16_t kModes[] = {2, kSolid, kSolid, kSolid, kSolid, 0x0100, 9};

  // A number from kNoPattern up counts as off, just like a false enable.
  if (!enable || pattern >= kNoPattern) {
    RegistersUpdate({kMakerAccess[0], kMakerAccess[1]});
    RegOneWordUpdate(kMakerAccess[2].address, 0xFFFF);
    RegOneByteUpdate(0xD589, 0x1F);
    return RegOneWordUpdate(kPatternMode, 0);
  }
  // The width is that of config 0 whatever mode is current, while the height follows the current
  // mode.
  const std::uint16_t window[] = {chip_.patternFirstColumn, 0, ConfigGet(0)->outputWidth, Mode().outputHeight};
  for (int i = 0; i < 4; ++i) RegOneWordUpdate(kPatternWindow + 2 * i, window[i]);
  // Link patterns have to leave here: kModes has seven entries, for kColorBars (0) to kRamp (6),
  // and kLinkPRBS7 is already 7.
  if (pattern >= kLinkPRBS7) return LinkPatternWrite(static_cast<TestPattern>(pattern));
  // Grey, red, green and blue share one mode and differ in the colour, which has to be set as
  // well.
  if (kModes[pattern] == kSolid) TestColorSet(pattern);
  return RegOneWordUpdate(kPatternMode, kModes[pattern]);
}

// The pauses let the host keep up with the log.
void CImageSensorIMXx14::DumpLinesLog(std::uint16_t reg, std::span<const std::uint8_t> bytes) const {
  constexpr int kLineBytes = 8, kLinesAtOnce = 4, kPauseTicks = 5;
  // A rest of fewer than eight bytes is not printed, so callers pass a multiple of kLineBytes.
  for (int line = 0; line < std::ssize(bytes) / kLineBytes; ++line) {
    const std::uint8_t* b = &bytes[line * kLineBytes];
    CLogger::Log("%04x : %02x %02x %02x %02x %02x %02x %02x %02x\n", reg + line * kLineBytes, b[0], b[1], b[2], b[3],
                 b[4], b[5], b[6], b[7]);
    if ((line + 1) % kLinesAtOnce == 0) KS_delay(0, kPauseTicks);
  }
}

void CImageSensorIMXx14::StatusRegistersDump() {
  constexpr std::size_t kStatusBytes = 61;
  // The status buffer is rounded up from 61 to 64 bytes, because DumpLinesLog would stop after
  // seven lines, or 56 bytes, if it got 61. The last three bytes in the log are therefore padding
  // and not registers.
  std::uint8_t status[64] = {}, key[2 * kKeyBytes] = {};
  RegistersRead(kBootStatus, status, kStatusBytes);
  CLogger::Log("\nstatus dump:\n");
  DumpLinesLog(kBootStatus, status);
  RegistersRead(kSensorKey + kKeyBytes, key + kKeyBytes, kKeyBytes);
  RegistersRead(kSensorKey, key, kKeyBytes);
  DumpLinesLog(kSensorKey, key);
}

void CImageSensorIMXx14::BootListsPrint() const {
  for (const auto& [name, list] : {std::pair{"Clk", bootLists_.clock},
                                   {"Cert", bootLists_.certificate},
                                   {"Patch", bootLists_.patch},
                                   {"vtPatch", bootLists_.postPatch}}) {
    CLogger::Print("\n%s: %d\n", name, static_cast<int>(list.size()));
    for (const sSensorRegister& entry : list) {
      CLogger::Print("  %04x: %x\n", entry.address, entry.value);
      ISP_delay(0, 1);
    }
  }
  CLogger::Print("\ndone.\n");
}

void CImageSensorIMXx14::KeysPrint() {
  std::uint8_t keys[2 * kKeyBytes], id[kUniqueIdBytes];
  PublicKeyGet(keys, sizeof keys, nullptr, 0);
  // The unique ID lies in the image directly behind the kNvmBytes of the module's memory.
  Image().From(kNvmBytes).CopyTo(id, sizeof id);
  outputter_("    UID: %02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x%02x\n\n", id[0], id[1], id[2],
             id[3], id[4], id[5], id[6], id[7], id[8], id[9], id[10], id[11], id[12], id[13], id[14], id[15]);
  outputter_("IMX%x: AkG Keys:\n", model_.id);
  for (unsigned offset = 0; offset < sizeof keys; offset += 16) {
    const std::uint8_t* b = keys + offset;
    outputter_("    0x%04x: %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x %02x\n", offset,
               b[0], b[1], b[2], b[3], b[4], b[5], b[6], b[7], b[8], b[9], b[10], b[11], b[12], b[13], b[14], b[15]);
  }
}

// Commands 0 to 3 follow the order of the enum. Any other number does nothing, and since the
// result is 0 in each case, a caller cannot tell the two apart.
std::uint64_t CImageSensorIMXx14::SpecialFn(std::uint64_t command, std::uint64_t, std::uint64_t, std::uint64_t) {
  enum : std::uint64_t { kPrintBootLists, kPrintFrameCount, kPrintKeys, kDumpStatus };
  if (command == kPrintBootLists) BootListsPrint();
  if (command == kPrintFrameCount) CLogger::Print("IMX%x: FrmCnt: %02x\n", model_.id, GetFrameCount());
  if (command == kPrintKeys) KeysPrint();
  if (command == kDumpStatus) StatusRegistersDump();
  return 0;
}
