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

/// How much earlier in its own time a channel has the moments of another one.
struct Lag {
  double until_s = 0;  ///< When it last changed, in the other one's time.
  double before_s = 0;
  double after_s = 0;
};

Lag LagBetween(const CDataportCtrl& port, const Connection& connection, int channel, int lead, int decade) {
  const std::optional<int> own = ModuleChannel(connection, channel);
  const std::optional<int> other = ModuleChannel(connection, lead);
  if (server::InFileMode(connection.info()) || !own || !other) return {};
  const double rate_hz = port.Frequency(lead) / server::kDecadeFactors[decade];
  const bool has_same_rate = port.Frequency(channel) == port.Frequency(lead) && rate_hz > 0;
  const auto lag_s = [&](const auto& drifted_ms) {
    const double exact_s = (drifted_ms[*own] - drifted_ms[*other]) / 1000.0;
    return has_same_rate ? std::round(exact_s * rate_hz) / rate_hz : exact_s;
  };
  // In this order a change that the server is just writing is seen either not at all or as a whole.
  const server::ClientLedger& ledger = connection.state().ledger();
  const double after_s = lag_s(ledger.drifted_ms);
  const double changed_s = ledger.drift_changed_s;
  return {changed_s - ledger.drifted_before_ms[*other] / 1000.0, lag_s(ledger.drifted_before_ms), after_s};
}

}  // namespace

int CDataportCtrl::IsFileGPS() const {
  return static_cast<int>(PointAllInfo().ReaderMode.Load());
}

double CDataportCtrl::GetStartTime() const {
  return PointAllInfo().start_time.InSeconds();
}

double CDataportCtrl::WorkingTime() const {
  if (server::InFileMode(PointAllInfo())) return PointAllInfo().ReaderPosition;
  if (PointAllInfo().start_time.seconds == 0) return ClockSeconds();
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
  const Lag lag = LagBetween(*this, parts_->connection, channel, lead, decade);
  return at_s <= lag.until_s ? lag.before_s : lag.after_s;
}

double CDataportCtrl::ClockLagChange(int channel, int lead) const {
  return LagBetween(*this, parts_->connection, channel, lead, 0).until_s;
}

double CDataportCtrl::CurrentTime(int channel, int lead, int decade) {
  // Asked first: by a lag that is older than this, the channel might seem to have come further than it has.
  const double own_s = CurrentTime(channel);
  if (own_s < 0) return own_s;
  const Lag lag = LagBetween(*this, parts_->connection, channel, lead, decade);
  const double before_s = own_s + lag.before_s;
  return before_s <= lag.until_s ? before_s : std::max(lag.until_s, own_s + lag.after_s);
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
