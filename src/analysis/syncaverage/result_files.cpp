#include "analysis/syncaverage/result_files.h"

#include "platform/decimal_text.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::syncaverage {
namespace {

using platform::DecimalText;
using platform::FormatNumber;

QString Header(const Description& measured, const QString& title, const QString& channels, const QString& details) {
  return frame::HeaderLines({title, channels, platform::ReadField(measured.settings.comment), details});
}

QString ChannelPair(const Description& measured) {
  return measured.signal.Title() + " (" + measured.reference.Title() + ')';
}

QString OrderRange(const Description& measured) {
  return " - от 1 до " + QString::number(measured.settings.orders + 1);
}

}  // namespace

QString PeriodTable(const Description& measured, std::span<const float> period) {
  const QString& name = measured.signal.name;
  QString text = Header(measured, kProgram.title, measured.signal.Title() + '(' + measured.reference.Title() + ')',
                        "Развертка - 0 - 360 град.");
  text += "<f>\t" + name + "\nград\t" + measured.Unit() + '\n';
  for (int i = 0; i < std::ssize(period); ++i) {
    text += FormatNumber(u"%f\t", i * kPeriodDegrees / kPeriodPoints) + DecimalText(period[i]) + '\n';
  }
  return text;
}

QString OrdersTable(const Description& measured, std::span<const float> levels) {
  const QString title = "Уровни гармоник (синхронное накопление)";
  QString text = Header(measured, title, ChannelPair(measured), title + OrderRange(measured));
  text += QString("№\tУровень\n") + (measured.settings.decibels ? "\t" : " \t") + measured.LevelUnit() + '\n';
  for (int order = 1; const float level : levels) text += QString::number(order++) + '\t' + DecimalText(level) + '\n';
  return text;
}

QString SectionTable(const Description& measured, std::span<const OrderHistory> histories) {
  QString orders = "Гармоники - ";
  for (const OrderHistory& history : histories) orders += ' ' + QString::number(history.order);
  QString text = Header(measured, "Проходная гармоник (синхронное накопление)", ChannelPair(measured), orders);
  text += "Время" + QString("\tУровень").repeated(std::ssize(histories)) + '\n';
  text += "с" + QString('\t' + measured.LevelUnit()).repeated(std::ssize(histories)) + '\n';
  for (int point = 0; point < static_cast<int>(measured.settings.section_points); ++point) {
    text += FormatNumber(u"%.9g", (point + 1) * measured.settings.averaging_s);
    for (const OrderHistory& history : histories) text += '\t' + DecimalText(history.levels[point]);
    text += '\n';
  }
  return text;
}

QStringList SpectrogramComments(const Description& measured) {
  QString text =
      Header(measured, "Спектрограмма уровней гармоник", measured.signal.name, "Гармоники" + OrderRange(measured));
  text += "№\tВремя\tУровень\n";
  text += measured.settings.decibels ? FormatNumber(u" \tс\tдБ(%f", measured.Reference()) + measured.Unit() + ')'
                                     : "\tс\t" + measured.Unit();
  return text.split('\n');
}

bool WriteTable(const QString& path, const QString& table) {
  return platform::WriteTextFile(path, table, platform::TextEncoding::kUtf8);
}

}  // namespace qelora::syncaverage
