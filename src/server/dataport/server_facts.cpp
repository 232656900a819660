#include <QDateTime>
#include <algorithm>
#include <cmath>

#include "server/dataport/parts.h"
#include "server/shared/gps_text.h"
#include "server/shared/server_info.h"
#include "server/shared/uptime.h"

// The words of the block that belong to no channel.

namespace qelora::dataport {
namespace {

double ClockSeconds() {
  return static_cast<double>(QDateTime::currentMSecsSinceEpoch()) / 1000;
}

/// The module's channel by whose clock a channel goes: what programs publish has been made from another one.
std::optional<int> ModuleChannel(const Connection& connection, int channel) {
  constexpr int kLongestChain = 10;
  const server::ClientLedger& ledger = connection.state().ledger();
  for (int link = 0; link < kLongestChain && connection.IsListed(channel); ++link) {
    if (!server::IsPublished(connection.info().ChanEntry[channel].Kind)) return channel;
    const std::int32_t source = ledger.source_numbers[channel];
    if (source == 0) break;
    channel = static_cast<int>(std::ranges::find(ledger.channel_numbers, source) - ledger.channel_numbers.begin());
  }
  return std::nullopt;
}

/// By how much a channel is behind another one's clock.
class ClockLags {
 public:
  struct Lag {
    double since_s = -HUGE_VAL;  ///< In the other one's time.
    double lag_s = 0;
  };

  ClockLags(const CDataportCtrl& port, const Connection& connection, int channel, int lead, int decade)
      : ledger_(connection.state().ledger()),
        own_(ModuleChannel(connection, channel)),
        other_(ModuleChannel(connection, lead)),
        rate_hz_(port.Frequency(lead) / server::kDecadeFactors[decade]),
        has_same_rate_(port.Frequency(channel) == port.Frequency(lead) && rate_hz_ > 0) {
    if (server::InFileMode(connection.info())) own_.reset();
  }

  /// At a moment of the other one.
  Lag At(double at_s) const {
    if (!own_ || !other_) return {};
    // In this order a change that the server is just writing is seen either not at all or as a whole.
    double lag_s = LagBy(ledger_.drifted_ms);
    const std::uint32_t changes = ledger_.drift_changes;
    const auto& earlier = ledger_.earlier_drifts;
    // The server may be replacing the oldest one.
    const std::size_t known = std::min<std::size_t>(changes, earlier.size() - 1);
    for (std::size_t back = 1; back <= known; ++back) {
      const server::EarlierDrift& drift = earlier[(changes - back) % earlier.size()];
      const double until_s = drift.until_s - drift.drifted_ms[*other_] / 1000.0;
      if (at_s > until_s) return {until_s, lag_s};
      lag_s = LagBy(drift.drifted_ms);
    }
    return {.lag_s = lag_s};
  }

 private:
  template <typename Words>
  double LagBy(const Words& drifted_ms) const {
    const double exact_s = (drifted_ms[*own_] - drifted_ms[*other_]) / 1000.0;
    return has_same_rate_ ? std::round(exact_s * rate_hz_) / rate_hz_ : exact_s;
  }

  const server::ClientLedger& ledger_;
  std::optional<int> own_;
  std::optional<int> other_;
  double rate_hz_;
  bool has_same_rate_;
};

/// As while a timed start lies ahead.
constexpr double kNoTimeZero = -1;

}  // namespace

int CDataportCtrl::IsFileGPS() const {
  return static_cast<int>(PointAllInfo().ReaderMode.Load());
}

double CDataportCtrl::GetStartTime() const {
  return PointAllInfo().start_time.InSeconds();
}

std::uint32_t CDataportCtrl::TimeZeros() const {
  return parts_->connection.state().ledger().time_zeros;
}

double CDataportCtrl::WorkingTime() const {
  if (server::InFileMode(PointAllInfo())) return PointAllInfo().ReaderPosition;
  if (PointAllInfo().start_time.seconds == 0) return kNoTimeZero;
  return server::UptimeSeconds() - parts_->connection.state().ledger().time_zero_uptime_s;
}

double CDataportCtrl::StartTimeByClock() const {
  // Less is the time between reading the two clocks, which must not make a label flicker between two seconds.
  constexpr double kLeastStepS = 0.25;
  const double start_s = GetStartTime();
  if (server::InFileMode(PointAllInfo()) || parts_->connection.state().ledger().has_outside_time != 0) return start_s;
  const double by_clock_s = ClockSeconds() - WorkingTime();
  return std::abs(by_clock_s - start_s) < kLeastStepS ? start_s : by_clock_s;
}

double CDataportCtrl::StartTimeByClock(int channel) const {
  const Connection& connection = parts_->connection;
  if (server::InFileMode(PointAllInfo()) || !connection.IsListed(channel)) return StartTimeByClock();
  const int clock = ModuleChannel(connection, channel).value_or(channel);
  return StartTimeByClock() + connection.state().ledger().strayed_s[clock];
}

double CDataportCtrl::ClockLag(int channel, int lead, double at_s, int decade) const {
  return ClockLags(*this, parts_->connection, channel, lead, decade).At(at_s).lag_s;
}

double CDataportCtrl::ClockLagSince(int channel, int lead, double at_s) const {
  return ClockLags(*this, parts_->connection, channel, lead, 0).At(at_s).since_s;
}

double CDataportCtrl::CurrentTime(int channel, int lead, int decade) {
  // Asked first: by a lag that is older than this, the channel might seem to have come further than it has.
  const double own_s = CurrentTime(channel);
  if (own_s < 0) return own_s;
  const ClockLags lags(*this, parts_->connection, channel, lead, decade);
  const auto [since_s, lag_s] = lags.At(HUGE_VAL);
  const double earlier_s = own_s + lags.At(since_s).lag_s;
  return earlier_s <= since_s ? earlier_s : std::max(since_s, own_s + lag_s);
}

int CDataportCtrl::SetChannelStatus(int channel, int status) {
  if (channel < 0) PointAllInfo().status = status;
  return Code::kOk;
}

int CDataportCtrl::Stop() {
  parts_->connection.state().ledger().stopping_client = parts_->connection.window();
  PointAllInfo().StopRequest = 1;
  return Code::kOk;
}

int CDataportCtrl::Start() {
  PointAllInfo().StopRequest = 0;
  return Code::kOk;
}

int CDataportCtrl::PutDataGPS(const QString& nmea) {
  std::string low_bytes;
  for (const QChar character : nmea) low_bytes += static_cast<char>(character.cell());
  server::AppendGpsText(PointAllInfo().GpsTextRing, low_bytes);
  return Code::kOk;
}

QString CDataportCtrl::GetDataGPS(int max_size) {
  return QString::fromLatin1(server::TakeGpsText(PointAllInfo().GpsTextRing, std::max(max_size, 1)));
}

int CDataportCtrl::SetShiftGPS(float seconds) {
  PointAllInfo().gps_shift_s = seconds;
  return Code::kOk;
}

float CDataportCtrl::GetShiftGPS() const {
  return PointAllInfo().gps_shift_s;
}

int CDataportCtrl::enaGPSync(int enable) {
  if (enable >= 0) PointAllInfo().gps_sync_enabled = enable;
  return PointAllInfo().gps_sync_enabled;
}

int CDataportCtrl::advanceGPS(int seconds) {
  if (seconds > 0) PointAllInfo().gps_advance_s = seconds;
  return PointAllInfo().gps_advance_s;
}

int CDataportCtrl::satGPS(int satellites) {
  if (satellites >= 0) PointAllInfo().gps_satellites = satellites;
  return Code::kOk;
}

int CDataportCtrl::SetStartUTCTime(std::uint64_t utc_time) {
  PointAllInfo().start_utc_time = utc_time;
  return Code::kOk;
}

int CDataportCtrl::timeGPS(std::uint64_t /*utc_time*/) {
  return Code::kOk;
}

}  // namespace qelora::dataport
