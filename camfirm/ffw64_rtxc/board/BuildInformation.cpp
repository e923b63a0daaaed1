// ccache:disable, or the cache would hand out an old build date.
#include "camfirm/ffw64_rtxc/board/BuildInformation.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"

// image.ld gives the section its place.
[[gnu::section(".build_information"), gnu::used]] constinit const sBuildInformation buildInformation{
    .sys_ram_base = 0,
    .sys_ram_size = 0x100'0000,
    .sys_shared_base = kSharedBase,
    .sys_shared_size = kSharedSize,
    .disclaimer = "Provided as is, without warranty of any kind.",
    .application = "camfirm",
    .compilemode = "release",
    .linkdate = __DATE__,
    .linktime = __TIME__,
    .device_name = "parvo",
    .release = "1.0",
    .reponames = "tq10isp\0ffw64_rtxc",
    .repoversions = "",
    .toolchainname = "aarch64-elf",
    .toolchainversion = "13.4",
    .toolchaintype = "clang/clang++",
    .sys_extra_heap_size_min = 0x3b0'0000,
};

namespace {

// The i-th of the texts that follow one another in a field; empty behind the last.
template <std::size_t size>
const char* textAt(const char (&field)[size], int i) {
  const char* text = field;
  const char* const end = field + size - 1;
  while (i-- > 0 && text < end) text += strnlen(text, end - text) + 1;
  return text < end ? text : end;
}

}  // namespace

const char* GetDisclaimer() { return buildInformation.disclaimer; }
const char* GetApplication() { return buildInformation.application; }
const char* GetCompileMode() { return buildInformation.compilemode; }
const char* GetLinkDate() { return buildInformation.linkdate; }
const char* GetLinkTime() { return buildInformation.linktime; }
const char* GetDeviceName() { return buildInformation.device_name; }
const char* GetRelease() { return buildInformation.release; }
const char* GetToolchainName() { return buildInformation.toolchainname; }
const char* GetToolchainVersion() { return buildInformation.toolchainversion; }
const char* GetToolchainType() { return buildInformation.toolchaintype; }

int GetRepositoryInfo(int i, const char** name, const char** version) {
  *name = textAt(buildInformation.reponames, i);
  *version = textAt(buildInformation.repoversions, i);
  return **name && **version ? 0 : -1;
}
