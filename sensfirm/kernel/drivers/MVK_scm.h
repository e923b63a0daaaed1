#pragma once

#include "sensfirm/kernel/MVK_device.h"

// The bus sequencer. Methods name one of its sequences first.
struct MVK_scm_channel;  // how a sequence is set up
using MVK_scm_callback = void (*)(MVK_device* sequencer, std::uint32_t sequence, void* context);

inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint64_t program, std::uint32_t words,
                                     std::uint32_t option, std::uint32_t flags)>
    MVK_SCM_LOAD_PROGRAM{3};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, void* ring, std::uint32_t words,
                                     std::uint32_t sample_words, std::uint32_t samples)>
    MVK_SCM_SET_RING{4};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t enable, std::uint32_t period)>
    MVK_SCM_SET_PERIOD{5};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t enable)> MVK_SCM_ENABLE{6};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t arm, std::uint32_t option)>
    MVK_SCM_ARM{7};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_RUN{8};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t* count)> MVK_SCM_AVAILABLE{9};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t samples)> MVK_SCM_CONSUME{10};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t threshold)>
    MVK_SCM_SET_THRESHOLD{11};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t* count)> MVK_SCM_RESET_RING{12};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t kind, std::uint32_t threshold,
                                     MVK_scm_callback, void* context)>
    MVK_SCM_SET_CALLBACK{13};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence, std::uint32_t kind)> MVK_SCM_REARM{14};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_MASK{15};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint64_t* status)> MVK_SCM_ERROR_STATUS{16};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t* sequence)> MVK_SCM_FAILING_SEQUENCE{17};
inline constexpr MVK_slot<MVK_status(MVK_device*, std::uint32_t sequence)> MVK_SCM_RELEASE{18};

enum MVK_scm_function : std::uint32_t {
  MVK_SCM_CONFIGURE = 20,  // MVK_scm_channel
  MVK_SCM_RUN_ENABLE = 21,
  MVK_SCM_HOLD_OFF = 22,
  MVK_SCM_GLOBAL_DUMP_SIZE = 23,
  MVK_SCM_SEQUENCE_DUMP_SIZE = 24,
};
