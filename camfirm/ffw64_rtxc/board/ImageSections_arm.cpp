#include "camfirm/ffw64_rtxc/board/ImageSections.h"

// image.ld defines them; their addresses are the values.
extern "C" {
extern char text_size[], cstring_size[], const_size[], data_size[], bss_size[], common_size[], noinit_size[];
extern char data_start[];
}

namespace {
std::uintptr_t valueOf(const char* symbol) { return reinterpret_cast<std::uintptr_t>(symbol); }
}  // namespace

sImageSections ImageSections() {
  return {valueOf(text_size), valueOf(cstring_size), valueOf(const_size),  valueOf(data_size),
          valueOf(bss_size),  valueOf(common_size),  valueOf(noinit_size), valueOf(data_start)};
}
