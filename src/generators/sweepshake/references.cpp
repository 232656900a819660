#include "generators/sweepshake/references.h"

#include <algorithm>
#include <cmath>

#include "generators/common/control/output.h"

namespace qelora::sweepshake {
namespace {

constexpr double kSilenceAheadS = 1;
constexpr double kShortestSilenceS = 0.15;

}  // namespace

void References::Publish(shaker::Port& port, double start_s, std::span<const float> sine,
                         std::span<const float> cosine) {
  AddSilence(port, start_s);
  written_s_ = start_s + static_cast<double>(sine.size()) / port.Rate(port.Echo());
  port.Publish(kSineReference, written_s_, sine);
  port.Publish(kCosineReference, written_s_, cosine);
}

void References::KeepAhead(shaker::Port& port) {
  const std::optional<double> now_s = port.Time(port.Echo());
  // Nothing is written so far ahead: the output, or the time by which it goes, is another one.
  if (now_s && written_s_ > *now_s + shaker::Output::kMostAheadS) Forget();
  if (now_s && *now_s + kSilenceAheadS > written_s_ + kShortestSilenceS) AddSilence(port, *now_s + kSilenceAheadS);
}

void References::AddSilence(shaker::Port& port, double end_s) {
  const long count = std::lround(std::min(end_s - written_s_, kSilenceAheadS) * port.Rate(port.Echo()));
  if (count <= 0) return;
  zeros_.resize(count);
  for (int index = 0; index < kReferenceCount; ++index) port.Publish(index, end_s, zeros_);
  written_s_ = end_s;
}

}  // namespace qelora::sweepshake
