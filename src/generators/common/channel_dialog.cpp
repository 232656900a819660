#include "generators/common/channel_dialog.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "frame/controls.h"
#include "generators/common/tables.h"

namespace qelora::shaker {
namespace {

constexpr int kRoleColumn = 2;
constexpr int kMethodColumn = 3;
constexpr int kGeneratorStateColumn = 3;
constexpr int kMostVisibleRows = 16;
constexpr auto kByMenu = frame::CListCtrlEx::Editor::kOwner;

const QStringList kRoleNames{"Отключен", "Измерительный", "Наблюдательный", "Контрольный"};
const QStringList kMethodNames{"Амплитудный", "СКЗ", "Селективный"};
const QStringList kGeneratorStates{"Включен", "Выключен"};

int HeightOfRows(const frame::CListCtrlEx& table) {
  const int rows = std::clamp(table.rowCount(), 1, kMostVisibleRows);
  return table.horizontalHeader()->sizeHint().height() + rows * table.verticalHeader()->defaultSectionSize() +
         2 * table.frameWidth();
}

}  // namespace

CVibroChan::CVibroChan(const ChannelDialogStyle& style, ChannelSetup& setup, const Generator& generator,
                       QWidget* parent)
    : QDialog(parent), style_(style), setup_(setup), generator_(generator) {
  setWindowTitle("Параметры контроля");
  auto* strategy_row = new QWidget;
  strategy_ = frame::Named(new QComboBox, "strategy");
  strategy_->addItems({"По одному значению", "Среднее по всем контрольным", "Максимальное по всем контрольным"});
  auto* strategy_layout = new QHBoxLayout(strategy_row);
  strategy_layout->setContentsMargins({});
  strategy_layout->addWidget(new QLabel("Режим контроля"));
  strategy_layout->addWidget(strategy_, 1);

  generator_table_ = NewTable(
      {{"", 20}, {style.device_caption, 170}, {"Номер генератора", 110}, {"Состояние", 100, kByMenu}}, "generators");
  channel_table_ = NewTable({{"N", 20},
                             {"Название канала", 170},
                             {"Тип контроля", 135, kByMenu},
                             {"Метод измерения", style.has_methods ? 135 : 0, kByMenu}},
                            "channels");
  channel_table_->setMinimumWidth(520 * logicalDpiX() / 96);

  auto* apply = frame::Named(new QPushButton("Применить"), "apply_channels");
  auto* revert = frame::Named(new QPushButton("Отменить"), "revert_channels");
  auto* buttons = new QHBoxLayout;
  buttons->addStretch();
  buttons->addWidget(apply);
  buttons->addWidget(revert);

  auto* layout = new QVBoxLayout(this);
  layout->addWidget(strategy_row);
  layout->addWidget(generator_table_);
  layout->addWidget(channel_table_, 1);
  layout->addLayout(buttons);
  strategy_row->setVisible(style.has_strategy);

  connect(strategy_, &QComboBox::activated, this, [this](int index) {
    setup_.SetStrategy(Strategy{index});
    FillChannelTable();
  });
  connect(channel_table_, &QTableWidget::cellClicked, this, &CVibroChan::OnChannelClicked);
  connect(generator_table_, &QTableWidget::cellClicked, this, &CVibroChan::OnGeneratorClicked);
  connect(apply, &QPushButton::clicked, this, [this] {
    setup_.Apply();
    accept();
  });
  connect(revert, &QPushButton::clicked, this, [this] {
    setup_.Revert();
    reject();
    emit Reverted();
  });
}

void CVibroChan::FillChannelTable() {
  channels_ = setup_.WorkingRows();
  std::vector<QStringList> rows;
  for (const CHANNELINFO& channel : channels_) {
    rows.push_back({QString::number(channel.input + 1), channel.name, kRoleNames[static_cast<int>(channel.role)],
                    kMethodNames[static_cast<int>(channel.method)]});
  }
  FillTable(*channel_table_, rows);
  strategy_->setCurrentIndex(static_cast<int>(setup_.WorkingStrategy()));
}

void CVibroChan::showEvent(QShowEvent* event) {
  if (!event->spontaneous()) setup_.Revert();  // Not when it only comes back from being minimised.
  generators_ = generator_.List();
  ShowGeneratorList();
  FillChannelTable();
  generator_table_->setFixedHeight(HeightOfRows(*generator_table_));
  channel_table_->setMinimumHeight(HeightOfRows(*channel_table_));
  layout()->activate();
  resize(width(), minimumSizeHint().height());
  QDialog::showEvent(event);
}

void CVibroChan::ShowGeneratorList() {
  std::vector<QStringList> rows;
  for (const GENERATORINFO& output : generators_) {
    rows.push_back({QString::number(rows.size() + 1), output.device,
                    QString::asprintf("Генератор %d", output.dac_channel),
                    IsAvailable(output) ? kGeneratorStates[generator_.Holds(output) ? 0 : 1] : style_.unavailable});
  }
  FillTable(*generator_table_, rows);
}

/// Two programs on one output would drive the shaker by neither's profile.
bool CVibroChan::IsAvailable(const GENERATORINFO& output) const {
  return output.has_attenuator && !generator_.IsTaken(output);
}

void CVibroChan::OnChannelClicked(int row, int column) {
  const CHANNELINFO channel = channels_.at(row);
  if (column == kRoleColumn) return ChooseRole(channel);
  if (column != kMethodColumn) return;
  OpenChoiceMenu(*this, kMethodNames, [this, channel](int index) {
    setup_.SetMethod(channel.id, Method{index});
    FillChannelTable();
  });
}

void CVibroChan::OnGeneratorClicked(int row, int column) {
  const GENERATORINFO output = generators_.at(row);
  ShowGeneratorList();  // Other programs take outputs and give them back while the dialog is open.
  if (column != kGeneratorStateColumn || !IsAvailable(output)) return;
  OpenChoiceMenu(*this, kGeneratorStates, [this, output](int index) {
    if (index == 0) {
      if (IsAvailable(output)) emit GeneratorChosen(output);  // The menu may have been open for long.
    } else if (generator_.Held() && generator_.Held()->dac_channel == output.dac_channel) {
      emit GeneratorChosen(std::nullopt);  // Also when it was taken for the module that this one has replaced.
    }
    ShowGeneratorList();
  });
}

void CVibroChan::ChooseRole(const CHANNELINFO& channel) {
  QList<Role> roles{Role::kControl, Role::kObserving, Role::kMeasuring, Role::kOff};
  if (!style_.offers_observing) roles.removeOne(Role::kObserving);
  QStringList entries;
  for (const Role role : roles) entries << (role == Role::kOff ? style_.off_entry : kRoleNames[static_cast<int>(role)]);
  OpenChoiceMenu(*this, entries, [this, channel, roles](int index) {
    setup_.SetRole(channel.id, roles[index]);
    FillChannelTable();
    if (roles[index] == Role::kControl) emit ControlChosen(channel.unit);
  });
}

}  // namespace qelora::shaker
