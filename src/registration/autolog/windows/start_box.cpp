#include "registration/autolog/windows/start_box.h"

#include <QGridLayout>
#include <QRadioButton>

#include "qxadc/device_type.h"
#include "registration/autolog/windows/form_parts.h"

namespace qelora::autolog {

StartBox::StartBox(const RecorderSetup& setup, const RecordingPlan& plan)
    : setup_(setup), level_(new NumberEdit("start_level", [this](double level) {
        const RecorderChannel source = SourceChannel();
        const double shift = source.calibration.shift;
        const double at_input = level + shift;
        if (std::abs(at_input) < source.max_level) return level;
        return std::copysign(0.95 * source.max_level, at_input) - shift;
      })) {
  LayOut();
  HideWhatTheTypeLacks();
  (plan.start_kind == StartKind::kAnalog ? last_channel_ : last_bit_) = plan.start_source;
  by_event_->setChecked(plan.starts_by_event);
  kinds_.button(static_cast<int>(plan.start_kind))->setChecked(true);
  FillList(*edge_, {"0 -> 1", "1 -> 0"}, plan.start_edge);
  date_->setDate(plan.start_time.date());
  time_->setTime(plan.start_time.time());
  ShowKind();
  level_->SetValue(plan.start_level);
  level_->ApplyLimit();

  connect(by_event_, &QCheckBox::toggled, this, &StartBox::EnableControls);
  connect(&kinds_, &QButtonGroup::idClicked, this, &StartBox::ShowKind);
  connect(source_, &QComboBox::currentIndexChanged, this, &StartBox::TakeSource);
}

void StartBox::Store(RecordingPlan& plan) const {
  plan.starts_by_event = by_event_->isChecked();
  plan.start_kind = Kind();
  plan.start_source = std::max(source_->currentIndex(), 0);
  plan.start_edge = edge_->currentIndex();
  plan.start_level = level_->Value();
  plan.start_time = QDateTime(date_->date(), time_->time());
}

void StartBox::LayOut() {
  auto* grid = new QGridLayout(this);
  grid->setContentsMargins({});
  grid->addWidget(by_event_, 0, 0, 1, 3);
  int row = 0;
  for (const char* text : {"Внешний цифровой сигнал", "Внешний аналоговый сигнал", "По таймеру"}) {
    kinds_.addButton(new QRadioButton(text), row);
    grid->addWidget(kinds_.button(row), row + 1, 0, 1, 3);
    ++row;
  }
  const std::vector<QWidgetList> rows = {
      {source_label_, source_}, {edge_label_, edge_}, {level_label_, level_, unit_}, {time_label_, date_, time_}};
  for (const QWidgetList& controls : rows) {
    ++row;
    for (int column = 0; column < controls.size(); ++column) grid->addWidget(controls[column], row, column);
  }
  grid->setColumnStretch(1, 1);
  source_->setObjectName("start_source");
  date_->setDisplayFormat("dd.MM.yyyy");
  date_->setCalendarPopup(true);
  time_->setDisplayFormat("HH:mm:ss");
}

void StartBox::HideWhatTheTypeLacks() {
  using namespace qxadc;
  const int type = setup_.type;
  QWidgetList hidden;
  if (type == kTypeOltra || type == kTypeNerva || type == kTypeKalda || type == kTypeLirra) {
    hidden = {kinds_.button(static_cast<int>(StartKind::kTimer)), time_label_, date_, time_};
  }
  if (type == kTypeNerva) hidden << kinds_.button(static_cast<int>(StartKind::kDigital)) << source_label_ << source_;
  for (QWidget* control : std::as_const(hidden)) control->hide();
}

void StartBox::ShowKind() {
  const QSignalBlocker quiet(source_);
  if (Kind() == StartKind::kAnalog) {
    source_label_->setText("Канал");
    FillList(*source_, setup_.ChannelNames(), last_channel_);
    edge_label_->setText("Выше/ниже уровня");
    FillList(*edge_, {"Выше", "Ниже"}, edge_->currentIndex());
  } else {
    QStringList bits;
    for (int line = 1; line <= setup_.digital_lines; ++line) bits << QString::number(line);
    source_label_->setText("Номер бита");
    FillList(*source_, bits, last_bit_);
    edge_label_->setText("Фронт запуска");
    FillList(*edge_, {"0 -> 1", "1 -> 0"}, edge_->currentIndex());
  }
  TakeSource(source_->currentIndex());
  EnableControls();
}

void StartBox::TakeSource(int index) {
  const bool is_analog = Kind() == StartKind::kAnalog;
  (is_analog ? last_channel_ : last_bit_) = index;
  unit_->setText(is_analog ? SourceChannel().calibration.unit : QString());
}

void StartBox::EnableControls() {
  const auto enable = [this](bool applies, const QWidgetList& controls) {
    for (QWidget* control : controls) control->setEnabled(applies && by_event_->isChecked());
  };
  for (QAbstractButton* kind : kinds_.buttons()) enable(true, {kind});
  enable(Kind() != StartKind::kTimer, {source_label_, source_, edge_label_, edge_});
  enable(Kind() == StartKind::kAnalog, {level_label_, level_, unit_});
  enable(Kind() == StartKind::kTimer, {time_label_, date_, time_});
}

}  // namespace qelora::autolog
