#pragma once

namespace machine {

long kernelMemoryInUse();  // bytes, without whole pages

}  // namespace machine
