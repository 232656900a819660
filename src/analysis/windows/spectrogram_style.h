#pragma once

#include <cmath>
#include <optional>

#include "analysis/windows/window_files.h"

namespace qelora::analysis {

/// How a typed interval becomes a number of rows.
struct IntervalRule {
  const char* label = "Интервал, c";
  /// An interval that is not above this stands for one second.
  double too_short_s = 0;
  double longest_s = HUGE_VAL;
  bool rounds_down = false;
  /// How the interval is shown until the user applies one, and after that.
  const char* first_format = "%.1f";
  const char* format = "%.1f";
};

/// What "Старт" does besides letting rows in.
enum class StartAction { kNothing, kClears, kAppliesInterval };

enum class ReadoutUnit { kNone, kShort, kFull };

/// All in which one analyser's spectrogram window differs from another's.
struct SpectrogramStyle {
  /// The middle of the caption. Null in the cross analysers, where it is the quantity's name.
  const char* subject = nullptr;
  const char* readout;
  ReadoutUnit readout_unit = ReadoutUnit::kNone;
  /// A window without one has no "Старт" and "Стоп" either.
  std::optional<IntervalRule> interval = {};
  /// Where the interval is kept, if it is.
  double WindowPreferences::*kept_interval = nullptr;
  /// The rows of a window that has just opened; 0 for as many as its interval holds.
  int first_rows = 0;
  StartAction start = StartAction::kNothing;
  bool has_sections = false;
  bool saves = false;
  /// Has the box "Цветной вид", and keeps it and its open sections in the preferences.
  bool keeps_look = false;
};

const SpectrogramStyle& StyleOf(Analyser analyser, SpectrogramForm form);

}  // namespace qelora::analysis
