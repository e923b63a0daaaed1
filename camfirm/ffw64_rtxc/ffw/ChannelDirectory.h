#pragma once

#include <cstdint>

class CChannelManager;
class CObject;

// Makes a manager for each group of the table's channels, seven at most, and the directory that finds them by name. The
// peer's view is the host's.
void RealChannelCreate(CObject* parent, std::uint64_t channels, const void* table, bool peerView, int priority);

// 0, or all ones when the name is unknown.
int RealChannelGet(const char* name, CChannelManager** manager, std::uint64_t* index);

// For the environment's lookups: null and 0 when the name is unknown.
CChannelManager* RealChannelManagerTargetGet(const char* name);
std::uint64_t RealChannelIndexTargetGet(const char* name);
