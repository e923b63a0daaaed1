#pragma once

class RunLoop;

// Work for the "main" run loop that needs the host's memory awake. One call at a time: while one is pending, others are
// dropped.
void Vnx_deferred_init(RunLoop* main);
// Without `releaseAfter` memory stays awake until Vnx_deferred_cancel.
void Vnx_deferred_call(void (*function)(void* context), void* context, bool releaseAfter = true);
void Vnx_deferred_cancel();  // also forgets a call that hasn't begun
