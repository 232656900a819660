#include "devices/devhub/pages/channel_tab.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QToolButton>
#include <functional>

#include "activex/levelbar/levelbar_ctrl.h"
#include "devices/devhub/converter/clipboard_item.h"
#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/model/number_text.h"
#include "devices/devhub/model/quantities.h"
#include "frame/controls.h"
#include "frame/message_box.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devhub {
namespace {

using converter::channel;

constexpr std::chrono::milliseconds kLevelPeriod{500};

std::optional<channel::clipboard> ChannelOnClipboard() {
  const QMimeData* const data = QApplication::clipboard()->mimeData();
  auto record = data ? converter::DecodeClipboardItem(data->data(converter::kChannelMimeType)) : std::nullopt;
  if (record) record->description.afch = QString::fromUtf8(data->data(converter::kCorrectionMimeType));
  return record;
}

/// Only a choice from its list counts as one: typing an entry's text does not.
QComboBox* NewEditableList(const QString& name) {
  auto* box = frame::Named(new QComboBox, name);
  box->setEditable(true);
  box->setInsertPolicy(QComboBox::NoInsert);
  box->setCompleter(nullptr);
  box->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  QObject::disconnect(box->lineEdit(), &QLineEdit::editingFinished, box, nullptr);
  return box;
}

}  // namespace

bool IsChannelOnClipboard() {
  return ChannelOnClipboard().has_value();
}

CChannelTab::CChannelTab(channel& input)
    : CTab("Измерительный канал"),
      channel_(input),
      description_(input.description()),
      name_(NewEditableList("name")),
      unit_(NewEditableList("unit")),
      on_(frame::Named(new QCheckBox("Включено"), "on")),
      differential_(frame::Named(new QCheckBox("Дифференциальный"), "differential")),
      sense_(NewNumberBox("sense", &channel::set_sense, [](float sense) { return sense != 0; })),
      reference_(NewNumberBox("reference", &channel::set_reference, [](float level) { return level >= 0; })),
      shift_(NewNumberBox("shift", &channel::set_shift)),
      amplify_(NewNumberBox("amplify", &channel::set_amplify)),
      correction_(frame::Named(new QLineEdit, "correction")),
      level_(frame::Named(new activex::CLevelbarCtrl, "level")),
      range_(frame::Named(new QLabel, "range")),
      icp_(frame::Named(new QCheckBox("Использовать ICP"), "icp")) {
  LayOut();
  // Such a module describes its sensor itself.
  setEnabled(!input.on_type12());
  if (isEnabled()) sensors_ = formats::ReadSensors(pathctl::ConfigPath(formats::kSensorsConfigName)).sensors;
  for (const formats::SensorRecord& sensor : sensors_) name_->addItem(sensor.name);
  unit_->addItems(UnitNames());
  Fill();

  connect(name_, &QComboBox::activated, this, &CChannelTab::TakeSensor);
  connect(unit_, &QComboBox::activated, this, &CChannelTab::TakeUnit);
  connect(name_->lineEdit(), &QLineEdit::textEdited, this, [this](const QString& text) { channel_.set_name(text); });
  connect(unit_->lineEdit(), &QLineEdit::textEdited, this, [this](const QString& text) {
    channel_.set_units(text);
    ShowLevel();
  });
  connect(correction_, &QLineEdit::textEdited, this, [this](const QString& text) { channel_.set_afch(text); });
  ConnectSwitches();
  // No box has the focus at first, so that the keys for copying and pasting mean the whole channel.
  level_->setFocusPolicy(Qt::ClickFocus);
  setFocusProxy(level_);
  level_timer_.callOnTimeout(this, &CChannelTab::ShowLevel);
  level_timer_.callOnTimeout(this, &CChannelTab::ShowSwitches);
  level_timer_.start(kLevelPeriod);
}

QLineEdit* CChannelTab::NewNumberBox(const QString& name, Setter set, Condition condition) {
  auto* box = frame::Named(new QLineEdit, name);
  SetFit(*box, [condition](const QString& text) {
    const std::optional<float> number = ParseFloat(text);
    return number && condition(*number);
  });
  connect(box, &QLineEdit::textEdited, this, [this, box, set](const QString& text) {
    if (box->hasAcceptableInput()) std::invoke(set, channel_, *ParseFloat(text));
    ShowLevel();
  });
  return box;
}

QLayout* CChannelTab::NewGainButtons() {
  auto* row = new QHBoxLayout;
  row->setSpacing(0);
  for (const bool up : {false, true}) {
    auto* button = frame::Named(new QToolButton, up ? "gain up" : "gain down");
    button->setArrowType(up ? Qt::RightArrow : Qt::LeftArrow);
    button->setEnabled(channel_.can_step_gain());
    connect(button, &QToolButton::clicked, this, [this, up] { channel_.step_gain(up ? +1 : -1); });
    row->addWidget(button);
  }
  return row;
}

void CChannelTab::LayOut() {
  auto* state = new QHBoxLayout;
  state->addWidget(on_);
  state->addWidget(differential_);
  auto* rule = new QFrame;
  rule->setFrameStyle(QFrame::HLine | QFrame::Sunken);
  auto* meter = new QGridLayout;
  meter->addWidget(level_, 0, 0);
  meter->addLayout(NewGainButtons(), 0, 1);
  meter->addWidget(range_, 1, 0, Qt::AlignHCenter);
  meter->setColumnStretch(0, 1);

  auto* form = new QFormLayout(this);
  form->addRow(kNameCaption, name_);
  form->addRow(kUnitCaption, unit_);
  form->addRow("Состояние:", state);
  form->addRow(kSenseCaption, sense_);
  form->addRow(kReferenceCaption, reference_);
  form->addRow(kShiftCaption, shift_);
  form->addRow(kAmplifyCaption, amplify_);
  form->addRow(QString(kCorrectionCaption) + ':', correction_);
  form->addRow(rule);
  form->addRow(new QLabel("Интегральный уровень сигнала:"));
  form->addRow(meter);
  form->addRow(icp_);
  differential_->setVisible(channel_.owner()->has_differential());
  icp_->setVisible(channel_.owner()->has_icp());
}

void CChannelTab::ConnectSwitches() {
  const auto connect_switch = [this](QCheckBox* box, const std::function<bool(bool)>& set) {
    connect(box, &QCheckBox::clicked, this, [=, this](bool on) {
      if (!set(on)) box->setChecked(!on);
      ShowSwitches();
    });
  };
  connect_switch(on_, [this](bool on) { return channel_.set_enabled(on); });
  connect_switch(differential_, [this](bool on) { return channel_.set_differential(on); });
  connect_switch(icp_, [this](bool on) { return channel_.set_icp(on); });
}

void CChannelTab::TakeSensor(int index) {
  const formats::SensorRecord& sensor = sensors_.at(index);
  const float sense = sensor.sense != 0 ? sensor.sense : channel_.sense();
  channel_.set_description(
      {sensor.name, sensor.unit, sense, sensor.reference, sensor.shift, sensor.amplify, sensor.afch});
  if (channel_.set_icp(sensor.preamplifier)) icp_->setChecked(sensor.preamplifier != 0);
  Fill();
  if (sensor.sense == 0) AskForSense();
}

void CChannelTab::TakeUnit(int index) {
  channel_.set_units(kUnits[index].name);
  if (kUnits[index].reference != 0) {
    channel_.set_reference(kUnits[index].reference);
    reference_->setText(GeneralText(channel_.reference()));
  }
  ShowLevel();
}

void CChannelTab::AskForSense() {
  sense_->clear();
  sense_->setModified(true);
}

void CChannelTab::Fill() {
  for (const auto& [list, text] : {std::pair(name_, channel_.name()), std::pair(unit_, channel_.units())}) {
    list->setCurrentIndex(list->findText(text));
    list->setEditText(text);
  }
  sense_->setText(GeneralText(channel_.sense()));
  reference_->setText(GeneralText(channel_.reference()));
  shift_->setText(GeneralText(channel_.shift()));
  amplify_->setText(GeneralText(channel_.amplify()));
  correction_->setText(channel_.afch());
  ShowSwitches();
  ShowLevel();
}

void CChannelTab::ShowSwitches() {
  if (!channel_.owner()->place()) {  // It will have them as they are shown when it is back.
    for (QCheckBox* box : {on_, differential_, icp_}) box->setEnabled(false);
    return;
  }
  on_->setChecked(channel_.enabled());
  on_->setEnabled(channel_.can_toggle());
  differential_->setChecked(channel_.differential());
  differential_->setEnabled(channel_.enabled());
  icp_->setChecked(channel_.icp() != 0);
  icp_->setEnabled(channel_.enabled());
}

void CChannelTab::ShowLevel() {
  level_->SetLevel(channel_.level());
  range_->setText(QString("Диапазон: %1 %2").arg(GeneralText(channel_.max_level()), channel_.units()));
}

void CChannelTab::CopyChannelToClipboard() {
  for (const QLineEdit* box : {reference_, shift_, amplify_}) {
    if (!box->isModified() || box->hasAcceptableInput()) continue;
    // The channel already has the number that the text began with.
    return frame::NewMessageBox(QMessageBox::Warning, this, "Недопустимое значение: " + box->text())->open();
  }
  channel::clipboard record = channel_.copy();
  if (!sense_->hasAcceptableInput()) record.description.sense = 0;
  auto* data = new QMimeData;
  data->setData(converter::kChannelMimeType, converter::EncodeClipboardItem(record));
  data->setData(converter::kCorrectionMimeType, record.description.afch.toUtf8());
  QApplication::clipboard()->setMimeData(data);
}

void CChannelTab::PasteChannelFromClipboard() {
  std::optional<channel::clipboard> record = ChannelOnClipboard();
  if (!record) return;
  if (!channel_.can_toggle()) record->enabled = channel_.enabled();
  const bool has_sense = record->description.sense != 0;
  if (!has_sense) record->description.sense = channel_.sense();
  channel_.paste(*record);
  on_->setChecked(record->enabled);
  differential_->setChecked(record->differential);
  icp_->setChecked(record->icp != 0);
  Fill();
  if (!has_sense) AskForSense();
}

}  // namespace qelora::devhub
