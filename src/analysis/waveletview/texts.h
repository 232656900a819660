#pragma once

#include <QStringList>

#include "analysis/waveletview/settings.h"

namespace qelora::waveletview {

inline constexpr char kNewSpan[] = "Новый временной интервал отображения - ";

/// The settings together with the channel that they name.
struct Choice {
  Settings settings;
  frame::ChannelInfo channel;
};

/// What the journal is told of a change of the channel, its rate, the wavelet and the depth.
QStringList ChangeNotes(const Choice& before, const Choice& after);

/// The eight lines that describe a saved picture.
QStringList FileComments(const Choice& choice);

}  // namespace qelora::waveletview
