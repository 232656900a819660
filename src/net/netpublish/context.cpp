#include "net/netpublish/context.h"

#include <algorithm>

namespace qelora::netpublish {

NetSenderSettings SenderContext::Settings() const {
  const std::vector<int> selected = SelectedChannels();
  const std::lock_guard lock(mutex_);
  NetSenderSettings settings = settings_;
  settings.selected = {};
  for (const int channel : selected) settings.selected[channel] = 1;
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

void SenderContext::Select(const Selection& selected, const std::vector<dataport::ChannelRef>& shown) {
  const std::lock_guard lock(mutex_);
  ++description_round;
  if (port.IsFileGPS() != 0) {
    selected_in_record_ = selected;
    return;
  }
  std::erase_if(choices_, [&](const Choice& choice) {
    return dataport::Locate(choice.ref, static_cast<int>(shown.size()), [&](int place) { return shown[place]; })
        .has_value();
  });
  for (int place = 0; place < std::min<int>(std::ssize(shown), net::kMostChannels); ++place) {
    if (selected[place]) choices_.push_back({place, shown[place]});
  }
}

void SenderContext::ForgetRecord() {
  const std::lock_guard lock(mutex_);
  selected_in_record_.reset();
}

std::vector<dataport::ChannelRef> SenderContext::ListedChannels() const {
  return port.ReadList([this] {
    std::vector<dataport::ChannelRef> listed;
    for (int channel = 0; channel < port.QuanChan(); ++channel) {
      listed.push_back(port.Ref(channel).value_or(dataport::ChannelRef()));
    }
    return listed;
  });
}

std::optional<int> SenderContext::IndexOf(const Choice& choice) const {
  const bool is_played = port.IsFileGPS() != 0 && port.Kind(choice.place) == dataport::ChannelKind::kAdc;
  return is_played || port.Ref(choice.place) == choice.ref ? choice.place : port.Locate(choice.ref);
}

std::vector<int> SenderContext::SelectedChannels() const {
  const std::lock_guard lock(mutex_);
  return port.ReadList([this] {
    Selection selected{};
    if (port.IsFileGPS() != 0 && selected_in_record_) {
      selected = *selected_in_record_;
    } else {
      for (const Choice& choice : choices_) {
        if (const auto index = IndexOf(choice); index && *index < net::kMostChannels) selected[*index] = 1;
      }
    }
    std::vector<int> channels;
    for (int channel = 0; channel < std::min(port.QuanChan(), net::kMostChannels); ++channel) {
      if (selected[channel]) channels.push_back(channel);
    }
    return channels;
  });
}

std::vector<frame::StoredChannel> SenderContext::StoredChannels() const {
  const std::lock_guard lock(mutex_);
  std::vector<frame::StoredChannel> stored;
  for (const Choice& choice : choices_) stored.push_back({IndexOf(choice).value_or(-1), choice.ref.id});
  return stored;
}

net::SenderAnnouncement SenderContext::Announcement() const {
  // From so many channels on, the first one's rate stands for all.
  constexpr int kManyChannels = 40;
  const int count = static_cast<int>(SelectedChannels().size());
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
