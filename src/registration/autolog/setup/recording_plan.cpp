#include "registration/autolog/setup/recording_plan.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/numbers.h"
#include "platform/saturated.h"
#include "qxadc/device_type.h"

namespace qelora::autolog {
namespace {

constexpr double kFullScale = 32'767;
constexpr std::uint32_t kLongestShortDuration = 32'767;

double LevelStep(const RecorderSetup& setup, int channel) {
  const bool is_fine = setup.type == qxadc::kTypeNerva || HasWideSamples(setup.type);
  return setup.Channel(channel).max_level * 2 / (is_fine ? 0x1p32 : 0x1p16);
}

/// A share of full scale, which becomes `stand_in` from 1 on.
double ShareOf(double level, double max_level, double stand_in) {
  const double share = max_level > 0 ? level / max_level : 0;
  return std::abs(share) >= 1 ? std::copysign(stand_in, share) : share;
}

/// The recorder compares the input itself, from which the sensor's offset is not taken off.
double StartShare(const RecordingPlan& plan, const RecorderSetup& setup) {
  const RecorderChannel source = setup.Channel(plan.start_source);
  return ShareOf(plan.start_level + source.calibration.shift, source.max_level, 0.99);
}

void StoreLevelWatch(const RecordingPlan::LevelWatch& watch, const RecorderSetup& setup, RecordingParameters& stored) {
  stored.watches_level = watch.is_on;
  if (!watch.is_on) return;
  stored.watch_output_bit = watch.output_bit;
  stored.watch_channel = watch.channel;
  stored.watches_below = watch.is_below;
  stored.watch_threshold =
      platform::Saturated<std::int16_t>(ShareOf(watch.level, setup.Channel(watch.channel).max_level, 1) * kFullScale);
  stored.watch_active_level = watch.active_level;
}

}  // namespace

RecorderChannel RecorderSetup::Channel(int index) const {
  return channels.empty() ? RecorderChannel() : channels[std::clamp<int>(index, 0, channels.size() - 1)];
}

QStringList RecorderSetup::ChannelNames() const {
  QStringList names;
  for (const RecorderChannel& channel : channels) names << channel.calibration.name;
  return names;
}

double RecorderSetup::CapacitySeconds() const {
  const int sample_bytes = HasWideSamples(type) ? 4 : 2;
  return TotalRateHz() > 0 ? free_kb / (TotalRateHz() / 1000) / sample_bytes : 0;
}

std::uint32_t RecorderSetup::LimitDuration(double seconds) const {
  const double longest_s = CapacitySeconds() - 1;
  // No reason to record nothing: the rate may only be unknown, and a recorder may replace a full card's old files.
  if (longest_s < 1) return platform::Saturated<std::uint32_t>(std::max(seconds, 1.0));
  return platform::Saturated<std::uint32_t>(seconds < 1 || seconds > longest_s ? longest_s : seconds);
}

RecordingPlan PlanOf(const RecorderSetup& setup) {
  const RecordingParameters& stored = setup.parameters;
  const bool starts_by_event = stored.starts_by_event != 0;
  const bool has_start_time = starts_by_event && stored.start_kind == StartKind::kTimer && stored.start_s > 0 &&
                              stored.start_s <= std::numeric_limits<std::uint32_t>::max();
  RecordingPlan plan{
      .duration_s = static_cast<double>(stored.duration_s),
      .starts_by_event = starts_by_event,
      .start_kind = starts_by_event && stored.start_kind <= StartKind::kTimer ? stored.start_kind : StartKind::kDigital,
      .start_source = stored.start_source,
      .start_edge = stored.start_edge,
      .start_level = (stored.start_threshold + 0.5) * LevelStep(setup, stored.start_source),
      .start_time = has_start_time ? QDateTime::fromSecsSinceEpoch(stored.start_s) : QDateTime::currentDateTime(),
      .repeats = stored.repeats != 0,
      .tunes_by_gps = stored.tunes_by_gps != -1,
      .data_options = stored.data_options,
      .generates = stored.generates != 0 && setup.dac.is_present,
      .sine = {stored.generator_hz, stored.generator_rms_mv, stored.generator_offset_mv},
      .watch = {stored.watches_level != 0, stored.watch_channel, stored.watches_below,
                stored.watch_threshold * setup.Channel(stored.watch_channel).max_level / kFullScale,
                stored.watch_output_bit, stored.watch_active_level}};
  if (setup.type == qxadc::kTypeNerva) plan.start_kind = StartKind::kAnalog;
  if (const auto& block = setup.block) {
    plan.duration_s = block->duration_s;
    plan.delay_s = block->delay_s;
    plan.starts_by_event = block->starts_by_event != 0;
    plan.start_edge = block->start_edge;
    plan.start_level = block->start_threshold / kFullScale * setup.Channel(plan.start_source).max_level;
    plan.records_secondary = block->records_secondary == 1;
  }
  plan.start_level -= setup.Channel(plan.start_source).calibration.shift;
  return plan;
}

RecordingParameters ParametersFor(const RecordingPlan& plan, const RecorderSetup& setup) {
  const double max_level = setup.Channel(plan.start_source).max_level;
  const std::uint32_t duration_s = setup.LimitDuration(plan.duration_s);
  RecordingParameters stored = setup.parameters;
  stored.size = sizeof stored;
  stored.duration_s = duration_s;
  if (setup.type != qxadc::kTypeMossa) stored.short_duration_s = std::min(duration_s, kLongestShortDuration);
  stored.level_twentieths = platform::Saturated<std::int16_t>(20 * ShareOf(plan.watch.level, max_level, 0.95));
  stored.one_6 = stored.one_10 = 1;
  stored.starts_by_event = plan.starts_by_event;
  stored.start_kind = plan.start_kind;
  stored.start_source = plan.start_source;
  stored.start_edge = plan.start_edge;
  stored.start_threshold =
      platform::Saturated<std::int32_t>(StartShare(plan, setup) * max_level / LevelStep(setup, plan.start_source));
  stored.start_s = plan.start_time.toSecsSinceEpoch();
  stored.tunes_by_gps = plan.tunes_by_gps ? 1 : -1;
  stored.repeats = plan.repeats;
  stored.data_options = plan.data_options;
  StoreLevelWatch(plan.watch, setup, stored);
  stored.generates = plan.generates;
  if (plan.generates) {
    const Sine sine = PlayableSine(plan.sine, setup.dac);
    stored.zero_44 = stored.zero_60 = 0;
    stored.generator_hz = sine.hz;
    stored.generator_rms_mv = sine.rms_mv;
    stored.generator_offset_mv = sine.offset_mv;
  }
  return stored;
}

qxadc::ConfigBlock BlockFor(const RecordingPlan& plan, const RecorderSetup& setup, qxadc::ConfigBlock block) {
  const std::uint32_t duration_s = setup.LimitDuration(plan.duration_s);
  block.duration_s = duration_s;
  block.short_duration_s = std::min(duration_s, kLongestShortDuration);
  block.starts_by_event = plan.starts_by_event;
  block.start_threshold = platform::Saturated<std::int16_t>(StartShare(plan, setup) * kFullScale);
  block.start_edge = plan.start_edge;
  block.records_secondary = plan.records_secondary;
  block.delay_s = plan.delay_s;
  return block;
}

QStringList DescribeRecorder(const RecorderSetup& setup) {
  using platform::FormatNumber;
  QStringList lines;
  if (!setup.channels.empty()) lines << FormatNumber(u"Частота по каждому каналу: %7.2f кГц", setup.rate_hz / 1000);
  for (const auto& [calibration, input, max_level] : setup.channels) {
    lines << QString("Канал %1:   ").arg(input + 1) + calibration.name +
                 FormatNumber(u"  -  максимальный уровень %f ", max_level) + calibration.unit;
  }
  const double seconds = setup.CapacitySeconds();
  QString capacity = FormatNumber(u"Максимальное время записи %7.1f секунд", seconds);
  if (seconds > 60) capacity += FormatNumber(u" или %7.1f минут", seconds / 60);
  if (seconds > 3600) capacity += FormatNumber(u" или %7.2f часов", seconds / 3600);
  return lines << QString(61, '_')
               << FormatNumber(u"Суммарная частота дискретизации по всем каналам: %7.2f кГц",
                               setup.TotalRateHz() / 1000)
               << capacity;
}

}  // namespace qelora::autolog
