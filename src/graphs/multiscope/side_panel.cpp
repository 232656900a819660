#include "graphs/multiscope/side_panel.h"

#include <QHBoxLayout>
#include <algorithm>
#include <limits>

#include "frame/controls.h"
#include "frame/spin_box.h"

namespace qelora::multiscope {
namespace {

using frame::Named;

constexpr char kAbsoluteTimeHint[] = "Абсолютное текущее время";

/// The arrows stop at the ends of the visible range; typing does not.
class LevelBox : public frame::SpinBox<QSpinBox> {
 public:
  LevelBox() { setRange(std::numeric_limits<int>::min(), std::numeric_limits<int>::max()); }

 protected:
  StepEnabled stepEnabled() const override {
    return StepEnabled().setFlag(StepUpEnabled, value() < 100).setFlag(StepDownEnabled, value() > -100);
  }
};

QStringList NumbersUpTo(int last) {
  QStringList numbers;
  for (int number = 1; number <= last; ++number) numbers << QString::number(number);
  return numbers;
}

QLabel* NewTimeReadout(const char* name, const QString& text, const QString& hint) {
  auto* readout = Named(new QLabel(text), name, hint);
  readout->setAlignment(Qt::AlignCenter);
  readout->setAutoFillBackground(true);
  readout->setBackgroundRole(QPalette::Base);
  return readout;
}

}  // namespace

SidePanel::SidePanel(dataport::CDataportCtrl& port, const graphs::ScopeControls& common)
    : common_(common),
      count_(Named(new QComboBox, "count", "Количество отображаемых каналов")),
      read_(Named(new QPushButton("Чтение"), "read", "Чтение результатов из файла")),
      combined_(Named(new QCheckBox("Совмещ"), "combined", "Совмещение графиков")),
      relative_time_(NewTimeReadout("relative_time", "0,0", "Время от момента запуска или начала файла")),
      time_(NewTimeReadout("time", "00:00:00.0", kAbsoluteTimeHint)),
      date_(NewTimeReadout("date", "01.01.1970", kAbsoluteTimeHint)),
      offset_(Named(new frame::SpinBox<QSpinBox>, "offset", "Смещение по горизонтали")),
      trigger_on_(Named(new QCheckBox("Синхро"), "trigger_on", "Синхронизация")),
      trigger_window_(Named(new QComboBox, "trigger_window", "Номер окна по которому будет происходить синхронизация")),
      level_(Named(new LevelBox, "level", "Уровень синхронизации")),
      line_type_(Named(new QComboBox, "line_type", "Выбор метода интерполяции")),
      afterglow_(Named(new QCheckBox("Свечение"), "afterglow", "Имитация послесвечения")),
      joint_y_(Named(new QCheckBox("Масштаб Y"), "joint_y", "Совместное масштабирование графиков по вертикальной оси")),
      markers_(Named(new QCheckBox("Точки"), "markers", "Отображение меток данных при большом масштабе")),
      sweep_group_(NewSweepGroup()),
      time_group_(NewTimeGroup(port)),
      trigger_group_(NewTriggerGroup()) {
  for (QWidget* group : {sweep_group_, time_group_, trigger_group_}) group->setParent(this);
  read_->setCheckable(true);
  offset_->setRange(0, 100);
  line_type_->addItems({"Линейная", "Сплайн", "WKS"});
  ConnectControls();
}

void SidePanel::ShowSettings(const Settings& settings, int channel_count) {
  graphs::ShowEntries(*count_, NumbersUpTo(std::min(channel_count, kMostWindows)), settings.window_count - 1);
  combined_->setChecked(settings.combined);
  combined_->setEnabled(settings.window_count > 1 && !read_->isChecked());
  count_->setEnabled(!read_->isChecked());
  read_->setEnabled(!settings.combined);
  for (int window = 0; window < kMostWindows; ++window) {
    levels_[window]->SetChannel(settings.channels[window]);
    levels_[window]->setVisible(window < settings.window_count);
  }

  // Setting a spin box rewrites what is being typed into it.
  if (offset_->value() != settings.offset_percent) offset_->setValue(settings.offset_percent);
  if (level_->value() != settings.level_percent) level_->setValue(settings.level_percent);
  trigger_on_->setChecked(settings.trigger_on);
  graphs::ShowEntries(*trigger_window_, NumbersUpTo(settings.window_count), settings.trigger_window);
  slope_.button(static_cast<int>(settings.slope))->setChecked(true);
  for (QWidget* control : QList<QWidget*>{trigger_window_, level_, slope_.button(0), slope_.button(1)}) {
    control->setEnabled(settings.trigger_on);
  }

  line_type_->setCurrentIndex(settings.line_type - kStraightLines);
  afterglow_->setChecked(settings.luminescence != kNoAfterglow);
  joint_y_->setChecked(settings.joint_y);
  markers_->setChecked(settings.point_markers);
  PlaceGroups();
}

void SidePanel::ShowTime(const TimeTexts& texts) {
  relative_time_->setText(texts.relative);
  time_->setText(texts.time);
  date_->setText(texts.date);
}

void SidePanel::ShowReading(bool reading) {
  read_->setChecked(reading);
  common_.stop->setEnabled(!reading);
  common_.record->setEnabled(!reading);
}

void SidePanel::resizeEvent(QResizeEvent*) {
  PlaceGroups();
}

QWidget* SidePanel::NewSweepGroup() {
  auto* auto_scale = Named(new QPushButton("Автомас."), "auto_scale", "Автомасштабирование осциллограмм");
  connect(auto_scale, &QPushButton::clicked, this, &SidePanel::AutoScaleRequested);
  QList<QWidget*> controls{new QLabel("Интервал, c"), common_.interval, common_.apply};
  controls << new QLabel("Частота") << common_.decade;
  controls << new QLabel("Кол-во кнл") << count_;
  controls << auto_scale << common_.stop << common_.record << read_ << combined_;
  return graphs::NewControlColumn(controls);
}

QWidget* SidePanel::NewTimeGroup(dataport::CDataportCtrl& port) {
  QList<QWidget*> controls{new QLabel("Отн. время"), relative_time_, new QLabel("Абс. время"), time_, date_};
  for (int window = 0; window < kMostWindows; ++window) {
    levels_[window] = new graphs::ChannelLevel(port, QString("level_%1").arg(window), "Интегральный уровень сигнала");
    controls << levels_[window];
  }
  return graphs::NewControlColumn(controls);
}

QWidget* SidePanel::NewTriggerGroup() {
  QList<QWidget*> controls{new QLabel("Обновление"), common_.update};
  controls << new QLabel("Смещ.\"0\",%") << offset_ << trigger_on_;
  controls << new QLabel("окно №") << trigger_window_;
  controls << new QLabel("Уровень,%") << level_;
  controls << new QLabel("Фронт") << NewSlopeButtons();
  controls << new QLabel("Интерполяция") << line_type_;
  controls << afterglow_ << joint_y_ << markers_ << common_.exit;
  return graphs::NewControlColumn(controls);
}

QWidget* SidePanel::NewSlopeButtons() {
  auto* pair = new QWidget;
  auto* row = new QHBoxLayout(pair);
  row->setContentsMargins({});
  row->setSpacing(1);
  const auto add = [&](Slope slope, QPushButton* button) {
    button->setCheckable(true);
    button->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);
    slope_.addButton(button, static_cast<int>(slope));
    row->addWidget(button);
  };
  add(Slope::kRising, Named(new QPushButton("+"), "rising", "Положительный фронт синхронизации"));
  add(Slope::kFalling, Named(new QPushButton("-"), "falling", "Отрицательный фронт синхронизации"));
  return pair;
}

template <typename Control, typename Owner, typename Value, typename Field>
void SidePanel::ConnectField(Control* control, void (Owner::*changed)(Value), Field Settings::*field) {
  connect(control, changed, this,
          [this, field](Value value) { emit Edited([&](Settings& s) { s.*field = static_cast<Field>(value); }); });
}

void SidePanel::ConnectControls() {
  ConnectField(combined_, &QCheckBox::clicked, &Settings::combined);
  ConnectField(offset_, &QSpinBox::valueChanged, &Settings::offset_percent);
  ConnectField(trigger_on_, &QCheckBox::clicked, &Settings::trigger_on);
  ConnectField(trigger_window_, &QComboBox::activated, &Settings::trigger_window);
  ConnectField(level_, &QSpinBox::valueChanged, &Settings::level_percent);
  ConnectField(&slope_, &QButtonGroup::idClicked, &Settings::slope);
  ConnectField(joint_y_, &QCheckBox::clicked, &Settings::joint_y);
  ConnectField(markers_, &QCheckBox::clicked, &Settings::point_markers);
  connect(count_, &QComboBox::activated, this,
          [this](int index) { emit Edited([&](Settings& s) { SetWindowCount(s, index + 1); }); });
  connect(line_type_, &QComboBox::activated, this,
          [this](int index) { emit Edited([&](Settings& s) { s.line_type = kStraightLines + index; }); });
  connect(afterglow_, &QCheckBox::clicked, this,
          [this](bool on) { emit Edited([&](Settings& s) { s.luminescence = on ? kAfterglow : kNoAfterglow; }); });
  connect(read_, &QPushButton::clicked, this, &SidePanel::ReadingSwitched);
}

void SidePanel::PlaceGroups() {
  const auto height_of = [](QWidget* group) { return group->layout()->totalSizeHint().height(); };
  const int column_width = sweep_group_->maximumWidth();
  const bool is_split = height_of(sweep_group_) + height_of(time_group_) + height_of(trigger_group_) >= height();
  int top = 0;
  for (QWidget* group : {sweep_group_, time_group_, trigger_group_}) {
    const bool is_beside = is_split && group == time_group_;
    group->setGeometry(is_beside ? column_width : 0, is_beside ? 0 : top, column_width, height_of(group));
    if (!is_beside) top += group->height();
  }
  setFixedWidth((is_split ? 2 : 1) * column_width);
}

}  // namespace qelora::multiscope
