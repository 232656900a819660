#include "qxadc/device_info.h"

#include <cstring>

#include "qxadc/field_text.h"

namespace qelora::qxadc {
namespace {

#pragma pack(push, 2)
struct StoredSensorSummary {
  std::uint16_t state;
  char unit[20];
  float reference;
};
#pragma pack(pop)
static_assert(sizeof(StoredSensorSummary) == 26);

/// The gain code whose place the summary starts in: byte 66 of the block.
constexpr int kSummaryFirstEntry = 19;

}  // namespace

SensorSummary ReadSensorSummary(const DeviceInfoBlock& block) {
  StoredSensorSummary stored;
  std::memcpy(&stored, &block.gain_code[kSummaryFirstEntry], sizeof stored);
  return {stored.state, TextOf(stored.unit), stored.reference};
}

void WriteSensorSummary(const SensorSummary& summary, DeviceInfoBlock& block) {
  StoredSensorSummary stored{summary.state, {}, summary.reference};
  summary.unit.copy(stored.unit, sizeof stored.unit);
  std::memcpy(&block.gain_code[kSummaryFirstEntry], &stored, sizeof stored);
}

}  // namespace qelora::qxadc
