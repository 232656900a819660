#pragma once

#include <concepts>
#include <optional>
#include <utility>

#include "frame/chosen_channels.h"
#include "frame/dialog_qel.h"
#include "frame/result_queue.h"

namespace qelora::frame {

/// The base of an instrument's main dialog, of either family. See docs/instruments.md.
///
/// `Settings` is the stored block: a plain struct whose member initialisers are the defaults. It may come filled with
/// any bytes, so it has no `bool`. Whichever way settings come, they pass `Validate` and then `OnApplyParameters`.
template <typename Settings>
class Instrument : public CDialog_QEL {
 public:
  /// The settings in use; always valid.
  const Settings& settings() const { return settings_; }

  /// Validates and applies a whole block, such as the result of a parameters dialog.
  /// It is ignored before `FinishInit` and inside `OnApplyParameters`, so setting a control there has no echo.
  void RequestApply(const Settings& wanted) { RequestApply(wanted, channels()); }
  /// The same for a dialog that has been open for a while: the user chose by the list `shown` there.
  void RequestApply(Settings wanted, const ChannelList& shown) {
    if (!CanApply()) return;
    chosen_.Take(wanted, shown, SettingsSource::kProgram);
    if (before_stand_in_) {
      FitToChannels(wanted);
      if (ToBytes(wanted) != ToBytes(Collected())) before_stand_in_.reset();
    }
    Apply(ToBytes(wanted), SettingsSource::kProgram);
  }

  /// The same for a dialog that has followed the list by itself, with the `chosen()` that it began with.
  void RequestApply(const Settings& wanted, const ChannelList& shown, const ChosenChannels& chosen) {
    if (!CanApply()) return;
    chosen_ = chosen;
    RequestApply(wanted, shown);
  }

  /// `RequestApply` of the present settings with a change: `Edit([&](Settings& s) { s.averaging = index; })`.
  void Edit(std::invocable<Settings&> auto change) {
    if (!CanApply()) return;
    Settings wanted = CollectedSettings();
    change(wanted);
    RequestApply(wanted);
  }

  /// Validates and keeps a change that needs no `OnApplyParameters`. The readers stand still meanwhile.
  void EditWithoutApply(std::invocable<Settings&> auto change) {
    const ReaderSet::Hold hold = HoldReaders();
    chosen_.Place(settings_, channels());
    change(settings_);
    // What a program sets while settings are applied fits them to the stand-in.
    if (before_stand_in_ && CanApply()) change(*before_stand_in_);
    chosen_.Take(settings_, channels(), SettingsSource::kProgram);
    FitToChannels(settings_);
  }

  /// The settings in use, brought up to date by `CollectSettings`, and with them `channels`: what is chosen next counts
  /// in that list.
  Settings CollectedSettings() {
    RefreshChannels();
    return Collected();
  }

  /// `CollectedSettings`, and the channels among which those choose: for a dialog, during which the list may shift.
  struct Shown {
    Settings settings;
    ChannelList channels;
  };
  Shown ShownSettings() { return {.settings = CollectedSettings(), .channels = channels()}; }

 protected:
  explicit Instrument(const ProgramInfo& info)
      : CDialog_QEL(info, sizeof(Settings)), chosen_(info.settings.channels, IsHosted()) {}

  const ChosenChannels& chosen() const { return chosen_; }
  /// Where to measure, for a block that has room for the channel's identity alone.
  int ChosenIndex() const { return chosen_.Index(); }
  /// For `OnApplyParameters`: whether the user has turned to a channel of another unit or range, or given it one, so
  /// that the former view is of no use. `place` counts in `SettingsFormat::channels`.
  bool HasNewScale(int place) { return chosen_.HasNewScale(place, channels()); }

  /// Makes every field valid, whatever it holds: ranges, NaN, the ends of texts. The shell has seen to the channels
  /// that `SettingsFormat::channels` names.
  virtual void Validate(Settings& settings) const = 0;

  /// Takes `settings()` over: sets the controls and starts the reader. The readers stand still meanwhile, so it may
  /// touch whatever their handlers use. The first call, in which `IsInitialised` is false, must set everything up.
  virtual void OnApplyParameters(const Settings& previous, SettingsSource source) = 0;

  /// Defaults that member initialisers cannot give.
  virtual void SetDefaults(Settings& /*settings*/) {}

  /// Writes what lives in the controls, such as a chart's block, before the settings are saved, sent or edited.
  virtual void CollectSettings(Settings& /*settings*/) {}

  // For a program with an `AwaitedChannel`: its `Take` for a block from outside, and its `Name` for one that leaves.
  virtual void TakeChannels(Settings& /*settings*/) {}
  virtual void NameChannels(Settings& /*settings*/) const {}

  /// For a program that goes on with several sets of settings: from now on it finds their channels itself.
  void LeaveChannelsToProgram() {
    chosen_ = ChosenChannels({});
    before_stand_in_.reset();
  }
  void KeepChosen(ChannelList& present) const override { chosen_.KeepIn(present); }

  std::optional<QByteArray> LoadParameters() override {
    if (chosen_.AreBesideBlock()) chosen_.Restore(LoadChannels(SettingsPath()));
    return CDialog_QEL::LoadParameters();
  }
  bool SaveParameters() override {
    // The block is written by the present list, in which the identities' indexes count too.
    const bool has_block = CDialog_QEL::SaveParameters();
    return (!chosen_.AreBesideBlock() || SaveChannels(SettingsPath(), chosen_.Stored(channels()))) && has_block;
  }

 private:
  QByteArray DefaultBlock() final {
    Settings defaults{};
    SetDefaults(defaults);
    return ToBytes(defaults);
  }

  /// For the file and for the panel, which may give it back long after the stand-ins have gone.
  QByteArray CollectBlock() final {
    Settings collected = CollectedSettings();
    if (before_stand_in_ && !chosen_.AreThere(channels())) {
      collected = *before_stand_in_;
      CollectSettings(collected);
      chosen_.Place(collected, channels());
    }
    chosen_.NameMeant(collected);
    NameChannels(collected);
    return ToBytes(collected);
  }

  void ApplyBlock(const QByteArray& block, SettingsSource source) final {
    const Settings previous = settings_;
    const bool is_from_outside = source != SettingsSource::kProgram && source != SettingsSource::kServer;
    Settings wanted = source == SettingsSource::kServer ? Collected() : FromBytes<Settings>(block);
    if (is_from_outside) {
      chosen_.Take(wanted, channels(), source);
      TakeChannels(wanted);
    }
    if (chosen_.AreThere(channels())) {
      before_stand_in_.reset();
    } else if (is_from_outside) {
      before_stand_in_ = wanted;
    } else if (source == SettingsSource::kServer && !before_stand_in_) {
      before_stand_in_ = previous;
    }
    FitToChannels(wanted);
    settings_ = wanted;
    OnApplyParameters(previous, source);
  }

  Settings Collected() {
    Settings collected = before_stand_in_ && chosen_.AreThere(channels()) ? *before_stand_in_ : settings_;
    CollectSettings(collected);
    FitToChannels(collected);
    return collected;
  }

  void FitToChannels(Settings& settings) {
    chosen_.Place(settings, channels());
    Validate(settings);
  }

  Settings settings_{};
  ChosenChannels chosen_;
  /// The settings as they were asked for, while a stand-in or a record has them fitted to itself. An edit makes them
  /// obsolete.
  std::optional<Settings> before_stand_in_;
};

}  // namespace qelora::frame
