#pragma once

#include <cstddef>
#include <cstdint>

// The rings of the host channels. Each operation runs under the ring lock; the doorbell rings outside it.
struct IOProcessorChannel;

using IOProcessorDoorbell = void (*)(void* argument);

void IOProcessorInit(void* (*alloc)(std::size_t count, std::size_t size), void (*free)(void*), int (*lock)(void*),
                     void (*unlock)(void*, int), void* lockArgument, void (*writeBack)(void*, std::uint64_t),
                     void (*invalidate)(void*, std::uint64_t));
IOProcessorChannel* IOProcessorChannelCreate(std::uint32_t flags, void* ring, int entries, IOProcessorDoorbell doorbell,
                                             void* argument);
void IOProcessorChannelDelete(IOProcessorChannel* channel);

// 0 done; all ones: the ring is full, or nothing waits. On a channel that the host posts on, a send answers the oldest
// received record that has no answer yet.
int IOProcessorChannelSend(IOProcessorChannel* channel, std::uint64_t address, std::uint32_t first,
                           std::uint32_t second);
int IOProcessorChannelReceive(IOProcessorChannel* channel, std::uint64_t* address, std::uint32_t* first,
                              std::uint32_t* second);
int IOProcessorChannelUnidirectionalSend(IOProcessorChannel* channel, std::uint64_t address, std::uint32_t first,
                                         std::uint32_t second);
int IOProcessorChannelUnidirectionalReceive(IOProcessorChannel* channel, std::uint64_t* address, std::uint32_t* first,
                                            std::uint32_t* second);
int IOProcessorChannelMessageAvailable(IOProcessorChannel* channel);
void IOProcessorChannelStats(const IOProcessorChannel* channel, std::uint32_t* sent, std::uint32_t* received,
                             std::uint32_t* pendingIndex, std::uint32_t* freeIndex);
