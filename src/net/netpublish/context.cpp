#include "net/netpublish/context.h"

#include <algorithm>

namespace qelora::netpublish {

NetSenderSettings SenderContext::Settings() const {
  const Selection selected = selection.Selected();
  const std::lock_guard lock(mutex_);
  NetSenderSettings settings = settings_;
  settings.selected = selected;
  return settings;
}

QString SenderContext::Description() const {
  const std::lock_guard lock(mutex_);
  return settings_.Description();
}

void SenderContext::SetSettings(const NetSenderSettings& settings) {
  const std::lock_guard lock(mutex_);
  if (settings.Description() != settings_.Description()) ++description_round;
  settings_ = settings;
}

net::SenderAnnouncement SenderContext::Announcement() const {
  // From so many channels on, the first one's rate stands for all.
  constexpr int kManyChannels = 40;
  const int count = static_cast<int>(selection.Channels().size());
  float rate_hz = count > 0 ? port.Frequency(0) : 1;
  for (int channel = 1; channel < count && count < kManyChannels; ++channel) {
    rate_hz = std::max(rate_hz, port.Frequency(channel));
  }
  return {rate_hz, count, Description()};
}

void SenderContext::WriteLog(const QString& text, LogLevel level) {
  if (log_level < level && level != kAlways) return;
  {
    const std::lock_guard lock(log_mutex_);
    log_.AppendLogLine(text + ' ');
  }
  log_notice_.Raise();
}

QString SenderContext::Log() const {
  const std::lock_guard lock(log_mutex_);
  return log_.Text();
}

}  // namespace qelora::netpublish
