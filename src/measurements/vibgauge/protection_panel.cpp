#include "measurements/vibgauge/protection_panel.h"

#include <QGridLayout>
#include <QLabel>
#include <QPainter>
#include <utility>

#include "activex/common/look.h"
#include "activex/common/repaint.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "measurements/common/controls.h"
#include "platform/saturated.h"

namespace qelora::vibgauge {
namespace {

using measurements::NumberBox;

constexpr int kLampSize = 20;
constexpr int kHoldWidth = 48;

constexpr struct {
  const char* letter;
  const char* name;
  const char* hint;
} kThresholds[kQuantities] = {
    {"A", "acceleration", "Величина порога по виброускорению"},
    {"V", "velocity", "Величина порога по виброскорости"},
    {"S", "displacement", "Величина порога по виброперемещению"},
};

}  // namespace

Lamp::Lamp(const QString& name) {
  setObjectName(name);
  setFixedSize(kLampSize, kLampSize);
}

void Lamp::SetState(Verdict state) {
  activex::SetAndRepaint(*this, state_, state);
  setToolTip(state == Verdict::kResting ? "Контроль ждёт, пока установятся фильтры" : QString());
}

void Lamp::paintEvent(QPaintEvent*) {
  const QColor color = state_ == Verdict::kExceeded  ? activex::kDanger
                       : state_ == Verdict::kBelow   ? activex::kSafe
                       : state_ == Verdict::kResting ? activex::kCaution
                                                     : QColor(Qt::gray);
  QRadialGradient glow(QPointF(width(), height()) / 3, kLampSize / 2);
  glow.setStops({{0, color.lighter()}, {1, color}});
  QPainter painter(this);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(color.darker());
  painter.setBrush(glow);
  painter.drawEllipse(rect().adjusted(1, 1, -1, -1));
}

ProtectionPanel::ProtectionPanel(std::function<void(const Change&)> edit) : edit_(std::move(edit)) {
  auto* column = new QVBoxLayout(this);
  column->setContentsMargins({});
  threshold_group_ = NewThresholdGroup();
  column->addWidget(threshold_group_);
  contact_group_ = NewContactGroup();
  column->addWidget(contact_group_);
}

void ProtectionPanel::ShowSettings(const Settings& settings, const DryContact& contact, bool is_played) {
  const bool watching = settings.threshold_control;
  threshold_group_->setTitle(watching && is_played ? "Пороги защиты не действуют: воспроизводится запись"
                                                   : "Пороги защиты");
  const bool was_watching = std::exchange(watching_, watching);
  control_->setChecked(watching);
  for (int i = 0; i < kQuantities; ++i) {
    thresholds_[i]->SetValue(settings.thresholds[i]);
    thresholds_[i]->setEnabled(!watching);
    if (watching != was_watching) lamps_[i]->SetState(watching ? Verdict::kResting : Verdict::kOff);
  }
  contact_group_->setVisible(watching);
  ShowContact(settings, contact);
}

QGroupBox* ProtectionPanel::NewThresholdGroup() {
  auto* group = frame::Named(new QGroupBox, "thresholds");
  auto* row = new QHBoxLayout(group);
  for (int i = 0; i < kQuantities; ++i) {
    const QString name = kThresholds[i].name;
    thresholds_[i] = new NumberBox(name + "_threshold", kThresholds[i].hint, kThresholdDecimals,
                                   [this, i](double level) { edit_([=](Settings& s) { s.thresholds[i] = level; }); });
    lamps_[i] = new Lamp(name + "_lamp");
    row->addWidget(new QLabel(kThresholds[i].letter));
    row->addWidget(thresholds_[i], 1);
    row->addWidget(lamps_[i]);
  }
  control_ = NewSwitch(&Settings::threshold_control, "threshold_control", "Контроль");
  control_->setToolTip("Вкл/выкл контроля по уровням");
  frame::EntryGuard::Hold(*control_);
  row->addWidget(control_);
  return group;
}

QGroupBox* ProtectionPanel::NewContactGroup() {
  dry_contact_ = NewSwitch(&Settings::dry_contact, "dry_contact", {});
  hold_ = new NumberBox("hold_seconds", {}, 0, [this](double seconds) {
    edit_([=](Settings& s) { s.hold_seconds = platform::Saturated<int>(seconds); });
  });
  hold_->setFixedWidth(kHoldWidth);
  contact_channel_ = NewSwitch(&Settings::contact_channel, "contact_channel", "Виртуальный канал");
  digital_output_ = NewSwitch(&Settings::digital_output, "digital_output", "Цифровой выход");
  module_ = NewList("output_module", &Settings::ChooseOutputModule);
  bit_ = NewList("output_bit", [](Settings& s, int bit) { s.output_bit = bit; });
  for (int bit = 0; bit < kOutputBits; ++bit) bit_->addItem(QString::number(bit + 1));

  auto* first = new QHBoxLayout;
  first->addWidget(dry_contact_);
  first->addWidget(new QLabel("Длительность, с"));
  first->addWidget(hold_);
  first->addStretch();
  first->addWidget(contact_channel_);
  auto* second = new QHBoxLayout;
  second->addWidget(digital_output_);
  second->addWidget(new QLabel("Модуль"));
  second->addWidget(module_, 1);
  second->addWidget(new QLabel("Бит"));
  second->addWidget(bit_);

  auto* group = new QGroupBox("Выход сухого контакта");
  auto* rows = new QVBoxLayout(group);
  rows->addLayout(first);
  rows->addLayout(second);
  return group;
}

QCheckBox* ProtectionPanel::NewSwitch(std::int32_t Settings::*field, const QString& name, const QString& text) {
  return measurements::NewSwitch(name, text, {},
                                 [this, field](bool on) { edit_([=](Settings& s) { s.*field = on; }); });
}

QComboBox* ProtectionPanel::NewList(const QString& name, const std::function<void(Settings&, int)>& choose) {
  auto* list = new QComboBox;
  list->setObjectName(name);
  connect(list, &QComboBox::activated, this,
          [this, choose](int index) { edit_([=](Settings& s) { choose(s, index); }); });
  return list;
}

void ProtectionPanel::ShowContact(const Settings& settings, const DryContact& contact) {
  dry_contact_->setChecked(settings.dry_contact);
  hold_->SetValue(settings.hold_seconds);
  contact_channel_->setChecked(settings.contact_channel);
  digital_output_->setChecked(settings.digital_output && contact.CanDrivePins());
  module_->clear();
  for (const Module& module : contact.modules()) module_->addItem(module.name);
  module_->setCurrentIndex(contact.IndexOf(settings.output_serial).value_or(-1));
  bit_->setCurrentIndex(settings.output_bit);

  hold_->setEnabled(settings.dry_contact);
  contact_channel_->setEnabled(settings.dry_contact);
  digital_output_->setEnabled(settings.dry_contact && contact.CanDrivePins());
  for (QComboBox* list : {module_, bit_}) list->setEnabled(settings.dry_contact && digital_output_->isChecked());
}

}  // namespace qelora::vibgauge
