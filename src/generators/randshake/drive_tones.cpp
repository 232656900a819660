#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "generators/randshake/drive.h"

namespace qelora::randshake {
namespace {

constexpr double kLargestFirstStep = 1.4;
/// For each octave a minute. It is enough past a resonance; in a notch a quicker rise would come when that is over.
constexpr double kLargestStep = 1.15;
/// A tone that has not been measured for so long does not rise.
constexpr double kLongestBlindS = 2.5;

/// Each second is measured in halves, and over no more than so many Hz at a time: a tone comes back some 20 ms late,
/// and would else have left its reference.
constexpr double kHalfS = 0.5;
constexpr double kMostSweptHz = 5;

/// How a resonance of Q 10 bends the answer to a tone of one octave a minute, in 1/s²; and what is left of that where
/// the noise tells how the shaker responds.
constexpr double kBend = 0.1;
constexpr double kBendBesideNoise = 0.001;
/// Lines that are coarser than this share of the frequency do not resolve such a resonance.
constexpr double kCoarsestLines = 1.0 / 40;
/// Side lobes that add no more than this share to the noise do not count.
constexpr double kHarmlessShare = 0.03;
/// Hum that gives more of what is due on a line has the noise turned down there, and up on the lines beside it.
constexpr double kMostHumShare = 0.25;
/// A deep gap in the profile is shaped late, and not at all under a tone: what has less of the highest density there
/// is, tells nothing.
constexpr double kLeastShapedShare = 0.003;

}  // namespace

void RandomDrive::FollowTones(const ToneMeter& meter, double end_s) {
  for (const double from_s : {0.0, kHalfS}) {
    const Second heard = SecondAt(end_s - 1 + from_s + kHalfS / 2);
    if (heard.level == 0) continue;
    for (auto& [tone, answer, measured_s, has_arrived] : tones_) {
      answer.Pass(heard.tone_time_s - measured_s, MotionBetween(tone, measured_s, heard.tone_time_s));
      measured_s = heard.tone_time_s;
      answer.Observe(Measure(tone, meter, from_s, heard));
    }
  }
}

std::vector<LineRange> RandomDrive::LinesUnderTones(const Heard& heard) const {
  std::vector<LineRange> ranges;
  if (!have_tones_begun_) return ranges;
  std::vector<Tone::Band> bands;
  for (const FollowedTone& followed : tones_) {
    bands.push_back(followed.tone.BandBetween(heard.tones_from_s, heard.tones_to_s));
  }
  for (int line = target_.first_line; line <= target_.last_line; ++line) {
    double leakage = 0;
    for (std::size_t tone = 0; tone < tones_.size(); ++tone) {
      leakage += tones_[tone].tone.LeakageAt(line * target_.spacing_hz, bands[tone], target_.spacing_hz);
    }
    if (leakage <= kHarmlessShare * target_.curves.density[line]) continue;
    if (ranges.empty() || ranges.back().end != line) ranges.push_back({line, line});
    ++ranges.back().end;
  }
  return ranges;
}

double RandomDrive::ShortfallByTones() const {
  double sum = 0;
  int count = 0;
  for (const FollowedTone& followed : tones_) {
    if (!followed.answer.IsCertain()) continue;
    sum += followed.answer.After(0);
    ++count;
  }
  // An answer is a mean square for an amplitude, which is that for an RMS halved.
  return count == 0 ? 1 : target_.preview.rms_g / (noise_mv_ * std::sqrt(2 * sum / count));
}

double RandomDrive::NextAmplitude(FollowedTone& followed, double level) const {
  const auto& [tone, answer, measured_s, has_arrived] = followed;
  const double end_s = tone_time_s_ + 1;
  double expected = MotionBetween(tone, measured_s, end_s).factor * answer.After(end_s - measured_s);
  if (const std::optional<double> ratio = DrivePerAnswer(tone.FrequencyAt(end_s)); ratio && !answer.IsCertain()) {
    // So a tone that is lost in the noise gets what the noise takes there.
    const double unit_mv = noise_mv_ * *ratio;
    expected = std::min(expected, dsp::SumOfSquares(shape_) * target_.spacing_hz / (2 * unit_mv * unit_mv));
  }
  const double wanted_mv = std::sqrt(tone.WantedSquare() / expected);

  double step = has_arrived ? std::pow(kLargestStep, std::max(tone.OctavesPerMinute(), 1.0)) : kLargestFirstStep;
  if (end_s - measured_s > kLongestBlindS) step = 1;
  const double reachable_mv = step * tone.AmplitudeAt(tone_time_s_);
  followed.has_arrived |= answer.IsCertain() && wanted_mv <= reachable_mv;
  return std::max(std::min({wanted_mv, reachable_mv, most_mv_ / std::sqrt(level)}), Tone::kLeastAmplitudeMv);
}

/// Over the half of the second that begins at `from_s`; `heard` is its middle.
ToneAnswer::Observation RandomDrive::Measure(const Tone& tone, const ToneMeter& meter, double from_s,
                                             const Second& heard) const {
  const double rate_hz = 2 * target_.spacing_hz * static_cast<double>(shape_.size());
  const double tone_s = heard.tone_time_s - kHalfS / 2;
  const double swept_hz = std::abs(tone.FrequencyAt(tone_s + kHalfS) - tone.FrequencyAt(tone_s));
  const int pieces = 1 + static_cast<int>(std::min(swept_hz / kMostSweptHz, 100.0));
  const double piece_s = kHalfS / pieces;
  std::vector<float> cosine(static_cast<std::size_t>(piece_s * rate_hz));
  std::vector<float> sine(cosine.size());
  double sum = 0;
  for (int piece = 0; piece < pieces; ++piece) {
    tone.MakeReference(rate_hz, tone_s + piece * piece_s, cosine, sine);
    sum += meter(static_cast<std::size_t>((from_s + piece * piece_s) * rate_hz), cosine, sine);
  }
  const auto line = static_cast<std::size_t>(tone.FrequencyAt(heard.tone_time_s) / target_.spacing_hz + 0.5);
  const double density = line < rest_.size() ? heard.level * target_.curves.density[line] + rest_[line] : 0;
  return {.mean_square = sum / pieces,
          .noise = density * Tone::kHannBandwidth / piece_s,
          .count = pieces,
          .drive_mv = tone.AmplitudeAt(heard.tone_time_s) * std::sqrt(heard.level)};
}

ToneAnswer::Motion RandomDrive::MotionBetween(const Tone& tone, double from_s, double to_s) const {
  const double speed = std::pow(tone.OctavesPerMinute(), 2);
  const std::optional<double> before = DrivePerAnswer(tone.FrequencyAt(from_s));
  const std::optional<double> after = DrivePerAnswer(tone.FrequencyAt(to_s));
  if (!before || !after) return {.bend = kBend * speed};
  return {std::pow(*before / *after, 2), kBendBesideNoise * speed};
}

std::optional<double> RandomDrive::DrivePerAnswer(double hz) const {
  constexpr int kReach = 2;  // A single line scatters too much.
  if (target_.spacing_hz > kCoarsestLines * hz) return std::nullopt;
  const int centre = static_cast<int>(std::min(hz / target_.spacing_hz + 0.5, 1e6));
  double sum = 0;
  int count = 0;
  for (int line = std::max(centre - kReach, target_.first_line); line <= std::min(centre + kReach, target_.last_line);
       ++line) {
    const double density = target_.curves.density[line];
    if (!(density > 0)) continue;
    if (density < kLeastShapedShare * target_.preview.highest) return std::nullopt;
    if (rest_[line] > kMostHumShare * least_level_ * density) return std::nullopt;
    sum += shape_[line] / std::sqrt(density);
    ++count;
  }
  return count > 0 ? std::optional(sum / count) : std::nullopt;
}

}  // namespace qelora::randshake
