/*
 * Translates lists of operations into the words that an SPI sequencer sends, and picks the bytes
 * of the reads out of the words that came back. configure has to come first, since it sets the
 * word size by which the other methods divide. Sizing, encoding and decoding step through a list
 * with the same wordsOf, which keeps program and result aligned word for word.
 */
#include "sensfirm/Vnx/bus/SPISCMController.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kFile[] = "SPISCMController";

// Rounds up: 5 bytes in words of 4 take (5 + 3) / 4 = 2 words, and an empty read or write takes
// none. A register operation is one word, address and flag bits together. `failureLine` tells
// which caller met a bad kind.
std::size_t wordsOf(const QuarnSMBSequence& sequence, const QuarnSMBOperation& operation, int failureLine) {
  switch (operation.kind) {
    case QuarnSMBOperation::kRead:
    case QuarnSMBOperation::kWrite:
      return (operation.length + sequence.wordBytes - 1) / sequence.wordBytes;
    case QuarnSMBOperation::kReadRegister:
    case QuarnSMBOperation::kWriteRegister:
      return 1;
    default:
      if (operation.kind >= QuarnSMBOperation::kKinds) Vnx_panic_assert(kFile, failureLine, operation.kind);
      return 0;
  }
}

// One word of an operation. A write that ends within it is filled up with zeros.
std::uint32_t encodeWord(const QuarnSMBSequence& sequence, const QuarnSMBOperation& operation, std::size_t index) {
  // The sequence needs an owner here, whose configuration holds the flag bits.
  const QuarnSMBDeviceConfig& config = sequence.owner->config();
  switch (operation.kind) {
    case QuarnSMBOperation::kReadRegister:
      return operation.address() | config.readBits;
    case QuarnSMBOperation::kWriteRegister:
      return (operation.address() & config.writeMask) | config.writeBits;
    case QuarnSMBOperation::kWrite: {
      const std::size_t start = index * sequence.wordBytes;
      std::uint32_t word = 0;
      // With 5 bytes in words of 4, word 1 starts at byte 4 and copies min(1, 4) = 1 byte.
      std::memcpy(&word, operation.data() + start, std::min<std::size_t>(operation.length - start, sequence.wordBytes));
      return word;
    }
    default:
      // A read has to send something to clock its words in; the device's configuration chooses
      // between zeros and ones.
      return config.sendZeros ? 0 : 0xffffffff;
  }
}

}  // namespace

void SPISCMController::configure(QuarnSMBSequence* sequence, const MVK_scm_channel* configuration) {
  constexpr std::uint32_t kBitsPerByte = 8;
  // A copy, so the caller's configuration stays as it was.
  MVK_scm_channel channel = configuration ? *configuration : kDefaultChannel;
  // Forced on, because loadRing reserves the words of a stamp for each sample.
  channel.timestamped = true;
  channel.triggers[0].line = sequence->busAddress;
  sequence->wordBytes = channel.spi_word_width / kBitsPerByte;
  sequence->elementBytes = sequence->wordBytes;
  configureChannel(*sequence, channel, 38, kFile);
}

void SPISCMController::setErrorCallback(QuarnSMBSequence*, SCMCallback) {}  // an SPI slave can't refuse

std::size_t SPISCMController::programWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const {
  std::size_t words = 0;
  for (const QuarnSMBOperation& operation : operations) words += wordsOf(sequence, operation, 89);
  return words;
}

std::size_t SPISCMController::resultWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const {
  return programWords(sequence, operations);
}

void SPISCMController::encode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                              std::span<std::uint32_t> out) const {
  for (const QuarnSMBOperation& operation : operations) {
    // Never writes beyond `out`, even if it is shorter than programWords asks for.
    const std::size_t words = std::min(wordsOf(sequence, operation, 199), out.size());
    for (std::size_t i = 0; i < words; ++i) out[i] = encodeWord(sequence, operation, i);
    out = out.subspan(words);
  }
}

void SPISCMController::decode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                              std::span<const std::uint32_t> sample, std::span<std::uint8_t> out) const {
  const std::size_t element = sequence.elementBytes;
  for (const QuarnSMBOperation& operation : operations) {
    const std::size_t words = std::min(wordsOf(sequence, operation, 290), sample.size());
    if (operation.kind == QuarnSMBOperation::kRead) {
      // Whole elements, as many as the read, the sample and `out` all have: 8 bytes in elements of
      // 4 with 4 bytes left in `out` give min(2, 2, 1) = 1.
      const std::size_t elements = std::min({operation.length / element, words, out.size() / element});
      for (std::size_t i = 0; i < elements; ++i) std::memcpy(&out[i * element], &sample[i], element);
      out = out.subspan(elements * element);
    }
    // Words of writes and register operations are skipped as well, while `out` moves on for reads
    // alone, so their bytes end up packed together.
    sample = sample.subspan(words);
  }
}
