#include "support/client/client.h"

#include <QDateTime>
#include <QDeadlineTimer>
#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "dsp/statistics.h"
#include "support/wait.h"

namespace qelora::test {
namespace {

void Require(bool holds, const QString& complaint) {
  if (!holds) throw std::runtime_error(complaint.toStdString());
}

void RequireSuccess(int code, const char* method) {
  Require(code >= 0, QString("%1 gave %2").arg(method).arg(code));
}

}  // namespace

Client::Client() {
  RequireSuccess(Connect(), "Connect");
}

int Client::WaitForChannel(const QString& name) {
  std::optional<int> channel;
  Require(WaitFor([&] { return (channel = FindChannelByName(name)).has_value(); }), "no channel is named " + name);
  return *channel;
}

void Client::WaitForNoChannel(const QString& name) {
  Require(WaitFor([&] { return QuanChan() >= 0 && !FindChannelByName(name); }), "the list keeps " + name);
}

bool Client::WaitForLevel(const QString& name, int size, double expected, double tolerance) {
  std::vector<float> block(size);
  return WaitFor([&] {
    const int channel = WaitForChannel(name);
    // What lies before its beginning is no sample of 0.
    return GetSamples(channel, 0, CurrentSample(channel), block) == 0 &&
           std::ranges::all_of(block, [&](float value) { return std::abs(value - expected) <= tolerance; });
  });
}

void Client::WaitForSample(int channel, std::int64_t sample) {
  const bool reached = WaitFor([&] {
    if (CurrentSample(channel) >= sample) return true;
    NumFileUsed(channel);
    return false;
  });
  Require(reached, QString("channel %1 is at sample %2, not %3").arg(channel).arg(CurrentSample(channel)).arg(sample));
}

void Client::WaitUntil(int channel, double time_s) {
  WaitForSample(channel, dataport::SampleAtTime(time_s, Frequency(channel)));
}

double Client::WaitSeconds(int channel, double seconds) {
  WaitUntil(channel, std::max(0.0, CurrentTime(channel)) + seconds);
  return CurrentTime(channel);
}

void Client::StartAnew() {
  WaitUntil(0, 2);
  const std::uint32_t before = TimeZeros();
  SetStartUTCTime(QDateTime::currentSecsSinceEpoch() + 2);
  Require(WaitFor([&] { return TimeZeros() != before; }), "time zero does not move");
  WaitUntil(0, 0.5);
}

std::vector<float> Client::ReadAt(int channel, double time_s, int size, int decade) {
  WaitUntil(channel, time_s);
  std::vector<float> block(size);
  RequireSuccess(GetData(channel, decade, time_s, block), "GetData");
  return block;
}

std::optional<std::vector<float>> Client::TryReadAt(int channel, double time_s, int size, int decade) {
  WaitUntil(channel, time_s);
  std::vector<float> block(size);
  return GetData(channel, decade, time_s, block) >= 0 ? std::optional(block) : std::nullopt;
}

std::vector<float> Client::ReadNext(int channel, int size, int decade) {
  std::vector<float> block(size);
  const auto is_input = [&] { return Kind(channel) == dataport::ChannelKind::kAdc; };
  const QDeadlineTimer patience(kPatience);
  int code = dataport::ReadCode::kOverwritten;
  while (code == dataport::ReadCode::kOverwritten || (code == dataport::ReadCode::kHasNan && is_input())) {
    Require(!patience.hasExpired(), QString("channel %1 has no block without a gap").arg(channel));
    const std::int64_t now = CurrentSample(channel);
    Require(now >= 0, QString("CurrentSample gave %1").arg(now));
    const std::int64_t lag = decade > 0 ? 2 * server::kDecadeLagSamples : 0;  // The reader's, and the filter's length.
    const std::int64_t end = now + (size + lag) * server::kDecadeFactors.at(decade);
    WaitForSample(channel, end);
    code = GetSamples(channel, decade, end, block);
  }
  RequireSuccess(code, "GetSamples");
  return block;
}

Publisher::Publisher(const QString& name, float rate_hz, const QString& unit, float max_level) : rate_hz_(rate_hz) {
  const int code = ConnectVrtCh(1);
  if (code != dataport::ConnectCode::kChannelsNotListed) RequireSuccess(code, "ConnectVrtCh");
  Require(WaitFor([this] { return IdChanVirt(0) >= 0; }), "the server does not list " + name);
  RequireSuccess(VrtChnInfo(0, name, unit, rate_hz, max_level, max_level / 32768, 0.001f), "VrtChnInfo");
}

double Publisher::Append(std::span<const float> samples) {
  written_ += std::ssize(samples);
  const double end_s = dataport::TimeOfSample(written_, rate_hz_);
  RequireSuccess(PutData(0, end_s, samples), "PutData");
  return end_s;
}

double Rms(std::span<const float> samples) {
  return std::sqrt(dsp::SumOfSquares(samples) / static_cast<double>(samples.size()));
}

}  // namespace qelora::test
