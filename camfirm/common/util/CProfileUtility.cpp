#include "camfirm/common/util/CProfileUtility.h"

#include <cstring>

#include "camfirm/common/misc/SysUtil.h"

namespace {

constexpr std::size_t kNameCharacters = 14;

void NameOnce(CProfileUtility::Node& node, const char* name) {
  if (node.named) return;
  node.named = true;
  std::memcpy(node.name, name, strnlen(name, kNameCharacters));
}

}  // namespace

void CProfileUtility::startNode(int index, const char* name) {
  Node& node = nodes_[index];
  NameOnce(node, name);
  node.running = true;
  current_ = index;
  node.start = IspTimeCodeGet();
}

void CProfileUtility::stopNode(int index) {
  Node& node = nodes_[index];
  node.ticks += IspTimeCodeGet() - node.start;
  ++node.count;
  node.running = false;
}

void CProfileUtility::updateNode(int index, const char* name, std::uint64_t ticks) {
  Node& node = nodes_[index];
  NameOnce(node, name);
  node.ticks += ticks;
  ++node.count;
}
