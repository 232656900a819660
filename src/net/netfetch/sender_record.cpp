#include "net/netfetch/sender_record.h"

namespace qelora::netfetch {

SenderState ServerConnectionInfo::State() const {
  const std::lock_guard lock(mutex_);
  return state_;
}

QString ServerConnectionInfo::GetLog() const {
  const std::lock_guard lock(mutex_);
  return log_.Text();
}

void ServerConnectionInfo::SetDescription(const QString& text, int channels) {
  QString description = text.trimmed();
  if (description.endsWith(Bracketed(address))) description.chop(Bracketed(address).size());
  const std::lock_guard lock(mutex_);
  state_.description = description.trimmed();
  state_.channels = channels;
}

void ServerConnectionInfo::UpdateFromAnnouncement(const net::SenderAnnouncement& announcement) {
  const bool is_nameless = announcement.description.isEmpty() || announcement.description == Bracketed(address);
  SetDescription(is_nameless ? State().description : announcement.description, announcement.channels);
  const std::lock_guard lock(mutex_);
  state_.has_answered = true;
  state_.bits_per_s = 8.0 * sizeof(float) * announcement.rate_hz * announcement.channels;
}

void ServerConnectionInfo::SetStatusText(const QString& text, Status status) {
  {
    const std::lock_guard lock(mutex_);
    const bool is_news = !text.isEmpty() && std::exchange(status_text_, text) != text;
    if (is_news) log_.AppendLogLine(text);
    if (std::exchange(state_.status, status) == status && !is_news) return;
  }
  on_status_();
}

void ServerConnectionInfo::SetEnabled(bool is_enabled) {
  const std::lock_guard lock(mutex_);
  state_.is_enabled = is_enabled;
}

void ServerConnectionInfo::SetConnected(bool is_connected) {
  const std::lock_guard lock(mutex_);
  state_.is_connected = is_connected;
}

void ServerConnectionInfo::CountBytes(std::size_t bytes) {
  const std::lock_guard lock(mutex_);
  state_.bytes_received += static_cast<double>(bytes);
}

void ServerConnectionInfo::TakeRateSample() {
  const std::lock_guard lock(mutex_);
  const double bytes = state_.bytes_received - std::exchange(bytes_at_rate_sample_, state_.bytes_received);
  const bool has_fallen_silent = state_.is_connected && state_.status == Status::kWaiting;
  if ((bytes > 0 || has_fallen_silent) && since_rate_sample_.isValid()) {
    state_.bits_per_s = 8 * bytes / (static_cast<double>(since_rate_sample_.nsecsElapsed()) / 1e9);
  }
  since_rate_sample_.start();
}

}  // namespace qelora::netfetch
