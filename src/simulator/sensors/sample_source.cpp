#include "simulator/sensors/sample_source.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "formats/time_code.h"
#include "platform/bytes.h"
#include "simulator/signals.h"

namespace qelora::simulator {
namespace {

/// Older samples are lost when nobody reads them.
constexpr std::int64_t kSensorMemorySamples = 20'000;
constexpr int kIntegerBlockHeaderBytes = 8;

}  // namespace

void SampleSource::SetRate(float rate_hz) {
  if (std::exchange(spec_.rate_hz, rate_hz) == rate_hz) return;
  start_running_s_.reset();
  next_ = 0;
}

float SampleSource::ValueAt(SensorTime now) const {
  if (!std::isnormal(spec_.rate_hz) || spec_.rate_hz < 0) return 0;
  return static_cast<float>(Render(std::llround(now.running_s * spec_.rate_hz), 1).front());
}

QByteArray SampleSource::Read(SensorTime now, int most_bytes) {
  if (spec_.data == SensorData::kSingleValues) {
    return platform::BytesOf(std::array{ValueAt(now), spec_.rate_hz}).toByteArray().left(most_bytes);
  }
  if (!std::isnormal(spec_.rate_hz) || spec_.rate_hz < 0) return {};
  start_running_s_ = start_running_s_.value_or(now.running_s);
  const double elapsed_s = now.running_s - *start_running_s_;
  // Taken anew only when the clock has been set, so that rounding does not move the seconds among the samples.
  if (std::abs(start_clock_s_ + elapsed_s - now.clock_s) > 0.01) start_clock_s_ = now.clock_s - elapsed_s;

  const std::int64_t made = std::llround(std::floor(elapsed_s * spec_.rate_hz));
  next_ = std::max(next_, made - kSensorMemorySamples);
  const int room = HasIntegers() ? (most_bytes - kIntegerBlockHeaderBytes) / 2 : most_bytes / 4;
  const std::int64_t count = std::max<std::int64_t>(0, std::min<std::int64_t>(made - next_, room));
  return HasIntegers() ? TakeIntegers(count).left(most_bytes) : TakeFloats(count);
}

std::vector<double> SampleSource::Render(std::int64_t first, std::int64_t count) const {
  std::vector<double> values(count);
  RenderInput(spec_.signal, {.rate_hz = spec_.rate_hz, .step_v = 1}, first, values);
  return values;
}

std::int64_t SampleSource::SecondOf(std::int64_t sample) const {
  const std::int64_t second = std::llround(start_clock_s_ + static_cast<double>(sample) / spec_.rate_hz);
  return FirstSampleOf(second) <= sample ? second : second - 1;
}

std::int64_t SampleSource::FirstSampleOf(std::int64_t second) const {
  return std::llround((static_cast<double>(second) - start_clock_s_) * spec_.rate_hz);
}

QByteArray SampleSource::TakeFloats(std::int64_t count) {
  std::vector<std::int32_t> words;
  for (const double value : Render(next_, count)) {
    std::int32_t& word = words.emplace_back(std::bit_cast<std::int32_t>(static_cast<float>(value)));
    const std::int64_t sample = next_++;
    if (!spec_.tells_time) continue;
    const std::int64_t second = SecondOf(sample);
    const std::int64_t place = sample - FirstSampleOf(second);
    std::array<std::int32_t, formats::kTimeCodeStringWords> telegram{};
    formats::EncodeTimeCodeBits(telegram, static_cast<std::int32_t>(second), 0, 0);
    word = (word & ~1) | (place < std::ssize(telegram) ? telegram.at(place) : 0);
  }
  return platform::BytesOf(words).toByteArray();
}

QByteArray SampleSource::TakeIntegers(std::int64_t count) {
  std::array<std::uint32_t, 2> header{};
  if (spec_.tells_time) {
    // A mark changes only with a block that begins at its second.
    const std::int64_t second = SecondOf(next_);
    count = std::min(count, std::max<std::int64_t>(1, FirstSampleOf(second + 1) - next_));
    if (FirstSampleOf(second) >= 0) header.front() = static_cast<std::uint32_t>(second);
  }
  std::vector<std::int16_t> samples;
  for (const double value : Render(next_, count)) {
    samples.push_back(static_cast<std::int16_t>(std::lround(std::clamp<double>(value, INT16_MIN, INT16_MAX))));
  }
  next_ += count;
  return platform::BytesOf(header).toByteArray().append(platform::BytesOf(samples));
}

}  // namespace qelora::simulator
