#include "analysis/narrowspec/parameters_dialog.h"

#include <QBoxLayout>
#include <QGroupBox>
#include <utility>

#include "frame/dialog_buttons.h"
#include "platform/numbers.h"

namespace qelora::narrowspec {

using analysis::NewGroup;
using analysis::NewList;
using analysis::NewSwitch;

ParametersDialog::ParametersDialog(const Settings& settings, frame::ChannelList channels, QWidget* parent)
    : QDialog(parent), edited_(settings), channels_(std::move(channels)) {
  setWindowTitle("Настройка параметров узкополосного спектра");
  rate_->setObjectName("rate");

  auto* page = new QVBoxLayout(this);
  page->setSizeConstraint(QLayout::SetFixedSize);
  page->addWidget(rate_);
  page->addLayout(NewAnalysisFields());
  page->addLayout(NewExtras());
  page->addWidget(frame::NewDialogButtons(*this));
  ShowChannel();

  connect(channel_, &QComboBox::currentIndexChanged, this, [this](int index) {
    edited_.ChooseChannel(index);
    ShowChannel();
    resolution_->PreferListed();
  });
  connect(range_, &QComboBox::currentIndexChanged, this, &ParametersDialog::ShowResolutions);
  connect(transform_, &QComboBox::currentIndexChanged, this, [this] {
    ShowResolutions();
    resolution_->PreferListed();
  });
}

void ParametersDialog::accept() {
  edited_.length = resolution_->Length();
  edited_.averaging_s = static_cast<float>(averaging_time_->Seconds());
  edited_.interval_s = interval_->TakeSeconds();
  QDialog::accept();
}

QLayout* ParametersDialog::NewAnalysisFields() {
  const QStringList representations{"спектральная плотность", "спектральная мощность", "среднее квадратичное",
                                    "пиковое значение"};
  return analysis::NewFieldGrid({
      {"Частотный диапазон, Гц", range_, "Верхняя граница анализируемых частот"},
      {"Канал измерений", channel_, "Канал, спектр которого измеряется"},
      {"Частотное разрешение, Гц", resolution_, "Шаг между линиями спектра"},
      {"Весовая функция", NewList(edited_.window), "Окно, на которое умножается сигнал перед преобразованием"},
      {"Усреднение, сек", averaging_time_, "Время усреднения спектров"},
      {"Интегрирование/дифф", NewList(edited_.integration), "Например, скорость или перемещение из ускорения"},
      {"Тип усреднения", NewList(edited_.averaging), "Среднее за время усреднения или скользящее среднее"},
      {"Тип обработки", transform_, "Быстрое преобразование допускает только длины, равные степени двойки"},
      {"Тип представления", NewList("representation", representations, edited_.representation),
       "Плотность - для шума, среднее квадратичное и пиковое значения - для тонов"},
      {"Комментарий для записи", analysis::NewCommentEdit(edited_.comment), "Попадает в заголовок файла результатов"},
      {"Расчет значений по Y", NewList(edited_.y_scale), "Уровни в единицах канала или в децибелах"},
      {"Медианный фильтр", NewSwitch("median_filter", "Очистка спектра от ДС", edited_.median_filter),
       "Убирает дискретные составляющие и оставляет шум"},
  });
}

QLayout* ParametersDialog::NewExtras() {
  auto* interval = new QWidget;
  interval->setToolTip("Время накопления максимального и среднего спектров");
  auto* interval_row = new QHBoxLayout(interval);
  interval_row->setContentsMargins({});
  interval_row->addWidget(new QLabel("Интервал расчета"));
  interval_row->addWidget(interval_);
  interval_row->addWidget(new QLabel("сек"));

  auto* groups = new QHBoxLayout;
  groups->addWidget(
      NewGroup(" Дополнительные окна ", {NewSwitch("cepstrum", "Кепстр", edited_.cepstrum),
                                         NewSwitch("spectrogram", "Спектрограмма", edited_.spectrogram),
                                         NewSwitch("spectrogram_3d", "3D - Спектрограмма", edited_.spectrogram_3d),
                                         NewSwitch("pass_through", "Проходная", edited_.pass_through)}),
      1);
  groups->addWidget(
      NewGroup(" Дополнительные графики ", {interval, NewSwitch("maximum", "Максимальный", edited_.maximum_curve),
                                            NewSwitch("average", "Средний", edited_.average_curve),
                                            analysis::NewNormChooser(edited_.norm_curve, edited_.norm_path)}),
      1);
  return groups;
}

void ParametersDialog::ShowChannel() {
  const double rate_hz = channels_[edited_.channel].rate_hz;
  rate_->setText(platform::FormatNumber(u"Частота дискретизации: %.0f Гц", rate_hz));
  analysis::ShowRanges(*range_, rate_hz);
  ShowResolutions();
}

void ParametersDialog::ShowResolutions() {
  const double rate_hz = analysis::DecadeRate(channels_[edited_.channel].rate_hz, edited_.decade);
  resolution_->Offer(edited_.LengthRules(), rate_hz, present_length_);
}

}  // namespace qelora::narrowspec
