#include "generators/randshake/meter.h"

#include <algorithm>
#include <cmath>

#include "dsp/arithmetic.h"
#include "dsp/statistics.h"
#include "generators/common/control/motion.h"
#include "generators/randshake/coherence.h"
#include "generators/randshake/equaliser.h"

namespace qelora::randshake {
namespace {

using shaker::ReadResult;
using shaker::Role;

constexpr std::chrono::milliseconds kOldestSpectrum{2500};
/// For a spectrum's way from its analyser.
constexpr double kDeliveryS = 0.15;
/// Noise may be silent by chance for a moment, which is the longer the narrower its band.
constexpr double kNewestS = 0.1;
constexpr double kNewestTimesBandwidth = 10;

double BandwidthHz(const Target& target) {
  return std::pow(target.preview.rms_g, 2) / dsp::MinMax(target.curves.density).max;
}

}  // namespace

Meter::Meter(shaker::Port& port, const platform::Clock& clock, SpectrumSource& spectra, const Target& target,
             const std::vector<shaker::CHANNELINFO>& rows, shaker::Strategy strategy)
    : port_(port),
      clock_(clock),
      spectra_(spectra),
      target_(target),
      rows_(rows),
      strategy_(strategy),
      spectrum_length_(Spectrum::kAveragingS + 1 / target.spacing_hz + kDeliveryS),
      newest_s_(std::clamp(kNewestTimesBandwidth / BandwidthHz(target), kNewestS, 1.0)),
      drive_samples_(static_cast<std::size_t>(port.Rate(port.Echo()))),
      samples_(rows.size(), drive_samples_) {
  measurement_.rows.resize(rows.size());
}

std::optional<double> Meter::DataTime() const {
  // An empty time is less than any other.
  std::optional<double> time_s = port_.Time(port_.Echo());
  for (const shaker::CHANNELINFO& row : rows_) {
    if (row.IsSensor()) time_s = std::min(time_s, port_.Time(row.id));
  }
  return time_s;
}

bool Meter::HasSpectra(platform::Clock::SteadyTime since) const {
  const auto has_spectrum = [&](shaker::ChannelId channel) {
    const std::shared_ptr<const Spectrum> spectrum = FreshSpectrum(channel);
    return spectrum && spectrum->completed - since >= spectrum_length_;
  };
  return has_spectrum(port_.Echo()) && std::ranges::all_of(rows_, [&](const shaker::CHANNELINFO& row) {
           return !row.IsSensor() || has_spectrum(row.id);
         });
}

bool Meter::AwaitsSpectra(double end_s) const {
  const std::chrono::duration<double> patience = spectrum_length_ + kOldestSpectrum;
  return end_s < std::max(port_.Origin(), broken_until_s_) + patience.count();
}

shaker::ProbedSensors Meter::Probe(double end_s) {
  const shaker::ProbedSensors probed = ProbeSensors(port_, rows_, end_s);
  if (!IsUnbroken(probed.read)) broken_until_s_ = end_s;
  return probed;
}

const Measurement* Meter::Measure(double end_s) {
  if (!IsUnbroken(Read(port_.Echo(), end_s, drive_samples_))) return nullptr;
  Measurement& result = measurement_;
  result.drive_peak_mv = dsp::MinMax(drive_samples_).Peak();
  result.drive_rms_mv = dsp::StandardDeviation(drive_samples_);
  result.peak_g = 0;
  result.has_cut_peaks = false;
  for (std::size_t index = 0; index < rows_.size(); ++index) {
    const shaker::CHANNELINFO& row = rows_[index];
    if (!row.IsSensor()) continue;
    std::vector<float>& samples = samples_[index];
    const ReadResult read = Read(row.id, end_s, samples);
    if (!IsUnbroken(read)) return nullptr;
    const double to_g = shaker::GravitiesPerUnit(row.unit);
    Reading& reading = result.rows[index];
    reading.is_overloaded = read == ReadResult::kClipped;
    reading.peak = to_g * dsp::MinMax(samples).Peak();
    reading.rms = to_g * dsp::StandardDeviation(samples);
    const auto newest = static_cast<std::size_t>(newest_s_ * static_cast<double>(samples.size()));
    reading.newest_rms = to_g * dsp::StandardDeviation(std::span(samples).last(newest));
    if (!row.GuardsShaker()) continue;
    result.peak_g = std::max(result.peak_g, reading.peak);
    result.has_cut_peaks |= HasCutPeaks(read);
  }
  result.from_s = end_s - 1;
  result.has_spectra = AddSpectra(end_s);
  return &result;
}

bool Meter::LacksAnswer(std::size_t row, double least_g_v) const {
  const double least_gain = least_g_v / 1000 / shaker::GravitiesPerUnit(rows_[row].unit);
  return randshake::LacksAnswer(drive_samples_, samples_[row], target_.first_line * target_.spacing_hz,
                                target_.last_line * target_.spacing_hz, least_gain);
}

double Meter::ToneSquare(std::size_t first, std::span<const float> cosine, std::span<const float> sine) const {
  double sum = 0;
  double largest = 0;
  int count = 0;
  for (std::size_t index = 0; index < rows_.size(); ++index) {
    if (rows_[index].role != Role::kControl) continue;
    const std::span piece = std::span(samples_[index]).subspan(first, cosine.size());
    const double amplitude = shaker::GravitiesPerUnit(rows_[index].unit) *
                             std::hypot(dsp::DotProduct(piece, cosine), dsp::DotProduct(piece, sine));
    sum += amplitude * amplitude / 2;
    largest = std::max(largest, amplitude * amplitude / 2);
    ++count;
  }
  return strategy_ == shaker::Strategy::kMean ? sum / count : largest;
}

std::shared_ptr<const Spectrum> Meter::FreshSpectrum(shaker::ChannelId channel) const {
  std::shared_ptr<const Spectrum> spectrum = spectra_.Newest(channel);
  return spectrum && clock_.Now() - spectrum->completed <= kOldestSpectrum ? spectrum : nullptr;
}

ReadResult Meter::Read(shaker::ChannelId channel, double end_s, std::span<float> samples) {
  last_read_ = port_.Read(channel, end_s, samples);
  if (!IsUnbroken(last_read_)) broken_until_s_ = end_s;
  return last_read_;
}

bool Meter::AddSpectra(double end_s) {
  Measurement& result = measurement_;
  result.drive = FreshSpectrum(port_.Echo());
  if (!result.drive) return false;
  platform::Clock::SteadyTime oldest = result.drive->completed;
  platform::Clock::SteadyTime oldest_control = clock_.Now();
  platform::Clock::SteadyTime newest_control = {};
  for (std::size_t index = 0; index < rows_.size(); ++index) {
    const shaker::CHANNELINFO& row = rows_[index];
    if (!row.IsSensor()) continue;
    const std::shared_ptr<const Spectrum> spectrum = FreshSpectrum(row.id);
    if (!spectrum) return false;
    const double to_g = shaker::GravitiesPerUnit(row.unit);
    Reading& reading = result.rows[index];
    reading.density = spectrum->density;
    dsp::Scale(reading.density, static_cast<float>(to_g * to_g));
    reading.band_rms = target_.RmsOf(reading.density);
    oldest = std::min(oldest, spectrum->completed);
    if (row.role != Role::kControl) continue;
    oldest_control = std::min(oldest_control, spectrum->completed);
    newest_control = std::max(newest_control, spectrum->completed);
  }
  Combine();
  result.transfer_g_v = TransferRatio(result.control.density, result.drive->density, target_.curves.density);

  const double now_s = DataTime().value_or(end_s);
  const auto time_of = [&](platform::Clock::SteadyTime moment) {
    return now_s - std::chrono::duration<double>(clock_.Now() - moment).count();
  };
  result.spectrum_to_s = time_of(newest_control);
  result.spectrum_from_s = time_of(oldest_control) - spectrum_length_.count();
  result.from_s = std::min(result.from_s, time_of(oldest) - spectrum_length_.count());
  return true;
}

void Meter::Combine() {
  Reading& control = measurement_.control;
  control.rms = 0;
  control.density.assign(target_.curves.density.size(), 0);
  const double share = 1.0 / static_cast<double>(std::ranges::count(rows_, Role::kControl, &shaker::CHANNELINFO::role));
  for (std::size_t index = 0; index < rows_.size(); ++index) {
    const Reading& reading = measurement_.rows[index];
    if (rows_[index].role != Role::kControl) continue;
    if (strategy_ == shaker::Strategy::kMean) {
      control.rms = std::sqrt(control.rms * control.rms + share * reading.rms * reading.rms);
      dsp::Accumulate(control.density, 1, reading.density, static_cast<float>(share));
    } else {
      control.rms = std::max(control.rms, reading.rms);
      dsp::HoldMaximum(control.density, reading.density);
    }
  }
  control.band_rms = target_.RmsOf(control.density);
  if (rows_.back().role == Role::kCommonControl) measurement_.rows.back() = control;
}

}  // namespace qelora::randshake
