#include "graphs/xytrace/controls.h"

#include <QBoxLayout>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <utility>

#include "activex/common/number_entry.h"
#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "platform/numbers.h"

namespace qelora::xytrace {
namespace {

using frame::Named;

constexpr int kGap = 4;

template <typename Layout>
Layout* Tight(Layout* layout) {
  layout->setContentsMargins(kGap, kGap, kGap, kGap);
  layout->setSpacing(kGap);
  return layout;
}

QLayout* InLine(std::initializer_list<QWidget*> controls) {
  auto* line = new QHBoxLayout;
  for (QWidget* control : controls) line->addWidget(control);
  return line;
}

}  // namespace

CControlsDlg::CControlsDlg(Settings& settings, dataport::CDataportCtrl& port) : settings_(settings) {
  auto* layout = Tight(new QVBoxLayout(this));
  for (const Axis axis : kAxes) layout->addWidget(NewSourceGroup(axis, port));
  layout->addWidget(NewSettingsGroup());
  layout->addLayout(NewButtons());
  layout->addStretch();
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
}

void CControlsDlg::ShowSettings() {
  for (const Axis axis : kAxes) sources_[axis].instrument->setCurrentIndex(settings_.sources[axis].instrument);
  mode_->setCurrentIndex(settings_.mode);
  speed_->setCurrentIndex(settings_.speed);
  start_colour_->SetColor(settings_.start_colour);
  end_colour_->SetColor(settings_.end_colour);
  unlimited_->setChecked(settings_.unlimited);
  auto_scale_->setChecked(settings_.auto_scale);
  time_->setText(QString::number(settings_.time_s));
  EnableControls();
}

void CControlsDlg::ShowChannels(const frame::ChannelList& channels, const std::array<ChosenChannels, 2>& chosen) {
  constexpr int kNoChannel = -1;
  for (const Axis axis : kAxes) {
    for (const int place : {0, 1}) {
      const int channel = chosen[axis][place].index;
      const bool is_used = place < settings_.sources[axis].Instrument().channel_count;
      graphs::ShowEntries(*sources_[axis].channels[place], channels.Names(), channel);
      sources_[axis].levels[place]->SetChannel(is_used ? channel : kNoChannel);
    }
  }
}

void CControlsDlg::ShowRunning(bool is_running) {
  start_->setEnabled(!is_running);
  stop_->setEnabled(is_running);
  for (const SourceControls& source : sources_) source.instrument->setEnabled(!is_running);
  QPushButton* const next = is_running ? stop_ : start_;
  next->setFocus();
}

void CControlsDlg::ShowReading(Axis axis, float value) {
  sources_[axis].reading->setText(platform::FormatNumber(u"%f", value));
}

void CControlsDlg::ClearReading(Axis axis) {
  sources_[axis].reading->clear();
}

void CControlsDlg::TakeTime() {
  time_delay_.stop();
  const std::optional<double> typed = frame::TypedNumber(*time_);
  if (!typed || *typed < 0) return;
  const auto time_s = static_cast<int>(std::clamp<double>(*typed, 1, kLongestTimeS));
  if (time_s != *typed) time_->setText(QString::number(time_s));
  if (std::exchange(settings_.time_s, time_s) != time_s) emit LookChanged();
}

QWidget* CControlsDlg::NewSourceGroup(Axis axis, dataport::CDataportCtrl& port) {
  constexpr int kListCharacters = 12;
  const QString name = axis == kX ? "x" : "y";
  QStringList instruments;
  for (const SourceInstrument& instrument : kInstruments) instruments << instrument.name;
  SourceControls& controls = sources_[axis];
  controls.instrument = NewChoice(name + "_instrument", instruments, settings_.sources[axis].instrument, [this, axis] {
    EnableControls();
    emit InstrumentChanged(axis);
  });
  controls.reading = Named(new QLineEdit, name + "_reading");
  controls.reading->setReadOnly(true);

  auto* group = new QGroupBox(axis == kX ? "Прибор 1 (Х)" : "Прибор 2 (Y)");
  auto* grid = Tight(new QGridLayout(group));
  grid->addWidget(controls.instrument, 0, 0, 1, 2);
  grid->addWidget(controls.reading, 0, 2);
  for (const int place : {0, 1}) {
    const QString number = QString::number(place + 1);
    QComboBox* const list = controls.channels[place] = Named(new QComboBox, name + number);
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    list->setMinimumContentsLength(kListCharacters);
    connect(list, &QComboBox::activated, this,
            [this, axis, place](int channel) { emit ChannelPicked(axis, place, channel); });
    controls.levels[place] = new graphs::ChannelLevel(port, name + number + "_level", {});
    grid->addWidget(new QLabel("Канал " + number), place + 1, 0);
    grid->addWidget(list, place + 1, 1);
    grid->addWidget(controls.levels[place], place + 1, 2);
  }
  return group;
}

QWidget* CControlsDlg::NewSettingsGroup() {
  constexpr std::chrono::seconds kTimeDelay{1};
  mode_ = NewChoice("mode", {"XYT", "XT", "YT", "XY"}, settings_.mode, [this] { emit LookChanged(); });
  speed_ = NewChoice("speed", {"Быстро (0.1с)", "Медленно (1с)"}, settings_.speed, [this] { emit SpeedChanged(); });
  start_colour_ = NewColour("start_colour", settings_.start_colour);
  end_colour_ = NewColour("end_colour", settings_.end_colour);
  unlimited_ = NewSwitch("unlimited", "Неогр. время измерений", settings_.unlimited);
  auto_scale_ = NewSwitch("auto_scale", "Автомасштаб", settings_.auto_scale);
  time_ = Named(new QLineEdit, "time");
  activex::RestrictToNumber(time_, activex::Sign::kPositive);
  time_delay_.setSingleShot(true);
  time_delay_.setInterval(kTimeDelay);
  time_delay_.callOnTimeout(this, &CControlsDlg::TakeTime);
  connect(time_, &QLineEdit::textEdited, &time_delay_, qOverload<>(&QTimer::start));
  connect(time_, &QLineEdit::editingFinished, this, &CControlsDlg::TakeTime);

  auto* group = new QGroupBox("Настройки");
  auto* form = Tight(new QFormLayout(group));
  form->addRow("Режим отображения", mode_);
  form->addRow("Скорость измерений", speed_);
  form->addRow("Цвет графика", InLine({new QLabel("Начало"), start_colour_, new QLabel("Конец"), end_colour_}));
  form->addRow("Время", InLine({time_, new QLabel("с")}));
  form->addRow(InLine({unlimited_, auto_scale_}));
  return group;
}

QLayout* CControlsDlg::NewButtons() {
  auto* grid = new QGridLayout;
  const auto add = [&](const char* name, const char* text, void (CControlsDlg::*pressed)()) {
    auto* button = Named(new QPushButton(text), name);
    connect(button, &QPushButton::clicked, this, pressed);
    grid->addWidget(button, grid->count() / 2, grid->count() % 2);
    return button;
  };
  start_ = add("start", "Старт", &CControlsDlg::StartPressed);
  frame::EntryGuard::Hold(*start_);
  stop_ = add("stop", "Стоп", &CControlsDlg::StopPressed);
  add("save", "Запись Результатов", &CControlsDlg::SavePressed);
  add("exit", "Выход", &CControlsDlg::ExitPressed);
  return grid;
}

QComboBox* CControlsDlg::NewChoice(const QString& name, const QStringList& entries, int& field,
                                   std::function<void()> changed) {
  auto* list = Named(new QComboBox, name);
  list->addItems(entries);
  connect(list, &QComboBox::activated, this, [&field, changed = std::move(changed)](int choice) {
    if (std::exchange(field, choice) != choice) changed();
  });
  return list;
}

QCheckBox* CControlsDlg::NewSwitch(const QString& name, const QString& text, int& field) {
  auto* box = Named(new QCheckBox(text), name);
  connect(box, &QCheckBox::clicked, this, [this, &field](bool is_on) {
    field = is_on;
    EnableControls();
    emit LookChanged();
  });
  return box;
}

activex::ColorButton* CControlsDlg::NewColour(const QString& name, std::uint32_t& field) {
  auto* button = Named(new activex::ColorButton, name);
  button->setFixedWidth(2 * button->sizeHint().height());
  connect(button, &activex::ColorButton::ColorChosen, this, [this, &field](activex::OleColor colour) {
    field = colour;
    emit LookChanged();
  });
  return button;
}

void CControlsDlg::EnableControls() {
  time_->setEnabled(!settings_.unlimited);
  for (const Axis axis : kAxes) {
    sources_[axis].channels[1]->setEnabled(settings_.sources[axis].Instrument().channel_count > 1);
  }
}

}  // namespace qelora::xytrace
