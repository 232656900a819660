#include "analysis/thdgauge/parameters_dialog.h"

#include <QBoxLayout>

#include "analysis/common/parameter_controls.h"
#include "analysis/thdgauge/period_views.h"
#include "frame/decade_text.h"
#include "frame/dialog_buttons.h"

namespace qelora::thdgauge {

ParametersDialog::ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent)
    : QDialog(parent), edited_(settings) {
  // Only a unit host reaches the lower decades.
  constexpr int kListedDecades = 2;
  const QStringList rates = frame::DecadeTexts(channels[settings.channel].rate_hz, kListedDecades);

  setWindowTitle("Настройка параметров");
  auto* page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addLayout(analysis::NewFieldGrid({
      {"Частота дискретизации", analysis::NewList("decade", rates, edited_.decade)},
      {"Канал измерений", analysis::NewList("channel", channels.Names(), edited_.channel)},
  }));
  page->addWidget(analysis::NewSwitch("polar", PolarWindow::kTitle, edited_.polar));
  page->addWidget(frame::NewDialogButtons(*this));
}

void ParametersDialog::WriteTo(Settings& settings) const {
  settings.channel = edited_.channel;
  settings.decade = edited_.decade;
  settings.polar = edited_.polar;
}

}  // namespace qelora::thdgauge
