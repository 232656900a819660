#include "analysis/crosslag/remote.h"

#include <algorithm>

#include "frame/remote_fields.h"

namespace qelora::crosslag {
namespace {

using unit::UnitCommand;

constexpr int kLowerEdgeCommand = 5;
constexpr int kUpperEdgeCommand = 6;

auto ChannelOf(int side) {
  return [side](const UnitCommand& command, Settings& s) {
    s.channels[side] = command.Integer();
    s.channel_ids[side] = frame::kUnknownChannelId;
  };
}

auto OnWhenPositive(std::int32_t Settings::*field) {
  return [field](const UnitCommand& command, Settings& s) { s.*field = command.Integer() > 0; };
}

const frame::RemoteFields<Settings> kRemoteFields{
    {0, ChannelOf(0)},
    {1, ChannelOf(1)},
    {2, &Settings::averaging_s},
    {3, &Settings::decade},
    {4, &Settings::band_filter},
    {10, OnWhenPositive(&Settings::envelope)},
    {11, &Settings::length},
    {12, OnWhenPositive(&Settings::compensation)},
    {13, OnWhenPositive(&Settings::line_filter)},
    {14, OnWhenPositive(&Settings::inversion)},
    {15, &Settings::windows_show_envelope},
};

}  // namespace

bool ChangeSettings(const UnitCommand& command, const frame::ChannelList& channels, Settings& settings) {
  if (command.code != kLowerEdgeCommand && command.code != kUpperEdgeCommand)
    return kRemoteFields.Write(command, settings);
  constexpr double kLowestEdgeHz = 0.1;
  const double edge_hz = std::max(kLowestEdgeHz, std::min(command.value, channels[settings.channels[0]].rate_hz / 2.0));
  (command.code == kLowerEdgeCommand ? settings.lower_edge_hz : settings.upper_edge_hz) = static_cast<float>(edge_hz);
  return true;
}

std::optional<ResultKind> AskedKind(const UnitCommand& command) {
  const ResultKind kind{command.code};
  if (kind < ResultKind::kCount || kind > ResultKind::kEnvelope) return std::nullopt;
  return kind == ResultKind::kEnvelope && command.Integer() <= 0 ? ResultKind::kNothing : kind;
}

std::vector<float> HostResult(ResultKind kind, const Description& measured, const Correlation& curves) {
  const int points = measured.Points();
  switch (kind) {
    case ResultKind::kCount:
      return {static_cast<float>(points)};
    case ResultKind::kAxis: {
      const auto [start, span] = measured.Axis();
      std::vector<float> axis(points);
      for (int i = 0; i < points; ++i) axis[i] = static_cast<float>(start + span / points * i);
      return axis;
    }
    case ResultKind::kLevel:
      return curves.level;
    case ResultKind::kEnvelope:
      return curves.envelope;
    case ResultKind::kNothing:
      break;
  }
  return {};
}

}  // namespace qelora::crosslag
