#include "measurements/vibgauge/vibration.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "dsp/convert.h"
#include "dsp/iir/band.h"
#include "dsp/iir/calculus.h"
#include "dsp/statistics.h"

namespace qelora::vibgauge {
namespace {

using dsp::FilterType;

constexpr double kUnknown = std::numeric_limits<double>::infinity();
constexpr double kMissing = std::numeric_limits<double>::quiet_NaN();
/// The result of a read that delivered a gap, or anything else that is no number.
constexpr int kNotNumbers = 1;

dsp::Cascade BandPass(double rate_hz, const Band& band) {
  dsp::CIirFiltrBandDouble filter;
  filter.SetSampleFreq(&rate_hz);
  if (!filter.SetBand(band.low_hz, band.high_hz)) return dsp::Cascade();
  dsp::Cascade both = filter.high_pass().cascade();
  both.Append(filter.low_pass().cascade());
  return both;
}

dsp::Cascade Integrator(double rate_hz, FilterType type) {
  dsp::CIirFiltrSmartIntDouble filter;
  filter.SetSampleFreq(&rate_hz);
  filter.SetMode(type);
  return filter.cascade();
}

}  // namespace

Band Band::LimitedTo(double rate_hz) const {
  dsp::CIirFiltrBandDouble filter;
  if (!filter.SetSampleFreq(&rate_hz)) return *this;
  return {filter.ClampFrequency(low_hz), filter.ClampFrequency(high_hz)};
}

VibrationChain::VibrationChain(double rate_hz, AccelerationUnit unit, const Band& band, int blocks_per_reading)
    : rate_hz_(rate_hz), blocks_per_reading_(blocks_per_reading) {
  filters_[kVelocity] = Integrator(
      rate_hz, unit == AccelerationUnit::kG ? FilterType::kSingleChainOfG : FilterType::kSingleChainOfMetres);
  filters_[kDisplacement] = Integrator(rate_hz, FilterType::kSingleChain);
  for (dsp::Cascade& filter : filters_) filter.Append(BandPass(rate_hz, band));
}

std::optional<VibrationChain::Reading> VibrationChain::Take(std::span<double> block, int read_result, const Tap& tap) {
  const bool fit = BeginBlock(block, read_result);
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    if (fit) {
      filters_[quantity].Process(block, block);
      Accumulate(quantity, block);
    }
    if (tap) tap(quantity, block);
  }
  return EndBlock();
}

bool VibrationChain::BeginBlock(std::span<double> block, int read_result) {
  if (read_result == kNotNumbers) {
    for (dsp::Cascade& filter : filters_) filter.Reset();
    filtered_samples_ = 0;
    interval_.has_gap = true;
    interval_.read_result |= read_result;
    std::ranges::fill(block, kMissing);
    return false;
  }
  // One infinite sample, such as another meter publishes for a lost block, would stay in the filters for ever.
  if (read_result == 0 && !dsp::AllFinite(block)) read_result = kNotNumbers;
  interval_.read_result |= read_result;
  if (read_result == 0) {
    interval_.samples += block.size();
    filtered_samples_ += block.size();
  } else {
    std::ranges::fill(block, kUnknown);
  }
  return read_result == 0;
}

void VibrationChain::Accumulate(Quantity quantity, std::span<const double> signal) {
  interval_.peak[quantity] = std::max(interval_.peak[quantity], dsp::MinMax(signal).Peak());
  interval_.squares[quantity] += dsp::SumOfSquares(signal);
}

std::optional<VibrationChain::Reading> VibrationChain::EndBlock() {
  if (++interval_.blocks < blocks_per_reading_) return std::nullopt;
  Reading reading = interval_.Finish();
  if (!reading.has_gap) reading.age_s = static_cast<double>(filtered_samples_ - interval_.samples) / rate_hz_;
  interval_ = {};
  return reading;
}

VibrationChain::Reading VibrationChain::Interval::Finish() const {
  Reading reading{.peak = peak, .read_result = read_result, .has_gap = has_gap};
  if (samples == 0) {
    reading.peak.fill(kUnknown);
    reading.rms.fill(kUnknown);
  } else {
    std::ranges::transform(squares, reading.rms.begin(), [this](double sum) { return std::sqrt(sum / samples); });
  }
  return reading;
}

void ChainBatch::Run() {
  std::ranges::sort(entries_, {}, [](const Entry& entry) {
    return std::pair(entry.block.size(), entry.chain->filters_[kAcceleration].size());
  });
  for (std::size_t first = 0; first < entries_.size(); first += kGroupSize) {
    RunGroup(std::span(entries_).subspan(first, std::min(kGroupSize, entries_.size() - first)));
  }
  entries_.clear();
}

void ChainBatch::RunGroup(std::span<const Entry> group) {
  std::array<VibrationChain*, kGroupSize> chains;
  std::size_t fit = 0;
  for (const Entry& entry : group) {
    signals_[fit].resize(entry.block.size());
    dsp::Convert(entry.block, signals_[fit]);
    if (entry.chain->BeginBlock(signals_[fit], entry.read_result)) chains[fit++] = entry.chain;
  }
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    std::array<dsp::Cascade::Channel, kGroupSize> channels{};
    for (std::size_t i = 0; i < fit; ++i) channels[i] = {&chains[i]->filters_[quantity], signals_[i]};
    dsp::Cascade::ProcessTogether(std::span(channels).first(fit));
    for (std::size_t i = 0; i < fit; ++i) chains[i]->Accumulate(quantity, signals_[i]);
  }
  for (const Entry& entry : group) *entry.reading = entry.chain->EndBlock();
}

}  // namespace qelora::vibgauge
