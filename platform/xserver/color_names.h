// Colours by the names that programs and their resource files use.
#pragma once
#include <cstdint>
#include <string_view>

namespace xserver {

bool findColor(std::string_view name, uint32_t& rgb);  // case and spaces do not matter

}  // namespace xserver
