#include "analysis/modalscope/lists.h"

#include <QScrollBar>
#include <cmath>

#include "analysis/modalscope/resonances.h"
#include "analysis/modalscope/units.h"
#include "frame/result_file.h"
#include "platform/decimal_text.h"
#include "platform/numbers.h"

namespace qelora::modalscope {
namespace {

constexpr char kRuleText[] = "———————";

constexpr const char* kRowCaptions[kRows] = {
    "Амп.имп.", "Провал",   "Ширина (50%)", "Ширина (10%)", "Ширина (0%)", "Нарастание",
    "Спад",     "СКЗ шума", "Порог",        "Интеграл",     "Интеграл(2)", "Интеграл F*S",
    "Время",    "S/N",      kRuleText,      "А2/A1",        "dT импульсов"};

struct JournalColumn {
  const char* caption;
  Row row;
  Side side;
};

/// "A1/A2" holds A2/A1, and stays so: readers of the saved journals know it.
constexpr JournalColumn kColumnOfFlag[kJournalColumns] = {
    {"A1", kAmplitude, kReference},        {"A2", kAmplitude, kMeasured},   {"50%1", kWidth50, kReference},
    {"50%2", kWidth50, kMeasured},         {"10%1", kWidth10, kReference},  {"10%2", kWidth10, kMeasured},
    {"Инт.1", kIntegral, kReference},      {"Инт.2", kIntegral, kMeasured}, {"ДИн.1", kDoubleIntegral, kReference},
    {"ДИн.2", kDoubleIntegral, kMeasured}, {"F*S1", kFs, kReference},       {"F*S2", kFs, kMeasured},
    {"A1/A2", kRatio, kReference},         {"dT", kDelay, kReference},
};

}  // namespace

SavedList::SavedList(const QStringList& captions, const std::function<void()>& save) : CListCtrlEx(captions) {
  setWordWrap(false);
  setContextMenuPolicy(Qt::CustomContextMenu);
  connect(this, &QWidget::customContextMenuRequested, this, save);
}

QString SavedList::Dump() const {
  QString text;
  for (int row = -1; row < rowCount(); ++row) {
    for (int column = 0; column < columnCount(); ++column) {
      text += (row < 0 ? horizontalHeaderItem(column)->text() : Text(row, column)) + '\t';
    }
    text += '\n';
  }
  return text;
}

void SavedList::FitTo(const QStringList& samples) {
  int width = 2 * frameWidth() + verticalScrollBar()->sizeHint().width();
  for (int column = 0; const QString& sample : samples) {
    const int column_width = fontMetrics().horizontalAdvance(sample + "00");
    setColumnWidth(column++, column_width);
    width += column_width;
  }
  setFixedWidth(width);
}

ParameterList::ParameterList(const std::function<void()>& save) : SavedList({"Параметр", "Канал 1", "Канал 2"}, save) {
  for (const char* caption : kRowCaptions) AppendRow({caption, "", ""});
  for (const Side side : kSides) SetText(kRule, 1 + side, kRuleText);
  FitTo({kRowCaptions[kWidth50], "-0.001234 м/с2*c^2", "-0.001234 м/с2*c^2"});
}

void ParameterList::Show(const Figures& figures) {
  figures_ = figures;
  for (int row = 0; row < kRows; ++row) {
    if (row == kRule) continue;
    for (const Side side : kSides) SetText(row, 1 + side, figures[row][side].text);
  }
}

QString ParameterList::Table() const {
  constexpr char kMissing[] = "-3.40282e+038";
  if (!figures_) return {};
  QStringList names, units, values;
  const auto add = [&](Row row, Side side, const QString& unit) {
    const double value = (*figures_)[row][side].value;
    names << kRowCaptions[row] + (row < kRule ? QString(" %1").arg(side + 1) : QString());
    units << unit;
    values << (std::isfinite(value) ? platform::DecimalText(value) : kMissing);
  };
  for (const Side side : kSides) add(kTriggerTime, side, kSeconds);
  for (int row = 0; row < kRows; ++row) {
    if (row == kTriggerTime || row == kRule) continue;
    for (const Side side : kSides) {
      if (row < kRule || side == kReference) add(Row(row), side, (*figures_)[row][side].unit);
    }
  }
  return frame::ColumnLine(names) + '\n' + frame::ColumnLine(units) + '\n' + values.join('\t') + '\n';
}

void JournalList::Begin(const JournalFlags& flags) {
  flags_ = flags;
  QStringList captions{"№"};
  for (int flag = 0; flag < kJournalColumns; ++flag) {
    if (flags_[flag]) captions << kColumnOfFlag[flag].caption;
  }
  setRowCount(0);
  setColumnCount(static_cast<int>(captions.size()));
  setHorizontalHeaderLabels(captions);
  resizeColumnsToContents();
}

void JournalList::Append(const Figures& figures) {
  QStringList cells{QString::number(rowCount() + 1)};
  for (int flag = 0; flag < kJournalColumns; ++flag) {
    if (flags_[flag]) cells << figures[kColumnOfFlag[flag].row][kColumnOfFlag[flag].side].text;
  }
  AppendRow(cells);
  resizeColumnsToContents();
  scrollToBottom();
}

ResonanceList::ResonanceList(const std::function<void()>& save)
    : SavedList({"F, Гц", "Q ± dQ", "Ph, град.", "Tau, мс"}, save) {
  setRowCount(kMostResonances);
  FitTo({"00000.00", "0000.00 ± 100.00%", "Ph, град.", "Tau, мс"});
}

void ResonanceList::Show(const std::vector<Resonance>& resonances) {
  using platform::FormatNumber;
  setRowCount(0);
  for (const Resonance& resonance : resonances) {
    AppendRow({FormatNumber(u"%.2f", resonance.frequency_hz),
               platform::FormatNumbers(u"%.2f ± %.2f%%", {resonance.q, resonance.q_spread_percent}),
               FormatNumber(u"%.1f", resonance.phase_degrees), FormatNumber(u"%.2f", resonance.delay_ms)});
  }
  setRowCount(kMostResonances);
}

}  // namespace qelora::modalscope
