// X requests that need no answer, from code that holds the process lock: no request is sent under it.
#pragma once

#include <functional>

// Calls `send` when the thread has released the process lock; at once if it does not hold it.
void sendLater(std::function<void()> send);
