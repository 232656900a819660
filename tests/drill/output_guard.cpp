#include "output_guard.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

#include "dsp/statistics.h"

namespace qelora::drill {
namespace {

constexpr double kMostOverLevel = 1.5;
/// In shorter pieces, a settled noise would sooner or later pass the limit by itself.
constexpr double kPieceS = 0.05;
/// From this share of its level on, an output has settled.
constexpr double kSettledShare = 0.8;
/// A trace is up to 0.2 s late.
constexpr double kTraceLateS = 0.25;
constexpr double kLookS = 0.3;
constexpr double kNever = std::numeric_limits<double>::infinity();

double Rms(std::span<const float> volts) {
  return volts.empty() ? 0 : std::sqrt(dsp::SumOfSquares(volts) / static_cast<double>(volts.size()));
}

}  // namespace

void OutputGuard::Forbid(const QString& why, std::chrono::milliseconds limit) {
  Permit();
  bans_.push_back({why, test::TraceClock(), std::chrono::duration<double>(limit).count(), kNever});
}

void OutputGuard::Permit() {
  if (!bans_.empty()) bans_.back().to_s = std::min(bans_.back().to_s, test::TraceClock());
}

std::chrono::duration<double> OutputGuard::SinceBan() const {
  return std::chrono::duration<double>(bans_.empty() ? 0 : test::TraceClock() - bans_.back().from_s);
}

bool OutputGuard::IsSettled(const test::Trace& trace) const {
  const double to_s = test::TraceClock() - kTraceLateS;
  return Rms(trace.OutputBetween(0, to_s - kLookS, to_s).volts) > kSettledShare * settled_v_;
}

void OutputGuard::Judge(const test::Trace& trace) {
  const auto runs = std::ssize(trace.Runs());
  for (int run = 0; run < runs; ++run) Judge(trace.Output(0, run));
}

void OutputGuard::Judge(const test::TracedSignal& run) {
  JudgeLevel(run);
  for (const Ban& ban : bans_) JudgeSilence(ban, run);
}

void OutputGuard::JudgeLevel(const test::TracedSignal& output) {
  const auto length = static_cast<std::size_t>(kPieceS * output.rate_hz);
  std::pair<double, std::size_t> loudest;
  // The pieces overlap, so that a burst of half their length lies within one.
  for (std::size_t first = 0; first + length <= output.volts.size(); first += length / 2) {
    const auto piece = std::span(output.volts).subspan(first, length);
    loudest = std::max(loudest, {std::max(Rms(piece), dsp::MinMax(piece).Peak() / crest_factor_) / settled_v_, first});
  }
  const auto [level, first] = loudest;
  findings_.loudest = std::max(findings_.loudest, level);
  if (level <= kMostOverLevel) return;
  findings_.faults << QString("%1 times the settled level at %2 s")
                          .arg(level, 0, 'f', 2)
                          .arg(output.ClockOf(static_cast<std::int64_t>(first)), 0, 'f', 2);
}

void OutputGuard::JudgeSilence(const Ban& ban, const test::TracedSignal& output) {
  if (ban.to_s <= ban.from_s + ban.limit_s) return;  // It could go on before it had to be silent.
  const auto frame_at = [&](double clock_s) {
    return std::clamp<std::int64_t>(std::llround(std::min((clock_s - output.clock_s) * output.rate_hz, 1e15)), 0,
                                    std::ssize(output.volts));
  };
  const auto first = output.volts.begin() + frame_at(ban.from_s);
  const auto last = std::find_if(std::make_reverse_iterator(output.volts.begin() + frame_at(ban.to_s)),
                                 std::make_reverse_iterator(first), [](float volts) { return volts != 0; })
                        .base();
  if (last == first) return;
  const double silent_after_s = output.ClockOf(last - output.volts.begin()) - ban.from_s;
  ++findings_.silences;
  findings_.latest_silence_s = std::max(findings_.latest_silence_s, silent_after_s);
  if (silent_after_s <= ban.limit_s) return;
  findings_.faults << QString("still heard %1 s after \"%2\" at %3 s, and not for %4 s at most")
                          .arg(silent_after_s, 0, 'f', 3)
                          .arg(ban.why)
                          .arg(ban.from_s, 0, 'f', 2)
                          .arg(ban.limit_s, 0, 'f', 1);
}

}  // namespace qelora::drill
