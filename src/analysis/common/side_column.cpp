#include "analysis/common/side_column.h"

#include <QBoxLayout>
#include <QLabel>
#include <utility>

namespace qelora::analysis {

QPushButton* NewButton(const QString& name, const QString& text, std::function<void()> action,
                       const QString& tool_tip) {
  auto* button = Named(new QPushButton(text), name, tool_tip);
  QObject::connect(button, &QPushButton::clicked, button, std::move(action));
  return button;
}

QLineEdit* NewReadout() {
  auto* readout = new QLineEdit;
  readout->setReadOnly(true);
  readout->setFocusPolicy(Qt::ClickFocus);
  readout->setAlignment(Qt::AlignCenter);
  return readout;
}

void ShowFromItsStart(QLineEdit& readout, const QString& text) {
  readout.setText(text);
  readout.setCursorPosition(0);
}

QWidget* NewPeakCaption() {
  auto* caption = new QLabel("Максимум");
  caption->setAlignment(Qt::AlignCenter);
  return caption;
}

void LayOutSideColumn(QWidget& column, std::initializer_list<QWidget*> controls) {
  constexpr int kGap = 2;
  auto* layout = new QVBoxLayout(&column);
  layout->setContentsMargins(kGap, kGap, kGap, kGap);
  layout->setSpacing(kGap);
  for (QWidget* control : controls) layout->addWidget(control);
  layout->addStretch();
  column.setMinimumHeight(layout->sizeHint().height());
  column.setFixedWidth(column.fontMetrics().horizontalAdvance(" 1000.000000 мм/с "));
}

void FillSideColumn(QWidget& column, QWidget* control) {
  auto* layout = static_cast<QBoxLayout*>(column.layout());
  layout->insertWidget(layout->count() - 1, control, 1);
  column.setMinimumHeight(column.minimumHeight() + control->minimumSizeHint().height());
}

void LayOutAnalyser(QWidget& window, QWidget* chart, QWidget* side) {
  constexpr QSize kFirstSize{860, 460};
  constexpr QSize kSmallestSize{200, 160};
  constexpr QSize kSmallestChart{80, 80};
  chart->setMinimumSize(kSmallestChart);
  auto* row = new QHBoxLayout(&window);
  row->setContentsMargins({});
  row->setSpacing(0);
  row->addWidget(Named(chart, "chart"), 1);
  row->addWidget(side);
  window.setMinimumSize(kSmallestSize);
  window.resize(kFirstSize);
}

}  // namespace qelora::analysis
