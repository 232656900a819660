#include "drivers/common/parameter_block.h"

#include <cstring>

namespace qelora::drivers {
namespace {

constexpr int kMostPairs = 16;

}  // namespace

ClockRecord ReadClockRecord(const ParameterBlock& block) {
  ClockRecord record;
  std::memcpy(&record, &block.gain_code[kClockRecordEntry], sizeof record);
  return record;
}

void WriteClockRecord(const ClockRecord& record, ParameterBlock& block) {
  std::memcpy(&block.gain_code[kClockRecordEntry], &record, sizeof record);
}

std::uint32_t SpreadMask(std::uint32_t mask) {
  std::uint32_t spread = 0;
  for (int input = 0; input < kMostPairs; ++input) spread |= (mask >> input & 1) << (2 * input + 1);
  return spread;
}

std::uint32_t CompactMask(std::uint32_t mask) {
  std::uint32_t compact = 0;
  for (int input = 0; input < kMostPairs; ++input) compact |= (mask >> (2 * input + 1) & 1) << input;
  return compact;
}

}  // namespace qelora::drivers
