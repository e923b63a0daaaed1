#pragma once

#include <cstddef>
#include <cstdint>

// What the image tells about itself at a fixed place, where the host finds it too.
struct sBuildInformation {
  std::uint32_t sys_ram_base;
  std::uint32_t sys_ram_size;
  std::uint32_t sys_shared_base;
  std::uint32_t sys_shared_size;
  char disclaimer[48];
  char application[16];
  char compilemode[16];
  char linkdate[12];
  char linktime[20];
  char device_name[16];
  char release[16];
  char reponames[32];  // each with its zero, one after another; the versions in the same order
  char repoversions[16];
  char toolchainname[16];
  char toolchainversion[16];
  char toolchaintype[16];
  std::uint32_t sys_extra_heap_size_min;
};
static_assert(sizeof(sBuildInformation) == 0x104 && offsetof(sBuildInformation, reponames) == 0xa0);

extern const sBuildInformation buildInformation;

// The end of the RAM is kept for the registers of a core dump; the heap never reaches it.
inline constexpr std::uint64_t kCoreDumpBytes = 16 * 1024;
inline std::uint64_t CoreDumpBase() {
  return std::uint64_t{buildInformation.sys_ram_base} + buildInformation.sys_ram_size - kCoreDumpBytes;
}

const char* GetDisclaimer();
const char* GetApplication();
const char* GetCompileMode();
const char* GetLinkDate();
const char* GetLinkTime();
const char* GetDeviceName();
const char* GetRelease();
const char* GetToolchainName();
const char* GetToolchainVersion();
const char* GetToolchainType();

// The name and version of the i-th repository, from 0. All ones when either is missing.
int GetRepositoryInfo(int i, const char** name, const char** version);
