#include "graphs/xyzscope/main_dialog.h"

#include <QAbstractItemView>
#include <QFile>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>

#include "frame/controls.h"
#include "frame/entry_guard.h"
#include "platform/numbers.h"

namespace qelora::xyzscope {
namespace {

using frame::Named;
using frame::SettingsSource;
using platform::FormatNumber;

constexpr graphs::ScopeWording kWording{.interval_decimals = 3,
                                        .fast_update = "0.1 сек.",
                                        .slow_update = "1 сек.",
                                        .update_hint = "Время обновления графика",
                                        .stop_hint = "Начать/Закончить отображение сигнала"};

constexpr graphs::TableStyle kTable{
    .file_prefix = "xyzscope_",
    .encoding = platform::TextEncoding::kAnsi,
    .numbers = std::chars_format::fixed,
    .describe = [](const graphs::Sweep& sweep, const QString& file_name, frame::ResultHeader& header) {
      QStringList names;
      for (const graphs::Trace& trace : sweep.traces) names << trace.channel.name;
      header.channel = names.join('+');
      header.comment = file_name;
      header.details = FormatNumber(u"Частотный диапазон - от 0Гц до %fГц", sweep.rate_hz / 2);
    }};

/// The lines of the chart's own file.
enum CommentLine { kTitleLine, kRateLine };

QStringList RateEntries(double rate_hz) {
  return {FormatNumber(u"%5.1f кГц", rate_hz / 1e3), FormatNumber(u"%5.2f кГц", rate_hz / 1e4),
          FormatNumber(u"%5.1f Гц", rate_hz / 1e2), FormatNumber(u"%5.2f Гц", rate_hz / 1e3),
          FormatNumber(u"%5.3f Гц", rate_hz / 1e4)};
}

}  // namespace

MainDialog::MainDialog()
    : ScopeDialog(kProgram, kWording, kTable),
      plot_(new Plot),
      view_(Named(new QComboBox, "view", "Вид координат отображения графика")),
      square_(Named(new QCheckBox("Квад."), "square", "Вкл/Выкл кв. масштаб")) {
  constexpr QSize kFirstSize{760, 600};
  for (const xychart::Plane& plane : xychart::kPlanes) view_->addItem(plane.name);
  connect(view_, &QComboBox::activated, this, [this](int view) { Edit([&](Settings& s) { s.view = view; }); });
  connect(square_, &QCheckBox::clicked, this, [this](bool on) { Edit([&](Settings& s) { s.square_scale = on; }); });

  auto* auto_scale = Named(new QPushButton("Автомас.", this), "auto_scale");
  auto_scale->hide();
  connect(auto_scale, &QPushButton::clicked, this, [this] { plot_->AutoScaleView(sweep_); });

  QWidget* column = NewColumn();
  // A low window cuts the column off, and does not squeeze it.
  column->setMinimumHeight(column->sizeHint().height());
  plot_->setMinimumSize(1, 1);
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins({});
  row->setSpacing(0);
  row->addWidget(plot_, 1);
  row->addWidget(column);
  resize(kFirstSize);
}

QWidget* MainDialog::NewColumn() {
  const char* const hints[kAxes] = {"Первый канал (X)", "Второй канал (Y)", "Третий канал (Z)"};
  for (int axis = 0; axis < kAxes; ++axis) {
    const QString letter(QChar('X' + axis));
    pickers_[axis] = Named(new activex::CChanpickCtrl(port()), "channel_" + letter.toLower());
    pickers_[axis]->SetHint(hints[axis]);
    connect(pickers_[axis], &activex::CChanpickCtrl::ChannelPicked, this,
            [this, axis](int channel) { ChooseChannel(axis, channel); });
    levels_[axis] =
        new graphs::ChannelLevel(port(), "level_" + letter.toLower(), "Интегральный уровень сигнала (" + letter + ")");
  }
  QList<QWidget*> controls{new QLabel("Интервал, с"), controls_.interval, controls_.apply};
  controls << new QLabel("Частота") << controls_.decade;
  controls << new QLabel("Канал 1") << pickers_[0];
  controls << new QLabel("Канал 2") << pickers_[1];
  controls << new QLabel("Канал 3") << pickers_[2];
  controls << new QLabel("Вид") << view_;
  controls << new QLabel("Обновление") << controls_.update;
  controls << square_ << controls_.stop << controls_.record;
  controls << levels_[0] << levels_[1] << levels_[2] << controls_.exit;
  return graphs::NewControlColumn(controls);
}

void MainDialog::ChooseChannel(int axis, int channel) {
  Edit([&](Settings& s) {
    s.channels[axis] = channel;
    s.channel_ids[axis] = frame::kUnknownChannelId;
  });
}

void MainDialog::CollectSettings(Settings& settings) {
  settings.view = plot_->View();
  settings.square_scale = plot_->SquareScale();
  for (int axis = 0; axis < kAxes; ++axis) settings.ranges[axis] = unscaled_[axis] ? kNoRange : plot_->Range(axis);
}

void MainDialog::OnApplyParameters(const Settings&, SettingsSource source) {
  const bool is_whole_block = source != SettingsSource::kProgram && source != SettingsSource::kServer;
  const graphs::TimeBase base = TimeBaseOf(settings(), channels());
  if (!HasSignals() && !IsStopped()) sweep_.traces.clear();
  ShowTimeBase(RateEntries(channels()[settings().channels[0]].rate_hz));
  plot_->SetTimeBase(ShapeSweep(base, settings().channels), is_whole_block || IsApplyingInterval());
  plot_->ShowSweep(sweep_);
  plot_->SetComment(kRateLine, "Частота " + controls_.decade->currentText());
  ShowView(settings().view);
  // This also fits the ranges to the curve.
  if (plot_->SquareScale() != settings().square_scale) plot_->SetSquareScale(settings().square_scale);
  square_->setChecked(settings().square_scale);

  for (int axis = 0; axis < kAxes; ++axis) {
    const int channel = settings().channels[axis];
    pickers_[axis]->SetChannel(channel);
    levels_[axis]->SetChannel(channel);
    if (HasNewScale(axis)) unscaled_.Set(axis);
    if (is_whole_block) {
      const AxisRange& range = settings().ranges[axis];
      unscaled_.Set(axis, range.span == 0);
      plot_->SetRange(axis, unscaled_[axis] ? AxisRange() : range);
    }
  }
  StartReading(base, source);
  if (source == SettingsSource::kDefaults) CreateMissingSettingsFile();
}

void MainDialog::ShowView(int view) {
  if (view != view_->currentIndex() || view != plot_->View() || !IsInitialised()) plot_->SetView(view);
  view_->setCurrentIndex(view);
  setWindowTitle(QString(kProgram.title) + " - " + plot_->AxesText(sweep_));
  plot_->SetComment(kTitleLine, windowTitle());
}

std::vector<bool> MainDialog::UnseenAxes() const {
  const xychart::Plane& plane = xychart::kPlanes[settings().view];
  std::vector<bool> is_unseen;
  for (const xychart::AxisId axis : {xychart::kX, xychart::kY, xychart::kZ}) {
    is_unseen.push_back(plane.horizontal != axis && plane.vertical != axis && plane.depth != axis);
  }
  return is_unseen;
}

bool MainDialog::HasSignals() const {
  const std::vector<bool> is_unseen = UnseenAxes();
  for (int axis = 0; axis < kAxes; ++axis) {
    if (!is_unseen[axis] && !channels()[settings().channels[axis]].HasSignal()) return false;
  }
  return true;
}

void MainDialog::StartReading(const graphs::TimeBase& base, SettingsSource source) {
  const frame::ReadPlan plan{.channels = {std::begin(settings().channels), std::end(settings().channels)},
                             .optional = UnseenAxes(),
                             .step_s = graphs::UpdatePeriod(settings().update_index),
                             .length = base.length,
                             .decade = settings().decade,
                             .start = frame::StartRule::kPastSecond,
                             .pad_start = true};
  const bool is_same = plan.IsLike(std::exchange(plan_, plan)) && std::exchange(rate_hz_, base.rate_hz) == base.rate_hz;
  const bool may_go_on = source == SettingsSource::kProgram || source == SettingsSource::kServer;
  if (is_same && may_go_on && reader().IsRunning() && reader().IsOn(plan.channels)) return;
  blocks_.Clear();
  reader().Start(plan, [this](frame::Block& block) { blocks_.Post(block); });
}

void MainDialog::OnServerModify(int reason) {
  if (reason == server::kRebuiltBySeek) reader().Pause();  // It starts again where playback has gone.
  Reconfigure();
}

void MainDialog::ShowBlock(const frame::Block& block) {
  if (plot_->View() != view_->currentIndex() && !view_->view()->isVisible()) ShowView(plot_->View());
  if (IsStopped() || !HasSignals()) return;
  // The first sweeps may hold time from before the server's start.
  const bool is_whole = block.end >= block.shape.length;
  for (int axis = 0; axis < kAxes; ++axis) {
    KeepTrace(axis, settings().channels[axis], {block.samples[axis].begin(), block.samples[axis].end()});
    const auto& [channel, samples] = sweep_.traces[axis];
    const bool shows_signal = is_whole && sweep_.traces[axis].IsMostlyMeasured();
    if (shows_signal && unscaled_.Take(axis, chosen().IsStandIn(axis))) plot_->FitRangeTo(axis, samples);
  }
  plot_->ShowSweep(sweep_);
}

void MainDialog::CreateMissingSettingsFile() {
  const QString path =
      frame::SettingsBlock(kProgram.name, kProgram.settings, sizeof(Settings)).FilePath(InstanceNumber());
  // A failure is told when the save at the end fails too.
  if (start_mode() == frame::StartMode::kNormal && !QFile::exists(path)) SaveParameters();
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  constexpr int kOfferedTraces = 2;
  if (command.code >= 0 && command.code < kAxes) return ChooseChannel(command.code, command.Integer());
  ObeyScopeCommand(command, kOfferedTraces);
}

void MainDialog::keyPressEvent(QKeyEvent* event) {
  if (event->key() != Qt::Key_Escape) return ScopeDialog::keyPressEvent(event);
  if (!frame::RefuseEntry()) ApplyInterval();
}

}  // namespace qelora::xyzscope
