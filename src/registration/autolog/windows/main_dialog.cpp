#include "registration/autolog/windows/main_dialog.h"

#include "frame/panel_link.h"
#include "qxadc/device_change.h"
#include "registration/autolog/journal.h"
#include "registration/autolog/windows/messages.h"
#include "registration/autolog/windows/profile.h"
#include "registration/autolog/windows/save_dialog.h"

namespace qelora::autolog {

using namespace std::chrono_literals;

constexpr char kNoRecorder[] = "Поддерживаемое устройство не найдено\n";

CAutologDlg::CAutologDlg() {
  setWindowTitle(kProgramTitle);
  setWindowFlag(Qt::WindowMinimizeButtonHint);
  LayOut();
  EnableControls();
  const auto* link = new frame::PanelLink(this, [this](const platform::Message& message) {
    if (message.id == qxadc::kDeviceChangeMessage && !recorders_.empty()) {
      RecheckDevices();
      ListComputerFolder();
    }
    return 0;
  });
  port_.SetHostWindow(link->OwnWindow());

  connect(&worker_, &Worker::Failed, this, &CAutologDlg::ReportDeviceError);
  connect(&worker_, &Worker::Listed, this, &CAutologDlg::ShowListing);
  connect(&worker_, &Worker::Progressed, this, &CAutologDlg::ShowProgress);
  connect(&worker_, &Worker::FolderChanged, this, &CAutologDlg::KeepOutputFolder);
  connect(&worker_, &Worker::Asked, this, [this](const QString& question) {
    if (unit_.IsHosted()) {
      JournalError(question);
      return worker_.Answer(false);
    }
    QMessageBox* box = Confirm(*this, question, QMessageBox::Yes, [] {});
    // It comes by itself, and maybe under an Enter that was meant for the window before it.
    box->setDefaultButton(QMessageBox::No);
    connect(box, &QDialog::finished, this,
            [this, box] { worker_.Answer(box->clickedButton() == box->button(QMessageBox::Yes)); });
  });
  connect(&tick_, &QTimer::timeout, this, &CAutologDlg::Tick);
  connect(&keep_slot_, &QTimer::timeout, this, [this] {
    if (port_.NumFileUsed(0) == dataport::UseCode::kServerLost) RecheckDevices();
  });
  AttachUnit();
  QTimer::singleShot(100ms, this, &CAutologDlg::CompleteStartUp);
}

void CAutologDlg::reject() {
  if (transfer_ == Transfer::kNone || unit_.IsHosted()) return QDialog::reject();
  const QString activity = transfer_ == Transfer::kDownload ? "копирование с регистратора"
                           : transfer_ == Transfer::kUpload ? "копирование на регистратор"
                                                            : "форматирование";
  Confirm(*this, "Идет " + activity + ". Закрыть программу?", QMessageBox::Yes, [this] { QDialog::reject(); });
}

void CAutologDlg::setVisible(bool visible) {
  if (!visible || !unit_.IsHosted() || is_shown_by_host_) QDialog::setVisible(visible);
}

void CAutologDlg::CompleteStartUp() {
  SetFolder(FirstFolder());
  if (port_.Connect() < 0) return QDialog::reject();
  keep_slot_.start(100ms);
  tick_.start(1s);
  RecheckDevices();
}

void CAutologDlg::Tick() {
  // While others read, a module goes and comes back without a change of the count.
  const std::vector<RecorderEntry> before = std::exchange(modules_, ServerModules(port_));
  const auto has_come = [&](const RecorderEntry& module) { return std::ranges::count(before, module) == 0; };
  if (port_.QuanChan() != channel_count_ || std::ranges::any_of(modules_, has_come)) RecheckDevices();
  if (recorders_.empty() || std::exchange(is_reading_clock_, true)) return;
  worker_.Fetch<QDateTime>({}, &Session::ReadRecorderClock, this, [this](const QDateTime& time) {
    is_reading_clock_ = false;
    ShowClock(time);
  });
}

void CAutologDlg::RecheckDevices() {
  // One may be running already, and have missed the news.
  if (rechecks_waiting_ >= 2 || is_ending_) return;
  ++rechecks_waiting_;
  channel_count_ = port_.QuanChan();
  modules_ = ServerModules(port_);
  worker_.Fetch<DeviceList>({}, &Session::BuildDeviceList, this, [this](const DeviceList& list) {
    --rechecks_waiting_;
    AcceptDeviceList(list);
  });
}

void CAutologDlg::AcceptDeviceList(const DeviceList& list) {
  if (is_ending_) return;
  recorders_ = list.entries;
  const QSignalBlocker quiet(devices_);
  devices_->clear();
  for (const RecorderEntry& recorder : recorders_) devices_->addItem(recorder.caption);
  devices_->setCurrentIndex(list.chosen);
  EnableControls();
  if (!recorders_.empty()) return ServeUnit();

  is_ending_ = true;
  if (unit_.IsHosted()) {
    JournalError(kNoRecorder);
    QDialog::reject();
  } else {
    connect(Tell(*this, QMessageBox::Critical, kNoRecorder), &QDialog::finished, this, [this] { QDialog::reject(); });
  }
}

void CAutologDlg::ChooseDevice(int index, Worker::Done done) {
  const QSignalBlocker quiet(devices_);
  devices_->setCurrentIndex(index);
  ShowListing({});
  const auto is_held = std::make_shared<bool>(false);
  const auto introduce = [is_held](Session& session) {
    *is_held = true;
    session.Introduce();
  };
  RunLocked(introduce, [this, is_held, done = std::move(done)] {
    if (!*is_held) RecheckDevices();
    if (done) done();
  });
  // A list that was made before this choice would show the earlier one.
  if (rechecks_waiting_ > 0) RecheckDevices();
}

RecorderEntry CAutologDlg::Chosen() const {
  return devices_->currentIndex() >= 0 ? recorders_[devices_->currentIndex()] : RecorderEntry();
}

void CAutologDlg::ReportDeviceError(const QString& text) {
  if (unit_.IsHosted()) return JournalError(text);
  const auto shows_it = [&](const QMessageBox* box) { return box->isVisible() && box->text() == text; };
  if (std::ranges::none_of(findChildren<QMessageBox*>(), shows_it)) Tell(*this, QMessageBox::Critical, text);
}

void CAutologDlg::ShowClock(const QDateTime& time) {
  if (!time.isValid()) return;
  date_->setDate(time.date());
  time_->setTime(time.time());
}

void CAutologDlg::SetRecorderClocks(Worker::Done done) {
  worker_.Fetch<QDateTime>(Chosen(), &Session::SetRecorderClocks, this, [this, done](const QDateTime& time) {
    ShowClock(time);
    if (done) done();
  });
}

void CAutologDlg::EditParameters() {
  const auto setup = std::make_shared<std::optional<RecorderSetup>>();
  const auto edit = [this, setup, recorder = Chosen()] {
    if (!*setup) return RecheckDevices();
    auto* dialog = new Save(**setup, this);
    connect(dialog, &QDialog::accepted, this, [this, dialog, recorder] {
      if (recorder != Chosen()) return ReportDeviceError(kNoRecorder);
      RunLocked([plan = dialog->Plan(), shown = dialog->Setup()](Session& session) { session.WritePlan(plan, shown); },
                {}, Worker::AtClose::kFinish);
    });
    OpenOnce(*dialog);
  };
  RunLocked([setup](Session& session) { *setup = session.ReadSetup(); }, edit);
}

void CAutologDlg::EditSensors() {
  OpenOnce(*new profile(worker_, Chosen(), this));
}

}  // namespace qelora::autolog
