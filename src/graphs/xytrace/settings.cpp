#include "graphs/xytrace/settings.h"

#include <QRegularExpression>
#include <algorithm>
#include <cmath>

#include "formats/one_line.h"
#include "platform/numbers.h"
#include "platform/saturated.h"
#include "platform/text.h"

namespace qelora::xytrace {
namespace {

/// In the order of the text.
void ForEachKey(auto& settings, auto visit) {
  visit("Auto", settings.auto_scale);
  visit("ColorEnd", settings.end_colour);
  visit("ColorStart", settings.start_colour);
  visit("DispDX", settings.x_view.span);
  visit("DispDY", settings.y_view.span);
  visit("DispDZ", settings.time_view.span);
  visit("DispX", settings.x_view.lowest);
  visit("DispY", settings.y_view.lowest);
  visit("DispZ", settings.time_view.lowest);
  visit("Mode", settings.mode);
  visit("Speed", settings.speed);
  visit("Time", settings.time_s);
  visit("Unlimited", settings.unlimited);
  visit("X", settings.sources[kX].instrument);
  visit("X1", settings.sources[kX].channel_names[0]);
  visit("X2", settings.sources[kX].channel_names[1]);
  visit("Y", settings.sources[kY].instrument);
  visit("Y1", settings.sources[kY].channel_names[0]);
  visit("Y2", settings.sources[kY].channel_names[1]);
}

QString ValueText(QString text) {
  return text.replace('\n', ' ');
}

QString ValueText(auto number) {
  return QString::number(number);
}

void ReadValue(const QString& text, QString& field) {
  field = text;
}

void ReadValue(const QString& text, float& field) {
  constexpr double kLargest = 1e30;
  const std::optional<double> number = platform::LeadingNumber(text);
  if (number && std::abs(*number) < kLargest) field = static_cast<float>(*number);
}

template <std::integral Field>
void ReadValue(const QString& text, Field& field) {
  if (const std::optional<std::int64_t> number = platform::LeadingInteger(text)) {
    field = platform::Saturated<Field>(*number);
  }
}

void Validate(Settings& settings) {
  frame::Limit(settings.mode, 0, 3);
  frame::Limit(settings.speed, kFast, kSlow);
  frame::Limit(settings.time_s, 1, kLongestTimeS);
  settings.auto_scale = settings.auto_scale != 0;
  settings.unlimited = settings.unlimited != 0;
  for (Source& source : settings.sources) frame::Limit(source.instrument, 0, kInstruments.size() - 1);
  for (const auto view : {&Settings::x_view, &Settings::y_view, &Settings::time_view}) {
    if ((settings.*view).span <= 0) settings.*view = Settings().*view;
  }
}

/// The text has a "?" for each letter that it cannot hold, and loses what a value cannot begin with.
bool IsStoredAs(const QString& name, const QString& stored) {
  const auto first = std::ranges::find_if_not(name, [](QChar letter) { return letter == ' ' || letter == '='; });
  return first != name.end() &&
         std::ranges::equal(first, name.end(), stored.begin(), stored.end(),
                            [](QChar letter, QChar held) { return held == letter || held == '?'; });
}

}  // namespace

int Settings::Points(double step_s) const {
  return static_cast<int>(std::min<double>(std::round(time_s / step_s), kMostPoints));
}

QByteArray WriteSettings(const Settings& settings) {
  constexpr int kLengthWidth = 10;
  QString lines;
  ForEachKey(settings, [&](const QString& key, const auto& field) { lines += key + " = " + ValueText(field) + '\n'; });
  const QByteArray bytes = platform::ToAnsi(lines);
  return QByteArray::number(bytes.size()).rightJustified(kLengthWidth) + '\n' + bytes;
}

bool ReadSettings(const QByteArray& text, Settings& settings) {
  static const QRegularExpression kKeyLine(R"(^[ \t]*(\w+)[ \t]+\S+[ \t=]*([^\r\n]*))",
                                           QRegularExpression::MultilineOption);
  bool has_keys = false;
  for (const QRegularExpressionMatch& line : kKeyLine.globalMatch(platform::FromAnsi(text))) {
    ForEachKey(settings, [&](const char* key, auto& field) {
      if (line.capturedView(1) != QLatin1String(key)) return;
      ReadValue(line.captured(2), field);
      has_keys = true;
    });
  }
  Validate(settings);
  return has_keys;
}

std::optional<int> FindChannel(const frame::ChannelList& channels, const QString& name) {
  const QStringList names = channels.Names();
  const QString stored = formats::OneLine(name);  // It may be older than the rule that every name is.
  auto found = std::ranges::find(names, name);
  if (found == names.end()) {
    found = std::ranges::find_if(names, [&](const QString& each) { return IsStoredAs(each, stored); });
  }
  if (found == names.end()) {
    found =
        std::ranges::find_if(names, [&](const QString& each) { return each.startsWith(name, Qt::CaseInsensitive); });
  }
  if (found == names.end()) return std::nullopt;
  return static_cast<int>(found - names.begin());
}

}  // namespace qelora::xytrace
