#include "camfirm/ffw64_rtxc/ffw/ChannelDirectory.h"

#include <algorithm>
#include <cstring>

#include "camfirm/ffw64_rtxc/ffw/CRealChannel.h"
#include "camfirm/ffw64_rtxc/ffw/ChannelTable.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "interproc/HostHandshake.h"

namespace {

struct Entry {
  sChannelDescriptor descriptor;  // a copy: the host may write to the table
  CChannelManager* manager;       // null until its group has one
  std::uint64_t index;
};
constinit Entry directory[HostHandshake::kChannels] = {};
constinit std::uint64_t directoryTot = 0;

void AddGroup(CObject* parent, std::uint32_t group, bool peerView, int priority) {
  chDescriptor members[HostHandshake::kChannels];
  std::uint64_t count = 0;
  for (std::uint64_t i = 0; i < directoryTot; ++i) {
    const sChannelDescriptor& descriptor = directory[i].descriptor;
    if (descriptor.group != group) continue;
    directory[i].index = count;
    members[count++] = {descriptor.name, TypeAdjust(peerView, descriptor.type),
                        reinterpret_cast<void*>(std::uintptr_t{descriptor.ring}), descriptor.entries};
  }

  char name[CObject::kNameBytes];
  parent->NameAppend(name, "ChMan", static_cast<int>(group));
  auto* manager = new CRealChannel(name, parent, priority, static_cast<int>(group), members, count);
  for (std::uint64_t i = 0; i < directoryTot; ++i)
    if (directory[i].descriptor.group == group) directory[i].manager = manager;
}

}  // namespace

void RealChannelCreate(CObject* parent, std::uint64_t channels, const void* table, bool peerView, int priority) {
  const auto* descriptors = static_cast<const sChannelDescriptor*>(table);
  std::transform(descriptors, descriptors + channels, directory, [](const sChannelDescriptor& descriptor) {
    return Entry{descriptor, nullptr, 0};
  });
  directoryTot = channels;
  for (std::uint64_t i = 0; i < channels; ++i)
    if (!directory[i].manager) AddGroup(parent, directory[i].descriptor.group, peerView, priority);
}

int RealChannelGet(const char* name, CChannelManager** manager, std::uint64_t* index) {
  Entry* const end = directory + directoryTot;
  const Entry* entry =
      std::find_if(directory, end, [name](const Entry& e) { return std::strcmp(e.descriptor.name, name) == 0; });
  if (entry == end) return kFailed;
  *manager = entry->manager;
  *index = entry->index;
  return 0;
}

CChannelManager* RealChannelManagerTargetGet(const char* name) {
  CChannelManager* manager = nullptr;
  std::uint64_t index;
  RealChannelGet(name, &manager, &index);
  return manager;
}

std::uint64_t RealChannelIndexTargetGet(const char* name) {
  CChannelManager* manager;
  std::uint64_t index = 0;
  RealChannelGet(name, &manager, &index);
  return index;
}
