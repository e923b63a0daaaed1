/*
 * Keeps the frames of ToF sequences in linked lists that are sorted by identifier and own their
 * nodes. New frames wait in `pending_` until CreateSequences cuts each requested range out of it
 * into a list of its own. After then gives the order of play. A frame added for a current range
 * while running goes to `updates_` instead, and UpdateApply puts it in place when its position is
 * asked for.
 */
#include "camfirm/filters/IC/Tof/CTofSequenceStore.h"

#include <algorithm>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Tof";

using Node = CTofSequenceStore::Node;

// Returns the link to the first node whose identifier is not below `id`.
Node** LinkTo(Node*& list, std::uint32_t id) {
  Node** link = &list;
  while (*link && (*link)->id < id) link = &(*link)->next;
  // With identifiers 1, 3 and 5, asking for 4 gives the link that points to 5, and asking for 9
  // gives the final null link. The caller can insert or unlink there without knowing the node
  // before.
  return link;
}

}  // namespace

CTofSequenceStore::~CTofSequenceStore() {
  TofFrameSeqReset();
  ListFree(pending_);
}

void CTofSequenceStore::Free(Node* node) {
  if (node->kind == Node::kFrame) {
    --frames_;
    delete node->AsFrame();
  } else {
    --offsetFrames_;
    delete node->AsOffsetFrame();
  }
}

void CTofSequenceStore::ListFree(Node*& list) {
  while (list) Free(std::exchange(list, list->next));
}

void CTofSequenceStore::TofFrameSeqInsertSorted(Node*& list, Node* node) {
  Node** link = LinkTo(list, node->id);
  // A node with the same identifier is freed, so each list holds an identifier once and the newest
  // wins.
  if (*link && (*link)->id == node->id) Free(std::exchange(*link, (*link)->next));
  node->next = std::exchange(*link, node);
}

Node* CTofSequenceStore::TofFrameSeqExtractSequence(Node*& list, const sCIspTofFrameSequence& range) {
  Node** link = LinkTo(list, range.firstId);
  Node* last = *link && (*link)->id == range.firstId ? *link : nullptr;
  while (last && last->id < range.lastId) last = last->next && last->next->id == last->id + 1 ? last->next : nullptr;
  // The inner exchange cuts the list after the range, the outer one joins the rest to what came
  // before. From 1 to 6 the range [2,4] leaves 1, 5 and 6. A missing identifier gives null and
  // moves nothing.
  if (last && last->id == range.lastId) return std::exchange(*link, std::exchange(last->next, nullptr));
  if (owner_.LogsErrors()) FFW_ERROR("Sequence error for [%u,%u]\n", range.firstId, range.lastId);
  return nullptr;
}

int CTofSequenceStore::AddFrame(const sCIspTofBankCommandParams& params, const sCIspTofFrameConfig& config,
                                std::uint32_t id, bool derate, bool running) {
  if (params.bank >= kTofBanks || !tof::IsWellFormed(config.global)) return 1;
  auto* frame = frames_ < kFramesMax ? new sCIspTofFrameSeqFrame : nullptr;
  if (!frame) {
    if (owner_.LogsErrors()) FFW_ERROR("No free frames for sequence\n");
    return 1;
  }
  // Counted before the insertion, which lowers the counter again if it frees a frame of the same
  // identifier.
  ++frames_;
  frame->id = id;
  frame->params = params;
  frame->config = config;
  frame->periods = tof::ValidateFrameConfig(frame->config, params.bank, derate);
  const bool isUpdate = running && std::any_of(ranges_, ranges_ + count_, [id](const sCIspTofFrameSequence& range) {
                          return range.firstId <= id && id <= range.lastId;
                        });
  TofFrameSeqInsertSorted(isUpdate ? updates_ : pending_, frame);
  return 0;
}

int CTofSequenceStore::AddOffsetFrame(const sCIspTofBankCommandParams& params, sCIspTofBankXyShiftParams shift,
                                      const std::uint8_t* referenceSpots, const sCIspTofGlobalConfig& global,
                                      std::uint32_t id, std::uint32_t flags) {
  sCIspTofGlobalConfig used = {};
  // The check needs the fields as `flags` selects them, so they go into a scratch copy; the node
  // keeps the given config and flags.
  tof::TofCopyOffsetFrameFields(global, used, flags);
  if (params.bank >= kTofBanks || !tof::IsWellFormed(used)) return 1;
  auto* frame = offsetFrames_ < kOffsetFramesMax ? new sCIspTofFrameSeqOffsetFrame : nullptr;
  if (!frame) {
    if (owner_.LogsErrors()) FFW_ERROR("No free offset frames for sequence\n");
    return 1;
  }
  ++offsetFrames_;
  frame->kind = Node::kOffsetFrame;
  frame->id = id;
  frame->params = params;
  frame->flags = flags;
  frame->shift = shift;
  std::copy_n(referenceSpots, std::size(frame->referenceSpots), frame->referenceSpots);
  frame->global = global;
  TofFrameSeqInsertSorted(pending_, frame);
  return 0;
}

bool CTofSequenceStore::IsAcceptable(const sCIspTofFrameSequences& all) const {
  if (all.count > all.kSequencesMax || (all.count != 0 && (all.tbcLength == 0 || all.tbcLength > kTofBanks)))
    return false;
  for (std::uint32_t i = 0; i < all.count; ++i) {
    for (std::uint32_t k = i + 1; k < all.count; ++k) {
      const sCIspTofFrameSequence &a = all.sequences[i], &b = all.sequences[k];
      // The ends belong to the ranges: [1,4] and [4,6] overlap, [1,4] and [5,6] do not. Extraction
      // moves nodes, so two ranges could not share one.
      if (a.firstId > b.lastId || b.firstId > a.lastId) continue;
      if (owner_.LogsErrors())
        FFW_ERROR("Sequences overlap [%u,%u], [%u,%u]\n", a.firstId, a.lastId, b.firstId, b.lastId);
      return false;
    }
  }
  return true;
}

int CTofSequenceStore::CreateSequences(const sCIspTofFrameSequences& all) {
  TofFrameSeqReset();
  for (; count_ < all.count; ++count_) {
    ranges_[count_] = all.sequences[count_];
    heads_[count_] = TofFrameSeqExtractSequence(pending_, ranges_[count_]);
    if (heads_[count_]) continue;
    if (owner_.LogsErrors()) FFW_ERROR("TofFrameSeqExtractSequence failed for sequence: %u\n", count_);
    // Frees the ranges already cut out; what is still in `pending_` stays there.
    TofFrameSeqReset();
    return 1;
  }
  return 0;
}

void CTofSequenceStore::TofFrameSeqReset() {
  for (const Node* node = updates_; node; node = node->next)
    CLogger::Print("TofFrameSeqReset free runtime update frame id=%d\n", node->id);
  ListFree(updates_);
  for (Node*& head : heads_) ListFree(head);
  count_ = 0;
}

CTofSequenceStore::Position CTofSequenceStore::After(Position position) const {
  if (position.node->next) return {position.node->next, position.sequence, position.repetition};
  // A repeat of 3 plays repetitions 0, 1 and 2; both 0 and 1 play the sequence once.
  if (position.repetition + 1 < ranges_[position.sequence].repeat)
    return {heads_[position.sequence], position.sequence, position.repetition + 1};
  const std::uint32_t following = (position.sequence + 1) % count_;
  return {heads_[following], following, 0};
}

Node* CTofSequenceStore::UpdateApply(const Position& position) {
  Node** link = LinkTo(updates_, position.node->id);
  if (!*link || (*link)->id != position.node->id) return position.node;
  Node* update = std::exchange(*link, (*link)->next);
  // This frees the node that `position` points to, so the caller must go on with the returned one.
  TofFrameSeqInsertSorted(heads_[position.sequence], update);
  return update;
}
