#include "platform/chip/reports.h"

#include <cstdio>
#include <utility>

namespace chip {

std::string describe(const Report& report) {
  char place[120];
  std::snprintf(place, sizeof place, " (0x%X; packet 0x%08X, dword %u of the buffer at 0x%08X)", report.where,
                report.header, report.dword, report.bufferAddress);
  return (report.kind == Report::refused ? "refused: " : "noted: ") + report.reason + place;
}

void Reports::add(Report report) {
  if (listener) listener(report);
  constexpr std::size_t maximum = 1000;
  const std::lock_guard hold(mutex);
  if (kept.size() < maximum) kept.push_back(std::move(report));
}

std::vector<Report> Reports::take() {
  const std::lock_guard hold(mutex);
  return std::exchange(kept, {});
}

}  // namespace chip
