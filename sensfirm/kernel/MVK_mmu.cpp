#include "sensfirm/kernel/MVK_mmu.h"

#include <algorithm>
#include <iterator>

#include "sensfirm/kernel/MVK_arch.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

constexpr char kFile[] = "long_descriptor_init";

constexpr unsigned kPageShift = 12;
constexpr unsigned kLevelShift = 9;
constexpr unsigned kLevel2Shift = kPageShift + kLevelShift;
constexpr unsigned kLevel1Shift = kLevel2Shift + kLevelShift;
constexpr unsigned kMaxSizeLog2 = 40;

// Entries of tables. One with the lowest bit clear maps nothing, but keeps its address.
constexpr std::uint64_t kKind = 3;
constexpr std::uint64_t kBlock = 1;
constexpr std::uint64_t kPageOrTable = 3;
constexpr std::uint64_t kAccessed = 0x400;
constexpr std::uint64_t kAddress = 0xffff'ffff'f000;
constexpr std::uint64_t kUser = 0x40;
constexpr std::uint64_t kReadOnly = 0x80;
constexpr std::uint64_t kNoExecute = std::uint64_t{1} << 53;
constexpr std::uint64_t kNoUserExecute = std::uint64_t{1} << 54;
constexpr std::uint64_t kNeverExecute = kNoExecute | kNoUserExecute;
constexpr unsigned kTypeShift = 2;
constexpr unsigned kShareShift = 8;
constexpr unsigned kSoftwareShift = 31;  // from an attribute code's bits 24-27 to 55-58

// Attribute codes.
constexpr std::uint32_t kCodeAccess = 0x3f;
constexpr std::uint32_t kCodeShare = 0xc0;
constexpr std::uint32_t kCodeType = 0xff00;
constexpr std::uint32_t kCodeSoftware = 0xf00'0000;
constexpr std::uint32_t kCodeExecute = 4;
constexpr std::uint32_t kCodeUserExecute = 32;

struct Type {
  std::uint32_t code;
  bool normal;  // not a device's registers
};
constexpr Type kTypes[] = {  // by their slots in MAIR_EL1
    {0x100, true}, {0x200, false}, {0x400, true}, {0x2000, true}, {0x800, false}, {0x4000, true}};

struct Access {
  std::uint32_t code;
  std::uint64_t bits;
};
constexpr Access kAccesses[] = {
    {1, kReadOnly | kNeverExecute},
    {3, kNeverExecute},
    {5, kReadOnly | kNoUserExecute},
    {9, kReadOnly | kUser | kNeverExecute},
    {11, kReadOnly | kUser | kNoExecute},
    {27, kUser | kNeverExecute},
    {45, kReadOnly | kUser},
};

enum Share : std::uint64_t { kNotShared = 0, kOuter = 2, kInner = 3 };

Share share_of(std::uint32_t code) {
  switch (code & kCodeShare) {
    case 0xc0:
      return kInner;
    case 0x80:
      return kOuter;
    case 0x40:
      return kNotShared;
    default:
      return code & kCodeExecute ? kNotShared : kOuter;
  }
}

// The bits of an entry but for its address and kind. False when no entry can say that.
bool convert(std::uint32_t code, std::uint64_t* bits) {
  const Type* type = std::ranges::find(kTypes, code & kCodeType, &Type::code);
  const Access* access = std::ranges::find(kAccesses, code & kCodeAccess, &Access::code);
  if (type == std::end(kTypes) || access == std::end(kAccesses)) return false;
  *bits =
      kAccessed | access->bits | (type - kTypes) << kTypeShift | std::uint64_t{code & kCodeSoftware} << kSoftwareShift;
  if (type->normal) *bits |= share_of(code) << kShareShift;
  return true;
}

std::uint32_t convert_back(std::uint64_t entry) {
  constexpr std::uint32_t kByPermission[] = {3, 27, 1, 9};
  constexpr std::uint32_t kByShare[] = {0x40, 0, 0x80, 0xc0};
  std::uint32_t code = kByPermission[entry >> 6 & 3];
  if (!(entry & kNoExecute)) code |= kCodeExecute;
  if (!(entry & kNoUserExecute)) code |= kCodeUserExecute;
  const std::size_t type = entry >> kTypeShift & 7;
  if (type >= std::size(kTypes)) return code;
  return code | kTypes[type].code | (kTypes[type].normal ? kByShare[entry >> kShareShift & 3] : 0);
}

struct Tree {
  std::uint64_t* root;
  unsigned shift;  // of what an entry of the root covers
  MVK_page_range range;
};
Tree trees[2];

struct Pool {
  MVK_mmu_table* tables;
  std::size_t count;
  std::size_t used;
  std::uint64_t virtual_to_physical;
};
Pool pool;

std::uint64_t* take_table() {
  if (pool.used == pool.count) MVK_panic("MMU out of tables: %zu,%zu,%u", pool.count, pool.used, 0u);
  return pool.tables[pool.used++];
}

bool is_table(std::uint64_t entry, unsigned shift) { return shift > kPageShift && (entry & kKind) == kPageOrTable; }

std::uint64_t* table_of(std::uint64_t entry) {
  return reinterpret_cast<std::uint64_t*>((entry & kAddress) - pool.virtual_to_physical);
}

std::uint64_t with_kind(std::uint64_t entry, unsigned shift) {
  if (!(entry & kBlock)) return entry;
  return (entry & ~kKind) | (shift == kPageShift ? kPageOrTable : kBlock);
}

// Replaces an entry by a table that maps the same.
void split(std::uint64_t* entry, unsigned shift) {
  const unsigned part_shift = shift - kLevelShift;
  const std::uint64_t first = with_kind(*entry, part_shift);
  std::uint64_t* table = take_table();
  for (std::size_t i = 0; i < MVK_MMU_ENTRIES; ++i) table[i] = first + (i << part_shift);
  *entry = (reinterpret_cast<std::uintptr_t>(table) + pool.virtual_to_physical) | kAccessed | kPageOrTable;
  MVK_arch_invalidate_tlb();
}

const Tree* tree_of(std::uint64_t page, std::uint64_t count) {
  for (const Tree& tree : trees) {
    const std::uint64_t offset = page - tree.range.first;
    if (offset < tree.range.count && count <= tree.range.count - offset) return &tree;
  }
  return nullptr;
}

struct Leaf {
  std::uint64_t* entry;
  unsigned shift;
};

Leaf root_entry(const Tree& tree, std::uint64_t page) {
  return {&tree.root[(page - tree.range.first) >> (tree.shift - kPageShift)], tree.shift};
}

void descend(Leaf& leaf, std::uint64_t page) {
  leaf.shift -= kLevelShift;
  leaf.entry = &table_of(*leaf.entry)[(page >> (leaf.shift - kPageShift)) % MVK_MMU_ENTRIES];
}

Leaf leaf_of(const Tree& tree, std::uint64_t page) {
  Leaf leaf = root_entry(tree, page);
  while (is_table(*leaf.entry, leaf.shift)) descend(leaf, page);
  return leaf;
}

constexpr std::uint64_t pages_of(unsigned shift) { return std::uint64_t{1} << (shift - kPageShift); }

// Whether one entry can map the beginning of the range.
bool fits(unsigned shift, std::uint64_t physical_page, std::uint64_t virtual_page, std::uint64_t count) {
  return count >= pages_of(shift) && (virtual_page | physical_page) % pages_of(shift) == 0;
}

}  // namespace

MVK_status MVK_mmu_map_pages(std::uint64_t physical_page, std::uint64_t virtual_page, std::size_t count,
                             std::uint32_t attributes) {
  std::uint64_t bits = 0;
  if (attributes && !convert(attributes, &bits)) return MVK_ST_BAD_ARGUMENT;
  const Tree* tree = tree_of(virtual_page, count);
  if (!tree) return MVK_ST_NOT_SUPPORTED;

  while (count) {
    Leaf leaf = root_entry(*tree, virtual_page);
    while (is_table(*leaf.entry, leaf.shift) || !fits(leaf.shift, physical_page, virtual_page, count)) {
      if (!is_table(*leaf.entry, leaf.shift)) {
        if (!pool.count) return MVK_ST_NO_MEMORY;
        split(leaf.entry, leaf.shift);
      }
      descend(leaf, virtual_page);
    }
    *leaf.entry = physical_page << kPageShift | (attributes ? with_kind(bits | kBlock, leaf.shift) : 0);
    MVK_arch_invalidate_tlb_entry(virtual_page << kPageShift);
    const std::uint64_t pages = pages_of(leaf.shift);
    virtual_page += pages;
    physical_page += pages;
    count -= pages;
  }
  return MVK_ST_OK;
}

// Counts more than it takes where a gigabyte still is one entry.
bool MVK_mmu_has_tables(std::uint64_t physical_page, std::uint64_t virtual_page, std::size_t count) {
  const Tree* tree = tree_of(virtual_page, count);
  std::size_t needed = 0;
  while (tree && count) {
    const unsigned shift = leaf_of(*tree, virtual_page).shift;
    if (!fits(shift, physical_page, virtual_page, count)) needed += (shift - kPageShift) / kLevelShift;
    const std::size_t pages = std::min(count, MVK_MMU_ENTRIES - virtual_page % MVK_MMU_ENTRIES);
    virtual_page += pages;
    physical_page += pages;
    count -= pages;
  }
  return needed <= pool.count - pool.used;
}

std::uint32_t MVK_mmu_query(std::uint64_t virtual_page, std::uint64_t* physical_address) {
  const Tree* tree = tree_of(virtual_page, 1);
  if (!tree) return 0;
  const Leaf leaf = leaf_of(*tree, virtual_page);
  const std::uint64_t entry = *leaf.entry;
  const std::uint64_t offset = (virtual_page << kPageShift) % (std::uint64_t{1} << leaf.shift);
  *physical_address = (entry & kAddress) + offset;
  const std::uint32_t software = entry >> kSoftwareShift & kCodeSoftware;
  return leaf.shift << 16 | software | (entry & kBlock ? convert_back(entry) : 0);
}

MVK_page_range MVK_mmu_range(MVK_mmu_half half) { return trees[half].range; }

void MVK_mmu_set_pool(MVK_mmu_table* tables, std::size_t count, std::uint64_t virtual_to_physical) {
  pool = {tables, count, 0, virtual_to_physical};
}

std::uint64_t* MVK_mmu_open(MVK_mmu_half half, unsigned size_log2, std::uint64_t* root) {
  static std::uint64_t level1[std::size(trees)][1 << (kMaxSizeLog2 - kLevel1Shift)];
  MVK_assert(size_log2 <= kMaxSizeLog2, "_mvk_crt_mmu_addr_space_size_log2 <= 40", kFile);
  const bool small = size_log2 <= kLevel1Shift;
  if (!root) {
    root = small ? take_table() : level1[half];
    std::fill_n(root, std::size_t{1} << (size_log2 - (small ? kLevel2Shift : kLevel1Shift)), 0);
  }
  const std::uint64_t pages = std::uint64_t{1} << (size_log2 - kPageShift);
  const std::uint64_t end = half == MVK_MMU_LOWER ? pages : std::uint64_t{1} << (64 - kPageShift);
  trees[half] = {root, small ? kLevel2Shift : kLevel1Shift, {end - pages, pages}};
  return root;
}
