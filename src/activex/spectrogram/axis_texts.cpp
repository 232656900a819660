#include "activex/spectrogram/axis_texts.h"

#include <QRegularExpression>
#include <QStringList>

namespace qelora::activex {
namespace {

const QRegularExpression& Conversion() {
  static const QRegularExpression kConversion("%[-+ #0-9.]*l?[feEgG]");
  return kConversion;
}

/// `text` without the blanks and punctuation that set it off from its neighbours.
QString Bare(QString text) {
  static const QRegularExpression kSeparators("^[\\s,;]+|[\\s,;:=]+$");
  return text.remove(kSeparators).replace("%%", "%");
}

void SplitUnitAndCaption(const QString& text, QString& unit, QString& caption) {
  const QStringList words = Bare(text).split(' ', Qt::SkipEmptyParts);
  const bool has_unit = words.size() > 1 || (words.size() == 1 && text.startsWith(words.front()));
  if (has_unit) unit = Bare(words.front());
  caption = words.mid(has_unit ? 1 : 0).join(' ');
}

}  // namespace

formats::SpectrogramAxes AxesOfReadoutFormat(const QString& format) {
  QStringList texts = format.split(Conversion());
  texts.resize(4);
  formats::SpectrogramAxes axes;
  axes.x.caption = Bare(texts[0]);
  SplitUnitAndCaption(texts[1], axes.x.unit, axes.time.caption);
  SplitUnitAndCaption(texts[2], axes.time.unit, axes.level.caption);
  axes.level.unit = Bare(texts[3]);
  return axes;
}

QString WithoutLevel(const QString& format) {
  return format.section(Conversion(), 0, 2) + "NaN";
}

}  // namespace qelora::activex
