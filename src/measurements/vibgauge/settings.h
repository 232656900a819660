#pragma once

#include <QStringList>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "measurements/common/averaging.h"
#include "measurements/vibgauge/channels.h"
#include "measurements/vibgauge/vibration.h"

namespace qelora::vibgauge {

using measurements::Averaging;

enum class ValueKind : std::int32_t {
  kPeak,
  kRms,
  kAmplitude,  ///< that of a sine with the same RMS value
};

inline constexpr std::array<Band, 4> kBands{{{0.5, 200}, {10, 1000}, {3, 10'000}, {1, 10}}};
inline constexpr int kOutputBits = 8;
inline constexpr int kThresholdDecimals = 2;

struct Settings {
  frame::Utf16Header header;
  std::int32_t channel = 0;
  /// The serial number of `output_module`, or 0 while it is not known.
  std::int32_t output_serial = 0;
  /// The channel's place among those that the user may choose.
  std::int32_t list_position = 0;
  std::int32_t band = 0;  ///< in `kBands`
  Averaging averaging = Averaging::kFast;
  ValueKind value_kind = ValueKind::kPeak;
  std::int32_t threshold_control = 0;
  PerQuantity<float> thresholds{};
  std::int32_t dry_contact = 0;
  std::int32_t hold_seconds = 1;
  /// Whether the contact's state is published.
  std::int32_t contact_channel = 0;
  /// Whether it drives a digital output.
  std::int32_t digital_output = 0;
  /// Its place in the server's list.
  std::int32_t output_module = 0;
  std::int32_t output_bit = 0;

  void ChooseOutputModule(int index) {
    output_module = index;
    output_serial = 0;
  }
};
static_assert(sizeof(Settings) == 668);
static_assert(offsetof(Settings, band) == 616 && offsetof(Settings, thresholds) == 632 &&
              offsetof(Settings, output_bit) == 664);

inline constexpr frame::ChannelFields kChannelFields[] = {
    {.indexes = offsetof(Settings, channel), .is_wanted = CarriesAcceleration}};

/// Its virtual channels depend on the settings, so it connects them itself.
inline constexpr frame::ProgramInfo kProgram{
    .name = "vibgauge",
    .title = "Виброметр",
    .settings = {.file_pattern = "vib%02d.cfg", .copy_data_code = 2, .channels = kChannelFields},
};

/// What settings are judged by.
struct Surroundings {
  const frame::ChannelList& channels;
  /// The settings in use, which stand in for values that mean nothing.
  Settings working = {};
  /// The serial numbers of the modules, in the server's order.
  std::vector<std::int32_t> modules = {};
};

void Validate(Settings& settings, const Surroundings& surroundings);

/// The journal's lines for what has changed, apart from the channel and the averaging.
QStringList DescribeChanges(const Settings& before, const Settings& after);

}  // namespace qelora::vibgauge
