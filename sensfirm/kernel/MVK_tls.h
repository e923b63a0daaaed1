#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// Up to 16 slots with a value of its own for each thread; null until set. Keys are never given back.
using MVK_tls_key = std::uint32_t;

int MVK_tls_key_create(MVK_tls_key* key);  // 0, or 3 when it fails
void* MVK_tls_get(MVK_tls_key key);
MVK_status MVK_tls_set(MVK_tls_key key, void* value);
