/*
 * Gives an all-zero header and ranges whose start and end are 0.
 */
#include "sensfirm/kernel/MVK_image.h"

const mvk_image_header _mvk_image_header{};

MVK_image_part MVK_image_text() { return {}; }
MVK_image_part MVK_image_data() { return {}; }
MVK_image_part MVK_image_init() { return {}; }
