#include "analysis/eventtrigger/parameters_dialog.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <utility>

#include "activex/chanpick/chanpick_ctrl.h"
#include "activex/common/number_entry.h"
#include "activex/tracklevel/tracklevel_ctrl.h"
#include "analysis/common/parameter_controls.h"
#include "analysis/eventtrigger/chart_stack.h"
#include "frame/controls.h"
#include "frame/dialog_buttons.h"
#include "frame/open_path.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"

namespace qelora::eventtrigger {
namespace {

using frame::Named;
using platform::FormatNumber;

constexpr int kMiddlePicker = 1;

/// How far back the charts reach.
QString IntervalText(const Settings& settings) {
  const double seconds = settings.history / double{settings.rate_hz};
  if (!settings.monitoring) return FormatNumber(u"%.2f сек", seconds);
  const double hours = seconds * settings.compression / 3600;
  return hours > 24 ? FormatNumber(u"%.2f суток", hours / 24) : FormatNumber(u"%.2f часов", hours);
}

void AddFolderRow(QFormLayout& form, const QString& caption, const char* folder_name) {
  const QString folder = pathctl::CPathctlCtrl::Pathctl(folder_name);
  auto* path = Named(new QLineEdit(folder), folder_name, folder);
  path->setReadOnly(true);
  path->setFrame(false);
  auto* open = Named(new QPushButton("Перейти в папку"), QString("open_") + folder_name, caption);
  QObject::connect(open, &QPushButton::clicked, [=] { frame::OpenPath(open->window(), folder); });
  auto* row = new QHBoxLayout;
  row->addWidget(path, 1);
  row->addWidget(open);
  form.addRow(caption, row);
}

}  // namespace

/// Takes no negative number, and hands over what was typed when it is left or Enter is pressed.
class Param::NumberEdit : public QLineEdit {
 public:
  explicit NumberEdit(Setter set) : set_(std::move(set)) {
    activex::RestrictToNumber(this, activex::Sign::kPositive);
    setFixedWidth(fontMetrics().horizontalAdvance("  4.000e-005  "));
    connect(this, &QLineEdit::editingFinished, this, &NumberEdit::Commit);
  }

  /// Four digits, or all of the whole part, which would else get an exponent.
  void Show(double value) {
    shown_ = value;
    setText(FormatNumber(value < 9999.5 ? u"%.4g" : u"%.0f", value));
  }

  void Commit() {
    if (isModified()) set_(static_cast<float>(frame::TypedNumber(*this).value_or(shown_)));
  }

 private:
  const Setter set_;
  double shown_ = 0;
};

void Param::SlidingNumber::Show(double value, double lowest, double highest, double step) const {
  edit->Show(value);
  slider->SetMinimum(lowest);
  slider->SetMaximum(highest);
  slider->SetStep(step);
  slider->SetValue(value);
}

Param::Param(const Settings& settings, frame::ChannelList channels, frame::ChosenChannels chosen,
             dataport::CDataportCtrl& port, QWidget* parent)
    : QDialog(parent), settings_(settings), port_(port), channels_(std::move(channels)), chosen_(std::move(chosen)) {
  setWindowTitle(" Настройка параметров");
  auto* column = new QVBoxLayout(this);
  for (QWidget* group : {NewSignalGroup(), NewBandGroup(), NewDetectorGroup(), NewOutputGroup()}) {
    column->addWidget(group);
  }
  column->addWidget(frame::NewDialogButtons(*this));
  connect(&port, &dataport::CDataportCtrl::Modify, this, &Param::Refresh);
  Refresh();
}

void Param::accept() {
  for (NumberEdit* edit : edits_) edit->Commit();
  QDialog::accept();
}

void Param::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) QDialog::keyPressEvent(event);
}

QWidget* Param::NewSignalGroup() {
  auto* group = new QGroupBox("Исходный сигнал");
  auto* grid = new QGridLayout(group);
  auto* scalar = Named(new QRadioButton("Скалярный"), "scalar", "Один канал");
  auto* vector = Named(new QRadioButton("Векторный 3D"), "vector", "Три канала с одной частотой дискретизации");
  grid->addWidget(scalar, 0, 0);
  grid->addWidget(vector, 0, 1);
  (settings_.IsVector() ? vector : scalar)->setChecked(true);
  connect(vector, &QRadioButton::toggled, this, &Param::ChooseVector);

  for (int i = 0; i < kVectorComponents; ++i) {
    grid->addWidget(picker_captions_[i] = new QLabel, 1, i);
    grid->addWidget(pickers_[i] = Named(new activex::CChanpickCtrl(port_), QString("channel_") + "xyz"[i]), 2, i);
    grid->setColumnStretch(i, 1);
    connect(pickers_[i], &activex::CChanpickCtrl::ChannelPicked, this, [this, i](int index) { PickChannel(i, index); });
  }

  QWidget* monitoring = NewSwitch("monitoring", "Режим мониторинга", settings_.monitoring);
  monitoring->setToolTip("Показывать минимумы и максимумы за долгое время");
  compression_ = NewEdit("compression", "Число отсчетов в одной точке графика", [this](float samples) {
    settings_.compression = CConfineParamEventtrigger(settings_.rate_hz).ClampCompression(samples);
  });
  grid->addWidget(new QLabel("Частота дискретизации"), 3, 0);
  grid->addWidget(rate_ = Named(new QLabel, "rate"), 3, 1);
  grid->addWidget(new QLabel("Интервал"), 4, 0);
  grid->addWidget(interval_ = Named(new QLabel, "interval", "Длительность осциллограмм"), 4, 1);
  grid->addWidget(monitoring, 5, 0);
  grid->addWidget(new QLabel("Коэфф. сжатия"), 5, 1, Qt::AlignRight);
  grid->addWidget(compression_, 5, 2);
  return group;
}

QWidget* Param::NewBandGroup() {
  auto* group = new QGroupBox("Полосовая фильтрация исходного сигнала");
  auto* form = new QFormLayout(group);
  low_edge_ = AddSlidingNumber(*form, "low_edge", "Частота среза ФВЧ или 0",
                               [this](float hz) { SetEdge(EditedEdge::kLow, hz); });
  high_edge_ = AddSlidingNumber(*form, "high_edge", "Частота среза ФНЧ или 0",
                                [this](float hz) { SetEdge(EditedEdge::kHigh, hz); });
  low_edge_.caption->setText("ФВЧ Fср, Гц");
  high_edge_.caption->setText("ФНЧ Fср, Гц");
  return group;
}

QWidget* Param::NewDetectorGroup() {
  auto* group = new QGroupBox("Параметры детектора STA/ LTA");
  auto* form = new QFormLayout(group);
  short_window_ = AddSlidingNumber(*form, "short_window", "Длительность короткого окна",
                                   [this](float seconds) { settings_.windows.short_s = seconds; });
  long_window_ = AddSlidingNumber(*form, "long_window", "Длительность длинного окна",
                                  [this](float seconds) { settings_.windows.long_s = seconds; });
  threshold_ = NewEdit("threshold", "Порог детектирования (от 1.5 до 60.0)",
                       [this](float threshold) { settings_.threshold = threshold; });
  form->addRow("Порог детектирования", threshold_);
  return group;
}

QWidget* Param::NewOutputGroup() {
  auto* group = new QGroupBox("Работа программы");
  auto* form = new QFormLayout(group);
  form->addRow(NewSwitch("publish", "Создавать виртуальный канал eventtrigger", settings_.publishes));
  form->addRow(NewSwitch("save_events", "Событие в dtu-файл", settings_.saves_events));
  AddFolderRow(*form, "Папка dtu-файлов", pathctl::kDirResult);
  form->addRow(NewSwitch("keep_log", "Вести log-файл", settings_.keeps_log));
  AddFolderRow(*form, "Папка log-файлов", pathctl::kDirConfig);
  return group;
}

QWidget* Param::NewSwitch(const char* name, const QString& text, std::uint8_t& is_on) {
  auto* box = Named(new QCheckBox(text), name);
  box->setChecked(is_on);
  connect(box, &QCheckBox::toggled, this, [this, &is_on](bool on) {
    is_on = on;
    Refresh();
  });
  return box;
}

Param::NumberEdit* Param::NewEdit(const QString& name, const QString& tool_tip, const Setter& set) {
  const auto take = [this, set](float value) {
    set(value);
    Refresh();
  };
  return edits_.emplace_back(Named(new NumberEdit(take), name, tool_tip));
}

Param::SlidingNumber Param::AddSlidingNumber(QFormLayout& form, const QString& name, const QString& tool_tip,
                                             const Setter& set) {
  const SlidingNumber number{Named(new QLabel, name + "_caption"), NewEdit(name, tool_tip, set),
                             Named(new activex::CTracklevelCtrl, name + "_slider")};
  number.slider->SetTickCount(0);
  connect(number.slider, &activex::CTracklevelCtrl::ValueChanged, this, [this, set](double value) {
    set(static_cast<float>(value));
    Refresh();
  });
  auto* row = new QHBoxLayout;
  row->addWidget(number.edit);
  row->addWidget(number.slider, 1);
  form.addRow(number.caption, row);
  return number;
}

void Param::ChooseVector(bool is_vector) {
  settings_.components = is_vector ? kVectorComponents : 1;
  for (int c = 1; c < settings_.components; ++c) settings_.ChooseChannel(c, settings_.channels[0]);
  Refresh();
}

void Param::PickChannel(int picker, int index) {
  Refresh();  // The index counts in the present list.
  const frame::ChannelInfo& channel = channels_[index];
  if (IsUsable(channel) && (!settings_.IsVector() || channel.rate_hz == settings_.rate_hz)) {
    settings_.ChooseChannel(settings_.IsVector() ? picker : 0, index);
  }
  Refresh();
}

void Param::SetEdge(EditedEdge edge, float hz) {
  Band wanted = settings_.band;
  (edge == EditedEdge::kLow ? wanted.low_hz : wanted.high_hz) = hz;
  settings_.band = CConfineParamEventtrigger(settings_.rate_hz).ClampBand(wanted, edge);
}

void Param::Refresh() {
  chosen_.Take(settings_, channels_, frame::SettingsSource::kProgram);
  channels_ = frame::ChannelList::Read(port_);
  chosen_.KeepIn(channels_);
  chosen_.Place(settings_, channels_);
  Validate(settings_, channels_);
  ShowSignal();

  const CConfineParamEventtrigger limits(settings_.rate_hz);
  const Band band = settings_.band;
  low_edge_.Show(band.low_hz, limits.LowestEdgeHz(), band.high_hz, limits.LowestEdgeHz());
  high_edge_.Show(band.high_hz, band.low_hz, settings_.rate_hz / 2, limits.LowestEdgeHz());

  const Windows shortest = limits.ShortestWindows();
  const Windows longest = limits.LongestWindows();
  const auto show_window = [&](const SlidingNumber& number, const QString& caption, float Windows::*window) {
    number.Show(settings_.windows.*window, shortest.*window, longest.*window, shortest.short_s);
    number.caption->setText(caption +
                            platform::FormatNumbers(u"  (от %.4f до %.4f)", {shortest.*window, longest.*window}));
  };
  show_window(short_window_, "Окно STA, сек", &Windows::short_s);
  show_window(long_window_, "Окно LTA, сек", &Windows::long_s);
  threshold_->Show(settings_.threshold);
}

void Param::ShowSignal() {
  const bool is_vector = settings_.IsVector();
  for (int i = 0; i < kVectorComponents; ++i) {
    pickers_[i]->setVisible(is_vector || i == kMiddlePicker);
    pickers_[i]->SetChannel(settings_.channels[is_vector ? i : 0]);
    pickers_[i]->SetHint(is_vector ? QString("Выбор компоненты %1 сигнала").arg("XYZ"[i]) : "Выбор сигнала");
    picker_captions_[i]->setVisible(is_vector || i == kMiddlePicker);
    picker_captions_[i]->setText(ComponentName(settings_, i));
  }
  rate_->setText(FormatNumber(u"%.2f Гц", settings_.rate_hz));
  interval_->setText(IntervalText(settings_));
  compression_->setText(QString::number(settings_.compression));
  compression_->setEnabled(settings_.monitoring);
}

}  // namespace qelora::eventtrigger
