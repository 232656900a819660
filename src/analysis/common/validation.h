#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>

#include "analysis/common/options.h"
#include "dsp/window.h"
#include "frame/channel_list.h"
#include "frame/settings_block.h"

/// What the analysers' validators share.
namespace qelora::analysis {

// A code that is none becomes the nearest one.
inline void LimitChoice(Integration& code) {
  frame::Limit(code, Integration::kSecondDerivative, Integration::kDoubleIntegral);
}
inline void LimitChoice(Averaging& code) {
  frame::Limit(code, Averaging::kLinear, Averaging::kExponential);
}
inline void LimitChoice(YScale& code) {
  frame::Limit(code, YScale::kLinear, YScale::kDecibel);
}
inline void LimitChoice(Transform& code) {
  frame::Limit(code, Transform::kFast, Transform::kDiscrete);
}

/// An unknown window is none. A stored block may name the Kaiser window, which no list offers.
inline void LimitChoice(dsp::WindowKind& code) {
  if (code < dsp::WindowKind::kRectangular || code > dsp::WindowKind::kKaiser) code = dsp::WindowKind::kRectangular;
}

/// The window of a remote command: the nearest one that the dialogs list.
inline dsp::WindowKind ListedWindow(int code) {
  return std::clamp(dsp::WindowKind{code}, dsp::WindowKind::kRectangular, dsp::WindowKind::kBlackmanStandard);
}

/// Makes each 0 or 1.
inline void LimitSwitches(std::initializer_list<std::int32_t*> switches) {
  for (std::int32_t* on : switches) *on = *on != 0;
}

struct ChannelChoice {
  std::int32_t index;
  std::int32_t id;
};

/// The identity by which `ChannelList::Resolve` finds the channel that is meant. An index that differs from the one
/// `in_use` is a new choice; one that does not follows its channel through a change of the server's list. But a new
/// identity names its channel wherever that stands now: the settings file or the panel may have had it since another
/// day.
inline std::int32_t IdToFind(ChannelChoice wanted, ChannelChoice in_use, const frame::ChannelList& channels) {
  if (wanted.id != in_use.id && channels.Find(wanted.id)) return wanted.id;
  return wanted.index == in_use.index ? in_use.id : frame::kUnknownChannelId;
}

/// `IdToFind` for the settings of a program that reads one channel.
template <typename Settings>
void TrustChangedIndex(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  settings.channel_id =
      IdToFind({settings.channel, settings.channel_id}, {in_use.channel, in_use.channel_id}, channels);
}

/// Makes the `channels` and `channel_ids` of a cross analyser's settings valid. For `in_use` see `IdToFind`.
template <typename Settings>
void ResolveChannelPair(Settings& settings, const Settings& in_use, const frame::ChannelList& channels) {
  for (std::size_t i = 0; i < settings.channels.size(); ++i) {
    settings.channel_ids[i] = IdToFind({settings.channels[i], settings.channel_ids[i]},
                                       {in_use.channels[i], in_use.channel_ids[i]}, channels);
    channels.Resolve(settings.channels[i], settings.channel_ids[i]);
  }
}

}  // namespace qelora::analysis
