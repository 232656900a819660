#include "frame/result_channel.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace qelora::frame {
namespace {

/// The most that `PutData` takes at once.
constexpr std::size_t kLongestPiece = server::kRingSizes[0] / 2;

std::size_t SamplesInStep(const BlockShape& shape) {
  return std::llround(shape.step_s * shape.rate_hz);
}

}  // namespace

int ResultChannel::Describe(const ChannelDescription& description) {
  rate_hz_ = description.rate_hz;
  bool is_of_other_channel = false;
  if (!port_->IsPlayed(0)) {
    // A program that starts again publishes the same channel under another number.
    is_of_other_channel = live_ && live_->source != description.source && live_->name != description.name;
    live_ = description;
  }
  port_->SetSource(virtual_channel_, description.source);
  const int code = port_->VrtChnInfo(virtual_channel_, description.name, description.unit, description.rate_hz,
                                     description.max_level, description.min_level, description.reference);
  if (const int index = port_->IdChanVirt(virtual_channel_); is_of_other_channel && index >= 0) {
    // Else a record's preamble would hold the former one's results under the new name.
    PutConstant(port_->CurrentTime(index), kLongestPiece, std::numeric_limits<float>::quiet_NaN());
  }
  return code;
}

void ResultChannel::KeepLiveDescription() {
  if (live_ && !port_->IsPlayed(0)) Describe(ChannelDescription(*live_));
}

void ResultChannel::DescribeAsResultOf(const ChannelInfo& source, const ResultKind& kind) {
  if (source.own || source.id == frame::kUnknownChannelId) return KeepLiveDescription();
  Describe({.name = kind.title + " " + source.name,
            .unit = kind.unit,
            .rate_hz = source.rate_hz,
            .max_level = kind.max_level,
            .min_level = kind.min_level,
            .reference = kind.reference,
            .source = source.number});
}

void ResultChannel::Put(double end_s, std::span<const float> samples) {
  const std::int64_t end = dataport::SampleAtTime(end_s, rate_hz_);
  while (!samples.empty()) {
    const std::span<const float> piece = samples.first(std::min(samples.size(), kLongestPiece));
    samples = samples.subspan(piece.size());
    port_->PutData(virtual_channel_, dataport::TimeOfSample(end - std::ssize(samples), rate_hz_), piece);
  }
}

void ResultChannel::PutConstant(double end_s, std::size_t count, float value) {
  samples_.assign(count, value);
  Put(end_s, samples_);
}

void ResultChannel::PutConstant(const Block& block, float value) {
  PutConstant(block.end_s, std::max<std::size_t>(block.shape.length, SamplesInStep(block.shape)), value);
}

void ResultChannel::PutRamps(const Block& block, std::span<const float> values) {
  if (values.empty()) return;
  const std::size_t count = SamplesInStep(block.shape) + 1;
  samples_.resize(count);
  if (!block.continues) ramp_start_ = std::numeric_limits<float>::quiet_NaN();
  for (std::size_t ramp = 0; ramp < values.size(); ++ramp) {
    const std::size_t first = ramp * count / values.size();
    const std::size_t end = (ramp + 1) * count / values.size();
    // After a missing value there is nothing to rise from.
    const double start = std::isnan(ramp_start_) ? values[ramp] : ramp_start_;
    const double slope = (values[ramp] - start) * values.size() / count;
    for (std::size_t i = first; i < end; ++i) samples_[i] = static_cast<float>(start + slope * (i - first));
    ramp_start_ = values[ramp];
  }
  Put(block.end_s, samples_);
}

bool PublishGap(dataport::CDataportCtrl& port, int virtual_channel, double end_s) {
  constexpr double kPeriodS = 0.1;
  constexpr float kMissing[] = {std::numeric_limits<float>::quiet_NaN()};
  const int index = port.IdChanVirt(virtual_channel);
  if (index < 0) return false;
  // The samples skipped before this one read as NaN too.
  const double behind_s = end_s - port.CurrentTime(index);
  if (behind_s > std::max(kPeriodS, 1.0 / port.Frequency(index))) port.PutData(virtual_channel, end_s, kMissing);
  return true;
}

void PublishGaps(dataport::CDataportCtrl& port, double end_s) {
  for (int channel = 0; PublishGap(port, channel, end_s); ++channel) {
  }
}

}  // namespace qelora::frame
