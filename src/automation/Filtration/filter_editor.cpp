#include "automation/Filtration/filter_editor.h"

#include <QLabel>

#include "automation/Filtration/rate_limits.h"
#include "automation/Filtration/summary.h"
#include "frame/controls.h"
#include "measurements/common/controls.h"
#include "platform/numbers.h"
#include "platform/text.h"

namespace qelora::filtration {
namespace {

using frame::Named;

QString PassCaption(const char* name, int order) {
  constexpr int kDecibelsPerOctaveAndOrder = 6;
  return order > 0 ? QString("%1 (%2 дБ/окт)").arg(name).arg(kDecibelsPerOctaveAndOrder * order) : name;
}

QLayout* InOneRow(std::initializer_list<QWidget*> widgets) {
  constexpr int kSpacing = 6;
  auto* row = new QHBoxLayout;
  row->setSpacing(kSpacing);
  for (QWidget* widget : widgets) {
    if (qobject_cast<QLabel*>(widget) && row->count() > 0) row->addStretch();
    row->addWidget(widget);
  }
  return row;
}

}  // namespace

FilterEditor::FilterEditor(dataport::CDataportCtrl& port, std::function<void(const Change&)> edit)
    : QGroupBox("Параметры фильтра"),
      edit_(std::move(edit)),
      name_(Named(new QLineEdit, "name")),
      channel_(Named(new activex::CChanpickCtrl(port), "channel", "Фильтруемый канал")),
      mode_(NewCodeList("mode", {"Диф. 2", "Диф. 1", "Лин.", "Инт. 1", "Инт. 2"}, &Stages::mode)),
      low_pass_(NewSliderRow("low_pass", kLowPassName, &Stages::low_pass_on, &Stages::low_pass_hz)),
      high_pass_(NewSliderRow("high_pass", kHighPassName, &Stages::high_pass_on, &Stages::high_pass_hz)),
      envelope_(NewSliderRow("envelope", kEnvelopeName, &Stages::envelope_on, &Stages::envelope_time_s, 1000)),
      weighting_on_(NewStageSwitch("weighting_on", "Частотная коррекция", &Stages::weighting_on)),
      weighting_kind_(NewCodeList("weighting_kind", WeightingNames(), &Stages::weighting_kind)),
      octave_on_(NewStageSwitch("octave_on", "Долеоктавная фильтрация", &Stages::octave_on)),
      octave_fraction_(NewCodeList("octave_fraction", {"1/1", "1/3"}, &Stages::octave_fraction)),
      octave_centre_(Named(new QComboBox, "octave_centre")) {
  LayOut();
  connect(name_, &QLineEdit::editingFinished, this, [this] {
    if (!name_->isModified()) return;
    name_->setModified(false);
    edit_([this](FilterRecord& record) { platform::WriteField(record.name, name_->text()); });
  });
  connect(channel_, &activex::CChanpickCtrl::ChannelPicked, this, [this](int channel) {
    edit_([&](FilterRecord& record) {
      record.channel = channel;
      record.channel_id = frame::kUnknownChannelId;
    });
  });
  connect(octave_centre_, &QComboBox::activated, this, [this] {
    edit_([this](FilterRecord& record) { record.stages.octave_centre_hz = octave_centre_->currentData().toDouble(); });
  });
}

QCheckBox* FilterEditor::NewStageSwitch(const QString& name, const QString& text, std::uint8_t Stages::*on) {
  return measurements::NewSwitch(
      name, text, {}, [this, on](bool checked) { edit_([&](FilterRecord& record) { record.stages.*on = checked; }); });
}

template <typename Code>
QComboBox* FilterEditor::NewCodeList(const QString& name, const QStringList& items, Code Stages::*code) {
  auto* list = Named(new QComboBox, name);
  list->addItems(items);
  connect(list, &QComboBox::activated, this,
          [this, code](int index) { edit_([&](FilterRecord& record) { record.stages.*code = Code{index}; }); });
  return list;
}

FilterEditor::SliderRow FilterEditor::NewSliderRow(const QString& name, const QString& text, std::uint8_t Stages::*on,
                                                   double Stages::*value, double scale) {
  const SliderRow row{NewStageSwitch(name + "_on", text, on), Named(new activex::CTracklevelCtrl, name + "_slider"),
                      Named(new QLineEdit, name), scale};
  const auto take = [this, value, scale](std::optional<double> shown) {
    edit_([&](FilterRecord& record) { record.stages.*value = shown ? *shown / scale : record.stages.*value; });
  };
  row.slider->SetStep(0.01);
  connect(row.slider, &activex::CTracklevelCtrl::ValueChanged, this, take);
  measurements::OnNumberTyped(row.number, take);
  return row;
}

void FilterEditor::LayOut() {
  constexpr int kNumberWidth = 84;
  constexpr int kSteepestOrder = 12;
  constexpr int kRowSpacing = 3;
  auto* grid = new QGridLayout(this);
  grid->setVerticalSpacing(kRowSpacing);
  grid->addLayout(InOneRow({new QLabel("Название"), name_, new QLabel("Канал"), channel_, new QLabel("Тип"), mode_}), 0,
                  0, 1, 4);
  for (const auto& [row, label] :
       {std::pair(&low_pass_, "F ср., Гц"), {&high_pass_, "F ср., Гц"}, {&envelope_, "Время интегр., мс"}}) {
    const int line = grid->rowCount();
    row->number->setFixedWidth(kNumberWidth);
    grid->addWidget(row->on, line, 0);
    grid->addWidget(new QLabel(label), line, 1, Qt::AlignRight);
    grid->addWidget(row->slider, line, 2);
    grid->addWidget(row->number, line, 3);
  }
  // The sliders must not move under the mouse when a caption grows.
  grid->setColumnMinimumWidth(0, QCheckBox(PassCaption(kLowPassName, kSteepestOrder)).sizeHint().width());
  grid->setColumnStretch(2, 1);
  weighting_kind_->setFixedWidth(kNumberWidth);
  octave_centre_->setFixedWidth(kNumberWidth);
  grid->addLayout(InOneRow({weighting_on_, new QLabel("Характеристика частотной коррекции"), weighting_kind_}),
                  grid->rowCount(), 0, 1, 4);
  grid->addLayout(
      InOneRow({octave_on_, new QLabel("Доля"), octave_fraction_, new QLabel("Ср. геом. частота, Гц"), octave_centre_}),
      grid->rowCount(), 0, 1, 4);
}

void FilterEditor::SliderRow::Show(bool is_on, double value, double lowest, double highest) const {
  on->setChecked(is_on);
  slider->setEnabled(is_on);
  slider->SetMinimum(lowest * scale);
  slider->SetMaximum(highest * scale);
  slider->SetValue(value * scale);
  number->setEnabled(is_on);
  measurements::ShowUnlessTyping(*number, platform::FormatNumber(u"%.2f", value * scale));
}

void FilterEditor::Show(const FilterRecord& record, std::optional<int> source, const Chain& chain) {
  const Stages& stages = record.stages;
  measurements::ShowUnlessTyping(*name_, record.Name());
  channel_->SetChannel(source.value_or(-1));
  mode_->setCurrentIndex(static_cast<int>(stages.mode));

  const auto [lowest_hz, highest_hz] = CutoffsAt(chain.design().rate_hz);
  low_pass_.Show(stages.low_pass_on, stages.low_pass_hz, lowest_hz, highest_hz);
  low_pass_.on->setText(PassCaption(kLowPassName, chain.LowPassOrder()));
  high_pass_.Show(stages.high_pass_on, stages.high_pass_hz, lowest_hz, highest_hz);
  high_pass_.on->setText(PassCaption(kHighPassName, chain.HighPassOrder()));
  envelope_.Show(stages.envelope_on, stages.envelope_time_s, 1 / highest_hz, 1 / lowest_hz);

  weighting_on_->setChecked(stages.weighting_on);
  weighting_kind_->setEnabled(stages.weighting_on);
  weighting_kind_->setCurrentIndex(static_cast<int>(stages.weighting_kind));
  octave_on_->setChecked(stages.octave_on);
  octave_fraction_->setEnabled(stages.octave_on);
  octave_fraction_->setCurrentIndex(static_cast<int>(stages.octave_fraction));
  ShowCentres(stages, chain.design().rate_hz);
}

void FilterEditor::ShowCentres(const Stages& stages, double rate_hz) {
  octave_centre_->setEnabled(stages.octave_on);
  octave_centre_->clear();
  for (const double centre_hz : OctaveCentresAt(rate_hz, stages.octave_fraction)) {
    octave_centre_->addItem(FormatTrimmed(centre_hz), centre_hz);
  }
  octave_centre_->setCurrentIndex(octave_centre_->findData(stages.octave_centre_hz));
}

}  // namespace qelora::filtration
