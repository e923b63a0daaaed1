/*
 * Implements the printing helpers that the section parsers share, none of which changes the
 * parser's state.
 */
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/SectionParserBases.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

int CNVMSectionParser::AddressInfo(const char* format, int shift) const {
  outputter_("\n");
  // With a shift of 4, a first byte of 0x40 prints as 4.
  outputter_(format, pNVM.Address(), pNVM[0] >> shift);
  return 0;
}

void CNVMSectionParser::UnsupportedProjectLog(const char* logSource, const char* operation, std::uint32_t project,
                                              int line) const {
  if (LogsErrors()) CLogger::Error("ERR: ", logSource, line, "%s: Unsupport project 0x%02x", operation, project);
}

bool CNVMSectionParser::AsksForData(std::uint64_t param, std::uint64_t first, std::uint64_t second,
                                    std::uint64_t third) const {
  if (param != 0 || first != 0 || second != 0) return false;
  if (third == 0) {
    outputter_("%s: %s Help [param] [arg1] [arg2] [arg3]\n", Name(), "SpecialFn");
    outputter_("    [0] [0] [0] [0]: Print help\n");
    outputter_("    [0] [0] [0] [1]: Print calibration data\n");
  }
  // Help has been served by now and yields false. A third argument of 2 or more yields false
  // without any output.
  return third == 1;
}
