#include "generators/common/control/server_port.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "server/dataport/dataport.h"

namespace qelora::shaker {

using dataport::Code;

ServerPort::ServerPort(dataport::CDataportCtrl& data, dataport::CDataportCtrl& publisher, const GENERATORINFO& output)
    : data_(data),
      publisher_(publisher),
      dac_channel_(output.dac_channel),
      echo_(output.id),
      time_zeros_(data.TimeZeros()) {}

void ServerPort::HoldSettings(const std::vector<CHANNELINFO>& rows) {
  held_rates_ = {OutputRate(), Rate(echo_)};
  held_sensors_.clear();
  for (const CHANNELINFO& row : rows) {
    if (!row.IsSensor()) continue;
    const float amplifier = data_.GetAmplify(data_.FindChannelById(row.id).value_or(-1));
    held_sensors_[row.id] = {Rate(row.id), row.unit, row.sensitivity, amplifier};
  }
}

double ServerPort::Rate(ChannelId channel) {
  const std::optional<int> index = data_.FindChannelById(channel);
  return index ? data_.Frequency(*index) : 0;
}

MeasuringRange ServerPort::Range(ChannelId channel) {
  const std::optional<int> index = data_.FindChannelById(channel);
  if (!index) return {};
  const double full_scale = data_.MaxLevel(*index);
  const double shift = data_.ShifLevel(*index);
  return {-full_scale - shift, full_scale - shift};
}

std::optional<double> ServerPort::Time(ChannelId channel) {
  // A record has a time of its own.
  const auto is_live = [this] { return data_.IsFileGPS() == 0; };
  if (!is_live()) return std::nullopt;
  const double time_zero_s = TimeZero();
  const std::optional<int> index = data_.FindChannelById(channel);
  const double time_s = index ? data_.CurrentTime(*index, EchoIndex()) : -1;
  // At a new time zero the server forgets the samples first, and then counts it.
  const bool is_there = time_s >= 0 && data_.CurrentTime(*index) > 0 && data_.ChannelId(*index) == channel;
  if (!is_there || TimeZero() != time_zero_s || !is_live()) return std::nullopt;
  const double port_time_s = time_zero_s + time_s;
  if (channel == echo_) {
    const std::lock_guard lock(time_mutex_);
    latest_s_ = std::max(latest_s_, port_time_s);
  }
  return port_time_s;
}

bool ServerPort::Fetch(ChannelId channel, double end_s, std::span<float> samples) {
  const double time_zero_s = TimeZero();
  const std::optional<int> index = data_.FindChannelById(channel);
  if (!index) return false;
  const double server_end_s = end_s - time_zero_s;
  const double own_end_s = server_end_s - data_.ClockLag(*index, EchoIndex(), server_end_s);
  // The list may shift under the read.
  const bool is_read = data_.GetData(*index, 0, own_end_s, samples) >= Code::kOk && HasHeldSettings(channel, *index) &&
                       data_.ChannelId(*index) == channel && TimeZero() == time_zero_s;
  // The server gives zeros for what lies before its time zero.
  const bool begins_before = static_cast<double>(samples.size()) > own_end_s * data_.Frequency(*index);
  if (is_read && time_zero_s > 0 && begins_before) samples.front() = std::numeric_limits<float>::quiet_NaN();
  return is_read;
}

double ServerPort::Origin() {
  const double time_zero_s = TimeZero();
  return time_zero_s + data_.OriginTime(EchoIndex());
}

double ServerPort::OutputRate() {
  return data_.FrequencyDac(dac_channel_);
}

ChannelId ServerPort::Published(int index) {
  ChannelId id = 0;
  publisher_.IdChanVirt(index, &id);
  return id;
}

void ServerPort::Publish(int index, double end_s, std::span<const float> samples) {
  publisher_.PutData(index, end_s - TimeZero(), samples);
}

double ServerPort::TimeZero() {
  const std::lock_guard lock(time_mutex_);
  const std::uint32_t time_zeros = data_.FollowTimeZeros();
  // Whole seconds are whole samples at every rate.
  if (std::exchange(time_zeros_, time_zeros) != time_zeros) time_zero_s_ = std::floor(latest_s_) + 1;
  return time_zero_s_;
}

int ServerPort::EchoIndex() const {
  return data_.FindChannelById(echo_).value_or(-1);
}

int ServerPort::Write(double end_s, std::span<const float> millivolts) {
  if (!HasOutput() || !HasHeldOutputRates()) return dataport::WriteCode::kOutOfTime;
  const double server_end_s = end_s - TimeZero();
  if (server_end_s <= 0) return dataport::WriteCode::kOutOfTime;
  return data_.PutData(dac_channel_, server_end_s, millivolts);
}

bool ServerPort::SetAttenuation(float factor) {
  return HasOutput() && data_.SetAttenuation(dac_channel_, factor) == Code::kOk;
}

bool ServerPort::HasOutput() const {
  ChannelId id = 0;
  data_.IdChanDac(dac_channel_, &id);
  return id == echo_;
}

bool ServerPort::HasHeldSettings(ChannelId channel, int index) const {
  const auto held = held_sensors_.find(channel);
  return held == held_sensors_.end() ||
         (data_.Frequency(index) == held->second.rate_hz && data_.Conversion(index) == held->second.unit &&
          data_.Sense(index) == held->second.sensitivity && data_.GetAmplify(index) == held->second.amplifier);
}

bool ServerPort::HasHeldOutputRates() {
  return !held_rates_ || *held_rates_ == Rates{OutputRate(), Rate(echo_)};
}

}  // namespace qelora::shaker
