// Carries out the tables that describe a channel's graph: creates its pipes and pools, and binds them.

#include "camfirm/common/imageflow/CImageFlow.h"
#include "camfirm/common/imageflow/FlowAssert.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDiscrete.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CMultiFilter.h"
#include "camfirm/ffw64_rtxc/ffw/CPipe.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/Sink/CSyncSink.h"

namespace {

constexpr char kLogSource[] = "common/imageflow/CImageFlow";

const char* PoolName(char* name, const sPoolSpec& pool, const CObject* owner, std::uint64_t channel) {
  if (pool.name == sPoolSpec::Word) return pool.word;
  if (pool.name == sPoolSpec::OwnerWord) return owner->NameAppend(name, pool.word);
  return owner->NameAppend(name, pool.name == sPoolSpec::OwnerChannelWord ? static_cast<int>(channel) : 0, pool.word);
}

bool Covers(const sFlowLink& run, const sFlowLink& single) {
  return run.filter == single.filter && run.role == single.role && run.group == single.group && single.pin >= run.pin &&
         single.pin < run.pin + run.count;
}

}  // namespace

CObject* CImageFlow::sFilter::Object() const {
  if (multi) return multi;
  if (single) return single;
  return sink;
}

CPipe* CImageFlow::PipeGet(std::uint64_t channel, sFlowSlot slot) const {
  sPipeTable* table = chDescr[channel].pipe;
  return table && slot.kind < kFilterKinds ? (*table)[slot] : nullptr;
}

CBufferPool* CImageFlow::PoolGet(std::uint64_t channel, sFlowSlot slot) const {
  sPoolTable* table = chDescr[channel].pool;
  return table && slot.kind < kFilterKinds ? (*table)[slot] : nullptr;
}

void CImageFlow::PipesCreate(std::uint64_t channel, std::span<const sPipeSpec> pipes) {
  const sChannel& entry = chDescr[channel];
  for (const sPipeSpec& spec : pipes) {
    if (spec.onlyWith != FILTER_NONE && !FilterGet(channel, spec.onlyWith).Object()) continue;
    char name[kNameBytes];
    const std::uint32_t depth = spec.depth == kChannelDepth ? entry.depth : spec.depth;
    auto* pipe = new CPipe(NameAppend(name, spec.word, static_cast<int>(channel)), this, static_cast<int>(depth));
    FlowAssert(pipe || !spec.assertion, spec.assertion);
    (*entry.pipe)[spec.slot] = pipe;
  }
}

void CImageFlow::PipesDelete(std::uint64_t channel) {
  for (auto& outputs : chDescr[channel].pipe->entries)
    for (CPipe*& pipe : outputs) Delete(pipe);
}

// A channel that lacks the owner does not get the pool.
int CImageFlow::PoolCreate(std::uint64_t channel, const sPoolSpec& spec) {
  const CObject* owner = FilterGet(channel, spec.owner).Object();
  if (!owner && spec.name != sPoolSpec::Word) return 0;
  char buffer[kNameBytes];
  const char* name = PoolName(buffer, spec, owner, channel);
  const std::uint64_t count = spec.buffers == kChannelDepth ? chDescr[channel].depth : spec.buffers;
  const unsigned long size = spec.bytes, alignment = spec.alignment, stride = spec.stride;
  CBufferPool* pool;
  if (spec.type == sPoolSpec::Discrete)
    pool = new CBufferPoolDiscrete(name, this, count, 1, &size, &alignment, &stride);
  else if (size == 0)
    pool = new CBufferPoolStatic(name, this, nullptr, 0, count, 1, &size, &alignment, &stride);
  else
    pool = new CBufferPoolStatic(name, this, count, 1, &size, &alignment, &stride);
  FlowAssert(pool || !spec.assertion, spec.assertion);
  PoolEnter(channel, spec.slot, pool);
  return pool && (size == 0 || pool->BufferInPoolGet() == count) ? 0 : kFailed;
}

void CImageFlow::PoolDelete(std::uint64_t channel, sFlowSlot slot) { Delete((*chDescr[channel].pool)[slot]); }

void CImageFlow::PoolEnter(std::uint64_t channel, sFlowSlot slot, CBufferPool* pool) {
  if (sPoolTable* table = chDescr[channel].pool) (*table)[slot] = pool;
}

int CImageFlow::PinBind(std::uint64_t channel, const sFilter& filter, const sFlowLink& link, std::uint8_t offset,
                        std::uint64_t lender) const {
  const std::uint64_t pin = link.pin + offset;
  const sFlowSlot slot(link.source.kind, link.source.index + offset);
  if (link.role == sFlowLink::Pool) {
    CBufferPool* pool = PoolGet(lender, slot);
    return filter.multi ? filter.multi->BindBufferPool(channel, link.group, pin, pool)
                        : filter.single->BindBufferPool(pin, pool);
  }
  CPipe* pipe = PipeGet(lender, slot);
  if (link.role == sFlowLink::Output)
    return filter.multi ? filter.multi->BindOutput(channel, link.group, pin, pipe)
                        : filter.single->BindOutput(pin, pipe);
  if (filter.sink) return filter.sink->BindInput(channel, link.group, pin, pipe);
  return filter.multi ? filter.multi->BindInput(channel, link.group, pin, pipe) : filter.single->BindInput(pin, pipe);
}

int CImageFlow::Connect(std::uint64_t channel, const sFlowLink& link, std::uint64_t lender) {
  const sFilter filter = FilterGet(channel, link.filter);
  if (!filter.Object()) return 0;
  LoanNote(channel, link, lender);
  int result = 0;
  for (std::uint8_t offset = 0; offset < link.count; ++offset) {
    if (PinBind(channel, filter, link, offset, lender) == 0) continue;
    if (LogsErrors()) FFW_ERROR("ch %zu: %s has no pin %u", channel, filter.Object()->Name(), link.pin + offset);
    result = kFailed;
  }
  return result;
}

int CImageFlow::Connect(std::uint64_t channel, std::span<const sFlowLink> links) {
  int result = 0;
  for (const sFlowLink& link : links) result |= Connect(channel, link);
  return result;
}

int CImageFlow::Disconnect(std::uint64_t channel, std::span<const sFlowLink> links) {
  int result = 0;
  for (sFlowLink link : links) {
    link.source = {};
    result |= Connect(channel, link);
  }
  return result;
}

// Binding a pin ends the loan that it had, and may begin another.
void CImageFlow::LoanNote(std::uint64_t channel, const sFlowLink& link, std::uint64_t lender) {
  sLoan* unused = nullptr;
  for (sLoan& loan : chDescr[channel].loans) {
    if (Covers(link, loan.link)) loan.active = false;
    if (!loan.active) unused = &loan;
  }
  if (lender == channel) return;
  FlowAssert(unused, "unused");
  *unused = {true, lender, link};
}

void CImageFlow::LoansRecall(std::uint64_t lender) {
  for (std::uint64_t channel = 0; channel < channels_; ++channel)
    for (const sLoan& loan : chDescr[channel].loans)
      if (loan.active && loan.lender == lender) Disconnect(channel, {&loan.link, 1});
}
