/*
 * Gives Vnx_version_text a made-up image and checks which marked texts it collects.
 */
#include "sensfirm/Vnx/app/Vnx_version_text.h"

#include <gtest/gtest.h>

#include <string_view>

#include "sensfirm/kernel/MVK_image.h"

// An image with texts of its components, while a test wants it.
namespace {
MVK_image_part constants{};
}
const mvk_image_header _mvk_image_header{};
MVK_image_part MVK_image_text() { return constants; }
MVK_image_part MVK_image_data() { return {}; }
MVK_image_part MVK_image_init() { return {}; }

namespace {

TEST(Vnx_version_textTest, NamesTheComponents) {
  // Text ahead of a marker is skipped, "@(# )" is no marker, and the last one is cut short, so the
  // search must stop at the end of the image.
  static constexpr char kConstants[] = "code@(#)motion 1.2\n\0@(# )\0@(#)audio 3\n\0@(#";
  const auto start = reinterpret_cast<std::uint64_t>(kConstants);
  constants = {start, start + sizeof kConstants};
  char text[256];
  const std::string_view written(text, Vnx_version_text(text, sizeof text));
  constants = {};
  EXPECT_TRUE(written.ends_with("\n\nmotion 1.2\naudio 3\n")) << written;
}

}  // namespace
