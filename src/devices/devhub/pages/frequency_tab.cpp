#include "devices/devhub/pages/frequency_tab.h"

#include <QAbstractItemView>
#include <QBoxLayout>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>

#include "devices/devhub/model/number_text.h"
#include "frame/controls.h"

namespace qelora::devhub {
namespace {

constexpr int kRateListWidth = 225;
constexpr std::chrono::milliseconds kRefreshPeriod{500};

QGroupBox* RateGroup(const QString& title, const QString& name, const std::vector<float>& rates_hz,
                     const std::function<float()>& get, const std::function<void(float)>& set, QTimer& refresh_timer) {
  auto* list = frame::Named(new QComboBox, name);
  list->setMinimumWidth(kRateListWidth);
  for (const float rate_hz : rates_hz) list->addItem(GeneralText(rate_hz, kExactFloatDigits), rate_hz);
  list->setCurrentIndex(list->findData(get()));
  if (rates_hz.empty()) list->addItem("0");
  list->setEnabled(!rates_hz.empty());
  const auto show_rate = [list, get, shown_hz = std::make_shared<float>(get())] {
    if (const float rate_hz = get(); rate_hz > 0) *shown_hz = rate_hz;  // It has 0 while the module is away.
    list->setCurrentIndex(list->findData(*shown_hz));
  };
  QObject::connect(list, &QComboBox::activated, [list, set, show_rate] {
    set(list->currentData().toFloat());
    show_rate();
  });
  // A program may change it, too.
  refresh_timer.callOnTimeout(list, [list, show_rate] {
    if (list->isEnabled() && !list->view()->isVisible()) show_rate();
  });

  auto* group = new QGroupBox(title);
  auto* layout = new QVBoxLayout(group);
  layout->addWidget(new QLabel("Частота дискретизации, Гц:"));
  layout->addWidget(list, 0, Qt::AlignLeft);
  return group;
}

}  // namespace

CFrequencyTab::CFrequencyTab(converter::device& module) : CTab("Частота дискретизации"), module_(module) {
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(RateGroup(
      "АЦП", "adc rate", module.adc_frequencies(), [&module] { return module.adc_frequency(); },
      [&module](float rate_hz) { module.set_adc_frequency(rate_hz); }, refresh_timer_));
  layout->addWidget(RateGroup(
      "ЦАП", "dac rate", module.dac_frequencies(), [&module] { return module.dac_frequency(); },
      [&module](float rate_hz) { module.set_dac_frequency(rate_hz); }, refresh_timer_));
  layout->addStretch();
  refresh_timer_.start(kRefreshPeriod);
}

}  // namespace qelora::devhub
