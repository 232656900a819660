#pragma once

#include <array>

#include "frame/multi_reader.h"

namespace qelora::xytrace {

/// X and Y.
enum Axis { kX, kY };
inline constexpr std::array kAxes{kX, kY};

/// A meter that can give an axis its readings. Its remote commands begin with its channels; the next is its speed.
struct SourceInstrument {
  const char* name;
  const char* program;
  float lowest;
  float highest;
  int channel_count = 1;
  /// What it measures, and in what; null where that is the channel's level in the channel's unit.
  const char* quantity = nullptr;
  const char* unit = nullptr;
  /// Whether results of another kind than 0 are readings too.
  bool takes_every_kind = true;
  /// On a channel that is sampled more slowly it gives only a reading a second, whatever its speed.
  float fast_from_hz = 0;

  int SpeedCommand() const { return channel_count; }
};

inline constexpr std::array<SourceInstrument, 5> kInstruments{{
    {.name = "Вольтметр Пост.",
     .program = "dcgauge",
     .lowest = -7000,
     .highest = 7000,
     .takes_every_kind = false,
     .fast_from_hz = frame::CThreadDataportmulti::kSlowBelowHz},
    {"Вольтметр Перем.", "Voltmeter", -7000, 7000},
    {"Вольтметр Сел.", "selgauge", -7000, 7000},
    {"Частотомер", "freqgauge", 0, 100'000, 1, "Частота", "Гц"},
    {"Фазометр", "phasegauge", -360, 360, 2, "Фаза", "Град"},
}};

}  // namespace qelora::xytrace
