#include "generators/common/result_window.h"

#include <QBoxLayout>
#include <QLabel>
#include <QPushButton>

#include "frame/controls.h"

namespace qelora::shaker {

ResultWindow::ResultWindow(const TestSource& source, const QString& file_prefix,
                           std::chrono::milliseconds refresh_period, QWidget* parent)
    : QDialog(parent), source_(source), chart_(NewChart()), legend_(new Legend), side_(new QVBoxLayout) {
  auto* save = frame::Named(new QPushButton("Сохранить отчёт"), "save_report");
  save->setAutoDefault(false);
  side_->addWidget(legend_, 1);
  side_->addWidget(save);
  auto* layout = new QHBoxLayout(this);
  layout->addWidget(chart_, 1);
  layout->addLayout(side_);
  resize(1000, 560);

  timer_.setInterval(refresh_period);
  connect(&timer_, &QTimer::timeout, this, [this] { Refresh(); });
  connect(legend_, &Legend::Changed, this, [this] { Refresh(); });
  connect(save, &QPushButton::clicked, this, [this, file_prefix] { SaveReport(*this, file_prefix, Writers()); });
}

void ResultWindow::Reload() {
  if (!isVisible()) return;
  legend_->SetRows(Rows());
  Rebuild();
  Refresh();
}

QLabel* ResultWindow::AddTextLine(const QString& name) {
  auto* line = frame::Named(new QLabel, name);
  AddAboveLegend(line);
  return line;
}

void ResultWindow::AddAboveLegend(QWidget* control) {
  side_->insertWidget(side_->indexOf(legend_), control);
}

void ResultWindow::AddBelowLegend(QWidget* control) {
  side_->insertWidget(side_->count() - 1, control);
}

void ResultWindow::showEvent(QShowEvent* event) {
  QDialog::showEvent(event);
  Reload();
  timer_.start();
}

void ResultWindow::hideEvent(QHideEvent* event) {
  timer_.stop();
  QDialog::hideEvent(event);
}

ReportWriters ResultWindow::Writers() {
  return {.table = [this](formats::DtuWriter& table) { WriteTable(table); },
          .document = [this](formats::RtfWriter& document) { WriteChartDocument(document, TitleLines(), *chart_); }};
}

}  // namespace qelora::shaker
