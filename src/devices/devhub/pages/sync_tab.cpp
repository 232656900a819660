#include "devices/devhub/pages/sync_tab.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QDateTime>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>

#include "devices/devhub/dialog_parts.h"
#include "devices/devhub/views/pictures.h"
#include "frame/controls.h"

namespace qelora::devhub {
namespace {

using frame::Named;

constexpr std::chrono::seconds kStatusPeriod{1};
constexpr int kPulseLampSide = 16;

QWidget* WithRow(QWidget* holder, std::initializer_list<QWidget*> controls) {
  auto* row = new QHBoxLayout(holder);
  for (QWidget* control : controls) row->addWidget(control);
  return holder;
}

std::uint8_t ByteIn(const QLineEdit* box) {
  return static_cast<std::uint8_t>(frame::TypedNumber(*box).value_or(0));
}

}  // namespace

CSyncTab::Abilities::Abilities(const converter::device& module)
    : port(module.has_sync()),
      gps(module.read_status().value_or(converter::device::Status()).has_gps),
      ptp(module.read_ptp()) {}

CSyncTab::CSyncTab(converter::device& module, const Abilities& abilities)
    : CTab("Синхронизация"), module_(module), abilities_(abilities) {
  const bool has_clock = abilities.gps || abilities.ptp;
  auto* layout = new QVBoxLayout(this);
  if (has_clock) layout->addWidget(Named(NewClockRow(), "clock"));
  if (abilities.port) layout->addWidget(Named(NewPortGroup(), "port"));
  if (abilities.gps) layout->addWidget(Named(NewGpsGroup(), "gps"));
  if (abilities.ptp) layout->addWidget(Named(NewPtpGroup(*abilities.ptp), "ptp"));
  layout->addStretch();
  if (!has_clock) return;
  ShowStatus();
  status_timer_.callOnTimeout(this, &CSyncTab::ShowStatus);
  status_timer_.start(kStatusPeriod);
}

CSyncTab::Roles CSyncTab::NewRoles(const QString& name, bool master, bool slave) {
  const Roles roles{Named(new QCheckBox("Ведущий"), name + " master", "Разрешить устройству быть ведущим"),
                    Named(new QCheckBox("Ведомый"), name + " slave", "Разрешить устройству быть ведомым")};
  roles.master->setChecked(master);
  roles.slave->setChecked(slave);
  return roles;
}

QWidget* CSyncTab::NewClockRow() {
  time_ = ReadOnlyBox("time");
  synchronised_ = Named(new QCheckBox("Синхронизировано"), "synchronised");
  synchronised_->setEnabled(false);
  QWidget* const row = WithRow(new QWidget, {new QLabel("Время устройства:"), time_, synchronised_});
  row->layout()->setContentsMargins({});
  return row;
}

QWidget* CSyncTab::NewPortGroup() {
  shown_sync_ = module_.sync_state();
  port_ = NewRoles("port", shown_sync_.master, shown_sync_.slave);
  for (const auto& [box, other] : {std::pair(port_.master, port_.slave), std::pair(port_.slave, port_.master)}) {
    connect(box, &QCheckBox::clicked, other, [other = other] { other->setChecked(false); });
  }
  return WithRow(new QGroupBox("Синхронизация по цифровому порту"), {port_.master, port_.slave});
}

QWidget* CSyncTab::NewGpsGroup() {
  satellites_ = ReadOnlyBox("satellites");
  pulse_lamp_ = Named(new QLabel, "pps", "Зеленый - PPS есть\nСерый - PPS отсутствует");
  return WithRow(new QGroupBox("GPS"),
                 {new QLabel("Количество спутников:"), satellites_, new QLabel("Наличие сигнала PPS:"), pulse_lamp_});
}

QWidget* CSyncTab::NewPtpGroup(const qxadc::PtpSettings& settings) {
  // A module with a receiver takes its time from that.
  ptp_ = NewRoles("ptp", settings.master_enabled, settings.slave_enabled && !abilities_.gps);
  ptp_.slave->setEnabled(!abilities_.gps);
  domain_ = CountBox("domain", settings.domain);
  priority1_ = CountBox("priority 1", settings.priority1);
  priority2_ = CountBox("priority 2", settings.priority2);
  domain_->setToolTip("Номер виртуальной подсети");
  priority1_->setToolTip("Приоритет ведущего устройства");
  priority2_->setToolTip("Применяется в случае совпадения абсолютных приоритетов");
  for (const auto& [box, stored] : {std::pair(priority1_, settings.priority1), {priority2_, settings.priority2}}) {
    box->setEnabled(ptp_.master->isChecked());
    connect(ptp_.master, &QCheckBox::toggled, box, [box = box, stored = int{stored}](bool on) {
      box->setEnabled(on);
      // Else OK would refuse what can no longer be edited.
      if (!on && CheckNumber(box, UINT8_MAX)) box->setText(QString::number(stored));
    });
  }

  auto* group = new QGroupBox("PTP");
  auto* grid = new QGridLayout(group);
  const std::initializer_list<QWidget*> columns[] = {{ptp_.master, new QLabel("Абсолютный приоритет *:"), priority1_,
                                                      new QLabel("Относительный приоритет *:"), priority2_},
                                                     {ptp_.slave, new QLabel("Домен:"), domain_}};
  for (int column = 0; column < std::ssize(columns); ++column) {
    for (int row = 0; QWidget * control : columns[column]) grid->addWidget(control, row++, column);
    grid->setColumnStretch(column, 1);
  }
  grid->addWidget(new QLabel("* ПРИМ. Меньшее значение - больший приоритет"), grid->rowCount(), 0, 1, 2);
  return group;
}

void CSyncTab::ShowStatus() {
  const converter::device::Status status = module_.read_status().value_or(converter::device::Status());
  time_->setText(status.time_s == 0 ? QString()
                                    : QDateTime::fromSecsSinceEpoch(status.time_s).toString("yyyy-MMM-dd HH:mm:ss"));
  synchronised_->setChecked(status.synchronised);
  if (!abilities_.gps) return;
  satellites_->setText(QString::number(status.satellites));
  const bool has_pulses = status.has_gps && last_pulses_.value_or(status.pulses) != status.pulses;
  last_pulses_ = status.pulses;
  pulse_lamp_->setPixmap(Picture(has_pulses ? "lamp_on" : "lamp_off").pixmap(kPulseLampSide));
  pulse_lamp_->setAccessibleName(has_pulses ? "PPS есть" : "PPS отсутствует");
}

std::optional<CTab::Objection> CSyncTab::Check() const {
  if (!abilities_.ptp) return std::nullopt;
  for (QLineEdit* box : {priority1_, priority2_, domain_}) {
    if (const auto objection = CheckNumber(box, UINT8_MAX)) return objection;
  }
  return std::nullopt;
}

QString CSyncTab::Apply() {
  // Even the same settings would restart the modules.
  const converter::device::Sync sync =
      abilities_.port ? converter::device::Sync{port_.master->isChecked(), port_.slave->isChecked()} : shown_sync_;
  if (sync != shown_sync_ && !module_.set_sync(sync)) {
    return "Не удалось записать в устройство параметры синхронизации по цифровому порту.";
  }
  if (abilities_.ptp && !module_.save_ptp({ptp_.master->isChecked(), ptp_.slave->isChecked(), ByteIn(domain_),
                                           ByteIn(priority1_), ByteIn(priority2_)})) {
    return "Не удалось записать в устройство параметры PTP.";
  }
  return {};
}

}  // namespace qelora::devhub
