#pragma once

// Result of the event loop that asks for a new main window.
constexpr int kRestartCode = 1000000;

// Ends the event loop with it; gives -1.
int RebootApplication();
