// The settings file, the launcher panel and the unit host.

#include <algorithm>
#include <cstdlib>

#include "recording/writer/main_dialog.h"

namespace qelora::writer {

void CWriterDlg::OnUnitEvent(const unit::UnitCommand& command) {
  const int value = command.Integer();
  switch (static_cast<Command>(command.code)) {
    case Command::kStart:
      return StartRecordFiles();
    case Command::kStop:
      return StopRecordFiles();
    case Command::kNextFolder:
      return NextFolder();
    case Command::kPreamble:
      return preamble_->SetSeconds(value);
    case Command::kDuration:
      return duration_->SetSeconds(value);
    case Command::kChannel:
      if (value != 0 && std::llabs(value) <= list_->rowCount()) list_->SetTicked(std::abs(value) - 1, value > 0);
      return;
    case Command::kFolder:
      folder_->SetFolder(command.text);
      return folder_->setText(command.text);  // Whole, as the host gave it.
    case Command::kContinuous:
      return continuous_->setChecked(value != 0);
    case Command::kRebuildList:
      // With a change that is still to be taken up, which would soon break the next record off.
      if (settling_.isActive()) {
        TakeUpChannels();
      } else {
        RebuildChannelList();
      }
      return recorder_.CutShort();
  }
}

QByteArray CWriterDlg::CollectBlock() {
  return ToPanelBlock(CollectSettings());
}

void CWriterDlg::ApplyBlock(const QByteArray& block, frame::SettingsSource source) {
  if (source == frame::SettingsSource::kPanel) ApplyPanelBlock(block);
  if (!IsInitialised()) StartUp();
}

bool CWriterDlg::SaveParameters() {
  return SaveSettings(SettingsPath(), CollectSettings());
}

void CWriterDlg::LoadSettingsFile() {
  if (start_mode() != frame::StartMode::kPanel) loaded_ = LoadSettings(SettingsPath());
  for (const Channel& channel : listed_) {
    if (loaded_.Ignores(channel)) list_->SetTicked(channel.index, false);
  }
  ShowTimes(loaded_);
}

Settings CWriterDlg::CollectSettings() const {
  Settings settings = loaded_;
  settings.duration = duration_->Number();
  settings.preamble = preamble_->Number();
  settings.continuous = continuous_->isChecked();
  if (!listed_.empty() && listed_.front().is_stand_in) return settings;  // Its boxes last as long as that.
  settings.ignored_channels.clear();
  const std::vector<Channel> chosen = ChosenChannels();
  for (const Channel& channel : listed_) {
    if (channel.name.isEmpty() || list_->IsTicked(channel.index)) continue;
    const IgnoredChannel alone{channel.name, channel.ref.id};
    // A namesake that is to be recorded may be away. Programs' channels are not ticked at first anyway.
    const bool is_meant_alone = channel.from_program || std::ranges::count(loaded_.ignored_channels, alone) > 0 ||
                                std::ranges::count(chosen, channel.name, &Channel::name) > 0;
    settings.ignored_channels.push_back(is_meant_alone ? alone : IgnoredChannel{channel.name});
  }
  return settings;
}

void CWriterDlg::ShowTimes(const Settings& settings) {
  continuous_->setChecked(settings.continuous);
  preamble_->SetText(settings.preamble);
  {
    const QSignalBlocker one_check(duration_);
    duration_->SetText(settings.duration);
  }
  OnDurationChanged();
}

void CWriterDlg::ApplyPanelBlock(const QByteArray& block) {
  const std::optional<Settings> settings = FromPanelBlock(block, CollectSettings());
  if (!settings) return;
  // Rows that share a name may differ, and stay so unless the names have changed.
  if (!std::ranges::equal(settings->ignored_channels, CollectSettings().ignored_channels, {}, &IgnoredChannel::name,
                          &IgnoredChannel::name)) {
    loaded_.ignored_channels = settings->ignored_channels;
    for (const Channel& channel : listed_) list_->SetTicked(channel.index, !loaded_.Ignores(channel));
  }
  ShowTimes(*settings);  // The channels limit the preamble.
}

}  // namespace qelora::writer
