#include "net/netpublish/context.h"

#include <algorithm>

namespace qelora::netpublish {

NetSenderSettings SenderContext::Settings() const {
  const std::lock_guard lock(mutex_);
  return settings_;
}

void SenderContext::SetSettings(const NetSenderSettings& settings) {
  const std::lock_guard lock(mutex_);
  if (settings.selected != settings_.selected || settings.Description() != settings_.Description()) ++description_round;
  settings_ = settings;
}

std::vector<int> SenderContext::SelectedChannels() const {
  const Selection selected = Settings().selected;
  const int count = std::min(port.QuanChan(), net::kMostChannels);
  std::vector<int> channels;
  for (int channel = 0; channel < count; ++channel) {
    if (selected[channel]) channels.push_back(channel);
  }
  return channels;
}

net::SenderAnnouncement SenderContext::Announcement() const {
  // From so many channels on, the first one's rate stands for all.
  constexpr int kManyChannels = 40;
  const int count = static_cast<int>(SelectedChannels().size());
  float rate_hz = count > 0 ? port.Frequency(0) : 1;
  for (int channel = 1; channel < count && count < kManyChannels; ++channel) {
    rate_hz = std::max(rate_hz, port.Frequency(channel));
  }
  return {rate_hz, count, Settings().Description()};
}

void SenderContext::WriteLog(const QString& text, LogLevel level) {
  if (log_level >= level || level == kAlways) emit Logged(text);
}

}  // namespace qelora::netpublish
