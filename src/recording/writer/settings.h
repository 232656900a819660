#pragma once

// writer.cfg and the launcher panel's block. See docs/programs/writer.md.

#include <QByteArray>
#include <QString>
#include <cstdint>
#include <optional>
#include <vector>

#include "frame/program_info.h"
#include "recording/writer/order.h"

namespace qelora::writer {

/// A channel that is not recorded.
struct IgnoredChannel {
  QString name;
  std::optional<std::int32_t> id = {};  ///< Where only this channel of that name is meant.

  bool Means(const Channel& channel) const { return name == channel.name && (!id || id == channel.ref.id); }
  bool operator==(const IgnoredChannel&) const = default;
};

/// What writer.cfg holds. The times are the texts of their edits.
struct Settings {
  QString duration = "100";
  QString preamble = "5";
  bool start_recording = false;
  bool start_voice = false;
  bool continuous = false;
  std::vector<IgnoredChannel> ignored_channels = {};

  bool Ignores(const Channel& channel) const;

  bool operator==(const Settings&) const = default;
};

/// The defaults when the file is missing or is no XML.
Settings LoadSettings(const QString& path);
[[nodiscard]] bool SaveSettings(const QString& path, const Settings& settings);

/// The number that an edit's text is; else 0.
double SecondsOf(const QString& text);
/// The same without its fraction.
std::int32_t WholeSecondsOf(const QString& text);

/// The fixed part of the panel's block. The names of the ignored channels follow it, each in UTF-16 with a terminator.
struct PanelHeader {
  frame::AnsiHeader header;
  std::uint8_t continuous = 0;
  std::int32_t duration_s = 0;
  std::int32_t preamble_s = 0;
  std::int32_t names_offset = 0;
  std::int32_t names_bytes = 0;
};
static_assert(sizeof(PanelHeader) == 324);
static_assert(offsetof(PanelHeader, continuous) == 304 && offsetof(PanelHeader, duration_s) == 308);
static_assert(offsetof(PanelHeader, names_offset) == 316);

QByteArray ToPanelBlock(const Settings& settings);

/// `settings` with what the block brings. A block without names leaves the channels as they are; one whose names lie
/// outside it gives nothing.
std::optional<Settings> FromPanelBlock(const QByteArray& block, Settings settings);

inline constexpr frame::ProgramInfo kProgram{
    .name = "writer",
    .title = "Запись сигналов",
    .family = frame::Family::kOlder,
    .settings = {.file_pattern = "writer.cfg",
                 .identity = frame::Identity::kAnsi,
                 .panel_check = frame::IdentityCheck::kIgnoreCase,
                 .has_tail = true},
    .sizing = frame::Sizing::kOwn,
};

}  // namespace qelora::writer
