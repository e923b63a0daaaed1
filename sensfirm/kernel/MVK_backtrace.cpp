// Walks a stack from frame to frame. A chain that is broken ends with a word that tells why.

#include "sensfirm/kernel/MVK_exception.h"

namespace {

// Words in place of an address.
enum : std::uint64_t { kNoRoom = 0xffffff01, kNoFrame = 0xffffff02, kUnreadable = 0xffffff03, kNoCode = 0xffffff04 };

constexpr std::uint64_t kLowestAddress = 4;
constexpr std::uint64_t kInstructionBytes = 4;

bool is_end(std::uint64_t frame_pointer) { return (frame_pointer & ~std::uint64_t{0xff}) == _MVK_END_OF_FRAMES; }

}  // namespace

std::uint32_t _mvk_walk_stack(const _mvk_stack_view& view, const mvk_exception_frame* frame,
                              std::uint64_t frame_pointer, std::uint64_t* words, std::uint32_t capacity) {
  std::uint32_t count = 0;
  const auto end_with = [&](std::uint64_t word) {
    words[count++] = word;
    return count;
  };
  if (!capacity) return 0;
  if (frame) {
    if (capacity == 1) return end_with(kNoRoom);
    words[count++] = frame->elr;
    frame_pointer = frame->x[29];
  }
  for (;;) {
    if (!frame_pointer) return end_with(kNoFrame);
    if (is_end(frame_pointer)) return count;
    std::uint64_t record[2];  // the caller's frame pointer and the return address
    if (frame_pointer < kLowestAddress || !view.read(frame_pointer, record)) return end_with(kUnreadable);
    if (is_end(record[0])) return count;
    if (count + 1 == capacity) return end_with(kNoRoom);
    const std::uint64_t call = record[1] - kInstructionBytes;
    words[count++] = view.is_executable(call) ? call : call + 1;  // odd: doubtful
    if (!view.is_executable(record[1])) return end_with(kNoCode);
    frame_pointer = record[0];
  }
}
