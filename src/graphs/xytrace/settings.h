#pragma once

#include <QByteArray>
#include <QString>
#include <array>
#include <cstdint>

#include "frame/channel_list.h"
#include "frame/program_info.h"
#include "graphs/xytrace/instruments.h"

namespace qelora::xytrace {

inline constexpr int kLongestTimeS = 2'000'000'000;

enum Speed { kFast, kSlow };

struct VisibleRange {
  float lowest;
  float span;
};

struct Source {
  int instrument = 0;  ///< Of `kInstruments`.
  std::array<QString, 2> channel_names = {};

  const SourceInstrument& Instrument() const { return kInstruments[instrument]; }
};

struct Settings {
  static constexpr int kMostPoints = 1'000'000;

  int mode = 1;  ///< XYT, XT, YT or XY.
  int speed = kSlow;
  int auto_scale = 1;
  int unlimited = 0;
  std::uint32_t start_colour = 0x0000FF;
  std::uint32_t end_colour = 0xF0F0F0;
  std::array<Source, 2> sources = {};
  int time_s = 1000;
  VisibleRange x_view{-7000, 14'000};
  VisibleRange y_view{-7000, 14'000};
  VisibleRange time_view{-1000, 1000};

  /// Of a curve of limited time.
  int Points(double step_s) const;
};

inline constexpr frame::ProgramInfo kProgram{
    .name = "xytrace",
    .title = "XY - Плоттер",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "xytrace%02d.cfg",
                 .identity = frame::Identity::kAnsi,
                 .panel_check = frame::IdentityCheck::kExact,
                 .copy_data_code = 0,
                 .has_tail = true},
    .sizing = frame::Sizing::kOwn,
    .complains_without_panel = false,
    .closing_notice = frame::ClosingNotice::kInstanceNumber,
    .block_introduces_panel = true,
};

/// The text of the settings file, and of the panel's block behind its header.
QByteArray WriteSettings(const Settings& settings);
/// Takes over the keys that the text has, and leaves the settings valid. False when it has none.
bool ReadSettings(const QByteArray& text, Settings& settings);

/// The channel of that name, else the first whose name begins with it.
std::optional<int> FindChannel(const frame::ChannelList& channels, const QString& name);

}  // namespace qelora::xytrace
