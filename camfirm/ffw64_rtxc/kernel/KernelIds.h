#pragma once

// The kernel numbers each kind of object from 1. Identifier 0 names no object, or the calling task.
using TaskId = long;
using SemaphoreId = long;
using QueueId = long;
using MailboxId = long;
using ResourceId = long;  // a lock

// A duration in kernel ticks of 1 ms. As a time-out, 0 polls and a negative value waits for ever.
using Ticks = long;
inline constexpr int kWaitForever = -1;
