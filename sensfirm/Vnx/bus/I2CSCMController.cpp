/*
 * Fits an I2C bus to what SCMController asks of a sequencer. programWords and resultWords tell how
 * much room a list of operations needs, encode has the sequence's owner write the program, and
 * decode turns the sampled words back into bytes. The counts here and what the owner writes have
 * to be kept in step. An operation of an unknown kind panics wherever this code walks the list
 * itself.
 */
#include "sensfirm/Vnx/bus/I2CSCMController.h"

#include <algorithm>

#include "sensfirm/Vnx/bus/QuarnSMBDevice.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kFile[] = "I2CSCMController";

void requireKind(const QuarnSMBOperation& operation, int line) {
  if (operation.kind >= QuarnSMBOperation::kKinds) Vnx_panic_assert(kFile, line, operation.kind);
}

}  // namespace

void I2CSCMController::configure(QuarnSMBSequence* sequence, const MVK_scm_channel*) {
  MVK_scm_channel channel{};
  channel.timestamped = true;
  sequence->wordBytes = sizeof(std::uint32_t);
  // Without an owner elements are single bytes, and decode then keeps their order.
  sequence->elementBytes = sequence->owner ? sequence->owner->config().unitWidth : 1;
  configureChannel(*sequence, channel, 46, kFile);
}

void I2CSCMController::setErrorCallback(QuarnSMBSequence* sequence, SCMCallback error) {
  require(MVK_dev_call(sequencer(), MVK_SCM_SET_CALLBACK, sequence->number, MVK_SCM_ON_FLUSH, 0, error.function,
                       error.context),
          280, kFile);
}

std::size_t I2CSCMController::programWords(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations) const {
  std::size_t words = 0;
  std::uint8_t previous = QuarnSMBOperation::kNone;
  for (const QuarnSMBOperation& operation : operations) {
    requireKind(operation, 222);
    switch (operation.kind) {
      case QuarnSMBOperation::kRead:
        // A read right after another read takes one word less. Read, read needs 2 + 1 = 3 words;
        // read, write of 3, read needs 2 + 3 + 2 = 7.
        words += previous == QuarnSMBOperation::kRead ? 1 : 2;
        break;
      case QuarnSMBOperation::kWrite:
        words += operation.length;
        break;
      case QuarnSMBOperation::kReadRegister:
      case QuarnSMBOperation::kWriteRegister:
        // Needs an owner, whose register width is added to one further word.
        words += 1 + sequence.owner->config().registerWidth;
        break;
      default:
        // Skips the update of previous, so two reads with such an operation between them still
        // count as neighbours.
        continue;
    }
    previous = operation.kind;
  }
  return words;
}

std::size_t I2CSCMController::resultWords(const QuarnSMBSequence&, QuarnSMBOperationList operations) const {
  std::size_t words = 0;
  for (const QuarnSMBOperation& operation : operations) {
    requireKind(operation, 264);
    if (operation.kind == QuarnSMBOperation::kRead) words += operation.length;
  }
  return words;
}

void I2CSCMController::encode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                              std::span<std::uint32_t> out) const {
  sequence.owner->encodeProgram(sequence, operations, out);
}

// Each word holds a byte.
void I2CSCMController::decode(const QuarnSMBSequence& sequence, QuarnSMBOperationList operations,
                              std::span<const std::uint32_t> sample, std::span<std::uint8_t> out) const {
  // Used as a divisor below, so configure must have set it to something other than zero.
  const std::size_t element = sequence.elementBytes;
  const bool isReversed = sequence.owner && sequence.owner->config().bigEndian;
  for (const QuarnSMBOperation& operation : operations) {
    requireKind(operation, 162);
    if (operation.kind != QuarnSMBOperation::kRead) continue;
    const std::size_t words = std::min<std::size_t>(operation.length, sample.size());
    // Only whole elements are stored: 5 words with elements of 2 bytes give 4 bytes.
    const std::size_t bytes = std::min(words, out.size()) / element * element;
    // With elements of 2 bytes, the reversed order takes words 1, 0, 3, 2.
    for (std::size_t i = 0; i < bytes; ++i)
      out[i] = sample[isReversed ? i / element * element + element - 1 - i % element : i];
    // Moves past the words of an incomplete element as well, so that the next read begins at its
    // own first word; the output moves only by what was stored.
    sample = sample.subspan(words);
    out = out.subspan(bytes);
  }
}
