#include "analysis/windows/spectrogram_style.h"

#include <map>

namespace qelora::analysis {

const SpectrogramStyle& StyleOf(Analyser analyser, SpectrogramForm form) {
  using enum Analyser;
  using enum SpectrogramForm;
  static constexpr char kOctaveReadout[] = "Частота %7.2f Гц   Время %7.2f с   Уровень %7.2f ";
  static constexpr char kCrossReadout[] = "Частота %7.2fГц Время %5.1f Уровень %7.2f";
  static constexpr char kCrossOctaveReadout[] = "Частота %7.2fГц Время %5.1fс Уровень %7.2f";

  static const std::map<std::pair<Analyser, SpectrogramForm>, SpectrogramStyle> kStyles{
      {{kNarrowspec, kFlat},
       {.subject = "Спектрограмма",
        .readout = "Частота% .2fГц    время% .2fс    уровень %.2f",
        .readout_unit = ReadoutUnit::kFull,
        .interval = IntervalRule{.too_short_s = 1, .first_format = "%.2f"},
        .start = StartAction::kAppliesInterval,
        .has_sections = true,
        .saves = true,
        .keeps_look = true}},
      {{kNarrowspec, kRelief},
       {.subject = "3D-Спектрограмма",
        .readout = "Частота %7.2fГц время %7.2fс уровень %7.2f",
        .readout_unit = ReadoutUnit::kShort,
        .interval = IntervalRule{.rounds_down = true, .first_format = "%.2f"},
        .start = StartAction::kAppliesInterval,
        .saves = true}},
      {{kOctavespec, kFlat},
       {.subject = "Спектрограмма",
        .readout = kOctaveReadout,
        .readout_unit = ReadoutUnit::kFull,
        .interval = IntervalRule{.too_short_s = 1, .longest_s = 1000, .rounds_down = true},
        .kept_interval = &WindowPreferences::interval_s,
        .has_sections = true,
        .saves = true,
        .keeps_look = true}},
      {{kOctavespec, kRelief},
       {.subject = "3-D Спектрограмма",
        .readout = kOctaveReadout,
        .readout_unit = ReadoutUnit::kFull,
        .interval = IntervalRule{.longest_s = 1000, .rounds_down = true},
        .kept_interval = &WindowPreferences::interval_3d_s,
        .start = StartAction::kClears,
        .saves = true}},
      {{kCrossspec, kFlat}, {.readout = kCrossReadout, .first_rows = 400}},
      {{kCrossspec, kRelief}, {.readout = kCrossReadout, .first_rows = 400}},
      {{kCrossoctave, kFlat},
       {.readout = kCrossOctaveReadout,
        .interval =
            IntervalRule{.label = "Интервал, с", .longest_s = 1000, .first_format = "%7.1f с", .format = "%7.1f с"},
        .first_rows = 100,
        .has_sections = true}},
      {{kCrossoctave, kRelief}, {.readout = kCrossOctaveReadout, .first_rows = 400}},
  };
  return kStyles.at({analyser, form});
}

}  // namespace qelora::analysis
