#pragma once

struct KeSemaphore;

namespace machine {

KeSemaphore* newSemaphore();
void deleteSemaphore(KeSemaphore* semaphore);

}  // namespace machine
