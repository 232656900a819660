#include "analysis/histview/main_dialog.h"

#include <QBoxLayout>
#include <QFileDialog>
#include <algorithm>
#include <utility>

#include "analysis/common/input_channel.h"
#include "analysis/common/side_column.h"
#include "analysis/histview/parameters_dialog.h"
#include "analysis/histview/remote.h"
#include "analysis/histview/result_file.h"
#include "dsp/statistics.h"
#include "frame/result_file.h"
#include "platform/files.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"
#include "server/shared/same_level.h"

namespace qelora::histview {
namespace {

using analysis::NewButton;
using frame::SettingsSource;

/// A slot of ten seconds may be more than the server delivers at once.
constexpr double kBlockSeconds = 0.1;
/// Drawing a result costs more than making it, so of the fastest ones every second is drawn.
constexpr std::chrono::milliseconds kChartDelay{150};

bool HaveOneRange(const frame::ChannelInfo& a, const frame::ChannelInfo& b) {
  return a.Scale() == b.Scale() && server::IsSameLevel(a.min_level, b.min_level);
}

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  analysis::LayOutAnalyser(*this, chart_, NewSideColumn());
  static_cast<QBoxLayout*>(layout())->insertWidget(1, figures_);
  figures_->hide();
  chart_delay_.setSingleShot(true);
  connect(&chart_delay_, &QTimer::timeout, this, &MainDialog::DrawChart);
  connect(figures_->visible_part, &QCheckBox::toggled, this, &MainDialog::FollowVisiblePart);
  connect(chart_, &HistogramChart::MouseUp, this, &MainDialog::FollowVisiblePart);
  connect(chart_, &HistogramChart::MouseWheel, this, &MainDialog::FollowVisiblePart);
}

QWidget* MainDialog::NewSideColumn() {
  start_stop_ = NewButton("start_stop", "Стоп", [this] { SetRunning(!running_); });
  accumulated_->setEnabled(false);
  const auto ask_and_save = [this] {
    if (shown_->samples == 0) return ShowError(frame::kNoResultToSaveText);
    if (const std::optional<QString> path = frame::AskResultPath(this, {.prefix = "histogram"})) Save(*path);
  };

  auto* side = new QWidget;
  analysis::LayOutSideColumn(
      *side, {NewButton("parameters", "Параметры", [this] { OpenParameters(); }), start_stop_,
              NewButton("save", "Запись", ask_and_save), NewButton("read", "Чтение", [this] { AskForReference(); }),
              NewButton("auto_scale", "Автомас.", [this] { auto_scale_wanted_ = true; }),
              NewButton("show_table", "Таблица", [this] { figures_->setVisible(figures_->isHidden()); }),
              frame::Named(accumulated_, "accumulated", "Время накопления гистограммы, с"),
              analysis::NewInputLevelBar([this] { return port().CurLevel(ChosenIndex()); },
                                         "Уровень сигнала в долях диапазона канала")});
  return side;
}

// Settings and running ------------------------------------------------------------------------------------------------

void MainDialog::Validate(Settings& settings) const {
  if (IsInitialised()) settings.LimitStep(channel());
  histview::Validate(settings, channel());
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  if (finished_) return;
  ShowCaption();
  // Channels may come, go and change their names. That alone must not cost minutes of counting: the reader itself waits
  // for one that has left the list.
  const bool is_same = counts_ && channel().id == counted_.id && channel().rate_hz == counted_.rate_hz &&
                       HaveOneRange(channel(), counted_) && settings().step == previous.step;
  const bool goes_on = source == SettingsSource::kServer && counts_ && (is_same || channel().own);
  if (is_same || !goes_on) counted_ = channel();
  if (goes_on) return;
  DescribePublishedChannels();

  const frame::BlockShape shape = reader().Prepare({.channels = {ChosenIndex()}, .step_s = kBlockSeconds});
  reader().SetPollInterval(analysis::PollIntervalFor(shape.step_s, port().IsFileGPS()));
  counts_.emplace(settings().NewCounts(channel()));
  fitter_.emplace(counts_->axis(), settings().y_mode, settings().ShownLaws(), shown_->comparisons);
  visible_part_ = Columns{};
  RenewChart();
  if (source == SettingsSource::kFile || source == SettingsSource::kPanel) chart_->Restore(settings().graph);
  FollowVisiblePart();
  accumulated_->setText(platform::FormatNumber(u"Инт.=%3.1f", 0));
  SetRunning(running_);
}

void MainDialog::ShowCaption() {
  const QString source = channels().HasForeign() ? channel().Title() : "Отсутствуют подключенные устройства!";
  setWindowTitle(QString(kProgram.title) + " - " + source);
}

void MainDialog::DescribePublishedChannels() {
  if (!channels().HasForeign()) return;
  constexpr float kSmallest = 0.0001f;
  asymmetry_.Describe({"ассиметрия", "mV", counted_.rate_hz, 10'000, kSmallest, kSmallest, channel().number});
  excess_.Describe({"эксцесс", "mV", counted_.rate_hz, 10'000, kSmallest, kSmallest, channel().number});
}

void MainDialog::OpenParameters() {
  if (!channels().HasForeign()) return;
  const auto [present, shown] = ShownSettings();
  ParametersDialog dialog(present, shown, ChosenIndex(), this);
  if (dialog.exec() != Accepted) return;
  frame::ChosenChannels wanted = chosen();
  wanted.PointAt(dialog.ChosenIndex());
  RequestApply(dialog.settings(), shown, wanted);
}

void MainDialog::SetRunning(bool running) {
  running_ = running;
  start_stop_->setText(running ? "Стоп" : "Старт");
  if (!running || finished_) {
    reader().Pause();
  } else if (!reader().IsRunning()) {
    reader().Start([this](const frame::Block& block) { Count(block); });
  }
}

void MainDialog::OnServerModify(int reason) {
  reason == dataport::ModifyReason::kRebuiltBySeek ? CountAnew() : Reconfigure();
}

void MainDialog::CountAnew() {
  const frame::ReaderSet::Hold hold = HoldReaders();
  counts_.reset();
  Reconfigure();
}

void MainDialog::OnServerSetTime(float time_s) {
  const frame::ReaderSet::Hold hold = HoldReaders();
  CountAnew();
  reader().SetTime(time_s + kBlockSeconds);
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  Settings wanted = CollectedSettings();
  if (ChangeSettings(command, channel(), wanted)) RequestApply(wanted);
  if (command.code == kSaveCommand) Save(command.text);
  if (command.code == kPauseCommand || command.code == kRunCommand) SetRunning(command.code == kRunCommand);
}

std::int64_t MainDialog::OnWindowMessage(const platform::Message& message) {
  if (message.id == WM_HIST_FINISH && !std::exchange(finished_, true)) FinishWork();
  return 0;
}

void MainDialog::FinishWork() {
  SetRunning(false);
  if (start_mode() == frame::StartMode::kNormal && !SaveParameters()) {
    ShowErrorLater(logviewctl::CLogviewctlCtrl::LocalString(logviewctl::CONFIG_FILE_NOT_AVAILABLE));
  }
  counts_.reset();
  port().DisconnectVrtCh();
  unit().Release();
}

// Results -------------------------------------------------------------------------------------------------------------

void MainDialog::Count(const frame::Block& block) {
  std::span<const float> rest = block.samples.front();
  if (!dsp::AllFinite(rest)) return;
  while (!rest.empty()) {
    rest = counts_->Add(rest);
    if (!counts_->IsAtSlotEnd()) continue;
    Distribution result = fitter_->Fit(*counts_, VisiblePart());
    const double end_s = dataport::TimeOfSample(block.end - std::ssize(rest), counted_.rate_hz);
    asymmetry_.PutConstant(end_s, counts_->slot_length(), static_cast<float>(result.moments.asymmetry));
    excess_.PutConstant(end_s, counts_->slot_length(), static_cast<float>(result.moments.excess));
    results_.Post(std::make_shared<const Distribution>(std::move(result)));
  }
}

void MainDialog::RenewChart() {
  const frame::ReaderSet::Hold hold = HoldReaders();
  results_.Clear();
  if (!reference_.empty()) fitter_->SetReference(reference_);
  shown_ = std::make_shared<const Distribution>(fitter_->Fit(*counts_, VisiblePart()));
  figures_->Show(*shown_);
  chart_->SetUp(*shown_, settings(), counted_);
  chart_->Show(*shown_);
}

void MainDialog::Show(const SharedDistribution& latest) {
  shown_ = latest;
  const Distribution& result = *latest;
  figures_->Show(result);
  if (!chart_delay_.isActive()) chart_delay_.start(kChartDelay);
  const double counted_s = static_cast<double>(result.samples) / counted_.rate_hz;
  const double accumulated_s = std::min<double>(counted_s, settings().interval_s);
  accumulated_->setText(platform::FormatNumber(u"Инт.=%3.1f", accumulated_s));
  if (!IsHosted()) return;
  for (const auto& [kind, values] : HostResults(result)) unit().SendResults(values, kind);
}

void MainDialog::DrawChart() {
  chart_->Show(*shown_);
  if (std::exchange(auto_scale_wanted_, false)) chart_->AutoScale(*shown_);
  FollowVisiblePart();
}

void MainDialog::FollowVisiblePart() {
  visible_part_ = figures_->visible_part->isChecked() ? chart_->ColumnsInView() : Columns{};
}

std::optional<Columns> MainDialog::VisiblePart() const {
  const Columns part = visible_part_;
  return part.Count() > 0 ? std::optional(part) : std::nullopt;
}

void MainDialog::Save(const QString& path) {
  if (shown_->samples == 0) return ShowError(frame::kNoResultToSaveText);
  const std::optional<QString> unit = settings().by_voltage ? std::optional(counted_.unit) : std::nullopt;
  const QString text = TableText(*shown_, {.channel = counted_.Title(), .unit = unit});
  if (!platform::WriteTextFile(path, text, platform::TextEncoding::kUtf8)) ShowSaveError(path);
}

void MainDialog::AskForReference() {
  const QString path =
      QFileDialog::getOpenFileName(this, "Загрузить результаты из файла",
                                   pathctl::CPathctlCtrl::Pathctl(pathctl::kDirResult), frame::ResultDialog().filter);
  if (path.isEmpty() || finished_) return;
  std::optional<std::vector<float>> curve = ReadReference(path, shown_->axis.columns);
  if (!curve) return ShowError("Не удалось прочитать файл " + path);
  reference_ = std::move(*curve);
  RenewChart();
}

}  // namespace qelora::histview
