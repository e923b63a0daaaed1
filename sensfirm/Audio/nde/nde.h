#pragma once

#include <cstdint>
#include <span>

// The keyword detector. A model from the host configures all of it, and it lives entirely in that model's scratch area.
// There is one instance at a time; its user locks.

struct NdeInstance;

// Positions are in samples since the last reset.
struct NdeState {
  std::uint32_t position;
  std::uint32_t start;  // of the best candidate
  std::uint32_t end;
  float score;  // its log-likelihood against the filler, for each frame
  std::uint8_t zero[4];
};
static_assert(sizeof(NdeState) == 20);

// The model takes the first `size` bytes of the buffer, and its scratch area may lie anywhere behind its sections. Null
// for a model that is malformed or not supported, and while another instance exists.
NdeInstance* nde_create(std::span<std::uint8_t> buffer, std::size_t size);
void nde_destroy(NdeInstance* instance);

// Both return -1 unless they are given the live instance. After a model with a bad header they succeed and do nothing,
// until the next nde_create or nde_destroy.
int nde_reset(NdeInstance* instance);
int nde_process(NdeInstance* instance, const std::int16_t* samples, int count, bool* triggered, NdeState* state);
