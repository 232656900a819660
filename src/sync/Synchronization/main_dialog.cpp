#include "sync/Synchronization/main_dialog.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QStyle>
#include <QTabWidget>
#include <utility>

#include "activex/numpanel/numpanel_ctrl.h"
#include "activex/tracklevel/tracklevel_ctrl.h"
#include "frame/about_box.h"
#include "frame/controls.h"
#include "server/pathctl/pathctl.h"
#include "sync/Synchronization/tables.h"
#include "sync/Synchronization/wander_page.h"

namespace qelora::synchronization {
namespace {

using frame::Named;

/// Playback waits for each client to ask for its next block.
constexpr std::chrono::milliseconds kPlaybackUsePeriod{20};
constexpr std::chrono::milliseconds kLiveUsePeriod{250};
constexpr int kDisplayHeight = 36;
/// With the gap above it.
constexpr int kLowerPartHeight = 248;
constexpr int kGap = 6;
constexpr quint32 kAnsweredInk = 0x000000;
constexpr quint32 kSilentInk = 0x808080;

}  // namespace

CSynchronizationDlg::CSynchronizationDlg()
    : Instrument(kProgramInfo), rows_(DiscoverSources()), shown_sentences_(rows_.size()) {
  if (rows_.empty()) {
    ReportError("Отсутствуют устройства, доступные для синхронизации");
    RequestClose();
  }
  if (IsClosing()) return;
  engine_.emplace(rows_, pathctl::CPathctlCtrl::Pathctl(pathctl::kDirSignal), port(), platform::SystemClock());
  frame::AddAboutBox(*this, "About Synchronization", "Synchronization, Version 1.0");
  BuildWindow();
  ConnectControls();

  use_timer_.callOnTimeout([this] {
    use_timer_.setInterval(port().IsFileGPS() ? kPlaybackUsePeriod : kLiveUsePeriod);
    port().NumFileUsed(0);
  });
  use_timer_.start(kLiveUsePeriod);
  poll_timer_.callOnTimeout([this] {
    engine_->Poll();
    Refresh();
  });
  poll_timer_.start(Engine::kPollPeriod);
}

void CSynchronizationDlg::OnApplyParameters(const SyncSettings& previous, frame::SettingsSource) {
  const SyncSettings& now = settings();
  engine_->Apply(now);
  devices_->ShowSettings(now);
  sync_box_->setChecked(now.sync_enabled);
  advance_slider_->SetValue(now.start_advance_s);
  advance_edit_->setText(QString::number(now.start_advance_s));
  coord_list_->setCurrentIndex(static_cast<int>(now.coord_system));
  if (now.expanded != previous.expanded) expand_button_->setFocus();
  expand_button_->setIcon(style()->standardIcon(now.expanded ? QStyle::SP_ArrowUp : QStyle::SP_ArrowDown));
  lower_part_->setVisible(now.expanded);
  ShowSelectedRow();
}

void CSynchronizationDlg::CollectSettings(SyncSettings& settings) {
  if (IsHosted()) return;
  for (int column = 0; column < CDeviceTable::kColumns; ++column) {
    settings.column_width[column] = devices_->columnWidth(column);
  }
}

void CSynchronizationDlg::OnServerFileMode(int reading) {
  engine_->OnFileMode(reading != 0);
  Refresh();
}

void CSynchronizationDlg::OnClosing() {
  poll_timer_.stop();
  use_timer_.stop();
  engine_.reset();
}

void CSynchronizationDlg::BuildWindow() {
  auto* layout = new QVBoxLayout(this);
  layout->setSizeConstraint(QLayout::SetFixedSize);
  layout->setSpacing(kGap);
  layout->addWidget(devices_ = Named(new CDeviceTable(rows_), "devices"));
  for (std::size_t index = 0; const char* name : {"time", "position", "status"}) {
    auto* display = displays_[index++] = Named(new activex::CNumpanelCtrl, name);
    display->setFixedHeight(kDisplayHeight);
    connect(display, &activex::CNumpanelCtrl::Click, [display] { frame::CopyTextToClipboard(display->Text(), true); });
    layout->addWidget(display);
  }
  layout->addLayout(BuildSettingControls());
  layout->addWidget(lower_part_ = BuildLowerPart());
}

QLayout* CSynchronizationDlg::BuildSettingControls() {
  advance_slider_ = Named(new activex::CTracklevelCtrl, "advance");
  advance_slider_->SetMinimum(kShortestAdvanceS);
  advance_slider_->SetMaximum(kLongestAdvanceS);
  advance_slider_->SetStep(1);
  advance_edit_ = Named(new QLineEdit, "advance_value");
  advance_edit_->setReadOnly(true);
  advance_edit_->setAlignment(Qt::AlignCenter);
  advance_edit_->setFixedWidth(fontMetrics().horizontalAdvance("00000"));
  sync_box_ = Named(new QCheckBox("Синхронизация по GPS"), "sync");
  baud_list_ = Named(new QComboBox, "baud");
  for (const int baud : kBaudRates) baud_list_->addItem(QString::number(baud), baud);
  expand_button_ = Named(new QPushButton, "expand");

  auto* grid = new QGridLayout;
  grid->addWidget(new QLabel("Опережение запуска, с"), 0, 0);
  grid->addWidget(advance_slider_, 0, 1, 1, 2);
  grid->addWidget(advance_edit_, 0, 3);
  grid->addWidget(new QLabel("Скорость обмена, бит/с"), 1, 0);
  grid->addWidget(baud_list_, 1, 1);
  grid->addWidget(sync_box_, 1, 2, Qt::AlignHCenter);
  grid->addWidget(expand_button_, 1, 3);
  grid->setColumnStretch(2, 1);
  return grid;
}

QWidget* CSynchronizationDlg::BuildLowerPart() {
  coord_list_ = Named(new QComboBox, "coord_system");
  coord_list_->addItems({"WGS-84", "СК-42", "СК-95", "ПЗ-90", "ПЗ-90.02"});
  QStringList receivers;
  for (const SyncSourceRow& row : rows_) {
    if (row.has_gps) receivers << row.Title();
  }
  auto* tabs = Named(new QTabWidget, "pages");
  tabs->addTab(satellites_ = Named(new CSatelliteTable(receivers), "satellites"), "Спутники");
  tabs->addTab(wander_page_ = new WanderPage, "Блуждание");
  tabs->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Ignored);

  auto* part = new QWidget;
  part->setFixedHeight(kLowerPartHeight - kGap);
  auto* grid = new QGridLayout(part);
  grid->setContentsMargins({});
  grid->addWidget(new QLabel("Система координат"), 0, 0);
  grid->addWidget(coord_list_, 0, 1);
  grid->addWidget(tabs, 1, 0, 1, 3);
  grid->setColumnStretch(2, 1);
  grid->setRowStretch(1, 1);
  return part;
}

void CSynchronizationDlg::ConnectControls() {
  connect(devices_, &CDeviceTable::RowSelected, this, &CSynchronizationDlg::ShowSelectedRow);
  connect(devices_, &CDeviceTable::RecordSourceChosen,
          [this](int row) { Edit([&](SyncSettings& s) { s.record_source_row = row; }); });
  // For a module, which is always an input, this only brings its tick back.
  connect(devices_, &CDeviceTable::InputSwitched, [this](int row, bool on) {
    Edit([&](SyncSettings& s) {
      if (rows_[row].is_serial_port) s.port_input[PortIndex(rows_[row])] = on;
    });
  });
  connect(devices_, &CDeviceTable::OutputPortChosen,
          [this](int row, int port) { Edit([&](SyncSettings& s) { s.output_port[row] = port; }); });
  connect(sync_box_, &QCheckBox::clicked, [this](bool on) { Edit([&](SyncSettings& s) { s.sync_enabled = on; }); });
  connect(advance_slider_, &activex::CTracklevelCtrl::ValueChanged,
          [this](double value) { Edit([&](SyncSettings& s) { s.start_advance_s = static_cast<int>(value); }); });
  connect(baud_list_, &QComboBox::activated, [this](int index) {
    Edit([&](SyncSettings& s) { s.baud_rate[devices_->SelectedRow()] = kBaudRates[index]; });
  });
  connect(coord_list_, &QComboBox::activated,
          [this](int index) { Edit([&](SyncSettings& s) { s.coord_system = CoordSystem{index}; }); });
  connect(expand_button_, &QPushButton::clicked, [this] { Edit([](SyncSettings& s) { s.expanded = !s.expanded; }); });
}

void CSynchronizationDlg::ShowSelectedRow() {
  const int row = devices_->SelectedRow();
  baud_list_->setCurrentIndex(baud_list_->findData(settings().baud_rate[row]));
  wander_page_->Show(engine_->State(row).wander);
  Refresh();
}

void CSynchronizationDlg::Refresh() {
  for (int row = 0, receiver = 0; row < std::ssize(rows_); receiver += rows_[row++].has_gps) {
    const SourceState& state = engine_->State(row);
    devices_->ShowState(row, state);
    if (!rows_[row].has_gps || !satellites_->isVisible()) continue;
    const bool is_silent = state.texts.status.isEmpty();
    const std::int64_t sentences = is_silent ? -1 : state.sentences;
    if (std::exchange(shown_sentences_[row], sentences) == sentences) continue;
    const std::span<const Satellite> satellites = state.navigation.satellites;
    satellites_->UpdateSatelliteColumn(receiver, is_silent ? std::span<const Satellite>() : satellites);
  }
  const int selected = devices_->SelectedRow();
  const auto& [time, position, status] = engine_->Texts(selected);
  displays_[0]->SetText(time);
  displays_[1]->SetText(position);
  displays_[2]->SetText(status);
  ColourDisplayControls(selected);
  if (wander_page_->isVisible()) wander_page_->Follow(engine_->State(selected).wander);
}

void CSynchronizationDlg::ColourDisplayControls(int row) {
  for (auto* display : displays_) display->SetTextColor(engine_->TellsTexts(row) ? kAnsweredInk : kSilentInk);
}

}  // namespace qelora::synchronization
