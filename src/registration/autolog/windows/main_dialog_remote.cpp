// The commands of a unit host.

#include <QFileInfo>

#include "platform/bytes.h"
#include "registration/autolog/windows/main_dialog.h"

namespace qelora::autolog {
namespace {

/// The replies have the number of their command as their kind.
enum RemoteCommand {
  kChooseDevice,
  kCountFiles,
  kDescribeFile,
  kReadClock,
  kSetClocks,
  kSelectFile,
  kDownloadFile,
  kUploadFile,
  kQuit,
};

constexpr float kBusyReply = -1;

/// UTF-16, two letters to a float. An odd last one is left out.
std::vector<float> AsFloats(const QString& text) {
  return platform::VectorFromBytes<float>(platform::BytesOf(text.toStdU16String()));
}

/// All 0 when the clock could not be read.
std::vector<float> ClockFields(const QDateTime& clock) {
  const QDate date = clock.date();
  const QTime time = clock.isValid() ? clock.time() : QTime(0, 0);
  const int fields[] = {date.day(), date.month(), date.year(), time.hour(), time.minute(), time.second(), time.msec()};
  return {std::begin(fields), std::end(fields)};
}

}  // namespace

void CAutologDlg::AttachUnit() {
  if (!unit_.Attach()) return;
  connect(&unit_, &unit::CDUnit::CommandWaiting, this, &CAutologDlg::ServeUnit);
  connect(&unit_, &unit::CDUnit::CloseRequested, this, &QDialog::reject);
  connect(&unit_, &unit::CDUnit::ShowRequested, this, [this](bool shown) {
    is_shown_by_host_ = shown;
    setVisible(shown);
  });
}

void CAutologDlg::ServeUnit() {
  while (!is_serving_ && !recorders_.empty()) {
    const auto command = unit_.FetchCommand();
    if (!command) return;
    if (transfer_ == Transfer::kDownload || transfer_ == Transfer::kUpload) {
      unit_.SendResult(kBusyReply);
    } else {
      OnUnitCommand(*command);
    }
  }
}

void CAutologDlg::OnUnitCommand(const unit::UnitCommand& command) {
  const auto go_on = [this] {
    is_serving_ = false;
    ServeUnit();
  };
  const int index = command.Integer();
  const bool is_file = index >= 0 && index < std::ssize(listing_.files);
  switch (command.code) {
    case kChooseDevice:
      is_serving_ = index >= 0 && index < std::ssize(recorders_);
      if (is_serving_) ChooseDevice(index, go_on);
      break;
    case kCountFiles:
      is_serving_ = true;
      RunLocked(&Session::ListCard, [this, go_on] {
        unit_.SendResult(listing_.files.size(), kCountFiles);
        go_on();
      });
      break;
    case kDescribeFile:
      if (is_file) unit_.SendResults(AsFloats(listing_.files[index].ListLine()), kDescribeFile);
      break;
    case kReadClock:
      is_serving_ = true;
      worker_.Fetch<QDateTime>(Chosen(), &Session::ReadRecorderClock, this, [this, go_on](const QDateTime& clock) {
        unit_.SendResults(ClockFields(clock), kReadClock);
        go_on();
      });
      break;
    case kSetClocks:
      is_serving_ = true;
      SetRecorderClocks(go_on);
      break;
    case kSelectFile:
      if (is_file) card_->Select(index);
      break;
    case kDownloadFile:
      if (SelectedCardFiles().size() != 1 || command.text.isEmpty()) break;
      SetFolder(QFileInfo(command.text).absoluteFilePath());
      StartCardDownload();
      break;
    case kUploadFile:
      if (const QFileInfo file(command.text); file.isFile()) {
        SetFolder(file.absolutePath());
        StartCardUpload({file.absoluteFilePath()});
      }
      break;
    case kQuit:
      QDialog::reject();
      break;
  }
}

}  // namespace qelora::autolog
