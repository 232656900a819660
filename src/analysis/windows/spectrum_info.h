#pragma once

#include <QString>
#include <vector>

namespace qelora::analysis {

enum class Analyser { kNarrowspec, kOctavespec, kCrossspec, kCrossoctave };

/// What a curve or a row of values is.
enum class Quantity {
  kLevel,  ///< The main chart's curve: the spectrum, or the modulus of the cross spectrum.
  kReal,
  kImaginary,
  kPhase,  ///< degrees
  kCoherence,
  kResponse,  ///< the modulus of H1
  kCepstrum,  ///< Half as many points as the spectrum; point i lies at 2i / rate.
};

/// What an analyser measures at present, as far as its child windows show it or write it into files.
struct SpectrumInfo {
  /// What captions begin with: "Узкополосный спектр", "Взаимный долеоктавный спектр (1/3)".
  QString title = {};
  /// For captions and files: the name, with a word on a channel that is away; for a pair both, joined by "-".
  QString channel_title = {};
  /// The user's comment for result files.
  QString comment = {};
  /// The unit of the levels as they are fed: the dB text while they are decibels.
  QString unit = {};
  bool decibels = false;
  /// That of the cepstrum, which is in decibels whatever the levels are.
  QString decibel_unit = {};
  /// The rate of the analysed samples, that is after the decade.
  double rate_hz = 1;
  /// Seconds of signal from one feed to the next.
  double row_step_s = 1;

  /// Narrow-band analysers: N/2 lines, of which line k lies at k x rate / N.
  int lines = 0;
  /// The noise bandwidth of their window, in lines.
  double noise_bandwidth = 1;

  /// Octave analysers: one centre for each band, rising.
  std::vector<float> band_centres_hz = {};
  /// 1, 3, 12 or 24.
  int bands_per_octave = 0;

  bool HasBands() const { return !band_centres_hz.empty(); }
  /// How many values a spectrum has; at least 1.
  int Points() const;
  double LineStepHz() const { return rate_hz / 2 / Points(); }
  /// The frequency of a line or the centre of a band. A point outside the spectrum counts as the nearest one.
  double FrequencyOf(int point) const;
  /// The width that a point stands for: the window's noise bandwidth, or the distance from the band below.
  double BandwidthOf(int point) const;
  /// The nearest line, or the first band whose centre is at most 1 % below; always inside the spectrum.
  int PointAt(double frequency_hz) const;

  /// How many feeds fit into that time, rounded down.
  double WholeRowsIn(double duration_s) const;

  /// Whether rows measured under the two belong in one history. Only the titles and the comment may differ.
  bool Continues(const SpectrumInfo& earlier) const;

  bool operator==(const SpectrumInfo&) const = default;
};

/// What the user chooses in the child windows and a program keeps in its settings.
struct WindowPreferences {
  /// The spectrogram is in colours, not in greys.
  bool colour_view = true;
  /// The sections that open together with the spectrogram.
  bool frequency_section = false;
  bool time_section = false;
  /// The time that the flat and the 3-D spectrogram cover.
  double interval_s = 100;
  double interval_3d_s = 100;
  /// Points in the history of the pass-through window.
  int pass_through_length = 0;

  bool operator==(const WindowPreferences&) const = default;
};

}  // namespace qelora::analysis
