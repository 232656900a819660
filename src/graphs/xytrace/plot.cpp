#include "graphs/xytrace/plot.h"

#include <algorithm>
#include <cmath>

#include "frame/result_file.h"
#include "frame/value_format.h"
#include "platform/format_literal.h"
#include "platform/numbers.h"

namespace qelora::xytrace {
namespace {

QString UnitOf(const SourceInstrument& instrument, const frame::ChannelInfo& channel) {
  return instrument.unit ? instrument.unit : channel.unit;
}

QString PlayedName(const frame::ChannelInfo& channel) {
  return channel.from_record ? channel.name : QString();
}

}  // namespace

Plot::Plot() {
  constexpr OleColor kDigitColour = 0x004040;
  const Settings defaults;
  SetLeftRight(false);
  PrepareRun(defaults, 1);
  for (const Axis axis : kAxes) SetSource(axis, kInstruments.front(), {.unit = "мВ"}, {});
  ShowRanges(defaults);
  FormatT("Время = %7.2fс");
  SetClrFon(activex::kButtonFace);
  SetClrNum(kDigitColour);
}

void Plot::ApplyLook(const Settings& settings) {
  constexpr int kPlaneOfMode[] = {8, 1, 2, 4};
  constexpr int kFlatGrid = 5;
  SetTypeCoord(kPlaneOfMode[settings.mode]);
  if (settings.mode != 0) SetTypeLine(kFlatGrid);
  SetClrGrfBeg(settings.start_colour);
  SetClrGrfEnd(settings.end_colour);
  SetFixedTime(!settings.unlimited);
  SetAutoMX(settings.auto_scale);
}

void Plot::ShowRanges(const Settings& settings) {
  SetMathLX(settings.x_view.lowest);
  SetMathDX(settings.x_view.span);
  SetMathLY(settings.y_view.lowest);
  SetMathDY(settings.y_view.span);
  SetMathLZ(settings.time_view.lowest);
  SetMathDZ(settings.time_view.span);
}

void Plot::CollectRanges(Settings& settings) const {
  settings.x_view = {MathLX(), MathDX()};
  settings.y_view = {MathLY(), MathDY()};
  settings.time_view = {MathLZ(), MathDZ()};
}

void Plot::SetSource(Axis axis, const SourceInstrument& instrument, const frame::ChannelInfo& first,
                     const frame::ChannelInfo& second) {
  if (!GoesOn(axis, instrument, first)) return;
  if (CurNumPoints() == 0) {
    const QString name = instrument.channel_count == 1 ? first.name : '(' + first.name + second.name + ')';
    captions_[axis] = {instrument.name, name, UnitOf(instrument, first), PlayedName(first)};
  }
  const bool is_level = !instrument.quantity;
  const float full_scale = is_level ? std::abs(first.middle) + first.max_level : 0;
  const float lowest = std::min(instrument.lowest, -full_scale);
  const float highest = std::max(instrument.highest, full_scale);
  const QString format =
      is_level ? (axis == kX ? "X = " : "Y = ") + (frame::kAnySize + (' ' + platform::AsLiteral(first.unit)))
               : QString(instrument.quantity) + " = %7.2f" + instrument.unit;
  if (axis == kX) {
    SetUporXNis(lowest);
    SetUporXVerh(highest);
    FormatX(format);
  } else {
    SetUporYNis(lowest);
    SetUporYVerh(highest);
    FormatY(format);
  }
}

bool Plot::GoesOn(Axis axis, const SourceInstrument& instrument, const frame::ChannelInfo& channel) const {
  const Captions& curve = captions_[axis];
  return CurNumPoints() == 0 || (curve.unit == UnitOf(instrument, channel) && curve.played == PlayedName(channel));
}

void Plot::PrepareRun(const Settings& settings, double step_s) {
  const int points = settings.Points(step_s);
  const auto span_s = static_cast<float>(points * step_s);
  SetUporZNis(-span_s);
  SetUporZVerh(0);
  SetMathLZ(-span_s);
  SetMathDZ(span_s);
  SetDeltaT(static_cast<float>(step_s));
  SetNumPoints(points);
  SetComments({});  // They were of the last curve that was saved.
}

bool Plot::Save(const QString& path) {
  const auto& [x, y] = captions_;
  const QDateTime now = QDateTime::currentDateTime();
  const QStringList comments{
      kProgram.title,
      QString("X=%1 Y=%2").arg(x.instrument, y.instrument),
      QString(),
      platform::FormatNumber(u"Время измерения (с)= %4.1f", std::max(CurNumPoints() - 1, 0) * double{DeltaT()}),
      "Дата:     " + now.toString(u"d.MM.yyyy"),
      "Время:   " + now.toString(u"H:mm:ss"),
      frame::ColumnLine({"Время", x.name, y.name}),
      frame::ColumnLine({"с", x.unit, y.unit})};
  SetComments(comments);
  return SaveDateToFile(path) == 0;
}

void Plot::SetComments(const QStringList& comments) {
  constexpr int kLines = 8;
  for (int line = 0; line < kLines; ++line) {
    SetCommentIND(line);
    SetCommentSTR(comments.value(line));
  }
}

}  // namespace qelora::xytrace
