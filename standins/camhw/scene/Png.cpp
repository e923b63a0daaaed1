/*
 * Reads and writes 8-bit RGB pictures through libpng's simplified interface and turns its failures
 * into exceptions.
 */
#include "standins/camhw/scene/Png.h"

#include <png.h>

#include <stdexcept>

namespace camhw {
namespace {

png_image emptyImage() {
  png_image image{};
  // libpng refuses an image structure whose version isn't set.
  image.version = PNG_IMAGE_VERSION;
  return image;
}

void check(int succeeded, const std::string& file, const png_image& image) {
  if (!succeeded) throw std::runtime_error(file + ": " + image.message);
}

}  // namespace

RgbPicture readPng(const std::string& file) {
  png_image image = emptyImage();
  check(png_image_begin_read_from_file(&image, file.c_str()), file, image);
  // Must follow the begin call, which fills in the file's own format. libpng then converts grey,
  // palette or 16-bit files while reading.
  image.format = PNG_FORMAT_RGB;
  RgbPicture picture{image.width, image.height, std::vector<std::uint8_t>(std::size_t{3} * image.width * image.height)};
  check(png_image_finish_read(&image, nullptr, picture.samples.data(), 0, nullptr), file, image);
  return picture;
}

void writePng(const std::string& file, const RgbPicture& picture) {
  png_image image = emptyImage();
  image.width = picture.width;
  image.height = picture.height;
  image.format = PNG_FORMAT_RGB;
  // A stride of 0 means rows without padding, as the samples are stored.
  check(png_image_write_to_file(&image, file.c_str(), false, picture.samples.data(), 0, nullptr), file, image);
}

}  // namespace camhw
