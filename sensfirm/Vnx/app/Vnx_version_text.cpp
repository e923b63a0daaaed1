#include "sensfirm/Vnx/app/Vnx_version_text.h"

#include <algorithm>
#include <string_view>

#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_printf.h"

namespace {

class Writer {
 public:
  Writer(char* out, std::uint32_t room) : out_(out), room_(room) {}

  template <typename... Texts>
  void add(const char* format, Texts... texts) {
    if (room_ - length_ < 2) return;
    const auto wanted = static_cast<std::uint32_t>(MVK_snprintf(out_ + length_, room_ - length_, format, texts...));
    length_ += std::min(wanted, room_ - length_ - 1);
  }
  std::uint32_t length() const { return length_; }

 private:
  char* out_;
  std::uint32_t room_;
  std::uint32_t length_ = 0;
};

// Texts behind this marker say from what a component was built. It is put together here, so as not to be found itself.
void addMarkedTexts(Writer& writer) {
  constexpr char kMarker[] = {'@', '(', '#', ')'};
  const MVK_image_part part = MVK_image_text();
  const std::string_view image(reinterpret_cast<const char*>(part.start), part.end - part.start);
  const std::string_view marker(kMarker, sizeof kMarker);
  for (std::size_t at = image.find(marker); at != image.npos; at = image.find(marker, at)) {
    at += marker.size();
    writer.add("%s", image.data() + at);
  }
}

}  // namespace

std::uint32_t Vnx_version_text(char* out, std::uint32_t room) {
  Writer writer(out, room);
  writer.add("Mervo: %s - Client: %s", _mvk_kernel_version, _mvk_build);
  writer.add("\nModules:\n");
  writer.add("    %s\n", _mvk_build);
  writer.add("\n");
  addMarkedTexts(writer);
  return writer.length();
}
