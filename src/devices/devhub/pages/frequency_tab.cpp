#include "devices/devhub/pages/frequency_tab.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QGroupBox>
#include <QLabel>

#include "devices/devhub/model/number_text.h"
#include "frame/controls.h"

namespace qelora::devhub {
namespace {

constexpr int kRateListWidth = 225;

QGroupBox* RateGroup(const QString& title, const QString& name, const std::vector<float>& rates_hz, float present_hz,
                     const std::function<void(float)>& set) {
  auto* list = frame::Named(new QComboBox, name);
  list->setMinimumWidth(kRateListWidth);
  for (const float rate_hz : rates_hz) list->addItem(GeneralText(rate_hz, kExactFloatDigits), rate_hz);
  const auto present = std::ranges::find(rates_hz, present_hz);
  list->setCurrentIndex(present != rates_hz.end() ? static_cast<int>(present - rates_hz.begin()) : -1);
  if (rates_hz.empty()) list->addItem("0");
  list->setEnabled(!rates_hz.empty());
  QObject::connect(list, &QComboBox::activated, [list, set] { set(list->currentData().toFloat()); });

  auto* group = new QGroupBox(title);
  auto* layout = new QVBoxLayout(group);
  layout->addWidget(new QLabel("Частота дискретизации, Гц:"));
  layout->addWidget(list, 0, Qt::AlignLeft);
  return group;
}

}  // namespace

CFrequencyTab::CFrequencyTab(converter::device& module) : CTab("Частота дискретизации"), memento_(module) {
  auto* layout = new QVBoxLayout(this);
  layout->addWidget(RateGroup("АЦП", "adc rate", module.adc_frequencies(), module.adc_frequency(),
                              [&module](float rate_hz) { module.set_adc_frequency(rate_hz); }));
  layout->addWidget(RateGroup("ЦАП", "dac rate", module.dac_frequencies(), module.dac_frequency(),
                              [&module](float rate_hz) { module.set_dac_frequency(rate_hz); }));
  layout->addStretch();
}

}  // namespace qelora::devhub
