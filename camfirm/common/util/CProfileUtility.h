#pragma once

#include <cstdint>

// Adds up the time spent in up to 20 stages, in ticks of the ISP's time code.
class CProfileUtility {
 public:
  static constexpr int kNodes = 20;
  static constexpr int kNone = -1;

  struct Node {
    char name[16] = {};  // at most 14 characters
    std::uint64_t start = 0;
    std::uint64_t ticks = 0;
    std::uint32_t count = 0;
    bool running : 1 = false;
    bool named : 1 = false;
  };

  // A node keeps the first name it is given. Indices are below kNodes.
  void startNode(int index, const char* name);
  void stopNode(int index);
  void updateNode(int index, const char* name, std::uint64_t ticks);
  void clear() { *this = {}; }
  int summary(int) const { return 0; }

  const Node& node(int index) const { return nodes_[index]; }
  int current() const { return current_; }  // the node started last

 private:
  Node nodes_[kNodes];
  int current_ = kNone;
};

// Adds its own lifetime to a node of a profile.
class ProfiledScope {
 public:
  ProfiledScope(CProfileUtility& profile, int node, const char* name) : profile_(profile), node_(node) {
    profile.startNode(node, name);
  }
  ~ProfiledScope() { profile_.stopNode(node_); }
  ProfiledScope(const ProfiledScope&) = delete;
  ProfiledScope& operator=(const ProfiledScope&) = delete;

 private:
  CProfileUtility& profile_;
  int node_;
};
