#include "camfirm/ffw64_rtxc/board/ImageSections.h"

sImageSections ImageSections() { return {}; }
