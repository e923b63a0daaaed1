#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferRef.h"
#include "interproc/HostMetaData.h"

class CPipe;

// Buffers that the host names in a command, instead of lending them to a pool.

struct sHostPlane {
  bool HoldsLines(std::uint64_t lines) const { return stride * lines <= size; }

  std::uint32_t address;
  std::uint32_t size;
  std::uint32_t stride;
};

struct sHostBlock {
  std::uint32_t address;
  std::uint32_t size;
  sHostU64 tag;
};

struct sHostImage {
  sHostPlane first;
  sHostU64 tag;
};

struct sHostImagePair {
  sHostPlane first;
  sHostU64 tag;
  sHostPlane second;  // for the formats with two planes
};
static_assert(sizeof(sHostBlock) == 16 && sizeof(sHostImage) == 20 && sizeof(sHostImagePair) == 32);

// What the hardware needs for an image, and the processor for a record.
constexpr std::uint32_t kImageAlignment = 64, kRecordAlignment = 8;

// Lays a buffer of a dummy pool over one or two planes. The host gets it back when its last reference goes. Returns
// nothing if the pool is missing or used up, or if a plane is misaligned or not in shared memory.
template <typename Pool>
CBufferRef HostBufferLink(Pool* pool, std::uint64_t tag, std::span<const sHostPlane> planes,
                          std::uint32_t alignment = kImageAlignment) {
  const void* addresses[2];
  unsigned long sizes[2], strides[2];
  if (!pool || planes.empty()) return {};
  for (std::size_t i = 0; i < planes.size(); ++i) {
    if (planes[i].address % alignment != 0 || !InSharedWindow(planes[i].address, planes[i].size)) return {};
    addresses[i] = reinterpret_cast<const void*>(std::uintptr_t{planes[i].address});
    sizes[i] = planes[i].size;
    strides[i] = planes[i].stride;
  }
  return CBufferRef::Adopt(pool->BufferLink(tag, planes.size(), addresses, sizes, strides, sizes));
}

template <typename Pool>
CBufferRef HostBufferLink(Pool* pool, const sHostBlock& block) {
  const sHostPlane plane = {block.address, block.size, 1};
  return HostBufferLink(pool, block.tag, {&plane, 1}, kRecordAlignment);
}

template <typename Pool>
CBufferRef HostBufferLink(Pool* pool, const sHostImage& image) {
  return HostBufferLink(pool, image.tag, {&image.first, 1});
}

// With 0 planes there is no buffer.
template <typename Pool>
CBufferRef HostBufferLink(Pool* pool, const sHostImagePair& image, std::size_t planes) {
  const sHostPlane both[] = {image.first, image.second};
  return HostBufferLink(pool, image.tag, {both, planes});
}

struct sDSCOutput;

// Whether a picture of that output fits into the planes that the host names for it.
bool HasRoomFor(const sDSCOutput& output, const sHostImagePair& image);

// Posts a buffer list without waiting. Returns kFailed if the pipe is missing, full or without a receiver.
int HostBuffersPost(CPipe* pipe, std::initializer_list<CBuffer*> buffers, const void* context = nullptr,
                    std::size_t contextLength = 0);
