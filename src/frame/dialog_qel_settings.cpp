// The shell's settings: applying them, their file, and what the panel and the unit host send.

#include <QScopedValueRollback>
#include <utility>

#include "frame/dialog_qel.h"
#include "platform/files.h"

namespace qelora::frame {

void CDialog_QEL::Reconfigure() {
  if (CanApply()) {
    RunApply(CollectBlock(), SettingsSource::kServer);
  } else {
    waiting_reconfigure_ = true;
  }
}

std::optional<QByteArray> CDialog_QEL::LoadParameters() {
  return block_rules_.Load(settings_path_);
}

bool CDialog_QEL::SaveParameters() {
  return platform::ReplaceFile(settings_path_, OutgoingBlock());
}

void CDialog_QEL::Apply(const QByteArray& block, SettingsSource source) {
  if (CanApply()) RunApply(block, source);
}

void CDialog_QEL::RunApply(QByteArray block, SettingsSource source) {
  const QScopedValueRollback applying(applying_, true);
  // Before the readers come to a stop, as the list in which the block's indexes count may shift meanwhile.
  RefreshChannels();
  const ReaderSet::Hold hold = HoldReaders();
  block_rules_.WriteIdentity(block);
  ApplyBlock(block, source);
  QTimer::singleShot(0, this, &CDialog_QEL::ServeWaiting);
}

void CDialog_QEL::ServeWaiting() {
  // A command that runs an event loop must end before the next begins.
  if (!CanApply() || serving_) return;
  const QScopedValueRollback serving(serving_, true);
  while (!closing_) {
    if (waiting_block_) {
      RunApply(*std::exchange(waiting_block_, std::nullopt), SettingsSource::kPanel);
    } else if (std::exchange(waiting_reconfigure_, false)) {
      Reconfigure();
    } else if (waiting_request_) {
      OnPanelGetSettings(*std::exchange(waiting_request_, std::nullopt));
    } else if (const std::optional<unit::UnitCommand> command = unit_.FetchCommand()) {
      OnUnitEvent(*command);
    } else {
      return;
    }
  }
}

QByteArray CDialog_QEL::OutgoingBlock() {
  QByteArray block = CollectBlock();
  block_rules_.WriteIdentity(block);
  if (panel_word_) block_rules_.WritePanelWord(block, *panel_word_);
  return block;
}

std::int64_t CDialog_QEL::OnMessage(const platform::Message& message) {
  switch (message.id) {
    case WM_PANEL_GETSETTINGS:
      return OnPanelGetSettings(static_cast<std::int32_t>(message.wparam));
    case platform::WM_COPYDATA:
      if (!info_.block_introduces_panel) return OnPanelSettings(message.data);
      MeetPanel(message);
      OnPanelSettings(message.data);
      return 0;
    case WM_FRAME_COMMAND:
    case WM_FRAME_COMMAND_2:
      if (initialised_) OnProgramCommand(message.wparam, message.lparam);
      return 0;
    default:
      return initialised_ ? OnWindowMessage(message) : 0;
  }
}

std::int64_t CDialog_QEL::OnPanelGetSettings(std::int32_t word) {
  if (!CanApply()) {
    waiting_request_ = word;
    return 0;
  }
  if (IsOlder()) panel_word_ = word;
  const QByteArray block = OutgoingBlock();
  if (block.isEmpty()) return 0;
  if (const auto answer = panel_.SendSettings(info_.settings.copy_data_code, block)) return *answer;
  if (!IsOlder()) return 0;
  if (info_.complains_without_panel && !IsHosted()) panel_.ComplainOfMissingPanel();
  return word;
}

void CDialog_QEL::MeetPanel(const platform::Message& copy_data) {
  const std::optional<std::int32_t> word = block_rules_.ReadPanelWord(copy_data.data);
  if (!word) return;
  panel_.AdoptPanel(static_cast<platform::WindowId>(copy_data.wparam));
  number_from_panel_ = word;
}

std::int64_t CDialog_QEL::OnPanelSettings(const QByteArray& block) {
  if (!block_rules_.AcceptsFromPanel(block)) {
    if (info_.refused_block_restarts && CanApply()) RunApply(CollectBlock(), SettingsSource::kPanel);
    return IsOlder() ? 1 : 0;
  }
  waiting_block_ = block;
  if (CanApply()) RunApply(*std::exchange(waiting_block_, std::nullopt), SettingsSource::kPanel);
  return 1;
}

}  // namespace qelora::frame
