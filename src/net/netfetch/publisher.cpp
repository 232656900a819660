#include "net/netfetch/publisher.h"

#include <algorithm>
#include <cmath>

#include "platform/waiting.h"
#include "server/shared/server_info.h"

namespace qelora::netfetch {
namespace {

using namespace std::chrono_literals;

/// The cycle of a server with channels.
constexpr auto kWritePeriod = 10ms;
constexpr auto kIdlePeriod = 50ms;
constexpr auto kRepairPeriod = 1s;

}  // namespace

Publisher::Publisher(std::uint32_t host_window, std::function<std::vector<std::shared_ptr<Feed>>()> feeds)
    : feeds_(std::move(feeds)),
      service_(nullptr, {.host_window = host_window}),
      publishing_(nullptr, {.host_window = host_window, .starts_server = false, .keeps_identities = true}) {
  // As a publisher, though of nothing: playback waits only for readers.
  service_.ConnectVrtCh(0);
  time_zero_s_ = service_.GetStartTime();
  thread_ = std::jthread([this](const std::stop_token& stop) { Work(stop); });
}

std::optional<double> Publisher::ShiftFrom(const net::TimeStamp& server_start) const {
  const double own_start_s = service_.GetStartTime();
  if (IsInFileMode() || own_start_s == 0) return std::nullopt;
  return std::round(server_start.InSeconds() - own_start_s);
}

bool Publisher::KeepAlive() {
  // The watchdog counts any data call. Playback would wait for whoever marks a channel as being read.
  for (dataport::CDataportCtrl* port : {&service_, &publishing_}) port->CurrentSample(0);
  return service_.NumFileUsed(-1) != dataport::UseCode::kServerLost;
}

void Publisher::Work(const std::stop_token& stop) {
  bool in_file_mode = false;
  QDeadlineTimer next_repair;
  while (platform::SleepUnlessStopped(channels_.IsEmpty() ? kIdlePeriod : kWritePeriod, stop)) {
    service_.FollowTimeZeros();
    // What waits has the old server's time, in which it would mislead the readers of the new one's channels.
    if (const double zero_s = service_.GetStartTime(); std::exchange(time_zero_s_, zero_s) != zero_s) {
      for (const auto& feed : feeds_()) feed->Clear();
    }
    const bool was_in_file_mode = std::exchange(in_file_mode, IsInFileMode());
    const bool repairs = next_repair.hasExpired() && wants_repair_.exchange(false);
    if (repairs) next_repair.setRemainingTime(kRepairPeriod);
    if (wants_rebuild_.exchange(false) || repairs || in_file_mode != was_in_file_mode) Rebuild(in_file_mode);
    if (wants_statuses_.exchange(false)) channels_.Describe();
    channels_.Write();
  }
}

void Publisher::Rebuild(bool in_file_mode) {
  const std::vector<std::shared_ptr<Feed>> feeds = feeds_();
  if (in_file_mode) {
    for (const auto& feed : feeds) feed->Suspend(dataport::Code::kOk);
  }
  channels_.Arrange(in_file_mode ? FedChannels() : Admit(feeds));
  channels_.Describe();
}

/// The channels of the feeds that fit into the server's list. Those that are there already have the first claim.
FedChannels Publisher::Admit(const std::vector<std::shared_ptr<Feed>>& feeds) const {
  std::vector<FedChannels> offers;
  std::vector<bool> is_established;
  for (const auto& feed : feeds) {
    const FedChannels& offer = offers.emplace_back(feed->Channels());
    is_established.push_back(std::ranges::all_of(offer, [&](const auto& channel) { return channels_.Has(*channel); }));
  }
  std::ptrdiff_t room = std::max(CountRoom(), 0);
  for (const bool established_turn : {true, false}) {
    for (std::size_t index = 0; index < feeds.size(); ++index) {
      if (is_established[index] != established_turn) continue;
      if (std::ssize(offers[index]) <= room) {
        room -= std::ssize(offers[index]);
        feeds[index]->Resume();
      } else {
        offers[index].clear();
        feeds[index]->Suspend(dataport::ConnectCode::kNoRoomForChannels);
      }
    }
  }
  FedChannels admitted;
  for (const FedChannels& offer : offers) admitted.insert(admitted.end(), offer.begin(), offer.end());
  return admitted;
}

int Publisher::CountRoom() const {
  // The demo's channels leave when any other comes.
  if (service_.PointAllInfo().DemoMode != 0) return server::kMaxChannels;
  return server::kMaxChannels - service_.QuanChan() + channels_.CountListed();
}

}  // namespace qelora::netfetch
