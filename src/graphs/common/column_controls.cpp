#include "graphs/common/column_controls.h"

#include <QTimer>
#include <QVBoxLayout>

#include "frame/controls.h"

namespace qelora::graphs {

ChannelLevel::ChannelLevel(dataport::CDataportCtrl& port, const QString& name, const QString& hint) {
  constexpr std::chrono::milliseconds kPeriod{100};
  frame::Named(this, name, hint);
  auto* timer = new QTimer(this);
  timer->setTimerType(Qt::CoarseTimer);
  timer->callOnTimeout(&port, [this, &port] { SetLevel(isVisible() ? port.CurLevel(channel_) : 0); });
  timer->start(kPeriod);
}

void ShowEntries(QComboBox& list, const QStringList& entries, int current) {
  QStringList shown;
  for (int i = 0; i < list.count(); ++i) shown << list.itemText(i);
  if (shown != entries) {
    list.clear();
    list.addItems(entries);
  }
  list.setCurrentIndex(current);
}

QWidget* NewControlColumn(const QList<QWidget*>& controls) {
  constexpr int kFrameHeight = 5;
  auto* column = new QWidget;
  auto* layout = new QVBoxLayout(column);
  layout->setContentsMargins(2, 1, 2, 1);
  layout->setSpacing(1);
  const QFontMetrics font = column->fontMetrics();
  for (QWidget* control : controls) {
    const bool has_frame = !control->inherits("QLabel") && !control->inherits("QCheckBox");
    control->setFixedHeight(font.height() + (has_frame ? kFrameHeight : 0));
    layout->addWidget(control);
  }
  layout->addStretch();
  column->setFixedWidth(font.horizontalAdvance("__Интерполяция__"));
  return column;
}

}  // namespace qelora::graphs
