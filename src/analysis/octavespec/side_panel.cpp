#include "analysis/octavespec/side_panel.h"

#include <QGridLayout>
#include <cmath>

#include "analysis/common/side_column.h"
#include "platform/numbers.h"

namespace qelora::octavespec {
namespace {

using analysis::Named;
using analysis::NewReadout;

constexpr int kTotalColumnWidth = 24;
constexpr int kWeightedColumnWidth = 55;
/// The columns begin below the chart's line of read-outs.
constexpr int kColumnsTop = 22;

}  // namespace

SidePanel::SidePanel()
    : start(Named(new QPushButton("Старт"), "start")),
      stop(Named(new QPushButton("Стоп"), "stop")),
      total_column_(Named(new activex::CLn, "total_column")),
      weighted_column_(Named(new activex::CLn, "weighted_column")),
      columns_caption_(Named(new QLabel, "columns_caption")),
      total_(Named(NewReadout(), "total")),
      weighted_(Named(NewReadout(), "weighted")) {
  stop->setCheckable(true);
  columns_caption_->setAlignment(Qt::AlignCenter);
  total_->setText("Лн=");
  weighted_->setText("A=");
  total_column_->setFixedWidth(kTotalColumnWidth);
  weighted_column_->setFixedWidth(kWeightedColumnWidth);

  auto* columns = new QGridLayout(columns_);
  columns->setContentsMargins(0, kColumnsTop, 0, 0);
  columns->setSpacing(1);
  columns->addWidget(total_column_, 0, 0);
  columns->addWidget(weighted_column_, 0, 1);
  columns->addWidget(columns_caption_, 1, 0, 1, 2);
  columns->setRowStretch(0, 1);

  auto* buttons = new QWidget;
  analysis::LayOutSideColumn(*buttons, {parameters, start, stop, save, elapsed, analysis::NewPeakCaption(),
                                        peak_frequency, peak_level, input_level, total_, weighted_});

  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(0);
  row->addWidget(columns_);
  row->addWidget(buttons);
}

void SidePanel::SetIntegralLevels(bool shown, Weighting weighting) {
  for (QWidget* control : std::initializer_list<QWidget*>{columns_, total_, weighted_}) control->setVisible(shown);
  letter_ = LetterOf(weighting);
  columns_caption_->setText(letter_ == 'A' ? QString("Лн   А") : "Лн   " + QString(letter_));
}

void SidePanel::SetIntegralScale(double low_db, double span_db) {
  for (activex::CLn* column : {total_column_, weighted_column_}) {
    column->SetScaleLow(low_db);
    column->SetScaleSpan(span_db);
  }
}

void SidePanel::ShowIntegralLevels(const Result& result) {
  const auto text = [](float level_db) {
    return std::isnan(level_db) ? "= No Data" : platform::FormatNumber(u"=%5.1f дБ", level_db);
  };
  total_->setText("Л" + text(result.total_db));
  weighted_->setText(letter_ + text(result.weighted_db));
  total_column_->SetValue(result.total_db);
  weighted_column_->SetValue(result.weighted_db);
}

}  // namespace qelora::octavespec
