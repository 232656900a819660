#include "net/netpublish/channel_selection.h"

#include <algorithm>

#include "server/shared/ring_layout.h"
#include "server/shared/server_info.h"

namespace qelora::netpublish {
namespace {

using dataport::ChannelRef;
using frame::StoredChannel;

// In place of an index.
constexpr int kSentButAway = -1;
constexpr int kNotSent = -2;

/// False when the block has come without them, or has been replaced since.
bool BelongTo(const Selection& selected, const std::vector<StoredChannel>& stored) {
  for (int place = 0; place < net::kMostChannels; ++place) {
    if ((selected[place] != 0) != (std::ranges::count(stored, place, &StoredChannel::index) != 0)) return false;
  }
  return !stored.empty();
}

}  // namespace

void ChannelSelection::Load(const Selection& selected, int known_places, const std::vector<StoredChannel>& stored) {
  const std::lock_guard lock(mutex_);
  const std::vector<ChannelRef> listed = ListedChannels(port_);
  choices_.clear();
  if (BelongTo(selected, stored)) {
    for (const auto& [index, id] : stored) {
      if (id == frame::kUnknownChannelId) continue;
      // Its place tells it from a twin.
      const bool is_in_place = index >= 0 && index < std::ssize(listed) && listed[index].id == id;
      choices_.push_back({index, is_in_place ? listed[index] : ChannelRef{.id = id}, index != kNotSent});
    }
  } else {
    // Beside a record the places are all that is known.
    const int listed_places = IsPlaying() ? server::kMaxChannels : static_cast<int>(listed.size());
    for (int place = 0; place < std::min({known_places, listed_places, net::kMostChannels}); ++place) {
      const ChannelRef ref = IsPlaying() ? ChannelRef() : listed[place];
      choices_.push_back({place, ref, selected[place] != 0});
    }
  }
  // A record's channels go by the places.
  if (!IsPlaying() || choices_.empty()) return Meet(listed, false);
  live_.assign(server::kMaxChannels, {});
  for (const Choice& choice : choices_) {
    if (choice.place >= 0 && choice.place < server::kMaxChannels) live_[choice.place] = choice.ref;
  }
}

void ChannelSelection::MeetNewcomers() {
  const std::lock_guard lock(mutex_);
  // The server may be opening a record just now.
  const auto live =
      port_.ReadList([this] { return HasLiveList() ? std::optional(ListedChannels(port_)) : std::nullopt; });
  if (live) Meet(*live, true);
}

void ChannelSelection::Meet(const std::vector<ChannelRef>& listed, bool only_inputs) {
  const server::ServerInfoS& server = port_.PointAllInfo();
  live_inputs_ = server.DemoMode != 0 ? 0 : std::min<int>(server.adc_channel_count, std::ssize(listed));
  live_ = listed;
  const std::vector<dataport::Departure> departures = port_.Departures();
  const auto ref_of = [&](int place) { return listed[place]; };
  std::vector<ChannelRef> recognised;
  for (Choice& choice : choices_) {
    if (choice.ref == ChannelRef() && choice.place < std::ssize(listed)) choice.ref = listed[choice.place];
    // Also when its program has been started again: a twin that comes from now on does not take its place.
    const auto place = dataport::Locate(choice.ref, static_cast<int>(listed.size()), ref_of, departures);
    if (!place) continue;
    if (choice.ref.number == 0) recognised.push_back(listed[*place]);
    choice.ref = listed[*place];
  }
  // A program may give its channel the identity by which the settings know it only once that is listed.
  std::erase_if(choices_, [&](const Choice& choice) {
    return choice.is_by_rule && std::ranges::count(recognised, choice.ref) != 0;
  });
  const std::vector<Choice> known = choices_;
  for (int place = 0; place < std::ssize(listed); ++place) {
    const auto is_this = [&](const Choice& choice) {
      return choice.ref == listed[place] || choice.ref.id == listed[place].id;
    };
    if (std::ranges::any_of(known, is_this)) continue;
    const int module_type = port_.TypeAdc(place);
    constexpr int kFirstOutput = 100;
    const bool is_input = module_type >= 0 && module_type < kFirstOutput;
    choices_.push_back(
        {place, listed[place], module_type != 1 && module_type != 2 && (is_input || !only_inputs), true});
  }
  NoteSentInputs();
}

void ChannelSelection::NoteSentInputs() {
  had_inputs_ |= live_inputs_ > 0;
  for (int place = 0; place < std::min(live_inputs_, net::kMostChannels); ++place) {
    sent_inputs_[place] = std::ranges::any_of(
        choices_, [&](const Choice& choice) { return choice.is_sent && choice.ref == live_[place]; });
  }
}

std::vector<StoredChannel> ChannelSelection::Stored() const {
  const std::lock_guard lock(mutex_);
  std::vector<StoredChannel> stored;
  if (std::ranges::count(choices_, ChannelRef(), &Choice::ref) != 0) return stored;
  for (const Choice& choice : choices_) {
    const std::optional<int> index = LivePlaceOf(choice);
    // Its publisher may have given it another since.
    const std::optional<int> id = index && !IsPlaying() ? port_.ChannelId(*index) : std::nullopt;
    stored.push_back({choice.is_sent ? index.value_or(kSentButAway) : kNotSent, id.value_or(choice.ref.id)});
  }
  // Of those that are not sent now, the oldest are forgotten when the file is full.
  std::ranges::stable_partition(stored, [](const StoredChannel& channel) { return channel.index < 0; });
  stored.erase(stored.begin(), stored.end() - std::min<std::ptrdiff_t>(std::ssize(stored), server::kMaxChannels));
  return stored;
}

void ChannelSelection::Select(const Selection& selected, const std::vector<ChannelRef>& shown, bool is_record) {
  const std::lock_guard lock(mutex_);
  if (is_record) return SelectInRecord(selected, shown);
  const auto ref_of = [&](int place) { return shown[place]; };
  const std::vector<dataport::Departure> departures = port_.Departures();
  // Nobody could choose among those beyond the selection, which keep what they had.
  std::erase_if(choices_, [&](const Choice& choice) {
    const auto place = dataport::Locate(choice.ref, static_cast<int>(shown.size()), ref_of, departures);
    return place && *place < net::kMostChannels;
  });
  for (int place = 0; place < std::min<int>(std::ssize(shown), net::kMostChannels); ++place) {
    choices_.push_back({place, shown[place], selected[place] != 0});
  }
  NoteSentInputs();
}

void ChannelSelection::SelectInRecord(const Selection& selected, const std::vector<ChannelRef>& shown) {
  if (!IsPlaying()) return;
  chosen_in_record_.clear();
  for (int place = 0; place < std::min<int>(std::ssize(shown), net::kMostChannels); ++place) {
    // Another record may have moved it since.
    const std::optional<int> index = port_.Locate(shown[place]);
    const bool is_published = index && !port_.IsPlayed(*index);
    chosen_in_record_.push_back({place, is_published ? shown[place] : ChannelRef(), selected[place] != 0});
  }
}

void ChannelSelection::ForgetRecord() {
  const std::lock_guard lock(mutex_);
  chosen_in_record_.clear();
}

Selection ChannelSelection::Selected() const {
  const std::lock_guard lock(mutex_);
  return port_.ReadList([this] {
    Selection selected{};
    for (const Choice& choice : choices_) {
      if (!choice.is_sent) continue;
      if (const auto index = IndexOf(choice); index && *index < net::kMostChannels) selected[*index] = 1;
    }
    for (int place = 0; place < net::kMostChannels && port_.IsPlayed(place); ++place) {
      selected[place] = IsSentOfRecord(place);
    }
    if (!IsPlaying()) return selected;
    for (const Choice& choice : chosen_in_record_) {
      const std::optional<int> index = IndexOf(choice);
      if (!index || *index >= net::kMostChannels) continue;
      const bool is_of_record = choice.ref == ChannelRef();
      if (port_.IsPlayed(*index) == is_of_record) selected[*index] = choice.is_sent;
    }
    return selected;
  });
}

Selection ChannelSelection::SelectedLive() const {
  if (HasLiveList()) return Selected();
  const std::lock_guard lock(mutex_);
  Selection selected{};
  for (const Choice& choice : choices_) {
    if (!choice.is_sent) continue;
    if (const auto place = LivePlaceOf(choice); place && *place < net::kMostChannels) selected[*place] = 1;
  }
  return selected;
}

void ChannelSelection::SelectLive(const Selection& selected) {
  ForgetRecord();
  if (!IsPlaying()) return Select(selected, ListedChannels(port_), false);
  const std::lock_guard lock(mutex_);
  for (int place = 0; place < std::min<int>(std::ssize(live_), net::kMostChannels); ++place) {
    const bool is_sent = selected[place] != 0;
    bool is_known = false;
    for (Choice& choice : choices_) {
      if (LivePlaceOf(choice) != place) continue;
      choice.place = place;
      choice.is_sent = is_sent;
      is_known = true;
    }
    if (!is_known && is_sent) choices_.push_back({place, live_[place], true});
  }
  NoteSentInputs();
}

std::vector<int> ChannelSelection::Channels() const {
  const Selection selected = Selected();
  std::vector<int> channels;
  for (int channel = 0; channel < std::min(port_.QuanChan(), net::kMostChannels); ++channel) {
    if (selected[channel]) channels.push_back(channel);
  }
  return channels;
}

std::optional<int> ChannelSelection::IndexOf(const Choice& choice) const {
  if (choice.ref == ChannelRef() || port_.Ref(choice.place) == choice.ref) return choice.place;
  return port_.Locate(choice.ref);
}

/// A record's channel is sent when the last module's input in its place was, or, without a module since the start, when
/// any channel there was.
bool ChannelSelection::IsSentOfRecord(int place) const {
  if (had_inputs_) return sent_inputs_[place] != 0;
  return std::ranges::any_of(choices_, [&](const Choice& choice) { return choice.is_sent && choice.place == place; });
}

std::optional<int> ChannelSelection::LivePlaceOf(const Choice& choice) const {
  if (HasLiveList()) return IndexOf(choice);
  if (choice.ref == ChannelRef()) return choice.place;
  const auto live = std::ranges::find(live_, choice.ref);
  return live == live_.end() ? std::nullopt : std::optional<int>(live - live_.begin());
}

std::vector<ChannelRef> ListedChannels(const dataport::CDataportCtrl& port) {
  return port.ReadList([&] {
    std::vector<ChannelRef> listed;
    for (int channel = 0; channel < port.QuanChan(); ++channel) {
      listed.push_back(port.Ref(channel).value_or(ChannelRef()));
    }
    return listed;
  });
}

}  // namespace qelora::netpublish
