// The window's controls: their texts, places and connections, and what they show of the player.

#include <QBoxLayout>
#include <QStyle>

#include "frame/controls.h"
#include "recording/common/icons.h"
#include "recording/reader/action_button.h"
#include "recording/reader/main_dialog.h"

namespace qelora::reader {
namespace {

using frame::Named;
using recording::Symbol;
using State = Player::State;

constexpr QSize kFirstSize(600, 440);
constexpr int kGraphAreaHeight = 176;

QHBoxLayout* Row(std::initializer_list<QWidget*> controls) {
  auto* row = new QHBoxLayout;
  for (QWidget* control : controls) row->addWidget(control);
  return row;
}

QString PlayingText(int position_s) {
  return QString::asprintf("Воспроизведение... %ld сек", long{position_s});
}

}  // namespace

void CReaderDlg::NameControls() {
  Named(folder_, "folder", "Директория файлов сигналов");
  Named(choose_, "choose", "Выбор расположения файлов сигналов");
  Named(list_, "list");
  Named(progress_, "progress", "Индикатор хода воспроизведения сигнала");
  Named(slider_, "slider");
  Named(real_time_, "real_time", "Установите для воспроизведения в реальном времени");
  Named(continuous_, "continuous", "Установите для непрерывного воспроизведения");
  Named(channel_, "channel");
  Named(graph_, "graph");
  choose_->setIcon(style()->standardIcon(QStyle::SP_DirOpenIcon));
  slider_->setRange(0, 100);
  SetLook(stop_, SymbolIcon(Symbol::kStop), "Остановить воспроизведение сигналов");
  progress_->AddTrayButton(&play_);
  progress_->AddTrayButton(&stop_);
}

void CReaderDlg::LayOut() {
  QHBoxLayout* transport = Row({ActionButton("play", play_), ActionButton("stop", stop_), real_time_, continuous_});
  transport->addStretch();
  graph_button_ = ActionButton("toggle_graph", toggle_graph_);
  QHBoxLayout* graph_row = Row({graph_button_, channel_label_});
  graph_row->addWidget(channel_, 1);
  graph_row->addStretch();
  graph_row->addStrut(channel_->sizeHint().height());
  channel_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);

  auto* rows = new QVBoxLayout(this);
  rows->addLayout(Row({new QLabel("Директория:"), folder_, choose_}));
  rows->addWidget(list_, 1);
  rows->addWidget(progress_);
  rows->addWidget(slider_);
  rows->addLayout(transport);
  rows->addWidget(notes_);
  rows->addLayout(graph_row);
  rows->addWidget(graph_);
  graph_->setFixedHeight(kGraphAreaHeight - rows->spacing());
  resize(kFirstSize.width(), kFirstSize.height() + kGraphAreaHeight);
}

void CReaderDlg::ConnectControls() {
  connect(choose_, &QPushButton::clicked, this, &CReaderDlg::ChooseFolder);
  connect(&play_, &QAction::triggered, this, &CReaderDlg::PlayOrPause);
  connect(&stop_, &QAction::triggered, &player_, &Player::Stop);
  connect(slider_, &QSlider::valueChanged, this, &CReaderDlg::OnSliderMoved);
  connect(real_time_, &QCheckBox::clicked, this,
          [this](bool on) { Edit([on](ReaderSettings& s) { s.real_time = on; }); });
  connect(continuous_, &QCheckBox::clicked, this,
          [this](bool on) { Edit([on](ReaderSettings& s) { s.continuous = on; }); });

  connect(notes_, &NotesBox::ButtonUsed, graph_button_, qOverload<>(&QWidget::setFocus));
  connect(notes_, &NotesBox::Failed, this, &CReaderDlg::ShowError);
  connect(&toggle_graph_, &QAction::triggered, this, &CReaderDlg::ToggleGraph);
  connect(graph_, &LevelGraph::PositionChosen, this, &CReaderDlg::OnGraphClicked);
  connect(channel_, &QComboBox::activated, this, [this](int channel) {
    EditWithoutApply([channel](ReaderSettings& s) { s.graph_channel = channel; });
    MeasureGraph();
  });

  connect(&player_, &Player::StateChanged, this, &CReaderDlg::ShowState);
  connect(&player_, &Player::Advanced, this, &CReaderDlg::ShowProgress);
  connect(&player_, &Player::Ended, this, &CReaderDlg::PlayNextRecord);
  connect(&player_, &Player::ServerLost, this, [this] {
    if (!IsClosing()) OnServerLost();
  });
}

void CReaderDlg::ShowState() {
  stop_.setEnabled(player_.state() != State::kStopped);
  switch (player_.state()) {
    case State::kStopped:
      SetLook(play_, SymbolIcon(Symbol::kPlay), "Начать воспроизведение сигналов");
      progress_->SetCaption("Воспроизведение остановлено");
      ShowPosition(0);
      break;
    case State::kPlaying:
      SetLook(play_, SymbolIcon(Symbol::kPause), "Приостановить воспроизведение");
      progress_->SetCaption(PlayingText(player_.PositionS()));
      break;
    case State::kPaused:
      SetLook(play_, SymbolIcon(Symbol::kResume), "Продолжить воспроизведение");
      progress_->SetCaption("Воспроизведение приостановлено");
      progress_->SetPaused();
      break;
  }
}

void CReaderDlg::ShowProgress(double position_s) {
  const auto percent = static_cast<int>(PercentAt(position_s));
  const QSignalBlocker quiet(slider_);
  slider_->setValue(percent);
  graph_->ShowPosition(player_.PositionS());
  if (player_.state() != State::kPlaying) return;
  progress_->SetPos(percent);
  progress_->SetCaption(PlayingText(player_.PositionS()));
}

void CReaderDlg::Seek(int position_s, int percent) {
  if (player_.state() != State::kStopped) return;
  player_.Seek(position_s);
  progress_->SetCaption(PlayingText(position_s));
  ShowPosition(percent);
}

void CReaderDlg::ShowPosition(int percent) {
  const QSignalBlocker quiet(slider_);
  slider_->setValue(percent);
  progress_->SetPos(percent);
  graph_->ShowPosition(player_.PositionS());
}

void CReaderDlg::SetGraphShown(bool shown) {
  const QSize wanted(width(), height() + (shown ? kGraphAreaHeight : -kGraphAreaHeight));
  for (QWidget* control : std::initializer_list<QWidget*>{channel_label_, channel_, graph_}) control->setVisible(shown);
  layout()->activate();
  resize(wanted);
  SetLook(toggle_graph_, style()->standardIcon(shown ? QStyle::SP_ArrowUp : QStyle::SP_ArrowDown),
          shown ? "Скрыть зависимость уровня сигнала от времени" : "Показать зависимость уровня сигнала от времени");
}

}  // namespace qelora::reader
