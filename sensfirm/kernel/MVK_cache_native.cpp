#include "sensfirm/kernel/MVK_cache.h"

void MVK_cache_init() {}
void MVK_cache_clean(const void*, std::size_t) {}
void MVK_cache_clean_invalidate(const void*, std::size_t) {}
void MVK_cache_invalidate(const void*, std::size_t) {}
void MVK_cache_clean_all() {}
void MVK_cache_sync_code(const void*, std::size_t) {}
std::size_t MVK_cache_line() { return 64; }  // the processor's, so that a wrong alignment shows here too
