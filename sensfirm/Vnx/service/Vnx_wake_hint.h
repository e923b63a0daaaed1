#pragma once

// Tells the host through the service "wakehint" that something happened that is worth waking for.
void Vnx_post_wake_hint();
