#include "measurements/vibgauge/vibration.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <mutex>
#include <tuple>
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
constexpr double kUpperPartHz = 10;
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

using Filters = PerQuantity<dsp::Cascade>;

dsp::Cascade Integrator(double rate_hz, FilterType type) {
  dsp::CIirFiltrSmartIntDouble filter;
  filter.SetSampleFreq(&rate_hz);
  filter.SetMode(type);
  return filter.cascade();
}

Filters DesignFilters(double rate_hz, AccelerationUnit unit, const Band& band) {
  Filters filters;
  filters[kVelocity] = Integrator(
      rate_hz, unit == AccelerationUnit::kG ? FilterType::kSingleChainOfG : FilterType::kSingleChainOfMetres);
  filters[kDisplacement] = Integrator(rate_hz, FilterType::kSingleChain);
  for (dsp::Cascade& filter : filters) filter.Append(BandPass(rate_hz, band));
  return filters;
}

/// It takes a while to find, and a meter of many channels makes all its chains anew at once.
PerQuantity<std::size_t> MemoriesOf(const Filters& filters, double rate_hz, const Band& band) {
  static std::mutex mutex;
  static std::map<std::tuple<double, double, double>, PerQuantity<std::size_t>> known;
  const std::lock_guard lock(mutex);
  const auto [entry, is_new] = known.try_emplace({rate_hz, band.low_hz, band.high_hz});
  for (int last = 0; is_new && last < kQuantities; ++last) {
    entry->second[last] = dsp::MemoryOf([used = filters, last](std::span<double> samples) mutable {
      for (int i = 0; i <= last; ++i) used[i].Process(samples, samples);
    });
  }
  return entry->second;
}

}  // namespace

Band Band::LimitedTo(double rate_hz) const {
  dsp::CIirFiltrBandDouble filter;
  if (!filter.SetSampleFreq(&rate_hz)) return *this;
  return {filter.ClampFrequency(low_hz), filter.ClampFrequency(high_hz)};
}

VibrationChain::VibrationChain(double rate_hz, AccelerationUnit unit, const Band& band, int blocks_per_reading)
    : blocks_per_reading_(blocks_per_reading),
      filters_(DesignFilters(rate_hz, unit, band)),
      memories_(MemoriesOf(filters_, rate_hz, band)),
      onset_(memories_[kDisplacement]) {
  const double upper_part_hz = std::min(kUpperPartHz, band.high_hz / 2);
  if (band.low_hz < upper_part_hz) {
    upper_part_.emplace_back(rate_hz, unit, Band{upper_part_hz, band.high_hz}, blocks_per_reading);
  }
}

std::optional<VibrationChain::Reading> VibrationChain::Take(std::span<double> block, int read_result, const Tap& tap) {
  std::optional<Reading> upper_part;
  for (VibrationChain& chain : upper_part_) {
    copy_.assign(block.begin(), block.end());
    upper_part = chain.Take(copy_, read_result);
  }
  const bool fit = BeginBlock(block, read_result);
  for (const Quantity quantity : {kAcceleration, kVelocity, kDisplacement}) {
    if (fit) filters_[quantity].Process(block, block);
    const bool has_signal = fit ? Accumulate(quantity, block) : std::isinf(block.front());
    if (tap) tap(quantity, has_signal ? block : std::span<double>());
  }
  std::optional<Reading> reading = EndBlock();
  if (reading) reading->upper_part = upper_part.value_or(*reading);
  return reading;
}

bool VibrationChain::BeginBlock(std::span<double> block, int read_result) {
  const bool is_gap = read_result == kNotNumbers;
  // One infinite sample, such as another meter publishes for a lost block, would stay in the filters for ever.
  if (read_result == 0 && !dsp::AllFinite(block)) read_result = kNotNumbers;
  interval_.read_result |= read_result;
  if (read_result == 0) {
    return onset_.Prepare(block, [this](double level) {
      for (dsp::Cascade& filter : filters_) level = filter.BeginAt(level);
    });
  }
  onset_.Restart();
  if (!is_gap) ++interval_.lost_blocks;
  std::ranges::fill(block, is_gap ? kMissing : kUnknown);
  return false;
}

bool VibrationChain::Accumulate(Quantity quantity, std::span<const double> signal) {
  if (onset_.Unsettled(memories_[quantity], signal.size()) > 0) return false;
  interval_.peak[quantity] = std::max(interval_.peak[quantity], dsp::MinMax(signal).Peak());
  interval_.squares[quantity] += dsp::SumOfSquares(signal);
  interval_.samples[quantity] += signal.size();
  return true;
}

std::optional<VibrationChain::Reading> VibrationChain::EndBlock() {
  if (++interval_.blocks < blocks_per_reading_) return std::nullopt;
  return std::exchange(interval_, {}).Finish();
}

VibrationChain::Reading VibrationChain::Interval::Finish() const {
  Reading reading{{.peak = peak}, read_result};
  for (int i = 0; i < kQuantities; ++i) {
    reading.rms[i] = std::sqrt(squares[i] / static_cast<double>(samples[i]));
    if (samples[i] == 0) reading.peak[i] = reading.rms[i] = lost_blocks == blocks ? kUnknown : kMissing;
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
