#pragma once

#include <cstddef>
#include <cstdint>

void MVK_cache_init();  // finds out which caches there are

// Maintenance of the data cache for memory that the host shares. Nothing happens where there are no caches.
void MVK_cache_clean(const void* address, std::size_t length);
void MVK_cache_clean_invalidate(const void* address, std::size_t length);
void MVK_cache_invalidate(const void* address, std::size_t length);
void MVK_cache_clean_all();
void MVK_cache_sync_code(const void* address, std::size_t length);  // makes written code executable
std::size_t MVK_cache_line();                                       // bytes; 1 where there are no caches
