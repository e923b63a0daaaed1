#include "sensfirm/kernel/MVK_image.h"

const char _mvk_kernel_version[] = "Mervo_Ovrin-1264.100.25.debug";
const char _mvk_build[] = "sensfirmBuilder-233.100.6~6846";
