/*
 * Hands out memory from pools cut into blocks that lie end to end, the free ones also linked in a
 * list sorted by size. allocate takes the first block that fits, which is the smallest, and gives
 * back what is left over; release and reallocate check the pointer through held. Whatever becomes
 * free goes through makeFree, which joins it with free neighbours and renews what the following
 * block knows about it. A small used block ends each pool, so a step to the next block stays
 * inside.
 */
#include "sensfirm/kernel/MVKHeap.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_panic.h"

namespace {

constexpr std::uint64_t kFree = 1;
constexpr std::uint64_t kPreviousFree = 2;
constexpr std::uint64_t kFlags = 7;
constexpr std::size_t kAlignment = 8;
constexpr std::size_t kHeaderBytes = sizeof(std::uint64_t);
// blockSize adds 15 before it rounds down, so a larger request would wrap round to a tiny block.
constexpr std::size_t kMaxRequest = ~std::size_t{0} - 15;
constexpr std::size_t kEndBytes = MVKHeap::kMinBlockSize;  // of the used block that ends a pool

void check(bool holds, const char* expression, int line = __builtin_LINE()) {
  MVK_assert(holds, expression, "heap", line);
}

bool isAligned(const void* memory) { return reinterpret_cast<std::uintptr_t>(memory) % kAlignment == 0; }

// Adds the header, rounds up to 8 and keeps to the minimum: 24 bytes need 32, 25 need 40. Even 0
// needs 32, because a free block holds its tag, two links and its size.
std::size_t blockSize(std::size_t request) {
  return std::max((request + kHeaderBytes + kAlignment - 1) & ~(kAlignment - 1), MVKHeap::kMinBlockSize);
}

}  // namespace

struct MVKHeap::Block {
  std::uint64_t tag;
  Block* next;  // of the free list, as long as the block is free; then its last word is its size, too
  Block* previous;

  static Block* of(const void* memory) { return at(reinterpret_cast<std::uintptr_t>(memory) - kHeaderBytes); }
  static Block* at(std::uintptr_t address) { return reinterpret_cast<Block*>(address); }
  std::uintptr_t address() const { return reinterpret_cast<std::uintptr_t>(this); }

  void* memory() { return &next; }
  std::size_t size() const { return tag & ~kFlags; }
  bool isFree() const { return tag & kFree; }
  bool isPreviousFree() const { return tag & kPreviousFree; }
  Block* getNext() const { return at(address() + size()); }
  // The word before this block is a size only while the previous block is free; otherwise it
  // belongs to that block's user. Test isPreviousFree first.
  Block* getPrevious() const { return at(address() - reinterpret_cast<const std::uint64_t*>(this)[-1]); }
  bool isUnlinked() const { return !next && !previous; }

  void resize(std::size_t size) { tag = size | (tag & kFlags); }
};

void MVKHeap::addPool(void* memory, std::size_t size) {
  const std::uintptr_t start = (reinterpret_cast<std::uintptr_t>(memory) + kAlignment - 1) & ~(kAlignment - 1);
  const std::uintptr_t end = (reinterpret_cast<std::uintptr_t>(memory) + size) & ~(kAlignment - 1);
  // The first test keeps the subtraction from wrapping. Alignment costs bytes: 4096 at 0x1004
  // leave 0x1008 to 0x2000, which is 4088 and too small.
  if (size < kMinPoolBlockSize || end - start < kMinPoolBlockSize) return;
  Pool* const last = pools_ + poolCount_;
  if (std::any_of(pools_, last, [&](const Pool& pool) { return start < pool.end && pool.start < end; })) return;

  Pool* below = std::find_if(pools_, last, [&](const Pool& pool) { return pool.end == start; });
  Pool* above = std::find_if(pools_, last, [&](const Pool& pool) { return pool.start == end; });
  Block* block = Block::at(start);
  if (below != last) {
    below->end = end;
    // The old end block becomes the start of the new space, and a fresh one is written at the new
    // end. resize keeps its flags, so makeFree can still join it with a free block below.
    block = Block::at(start - kEndBytes);
    block->resize(end - start);
    block->getNext()->tag = kEndBytes;
  } else if (above != last) {
    above->start = start;
    block->tag = end - start;
  } else if (poolCount_ < kMaxPools) {
    pools_[poolCount_++] = {start, end};
    block->tag = end - start - kEndBytes;
    block->getNext()->tag = kEndBytes;
  } else {
    return;
  }
  poolBytes_ += end - start;
  makeFree(block);
}

void* MVKHeap::allocate(std::size_t size) {
  if (size > kMaxRequest) return nullptr;
  const std::size_t needed = blockSize(size);
  Block* block = free_;
  for (; block; block = block->next) {
    check(isAligned(block), "isAligned(result)");  // fails when somebody has written to memory after giving it back
    if (block->size() >= needed) break;
  }
  if (!block) return nullptr;
  unlink(block);
  block->tag &= ~kFree;
  block->getNext()->tag &= ~kPreviousFree;

  // The upper part is handed out and the lower goes back to the list: 48 needed from a free 128
  // leave 80. A rest under 32 can't be a block of its own, so the caller gets it as well.
  const std::size_t rest = block->size() - needed;
  if (rest < kMinBlockSize) return block->memory();
  Block* taken = Block::at(block->address() + rest);
  taken->tag = needed;
  block->resize(rest);
  makeFree(block);
  return taken->memory();
}

void* MVKHeap::reallocate(void* memory, std::size_t size) {
  if (size > kMaxRequest) return nullptr;
  const std::size_t needed = blockSize(size);
  Block* block = held(memory);
  const std::size_t old = usableSize(memory);
  Block* next = block->getNext();
  // Grows in place only if that is enough, so a failed call changes nothing. With 64 held, 96 free
  // behind it and 80 needed, both become 160 and trim frees the upper 80.
  if (block->size() < needed && next->isFree() && block->size() + next->size() >= needed) {
    unlink(next);
    block->resize(block->size() + next->size());
    block->getNext()->tag &= ~kPreviousFree;
  }
  if (block->size() >= needed) {
    trim(block, needed);
    return memory;
  }
  void* larger = allocate(size);
  if (!larger) return nullptr;
  std::memcpy(larger, memory, old);
  release(memory);
  return larger;
}

void MVKHeap::trim(Block* block, std::size_t size) {
  const std::size_t rest = block->size() - size;
  if (rest < kMinBlockSize) return;
  check(kMinBlockSize <= size && size <= block->size() - kMinBlockSize,
        "(kMinBlockSize <= newAllocSize) and (newAllocSize <= header->size() - kMinBlockSize)");
  block->resize(size);
  block->getNext()->tag = rest;
  makeFree(block->getNext());
}

void MVKHeap::release(void* memory) { makeFree(held(memory)); }

// The block of memory that isn't free.
MVKHeap::Block* MVKHeap::held(void* memory) {
  check(isAligned(memory), "isAligned(block)");
  Block* header = Block::of(memory);
  check(!header->isFree(), "not header->isFree()");
  // A block that was released and joined to the one before it keeps a stale header without the
  // free flag; the flag in the following block can still give it away.
  check(!header->getNext()->isPreviousFree(), "not header->getNext()->isPreviousFree()");
  return header;
}

// Joins the block with free neighbours. Two free blocks never stand side by side.
void MVKHeap::makeFree(Block* block) {
  block->next = block->previous = nullptr;
  Block* next = block->getNext();
  if (next->isFree()) {
    check(next->getNext()->isPreviousFree(), "nextFree->getNext()->isPreviousFree()");
    check(!next->getNext()->isFree(), "not nextFree->getNext()->isFree()");
    unlink(next);
    join(block, next);
  }
  if (block->isPreviousFree()) {
    Block* previous = block->getPrevious();
    check(!previous->isPreviousFree(), "not previousFree->isPreviousFree()");
    unlink(previous);
    block = join(previous, block);
  }
  block->tag |= kFree;
  // Start and size are final only after both joins. The size goes into the block's last word,
  // where getPrevious of the following block reads it.
  next = block->getNext();
  next->tag |= kPreviousFree;
  reinterpret_cast<std::uint64_t*>(next)[-1] = block->size();
  insert(block);
}

void MVKHeap::insert(Block* block) {
  Block* previous = nullptr;
  Block* next = free_;
  for (; next && next->size() < block->size(); next = next->next) previous = next;
  block->previous = previous;
  block->next = next;
  if (next) next->previous = block;
  (previous ? previous->next : free_) = block;
}

void MVKHeap::unlink(Block* block) {
  if (block->next) block->next->previous = block->previous;
  (block->previous ? block->previous->next : free_) = block->next;
  // join insists on null links, so a block must leave the list before its size changes, which
  // would also spoil the list's order.
  block->next = block->previous = nullptr;
}

// Makes the right block part of the left one, and returns that.
MVKHeap::Block* MVKHeap::join(Block* left, Block* right) {
  check(left->isUnlinked() && right->isUnlinked(), "left->isUnlinked() and right->isUnlinked()");
  left->resize(left->size() + right->size());
  return left;
}

std::size_t MVKHeap::usableSize(const void* memory) { return Block::of(memory)->size() - kHeaderBytes; }

std::size_t MVKHeap::freeBytes() const {
  std::size_t sum = 0;
  for (const Block* block = free_; block; block = block->next) sum += block->size();
  return sum;
}
