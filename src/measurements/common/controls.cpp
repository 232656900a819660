#include "measurements/common/controls.h"

#include <QListView>
#include <QRadioButton>
#include <QStandardItemModel>
#include <QTimer>
#include <chrono>
#include <utility>

#include "activex/common/number_entry.h"
#include "frame/controls.h"

namespace qelora::measurements {
namespace {

constexpr std::chrono::milliseconds kLevelPeriod{50};
constexpr int kTightSpacing = 3;

QVBoxLayout* NewColumn(QWidget* owner) {
  auto* column = new QVBoxLayout(owner);
  column->setContentsMargins({});
  column->setSpacing(kTightSpacing);
  return column;
}

QGridLayout* NewReadoutGrid(const std::vector<ReadoutRow>& readouts) {
  auto* grid = new QGridLayout;
  int rows_of_unit = 0;
  for (int row = std::ssize(readouts) - 1; row >= 0; --row) {
    const auto [value, unit] = readouts[row];
    grid->addWidget(value, row, 0);
    ++rows_of_unit;
    if (!unit) continue;
    unit->setFixedWidth(kUnitWidth);
    grid->addWidget(unit, row, 1, std::exchange(rows_of_unit, 0), 1);
  }
  return grid;
}

}  // namespace

ChannelBox::ChannelBox(dataport::CDataportCtrl& port, const QString& name, const QString& hint,
                       const QString& level_hint)
    : port_(port), list_(new activex::CChanpickCtrl(port)) {
  list_->setObjectName(name);
  list_->SetHint(hint);
  connect(list_, &activex::CChanpickCtrl::ChannelPicked, this, &ChannelBox::ChannelPicked);
  QVBoxLayout* column = NewColumn(this);
  column->addWidget(list_);
  if (level_hint.isEmpty()) return;

  level_ = frame::Named(new activex::CLevelbarCtrl, name + "_level", level_hint);
  level_->setFixedHeight(level_->sizeHint().height());
  column->addWidget(level_);
  auto* timer = new QTimer(this);
  timer->callOnTimeout(&port, [this, &port] { level_->SetLevel(port.CurLevel(list_->Channel())); });
  timer->start(kLevelPeriod);
}

void ChannelBox::SetInUse(bool in_use) {
  setEnabled(in_use);
  if (level_) level_->setVisible(in_use);
}

void ChannelBox::HideOwnChannels(const frame::ChannelList& channels) {
  // The entries stay, so that a position in the list remains a channel's index.
  auto* view = static_cast<QListView*>(list_->view());
  auto* entries = static_cast<QStandardItemModel*>(list_->model());
  for (int channel = 0; channel < list_->count(); ++channel) {
    view->setRowHidden(channel, channels[channel].own);
    entries->item(channel)->setEnabled(!channels[channel].own);
  }
}

AveragingButtons::AveragingButtons(Averaging slowest) {
  constexpr struct {
    const char* name;
    const char* text;
  } kButtons[] = {{"fast", "Быстрое 0.1с"}, {"slow", "Медленное 1с"}, {"very_slow", "Сверхмедленное"}};

  QVBoxLayout* column = NewColumn(this);
  for (int id = 0; id <= static_cast<int>(slowest); ++id) {
    auto* button = frame::Named(new QRadioButton(kButtons[id].text), kButtons[id].name, "Выберите тип усреднения");
    buttons_.addButton(button, id);
    column->addWidget(button);
  }
  connect(&buttons_, &QButtonGroup::idClicked, this, [this](int id) { emit AveragingPicked(Averaging{id}); });
}

void AveragingButtons::SetAveraging(Averaging averaging) {
  buttons_.button(static_cast<int>(averaging))->setChecked(true);
}

activex::CNumviewCtrl* NewReadout(const QString& name, const QString& hint, const QString& text) {
  auto* readout = frame::Named(new activex::CNumviewCtrl, name, hint);
  readout->SetText(text);
  return readout;
}

void ShowNumber(activex::CEntryboxCtrl& box, float value) {
  if (static_cast<float>(box.Value()) != value) box.SetValue(value);
}

QCheckBox* NewSwitch(const QString& name, const QString& text, const QString& hint, std::function<void(bool)> toggle) {
  auto* box = frame::Named(new QCheckBox(text), name, hint);
  QObject::connect(box, &QCheckBox::clicked, std::move(toggle));
  return box;
}

void OnNumberTyped(QLineEdit* box, std::function<void(std::optional<double>)> commit) {
  activex::ExpectEntry(box);
  QObject::connect(box, &QLineEdit::editingFinished, [box, commit = std::move(commit)] {
    if (!box->isModified()) return;
    box->setModified(false);
    commit(frame::TypedNumber(*box));
  });
}

void ShowUnlessTyping(QLineEdit& box, const QString& text) {
  if (!box.isModified() && box.text() != text) box.setText(text);
}

QGridLayout* LayOutMeter(QWidget* window, const std::vector<ReadoutRow>& readouts,
                         const std::vector<QWidget*>& controls) {
  auto* column = new QVBoxLayout;
  for (QWidget* control : controls) {
    control->setFixedWidth(kControlsWidth);
    column->addWidget(control);
  }
  auto* face = new QGridLayout(window);
  face->addLayout(NewReadoutGrid(readouts), 0, 0);
  face->addLayout(column, 0, 1);
  face->setColumnStretch(0, 1);
  return face;
}

}  // namespace qelora::measurements
