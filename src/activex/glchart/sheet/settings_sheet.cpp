#include "activex/glchart/sheet/settings_sheet.h"

#include <QBoxLayout>
#include <QDialogButtonBox>
#include <QGuiApplication>
#include <QScreen>
#include <QStyle>
#include <QTabWidget>

#include "activex/glchart/sheet/pages.h"

namespace qelora::glchart {

SettingsSheet::SettingsSheet(SheetValues values, bool with_scale_page, int page, QWidget* parent)
    : QDialog(parent), values_(std::move(values)) {
  setWindowTitle("Параметры графика");
  setAttribute(Qt::WA_DeleteOnClose);

  auto* tabs = new QTabWidget;
  tabs->setUsesScrollButtons(false);
  tabs->addTab(MakeCurvesPage(values_), "Параметры отображения");
  tabs->addTab(MakeGridPage(values_), "Параметры сетки");
  tabs->addTab(MakeColorsPage(values_), "Цвета и шрифты");
  if (with_scale_page) tabs->addTab(MakeScalePage(values_), "Шкала");
  tabs->addTab(MakeInscriptionPage(values_.inscription), "Надпись");
  tabs->setCurrentIndex(page);
  connect(tabs, &QTabWidget::currentChanged, this, &SettingsSheet::PageChosen);

  auto* buttons = new QDialogButtonBox;
  buttons->addButton("Применить", QDialogButtonBox::AcceptRole);
  buttons->addButton("Отменить", QDialogButtonBox::RejectRole);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(tabs);
  layout->addWidget(buttons);
}

void SettingsSheet::ShowAt(QPoint corner) {
  adjustSize();
  const QScreen* at_corner = QGuiApplication::screenAt(corner);
  const QRect room = (at_corner ? at_corner : screen())->availableGeometry();
  const int title = style()->pixelMetric(QStyle::PM_TitleBarHeight);
  const QSize framed = size() + QSize(title / 2, title + title / 2);
  move(std::max(std::min(corner.x(), room.right() - framed.width()), room.left()),
       std::max(std::min(corner.y(), room.bottom() - framed.height()), room.top()));
  show();
}

bool SettingsSheet::event(QEvent* event) {
  const bool left_for_another_window = event->type() == QEvent::WindowDeactivate && !isHidden() &&
                                       std::ranges::none_of(findChildren<QDialog*>(), &QDialog::isVisible);
  if (left_for_another_window) reject();
  return QDialog::event(event);
}

}  // namespace qelora::glchart
