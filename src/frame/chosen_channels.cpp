#include "frame/chosen_channels.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace qelora::frame {
namespace {

std::int32_t Read(std::span<const std::byte> settings, std::size_t offset) {
  std::int32_t value;
  std::memcpy(&value, &settings[offset], sizeof value);
  return value;
}

void Write(std::span<std::byte> settings, std::size_t offset, std::int32_t value) {
  std::memcpy(&settings[offset], &value, sizeof value);
}

/// Whether no program makes it.
bool IsInput(const ChannelInfo& channel) {
  return !channel.own && !channel.is_result && !channel.is_away;
}

/// Whether whoever has chosen no channel gets an input.
bool HasInput(const ChannelList& list, int place) {
  return IsInput(list[list.StandIn(place)]);
}

}  // namespace

ChosenChannels::ChosenChannels(std::span<const ChannelFields> fields, bool is_hosted) : is_hosted_(is_hosted) {
  for (const ChannelFields& field : fields) {
    for (int i = 0; i < field.count; ++i) {
      const auto offset_of = [&](std::size_t first) {
        return first == ChannelFields::kNotInBlock ? first : first + i * field.stride;
      };
      choices_.push_back(
          {.index_offset = offset_of(field.indexes), .id_offset = offset_of(field.ids), .is_wanted = field.is_wanted});
    }
  }
}

std::vector<StoredChannel> ChosenChannels::Stored(const ChannelList& present) const {
  std::vector<StoredChannel> stored;
  for (const Choice& choice : choices_) {
    stored.push_back({choice.is_in_place ? IndexIn(choice, present) : choice.place, choice.StoredId()});
  }
  return stored;
}

void ChosenChannels::Restore(const std::vector<StoredChannel>& stored) {
  for (std::size_t i = 0; i < std::min(choices_.size(), stored.size()); ++i) choices_[i].stored = stored[i];
}

void ChosenChannels::TakeFrom(std::span<const std::byte> settings, const ChannelList& shown, SettingsSource source) {
  // Without identities a block from the panel is like an edit: an index that stays as it was means the same channel.
  const bool is_edit = source == SettingsSource::kProgram || (AreBesideBlock() && source == SettingsSource::kPanel);
  const bool is_start = source == SettingsSource::kDefaults ||
                        (source == SettingsSource::kFile && (!AreBesideBlock() || shown.IsRecord()));
  for (Choice& choice : choices_) {
    if (source != SettingsSource::kProgram) choice.scale.reset();
    const bool has_index = choice.index_offset != ChannelFields::kNotInBlock;
    std::int32_t index = has_index ? Read(settings, choice.index_offset) : choice.index;
    const std::int32_t beside = choice.stored.index == index ? std::exchange(choice.stored, {}).id : choice.written_id;
    const std::int32_t id = AreBesideBlock() ? beside : Read(settings, choice.id_offset);
    // A block from outside may choose the very channel that stands in, and so may a host.
    const bool is_meant = id == choice.meant.id && !(is_hosted_ && id == kUnknownChannelId);
    const bool is_known = is_edit ? is_meant || id == choice.written_id : id == choice.StoredId();
    // What goes out to the panel names live places, and so does what comes back.
    const bool is_from_panel = source == SettingsSource::kPanel;
    const int known_index = is_from_panel && !choice.is_in_place ? choice.place : IndexIn(choice, shown);
    if ((is_edit || is_from_panel) && is_known && (!has_index || index == known_index)) continue;
    if (is_from_panel && AreBesideBlock() && shown.IsRecord()) {
      choice.place = index;
      choice.is_place_chosen = true;
      choice.place_in_record.reset();
      choice.meant = choice.in_use = {};
      continue;
    }
    choice.is_unasked = false;
    if (is_hosted_ && !shown.IsRecord()) {
      std::int32_t listed = index;
      shown.Resolve(listed);
      const bool is_early = listed != index || shown[index].is_demonstration;
      choice.awaited_place = is_early && source == SettingsSource::kProgram ? index : -1;
    }
    // The present view is that of a channel that has not been seen yet.
    if (source == SettingsSource::kProgram && !choice.scale) choice.scale.emplace();
    // Files of earlier versions may hold 0, which is also a record's first channel.
    const bool has_id = id != kUnknownChannelId && (id != 0 || (!has_index && shown.IsRecord()));
    // So is that in the file of a user for whom there was nothing to choose yet.
    const bool is_open =
        source == SettingsSource::kFile && !shown.IsRecord() && choice.is_wanted && !choice.is_wanted(shown[index]);
    if (!has_id && (is_start || is_open)) {
      choice.place = index;
      choice.is_place_chosen = AreBesideBlock() && source == SettingsSource::kFile && !is_open;
    } else if (!has_id || (is_edit && is_known)) {
      shown.Resolve(index);
      if (shown[index].from_record) {
        choice.place_in_record = index;
      } else if (shown[index].is_demonstration) {
        choice.meant = {};
        choice.in_use = shown[index].Ref();
        choice.place = index;
      } else if (!shown[index].own) {
        choice.meant = shown[index].Ref();
        choice.seen = shown[index];
        choice.place = index;
      }
    } else if (!is_known) {
      const std::optional<int> found = shown[index].id == id ? index : shown.Find(id);
      const ChannelInfo& named = shown[found.value_or(-1)];
      if (named.from_record) {
        choice.place_in_record = found;
      } else if (!named.own) {
        choice.meant = found == index ? named.Ref() : dataport::ChannelRef{.id = id};
        choice.seen = named;
        choice.place = index;
      }
    }
  }
}

void ChosenChannels::PlaceIn(std::span<std::byte> settings, const ChannelList& present) {
  for (Choice& choice : choices_) {
    if (!present.IsRecord()) choice.place_in_record.reset();
    if (choice.is_unasked && HasInput(present, choice.place)) {
      choice.meant = choice.in_use = {};
      choice.is_unasked = false;
    }
    const ChannelInfo& awaited = present[choice.awaited_place];
    // Results and echoes only stand there until the next module comes.
    if (!present.IsRecord() && IsInput(awaited) && !awaited.is_echo && !awaited.is_demonstration) {
      choice.meant = awaited.Ref();
      choice.is_unasked = false;
      choice.awaited_place = -1;
    }
    const int index = IndexIn(choice, present);
    const ChannelInfo& measured = present[index];
    const bool is_there = !measured.own && measured.id != kUnknownChannelId;
    // Beside a record only a twin may be listed of what a file names.
    const bool is_certain = choice.meant.number != 0 || !present.IsRecord();
    if (is_there && choice.meant.id == kUnknownChannelId) {
      choice.is_unasked = measured.is_result && !choice.is_place_chosen;
    }
    const bool is_stand_in = !is_there || measured.is_demonstration || choice.is_unasked;
    choice.is_in_place = !present.IsRecord() && !measured.has_left && !is_stand_in;
    if (is_there && !measured.from_record && !measured.has_left) {
      choice.in_use = measured.Ref();
      if (choice.is_in_place) choice.place = index;
      // Also when its program has been started again: a twin that comes from now on does not take its place.
      const bool is_meant = is_certain && present.Locate(choice.meant) == index;
      if (!measured.is_demonstration && (choice.meant.id == kUnknownChannelId || is_meant)) {
        choice.meant = choice.in_use;
        choice.seen = measured;
      }
    }
    choice.written_id = is_there ? measured.id : choice.meant.id;
    choice.index = index;
    if (choice.index_offset != ChannelFields::kNotInBlock) Write(settings, choice.index_offset, index);
    if (!AreBesideBlock()) Write(settings, choice.id_offset, choice.written_id);
  }
}

void ChosenChannels::KeepIn(ChannelList& present) const {
  if (present.IsRecord() || present.CountOwn() > 0) return;
  for (const Choice& choice : choices_) {
    const bool is_known = choice.seen.id != kUnknownChannelId && choice.seen.Ref() == choice.meant;
    if (is_known && !present.Locate(choice.meant)) present.Keep(choice.seen);
  }
}

bool ChosenChannels::AreThere(const ChannelList& present) const {
  if (choices_.empty()) return true;
  return !present.IsRecord() && std::ranges::all_of(choices_, [&](const Choice& choice) {
    if (choice.awaited_place >= 0) return false;
    const bool is_asked = choice.is_place_chosen || (choice.meant.id != kUnknownChannelId && !choice.is_unasked);
    return is_asked ? choice.meant.id == kUnknownChannelId || present.Locate(choice.meant)
                    : HasInput(present, choice.place) && !present[0].is_demonstration;
  });
}

bool ChosenChannels::HasNewScale(int place, const ChannelList& present) {
  Choice& choice = choices_[place];
  const ChannelInfo& measured = present[choice.index];
  const bool is_unasked = choice.meant.id == kUnknownChannelId && measured.is_demonstration;
  const bool is_chosen = measured.from_record ? choice.place_in_record.has_value()
                                              : !measured.own && (choice.in_use == choice.meant || is_unasked);
  if (!is_chosen) return false;
  const std::optional<ChannelScale> former = std::exchange(choice.scale, measured.Scale());
  return former && former != choice.scale;
}

bool ChosenChannels::IsStandIn(int place) const {
  return choices_[place].is_unasked || choices_[place].in_use != choices_[place].meant;
}

void ChosenChannels::NameMeantIn(std::span<std::byte> settings) const {
  for (const Choice& choice : choices_) {
    if (!AreBesideBlock()) Write(settings, choice.id_offset, choice.StoredId());
    const bool has_index = choice.index_offset != ChannelFields::kNotInBlock;
    if (has_index && !choice.is_in_place) Write(settings, choice.index_offset, choice.place);
  }
}

int ChosenChannels::IndexIn(const Choice& choice, const ChannelList& list) {
  if (list.IsRecord() && choice.place_in_record) return list.StandIn(*choice.place_in_record);
  const bool is_chosen = choice.meant.id != kUnknownChannelId;
  const bool is_by_place = !is_chosen && choice.is_place_chosen && !list.IsRecord();
  if (is_by_place && !list[choice.place].own && !list[choice.place].is_away) return choice.place;
  if (is_chosen && choice.meant.number == 0 && list[choice.place].id == choice.meant.id) return choice.place;
  if (const std::optional<int> index = list.Locate(choice.meant)) return *index;
  const std::optional<int> own = is_chosen && !list.IsRecord() ? list.FindOwn(0) : std::nullopt;
  if (own) return *own;
  const std::optional<int> in_use = list.Locate(choice.in_use);
  if (in_use && !list[*in_use].is_away) return *in_use;
  return list.StandIn(choice.place, is_chosen ? nullptr : choice.is_wanted);
}

}  // namespace qelora::frame
