#include "camfirm/ffw64_rtxc/ffw/CLoggerSharedBuffer.h"

#include "camfirm/ffw64_rtxc/board/Processor.h"

namespace {

struct Header {
  std::uint32_t write;  // the slot that the next line goes into
  std::uint32_t read;   // the oldest line; the host may move it on
};

constinit char* memory = nullptr;
constinit std::uint32_t end = 0;
constinit std::uint32_t slotBytes = 0;
constinit std::uint32_t next = 0;  // ours: the header's copy is only for the host, who could change it

volatile Header& header() { return *reinterpret_cast<volatile Header*>(memory); }

std::uint32_t After(std::uint32_t offset) { return offset + slotBytes >= end ? slotBytes : offset + slotBytes; }

}  // namespace

CLoggerSharedBuffer::CLoggerSharedBuffer(SNPrintRoutine snprint, void* buffer, std::uint32_t totalSize,
                                         std::uint32_t slotSize)
    : CLogger(PrintSharedBuffer, snprint) {
  outputs = {PrintSharedBuffer, PrintSharedBuffer, MessageSharedBuffer, MessageSharedBuffer, MessageSharedBuffer};
  memory = nullptr;
  if (slotSize < sizeof(Header) || totalSize / slotSize < 2) return;
  memory = static_cast<char*>(buffer);
  slotBytes = next = slotSize;
  end = totalSize - totalSize % slotSize;
  header().write = slotSize;
  header().read = slotSize;
}

CLoggerSharedBuffer::~CLoggerSharedBuffer() { memory = nullptr; }

// The slot is emptied before the host is told of it, so that it never shows the line of the last round.
char* CLoggerSharedBuffer::ClaimSlot() {
  if (!memory) return nullptr;
  CInterruptLock lock;
  char* slot = memory + next;
  *slot = '\0';
  next = After(next);
  header().write = next;
  if (header().read == next) header().read = After(next);
  return slot;
}

int CLoggerSharedBuffer::PrintSharedBuffer(const char* format, va_list arguments) {
  char* slot = ClaimSlot();
  return slot ? vsnprint(slot, slotBytes, format, arguments) : 0;
}

int CLoggerSharedBuffer::MessageSharedBuffer(const char* prefix, const char* source, std::uint64_t line,
                                             const char* format, va_list arguments) {
  char* slot = ClaimSlot();
  return slot ? BuildMessageString(slot, slotBytes, prefix, source, line, format, arguments) : 0;
}
