#include "analysis/waveletview/main_dialog.h"

#include <QApplication>
#include <QLabel>
#include <QScopedValueRollback>
#include <memory>
#include <utility>

#include "activex/common/number_entry.h"
#include "activex/spectrogram/colour_bar.h"
#include "analysis/common/input_channel.h"
#include "analysis/common/picture_rows.h"
#include "analysis/common/side_column.h"
#include "analysis/common/validation.h"
#include "analysis/waveletview/scalogram.h"
#include "dsp/statistics.h"
#include "frame/remote_fields.h"
#include "frame/result_file.h"
#include "frame/value_format.h"
#include "platform/numbers.h"
#include "server/pathctl/pathctl.h"

namespace qelora::waveletview {
namespace {

using analysis::NewButton;
using frame::Named;
using frame::SettingsSource;

const frame::RemoteFields<Settings> kRemoteFields{
    {0, &Settings::channel},
    {1, &Settings::wavelet},
    {2, &Settings::levels},
    {3, &Settings::span_s},
    {17, [](const unit::UnitCommand&, Settings&) {}},
};
constexpr int kColourSpanCommand = 4;

}  // namespace

MainDialog::MainDialog() : Instrument(kProgram) {
  picture_->SetTimeAcross(true);
  picture_->SetReadoutFormat(QString("Частота %.3f Гц   Время %.3f сек   Коэффициент ") + frame::kAnySize);
  picture_->SetXUnit("Гц");
  picture_->SetTimeUnit("сек");
  frame::ApplyGraphColors(picture_);
  frame::ApplyGraphColors(colours_);
  for (int wavelet = 0; wavelet < dsp::kWaveletCount; ++wavelet) wavelet_->addItem(WaveletText(wavelet));
  for (int levels = 1; levels <= dsp::CCustomWaveletview::kMostLevels; ++levels) {
    levels_->addItem(QString::number(levels));
  }
  channel_->SetHint("Выбор канала");
  activex::RestrictToNumber(span_, activex::Sign::kPositive);

  analysis::LayOutAnalyser(*this, picture_, NewSideColumn());
  picture_->setToolTip("Двумерный график коэффициентов быстрого дискретного вейвлет-преобразования");
  resize(size().grownBy({0, 0, 0, colours_->minimumSizeHint().height()}));
  ConnectControls();
  if (!analysis::HasFastChannel(channels())) RequestClose();
}

QWidget* MainDialog::NewSideColumn() {
  start_stop_ = NewButton(
      "start_stop", "Стоп", [this] { ToggleRunning(); }, "Запуск/остановка вычислений");
  auto* side = new QWidget;
  analysis::LayOutSideColumn(
      *side, {start_stop_,
              NewButton(
                  "save", "Запись", [this] { WriteResult(); }, "Запись текущих данных в файл *.gru"),
              new QLabel("Сигнал"), Named(channel_, "channel", channel_->toolTip()),
              analysis::NewInputLevelBar([this] { return port().CurLevel(settings().channel); },
                                         "Текущий уровень сигнала выбранного канала"),
              new QLabel("Интервал, с"), Named(span_, "span", "Временной интервал отображения"),
              NewButton(
                  "apply_span", "Применить", [this] { ApplyTypedSpan(); },
                  "Задание нового значения временного интервала отображенния"),
              new QLabel("Вейвлет"), Named(wavelet_, "wavelet", "Тип материнского вейвлета"), new QLabel("Уровень"),
              Named(levels_, "levels", "Уровень разложения")});
  analysis::FillSideColumn(
      *side, Named(colours_, "colours", "Выбор цветовой палитры отображения коэффициентов преобразования"));
  return side;
}

void MainDialog::ConnectControls() {
  const auto edit = [this](std::int32_t Settings::*field, int first) {
    return [=, this](int index) { Edit([&](Settings& settings) { settings.*field = first + index; }); };
  };
  connect(channel_, &activex::CChanpickCtrl::ChannelPicked, this, edit(&Settings::channel, 0));
  connect(wavelet_, &QComboBox::activated, this, edit(&Settings::wavelet, 0));
  connect(levels_, &QComboBox::activated, this, edit(&Settings::levels, 1));
  connect(span_, &QLineEdit::returnPressed, this, &MainDialog::ApplyTypedSpan);

  // Of whatever range the user makes, only the span is kept.
  activex::CoupleColourBar(*picture_, *colours_);
  const auto take_users_choice = [this] {
    fits_colours_ = false;
    TakeColourSpan();
  };
  connect(colours_, &colorbar::CColorbarCtrl::MouseUp, this, take_users_choice);
  connect(colours_, &colorbar::CColorbarCtrl::MouseWheel, this, take_users_choice);
  connect(picture_, &activex::CHeatplotCtrl::ViewChanged, this, take_users_choice);
}

// Settings ------------------------------------------------------------------------------------------------------------

void MainDialog::Validate(Settings& wanted) const {
  wanted.header.word = InstanceNumber();
  waveletview::Validate(wanted);
}

void MainDialog::OnApplyParameters(const Settings& previous, SettingsSource source) {
  const frame::ChannelInfo channel = channels()[settings().channel];
  if (!IsInitialised()) pictured_ = {previous, channels()[previous.channel]};
  if (HasNewScale(0) && !obeying_host_) fits_colours_ = true;
  if (source != SettingsSource::kProgram && source != SettingsSource::kServer) {
    fits_colours_ = settings().colour_span == 0;
  }
  const bool goes_on =
      source == SettingsSource::kServer && reader().IsRunning() && channel.Signal() == pictured_.channel.Signal();
  JournalChanges({settings(), channel},
                 obeying_host_ || source == SettingsSource::kFile || source == SettingsSource::kPanel);
  if (channel.rate_hz > 0) {
    EditWithoutApply(
        [&](Settings& s) { s.span_s = static_cast<float>(s.Rows(channel.rate_hz) * s.Bands()) / channel.rate_hz; });
  }
  pictured_ = {settings(), channel};

  setWindowTitle(QString(kProgram.title) + " - " + channel.Title());
  channel_->SetChannel(settings().channel);
  wavelet_->setCurrentIndex(settings().wavelet);
  levels_->setCurrentIndex(settings().levels - 1);
  span_->setText(platform::FormatNumber(u"%.4f", settings().span_s));
  if (goes_on) return;
  ConfigurePicture();
  ShowColourSpan();
  if (running_) StartReader();
}

void MainDialog::JournalChanges(const Choice& wanted, bool is_whole_set) {
  QStringList notes = ChangeNotes(pictured_, wanted);
  if (is_whole_set) {
    if (wanted.settings.span_s != pictured_.settings.span_s) {
      notes << kNewSpan + platform::FormatNumber(u"%.3fсек", wanted.settings.span_s);
    }
    notes.prepend("Начало обработки нового набора параметров");
    notes.append("Завершение обработки нового набора параметров");
  }
  for (const QString& note : notes) ReportMessage(note);
}

void MainDialog::ConfigurePicture() {
  const double rate_hz = pictured_.channel.rate_hz;
  const double band_hz = rate_hz / 2 / settings().Bands();
  rows_.Clear();
  picture_->SetColumns(settings().Bands() + 1);
  picture_->SetRows(settings().Rows(rate_hz));
  picture_->SetRowStep(settings().Bands() / rate_hz);
  row_clock_ = analysis::RowClock(picture_->RowStep());
  // The zero with which a row begins lies below 0 Hz, out of sight.
  picture_->SetXFirst(-band_hz / 2);
  picture_->SetXLast((rate_hz - band_hz) / 2);
  picture_->SetXStart(band_hz / 2);
  picture_->SetXSpan(rate_hz / 2 - band_hz);
  picture_->BringCursorIntoView();
  picture_->Clear();
}

void MainDialog::ShowColourSpan() {
  // Zero lies a little above the darkest colour.
  constexpr double kShareBelowZero = 0.4 / 3;
  constexpr float kFirstSpan = 3;
  const float span = settings().colour_span > 0 ? settings().colour_span : kFirstSpan;
  picture_->SetLevelLow(-kShareBelowZero * span);
  picture_->SetLevelSpan(span);
  activex::ShowLevelsOnBar(*picture_, *colours_);
}

void MainDialog::TakeColourSpan() {
  EditWithoutApply([this](Settings& settings) { settings.colour_span = static_cast<float>(picture_->LevelSpan()); });
  ShowColourSpan();
}

void MainDialog::ApplyTypedSpan() {
  if (span_->text() == platform::FormatNumber(u"%.4f", settings().span_s)) return;
  Settings wanted = CollectedSettings();
  wanted.span_s = static_cast<float>(frame::TypedNumber(*span_).value_or(wanted.span_s));
  Validate(wanted);
  ReportMessage(kNewSpan + platform::FormatNumber(u"%.3gc", wanted.span_s));
  RequestApply(wanted);
}

// The server and the unit host ----------------------------------------------------------------------------------------

void MainDialog::OnServerFileMode(int) {
  Reconfigure();
  reader().SyncTime();
}

void MainDialog::OnServerStartFile(int) {
  reader().SetTime(port().CurrentTime(settings().channel));
}

void MainDialog::OnUnitEvent(const unit::UnitCommand& command) {
  if (command.code == kColourSpanCommand) pending_colour_span_ = static_cast<float>(command.value);
  Settings wanted = CollectedSettings();
  if (!kRemoteFields.Write(command, wanted)) return;
  if (pending_colour_span_) fits_colours_ = false;
  wanted.colour_span = std::exchange(pending_colour_span_, std::nullopt).value_or(wanted.colour_span);
  const QScopedValueRollback obeying(obeying_host_, true);
  RequestApply(wanted);
}

// Running -------------------------------------------------------------------------------------------------------------

void MainDialog::ToggleRunning() {
  running_ = !running_;
  start_stop_->setText(running_ ? "Стоп" : "Старт");
  // A picture that was stopped stays, whatever happens on the server.
  SetEventsEnabled(running_);
  if (running_) return Reconfigure();
  reader().Pause();
}

void MainDialog::StartReader() {
  const auto scalogram = std::make_shared<Scalogram>(settings().wavelet, settings().levels);
  const frame::BlockShape shape = reader().Prepare(PlanFor(settings(), pictured_.channel.rate_hz));
  reader().SetPollInterval(analysis::PollIntervalFor(shape.step_s, port().IsFileGPS()));
  reader().Start([this, scalogram](const frame::Block& block) {
    const bool is_finite = dsp::AllFinite(block.samples.front());
    if (!block.continues || !is_finite) scalogram->Reset();
    if (is_finite) rows_.Post({scalogram->Rows(block.samples.front()), block.end_s});
  });
}

void MainDialog::ShowRows(const Rows& rows) {
  analysis::AppendRows(*picture_, rows.levels, rows.end_s, row_clock_);
  if (!fits_colours_) return;
  picture_->FitLevelRange();
  TakeColourSpan();
  fits_colours_ = picture_->Row(0).empty();
}

void MainDialog::WriteResult() {
  using pathctl::CPathctlCtrl;
  if (picture_->Row(picture_->Rows() - 1).empty()) return ShowError(frame::kNoResultToSaveText);
  std::optional<QString> path;
  if (running_) {
    CPathctlCtrl::GetNextSignals();  // With it comes a new result folder.
    path = CPathctlCtrl::Pathctl(pathctl::kDirResult) + "waveletview.gru";
  } else {
    path = frame::AskResultPath(
        this, {.prefix = kProgram.name, .extension = ".gru", .filter = "Файл результатов (*.gru);;Все файлы (*)"});
  }
  if (!path) return;

  for (int line = 0; const QString& comment : FileComments(pictured_)) picture_->SetComment(line++, comment);
  if (!picture_->Save(*path)) return ShowSaveError(*path);
  if (running_) QApplication::beep();
}

}  // namespace qelora::waveletview
