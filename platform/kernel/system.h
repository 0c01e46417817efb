#pragma once

namespace machine {

long kernelMemoryInUse();  // in bytes, without whole pages

}  // namespace machine
