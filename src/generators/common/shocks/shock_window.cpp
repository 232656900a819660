#include "generators/common/shocks/shock_window.h"

#include <QAction>
#include <QCheckBox>
#include <QGridLayout>
#include <algorithm>
#include <cmath>

#include "dsp/statistics.h"
#include "frame/controls.h"

namespace qelora::shaker {

Program ShockProgramOf(const QString& test_name, const QString& program, const QString& extension) {
  return {.test_name = test_name,
          .description = test_name,
          .log_file = program + ".log",
          .settings_file = {},
          .settings_have_colors = false,
          .projects = {.extension = extension,
                       .filter = QString("Файл ударов (*%1);;Все файлы (*)").arg(extension),
                       .open_title = "Выбор файла ударов",
                       .save_title = "Выбор файла ударов",
                       .examples = {}},
          .clause_prefix = {},
          .wording = {.no_control_channel = "Не задан контрольный канал!",
                      .pause_pressed = "Нажата кнопка \"ПАУЗА\". Виброиспытания приостановлены",
                      .pause_released = "Отжата кнопка \"ПАУЗА\". Виброиспытания возобновляются",
                      .open_project = "Открыть проект...",
                      .save_project = "Сохранить проект...",
                      .save_project_as = "Сохранить проект как...",
                      .about = "О программе",
                      .shaker_editor = "Вибростенд",
                      .device_manager = "Каналы",
                      .channel_dialog = {}},
          .server_error = {.color = 0x3C14DC},
          .rate_failure_color = kRefusalColor,
          .lag_is_server_error = true,
          .rate_ratio = kShockRateRatio};
}

JournalEntry NoProfileEntry(int clause) {
  return {"Не задан профиль удара!", kRefusalColor, clause};
}

ShockWindow::ShockWindow(const Program& program, const Captions& captions) : MainWindow(program) {
  BuildIndicators(captions);
}

void ShockWindow::AddWindows(ShockProfileEditor* editor, std::function<bool()> can_run, int profile_clause,
                             QDialog* spectrum, QDialog* report, const ShockListStyle& list_style) {
  editor_ = editor;
  profile_clause_ = profile_clause;
  list_ = new ShockList(list_style, series_, this);
  AddEditorStep(editor, {.picture = "profile",
                         .tool_tip = "Профиль испытания",
                         .menu_text = "Профиль",
                         .open = {},
                         .is_ready = std::move(can_run),
                         .refusal = NoProfileEntry(profile_clause),
                         .has_edits = [editor] { return editor->HasEdits(); }});
  connect(editor, &QDialog::finished, this, &ShockWindow::OnProfileChanged);
  AddResultWindow(spectrum, "response", {});
  AddResultWindow(report, "report", "Отчёт");
  AddResultWindow(list_, "autolog", "Самописец сигналов");
  ShowUnit(editor->unit());
  ResetSeries();
  ShowStatus(series_.facts, {});
  SetUpResponseChart();
}

std::optional<JournalEntry> ShockWindow::CheckTest() const {
  const QString unit = editor_->unit();
  const auto refuse = [this](const char* format, double value, double limit) {
    return JournalEntry{QString::asprintf(format, value, limit), kRefusalColor, profile_clause_};
  };
  constexpr float kRounding = 1.00001f;  // Of an amplitude that has been converted.
  const float amplitude = Describe(device_).amplitude;
  if (amplitude > kRounding * AmplitudeRange(shaker(), unit).max) {
    return JournalEntry{QString("Амплитуда удара %1 g превышает допустимую %2 g")
                            .arg(ShakerNumberText(static_cast<float>(amplitude * GravitiesPerUnit(unit))).trimmed(),
                                 ShakerNumberText(shaker().acceleration_g).trimmed()),
                        kRefusalColor, profile_clause_};
  }
  const auto [velocity, displacement] = LeastMotion(unit);
  if (const float limit = shaker().VelocityMmS(); velocity > limit) {
    return refuse("Скорость удара %.3f мм/с превышает допустимую %.3f мм/с", velocity, limit);
  }
  if (const float limit = shaker().SmallerDisplacementMm(); displacement > limit) {
    return refuse("Перемещение удара %.3f мм превышает допустимое %.3f мм", displacement, limit);
  }
  return std::nullopt;
}

SeriesSetup ShockWindow::BeginSeries() {
  OnIdle();
  ShowUnit(control_->unit);
  ShowTitle();
  shows_test_ = true;
  spectrum_worker_.reset();
  spectra_.Clear();
  listed_ = {};
  ResetSeries();
  spectrum_worker_ = std::make_unique<SpectrumWorker>(
      input_rate_hz_, RequiredPulse(), [this](ShockSpectra spectra) { spectra_.Post(std::move(spectra)); });
  ShowStatus(series_.facts, {});
  SetUpResponseChart();
  return {shaker(), ResultRows(), transfer_.Watch(), Receiver(&ShockWindow::ShowProgress)};
}

void ShockWindow::OnProfileChanged() {
  OnIdle();
  if (control_) ShowUnit(control_->unit);
  shows_test_ = shows_test_ && HasTestResults() && HasTestedProfile();
  RefreshStatus();
  ShowTitle();
  // A project that is being loaded is journalled first, and has its name by then.
  QTimer::singleShot(0, this, [this, text = ProfileText()] {
    AddJournalEntry({text});
    // The results keep a test together with the profile that it was run by.
    if (!HasTestResults()) {
      if (!series_.results.table.empty()) listed_ = series_;
      ResetSeries();
    }
    SetUpShockChart();
    DrawShock();
  });
}

void ShockWindow::ShowUnit(const QString& unit) {
  if (unit != editor_->unit()) shows_test_ = false;  // The test's numbers are in the other one.
  editor_->SetUnit(unit);
  const auto in = [&unit](const char* pattern) { return unit.isEmpty() ? QString() : QString(pattern).arg(unit); };
  process_->SetLabel(required_, "Требуемое пик. ускорение" + in(" (%1)"));
  process_->SetLabel(acceleration_, "Измеренное пик. ускорение" + in(" (%1)"));
  transfer_.group->setTitle("Коэффициент передачи" + in(" (%1/В)"));
  if (!shows_test_) ShowStatus(CurrentFacts(), {});
}

std::optional<CHANNELINFO> ShockWindow::ControlChannel() const {
  const std::vector<CHANNELINFO> rows = TestRows();
  const std::size_t row = ControlRow(rows);
  return row < rows.size() ? std::optional(rows[row]) : std::nullopt;
}

void ShockWindow::OnIdle() {
  const std::optional<CHANNELINFO> before = std::exchange(control_, ControlChannel());
  if (control_ && control_ != before) ShowUnit(control_->unit);
  const std::optional<int> channel = control_ ? data().FindChannelById(control_->id) : std::nullopt;
  const float rate_hz = channel ? data().Frequency(*channel) : 0;
  input_rate_hz_ = rate_hz > 0 ? rate_hz : kInputRateHz;
  device_ = channel ? data().GroupName(*channel) : QString();
}

void ShockWindow::BuildIndicators(const Captions& captions) {
  constexpr IndicatorFormat kLevel{.decimals = 2};
  constexpr IndicatorFormat kCount{.positions = 5, .decimals = 0};
  process_ = AddIndicatorGroup("Индикаторы процесса");
  required_ = process_->AddIndicator({}, "required", kLevel);
  acceleration_ = process_->AddIndicator({}, "acceleration", kLevel);
  velocity_ = process_->AddIndicator(captions.velocity, "velocity", kLevel);
  displacement_ = process_->AddIndicator(captions.displacement, "displacement");
  voltage_ = process_->AddIndicator(captions.voltage, "voltage", {.decimals = 1});

  transfer_ = AddTransferFields(
      {}, [this] { TellLaw<SeriesLaw>([watch = transfer_.Watch()](SeriesLaw& law) { law.SetTransferWatch(watch); }); });

  shocks_done_ = times().AddIndicator("Количество ударов", "shocks_done", kCount);
  shock_count_ = times().AddIndicator("Общее кол-во ударов", "shock_count", kCount);
  counts_down_ = frame::Named(new QCheckBox("Обратный отсчёт"), "count_down");
  static_cast<QGridLayout*>(times().layout())->addWidget(counts_down_, 4, 0, 1, 2);
  connect(counts_down_, &QCheckBox::toggled, this, &ShockWindow::RefreshStatus);
}

SeriesFacts ShockWindow::CurrentFacts() const {
  SeriesFacts facts = Describe(device_);
  facts.unit = editor_->unit();
  facts.rate_hz = input_rate_hz_;
  facts.test = Facts();
  facts.test.elapsed_s = 0;
  facts.test.total_s = facts.count * facts.period_s;
  return facts;
}

void ShockWindow::ResetSeries() {
  series_ = {CurrentFacts()};
  KeepProfile();
  list_->Reload(listed_.results.table.empty() ? series_ : listed_);
  ReloadResultWindows();
}

void ShockWindow::OnTestNamed() {
  series_.facts.test.project = Facts().project;
  ReloadResultWindows();
}

void ShockWindow::ShowProgress(const SeriesProgress& progress) {
  const bool was_measuring = series_.results.status.stage == Stage::kResponse;
  series_.results.Add(progress);
  series_.facts.test.elapsed_s = progress.status.elapsed_s;
  series_.facts.moment = QDateTime::currentDateTime();
  ShowStatus(series_.facts, progress.status);
  const bool is_measuring = progress.status.stage == Stage::kResponse;
  if (is_measuring && !was_measuring) SetUpResponseChart();
  if (progress.response) DrawResponse(*progress.response);
  const bool begins_shocks = was_measuring && !is_measuring;
  if (begins_shocks) SetUpShockChart();
  if (begins_shocks || progress.shock) DrawShock();
  if (!progress.shock) return;
  if (progress.shock->is_analysed) spectrum_worker_->Add(progress.shock->record);
  if (!progress.shock->is_counted) return;
  list_->ShowNewRows();
  OnShockCounted();
}

void ShockWindow::ShowStatus(const SeriesFacts& facts, const SeriesStatus& status) {
  const bool counts_down = counts_down_->isChecked();
  required_->SetValue(facts.amplitude);
  acceleration_->SetValue(status.last_shock.acceleration);
  velocity_->SetValue(status.last_shock.motion.velocity_mm_s);
  displacement_->SetValue(status.last_shock.motion.displacement_mm);
  voltage_->SetValue(status.drive_peak_mv);
  transfer_.value->SetValue(status.coefficient);
  shocks_done_->SetValue(static_cast<float>(counts_down ? facts.count - status.shocks_done : status.shocks_done));
  shock_count_->SetValue(static_cast<float>(facts.count));
  ShowTimes(status.elapsed_s, facts.test.total_s, counts_down);
}

void ShockWindow::RefreshStatus() {
  shows_test_ ? ShowStatus(series_.facts, series_.results.status) : ShowStatus(CurrentFacts(), {});
}

void ShockWindow::SetUpResponseChart() {
  const Band band = ResponseBand();
  chart().SetOsc(1);
  chart().SetNarrowspec(0);
  chart().SetTypeLine(0);
  chart().FormatX(band.x_format);
  chart().SetTextXAxis("Гц");
  chart().SetTextYAxis(editor_->unit());
  chart().SetSize(static_cast<int>(FftSizeFor(input_rate_hz_) / 2));
  chart().SetNumber(2);
  SetXRange(chart(), 0, input_rate_hz_ / 2);
  chart().ShowX(band.low_hz, band.high_hz);
  for (const int index : {0, 1}) DrawCurve(chart(), index, {}, {});
}

void ShockWindow::DrawResponse(const InverseResponse& response) {
  std::vector<float> decades = response.magnitude;
  for (float& value : decades) value = std::log10(value);
  DrawCurve(chart(), 0, {"амплитуда %.6f", 0x00C800}, decades);
  DrawCurve(chart(), 1, {"фаза %.6f", 0xC80000}, response.phase);

  constexpr std::size_t kFallingBins = 8;  // At either end of the band, towards its floor.
  const double share = std::min(2 * ResponseBand().high_hz / input_rate_hz_, 1.0);
  const auto bins = static_cast<std::size_t>(share * static_cast<double>(decades.size()));
  if (bins <= 2 * kFallingBins) return;
  const auto in_band = [&](std::span<const float> values) {
    return dsp::MinMax(values.subspan(kFallingBins, bins - 2 * kFallingBins));
  };
  const auto magnitude = in_band(decades);
  const auto phase = in_band(response.phase);
  const double lowest = std::min(magnitude.min, phase.min);
  const double span = std::max(magnitude.max, phase.max) - lowest;
  chart().SetMathly(lowest - 0.1 * span);
  chart().SetMathdy(1.2 * span);
}

}  // namespace qelora::shaker
