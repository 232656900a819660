#include "analysis/octavespec/parameters_dialog.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <QLabel>

#include "analysis/bands/analyser/fraction_choice.h"
#include "frame/dialog_buttons.h"
#include "platform/numbers.h"

namespace qelora::octavespec {

using analysis::NewList;
using analysis::NewSwitch;

ParametersDialog::ParametersDialog(const Settings& settings, const frame::ChannelList& channels, QWidget* parent)
    : QDialog(parent), edited_(settings) {
  setWindowTitle("Настройка параметров долеоктавного спектра");

  auto* rate = new QLabel;
  rate->setObjectName("rate");
  const auto show_rate = [this, rate, channels] {
    rate->setText(platform::FormatNumber(u"Частота дискретизации, Гц: %.0f", channels[edited_.channel].rate_hz));
  };
  show_rate();
  QComboBox* channel = NewList("channel", channels.Names(), edited_.channel);
  connect(channel, &QComboBox::currentIndexChanged, this, [this, show_rate](int index) {
    edited_.ChooseChannel(index);
    show_rate();
  });

  auto* page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addWidget(rate);
  page->addLayout(NewAnalysisFields(channel));
  page->addLayout(NewWeightingRow());
  page->addLayout(NewExtras());
  page->addWidget(frame::NewDialogButtons(*this));
}

void ParametersDialog::accept() {
  edited_.averaging_s = static_cast<float>(averaging_time_->Seconds());
  edited_.interval_s = interval_->TakeSeconds();
  QDialog::accept();
}

QLayout* ParametersDialog::NewAnalysisFields(QComboBox* channel) {
  const QStringList representations{"среднее квадратичное", "пиковое значение"};
  return analysis::NewFieldGrid({
      {"Долеоктавный анализ", analysis::NewFractionList(edited_.fraction)},
      {"Канал измерений", channel},
      {"Усреднение, сек", averaging_time_},
      {"Тип усреднения", NewList(edited_.averaging)},
      {"Тип представления", NewList("representation", representations, edited_.representation)},
      {"Отображение по Y", NewList(edited_.y_scale)},
      {"Интегрирование/дифф", NewList(edited_.integration)},
      {"Интервал расчета, сек", interval_},
      {"Комментарий для записи", analysis::NewCommentEdit(edited_.comment)},
  });
}

QLayout* ParametersDialog::NewWeightingRow() {
  QCheckBox* shown = NewSwitch("integral_levels", "Интегральный уровень", edited_.integral_levels);
  QComboBox* weighting = NewList(
      "weighting", {"Линейная АЧХ", "Коррекция A", "Коррекция B", "Коррекция C", "Коррекция D"}, edited_.weighting);
  weighting->setEnabled(shown->isChecked());
  connect(shown, &QCheckBox::toggled, weighting, &QWidget::setEnabled);

  auto* row = new QHBoxLayout;
  row->addWidget(shown, 1);
  row->addWidget(weighting, 1);
  return row;
}

QLayout* ParametersDialog::NewExtras() {
  QGroupBox* windows = analysis::NewGroup("Дополнительные окна",
                                          {NewSwitch("spectrogram", "Спектрограмма", edited_.spectrogram),
                                           NewSwitch("spectrogram_3d", "3-D Спектрограмма", edited_.spectrogram_3d),
                                           NewSwitch("pass_through", "Проходная", edited_.pass_through)});
  QGroupBox* curves =
      analysis::NewGroup("Дополнительные графики", {NewSwitch("maximum", "Максимальный", edited_.maximum_curve),
                                                    NewSwitch("minimum", "Минимальный", edited_.minimum_curve),
                                                    NewSwitch("average", "Средний", edited_.average_curve),
                                                    analysis::NewNormChooser(edited_.norm_curve, edited_.norm_path)});
  auto* row = new QHBoxLayout;
  row->addWidget(windows, 1);
  row->addWidget(curves, 1);
  return row;
}

}  // namespace qelora::octavespec
