#include "generators/sweepshake/main_window.h"

#include <QAction>
#include <algorithm>

#include "generators/sweepshake/profile_chart.h"
#include "generators/sweepshake/project_file.h"
#include "platform/numbers.h"

namespace qelora::sweepshake {
namespace {

constexpr int kProfileClause = 26;
/// In mV, while there is no shaker.
constexpr float kDefaultReferenceLevel = 5000;

shaker::Program SweepProgram() {
  return {
      .test_name = "Синусоидальная вибрация",
      .description = "Программа управления вибростендами по заданному диапазону.",
      .log_file = "sweeptest.log",
      .settings_file = "sweepshake.cfg",
      .projects = {.extension = ".kwp",
                   .filter = "Файл диапазонов (*.kwp);;Все файлы (*)",
                   .open_title = "Загрузка файла диапазонов",
                   .save_title = "Сохранение файла диапазонов",
                   .examples = {"example_SWP_1.kwp", "example_SWP_2.kwp", "example_SWP_3.kwp", "example_SWP_4.kwp"}},
      .clause_prefix = "п. 4.4.",
      .wording = {.after_generator = ""},
      .server_error = {.advice = ". Перезапустите программу.", .clause = 32},
      .published_channels = kReferenceCount};
}

}  // namespace

CSweepshakeDlg::CSweepshakeDlg()
    : MainWindow(SweepProgram()),
      editor_(new CSweepEditor(shaker(), this)),
      report_(new CSweepReport(*this, results_, this)) {
  AddChannelStep({.has_methods = true, .off_entry = "Отключен"});
  AddEditorStep(editor_, {.picture = "profile",
                          .tool_tip = "Профиль испытания",
                          .menu_text = "Профиль виброиспытаний",
                          .open = {},
                          .is_ready = [this] { return editor_->HasInterval(); },
                          .refusal = {"Не задан профиль испытаний!", shaker::kRefusalColor, kProfileClause}});
  connect(editor_, &QDialog::finished, this, &CSweepshakeDlg::OnProfileEdited);
  AddResultWindow(report_, "report", "Отчёт");
  AddResultWindow(new shaker::CMultiAutolog(SweepRecorderStyle(), *this, recording_, this), "autolog",
                  "Самописец сигналов");
  BuildIndicators();
  SetUpFrequencyChart(chart());
}

std::optional<shaker::ProfileError> CSweepshakeDlg::LoadProfile(const QString& path) {
  const auto read = ReadProject(path);
  if (const auto* error = std::get_if<shaker::ProfileError>(&read)) return *error;
  const auto& project = std::get<Project>(read);

  const SweepProfile before = editor_->Profile();
  editor_->Load({project.bands, project.passes.value_or(before.passes), project.direction.value_or(before.direction)});
  channels().Load(project.channels);
  if (project.strategy) channels().LoadStrategy(*project.strategy);
  if (project.transfer_bounds) {
    transfer_.min->SetValue(static_cast<float>(project.transfer_bounds->first));
    transfer_.max->SetValue(static_cast<float>(project.transfer_bounds->second));
  }
  ShowTimes(0, 0);
  OnProfileEdited();
  return std::nullopt;
}

bool CSweepshakeDlg::SaveProfile(const QString& path) const {
  const SweepProfile profile = editor_->Profile();
  return sweepshake::WriteProject(path, {.bands = profile.bands,
                                         .channels = channels().ProjectChannels<Project::Channel>(),
                                         .strategy = static_cast<int>(channels().strategy()),
                                         .passes = profile.passes,
                                         .direction = profile.direction,
                                         .transfer_bounds = std::pair(transfer_.min->Value(), transfer_.max->Value())});
}

std::optional<shaker::JournalEntry> CSweepshakeDlg::CheckTest() const {
  const std::optional<QString> reason = CheckForStart(editor_->Profile(), shaker(), port()->Rate(port()->Echo()));
  if (!reason) return std::nullopt;
  return shaker::JournalEntry{*reason, shaker::kRefusalColor, kProfileClause};
}

std::unique_ptr<shaker::ControlLaw> CSweepshakeDlg::BeginTest(const shaker::LawContext& context) {
  const SweepSetup setup = CurrentSetup();
  results_ = {setup.profile, setup.rows};
  recording_ = {};
  DescribeReferences();
  DrawPreview(chart(), setup.profile, Quantity::kAcceleration, UsedRows());
  coefficients_->setEnabled(false);
  return std::make_unique<SweepLaw>(context, setup, Receiver(&CSweepshakeDlg::ShowProgress));
}

QStringList CSweepshakeDlg::SetupLines() const {
  using platform::FormatNumber;
  const SweepSetup setup = CurrentSetup();
  const Schedule schedule(setup.profile);
  QStringList lines;
  for (int index = 0; const shaker::CHANNELINFO& row : setup.rows) {
    lines << QString::asprintf("%d\tid=%d\ts=%s\tc=%d\tm=%d\t%s\t%s", index++, row.id, qUtf8Printable(row.name),
                               static_cast<int>(row.role), static_cast<int>(row.method),
                               qUtf8Printable(FormatNumber(u"%.4g", row.sensitivity)), qUtf8Printable(row.unit));
  }
  lines << QString::asprintf("kS=%.2f\tkR=%.2f\tdq=%d\tct=%d\tdt=%d\tftt=%.2f", setup.ramp_up, setup.control,
                             schedule.Passes(), static_cast<int>(setup.strategy),
                             static_cast<int>(setup.profile.direction), schedule.TotalDuration());
  for (double index = 0; const SweepSegment& segment : schedule.Segments()) {
    lines << platform::FormatNumbers(
        u"%.0f\tf1=%.1f\tf2=%.1f\ta1=%.4g\ta2=%.4g\tt=%.4g\t%.0f",
        {index++, segment.from.frequency_hz, segment.to.frequency_hz, segment.from.level_g, segment.to.level_g,
         segment.duration_s, static_cast<double>(segment.frequency_law)});
  }
  return lines;
}

void CSweepshakeDlg::OnTestEnded() {
  coefficients_->setEnabled(true);
  for (Lamp* lamp : {acceleration_, velocity_, displacement_}) lamp->SetValue(0);
  references_.Forget();
}

void CSweepshakeDlg::OnIdle() {
  if (!port()) return;
  DescribeReferences();
  references_.KeepAhead(*port());
}

void CSweepshakeDlg::BuildIndicators() {
  constexpr shaker::IndicatorFormat kTwoDecimals{.decimals = 2};
  shaker::IndicatorGroup* process = AddIndicatorGroup("Индикаторы процесса");
  frequency_ = process->AddIndicator("Частота генератора (Гц)", "frequency", kTwoDecimals);
  required_ = process->AddIndicator("Требуемое ускорение (g)", "required");
  acceleration_ = process->AddIndicator("Текущее ускорение (g)", "acceleration");
  velocity_ = process->AddIndicator("Текущая скорость (мм/с)", "velocity", kTwoDecimals);
  displacement_ = process->AddIndicator("Текущее перемещение (мм)", "displacement", {.decimals = 4});
  passes_left_ = process->AddIndicator("Оставшиеся проходы", "passes_left", {.positions = 4, .decimals = 0});
  voltage_ = process->AddIndicator("Напряжение генератора (В)", "voltage", {.positions = 6, .decimals = 4});

  transfer_ = AddTransferFields(
      {.title = "Коэффициент передачи (g/В)", .label = "Текущий коэффициент передачи"},
      [this] { TellLaw<SweepLaw>([watch = transfer_.Watch()](SweepLaw& law) { law.SetTransferWatch(watch); }); });

  const SweepSetup defaults;
  // At 1 the drive would never rise; below 1 a correction would overshoot.
  shaker::IndicatorGroup* coefficients = AddIndicatorGroup("Коэффициенты управления");
  ramp_up_ = coefficients->AddField("Коэффициент выхода на режим", "ramp_up",
                                    {.positions = 3, .decimals = 2, .min = 1.01f}, defaults.ramp_up);
  control_ = coefficients->AddField("Коэффициент управления", "control_coefficient",
                                    {.positions = 4, .decimals = 1, .min = 1}, defaults.control);
  coefficients_ = coefficients;
  AddViewToggle("Коэффициент управления", coefficients, false);
}

void CSweepshakeDlg::OnProfileEdited() {
  const SweepProfile profile = editor_->Profile();
  const bool shows_test = HasTestResults() && HasTestedProfile();
  DrawPreview(chart(), profile, Quantity::kAcceleration, shows_test ? UsedRows() : 0);
  if (shows_test) DrawChannelCurves(frequency_->Value());
  // The report keeps a test together with the profile that it was run by.
  if (HasTestResults()) return;
  results_ = {profile, {}};
  report_->Reload();
}

int CSweepshakeDlg::UsedRows() const {
  return static_cast<int>(std::ranges::count_if(ResultRows(), &shaker::CHANNELINFO::IsUsed));
}

SweepSetup CSweepshakeDlg::CurrentSetup() const {
  return {.shaker = shaker(),
          .rows = ResultRows(),
          .strategy = channels().strategy(),
          .profile = editor_->Profile(),
          .ramp_up = ramp_up_->Value(),
          .control = control_->Value(),
          .transfer = transfer_.Watch()};
}

void CSweepshakeDlg::ShowProgress(const SweepProgress& progress) {
  for (const CurvePoint& point : progress.points) results_.curves.Add(point);
  for (const shaker::RecordedSecond& second : progress.seconds) recording_.Add(second);
  results_.last_running = QDateTime::currentDateTime();

  const SweepStatus& status = progress.status;
  const std::pair<Lamp*, double> values[] = {
      {frequency_, status.frequency_hz},
      {required_, status.required_g},
      {acceleration_, status.control_g},
      {velocity_, 1000 * shaker::SineVelocityMS(status.control_g, status.frequency_hz)},
      {displacement_, shaker::SineDisplacementMm(status.control_g, status.frequency_hz)},
      {passes_left_, status.passes_left},
      {voltage_, status.drive_mv / 1000},
      {transfer_.value, status.transfer_g_v}};
  for (const auto& [lamp, value] : values) lamp->SetValue(static_cast<float>(value));
  ShowTimes(status.elapsed_s, status.total_s);
  DrawChannelCurves(status.frequency_hz);
}

void CSweepshakeDlg::DrawChannelCurves(double frequency_hz) {
  const std::vector<shaker::CHANNELINFO> rows = ResultRows();
  int index = kProfileCurveCount;
  for (std::size_t row = 0; row < rows.size(); ++row) {
    if (!rows[row].IsUsed()) continue;
    shaker::DrawCurve(chart(), index++, {shaker::ReadOutFormat(rows[row].name, "%.2f", "g"), rows[row].color},
                      results_.curves.Level(row));
  }
  chart().SetPx(static_cast<int>(results_.curves.Grid().PlaceOf(frequency_hz)));
}

void CSweepshakeDlg::DescribeReferences() {
  const auto rate_hz = static_cast<float>(port()->Rate(port()->Echo()));
  const float level_mv = shaker().voltage_v > 0 ? shaker().VoltageMv() : kDefaultReferenceLevel;
  const std::optional<int> echo = publisher().FindChannelById(port()->Echo());
  const std::optional<dataport::ChannelRef> source = echo ? publisher().Ref(*echo) : std::nullopt;
  if (!source || rate_hz == 0) return;
  const ReferenceDescription description{rate_hz, level_mv, source->number};
  if (std::exchange(reference_description_, description) == description) return;
  for (const int reference : {kSineReference, kCosineReference}) publisher().SetSource(reference, source->number);
  publisher().VrtChnInfo(kSineReference, "генератор_синус", "мВ", rate_hz, level_mv, 0, 0.001f);
  publisher().VrtChnInfo(kCosineReference, "генератор_косинус", "мВ", rate_hz, level_mv, 0, 0.001f);
}

}  // namespace qelora::sweepshake
