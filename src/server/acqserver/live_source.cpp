#include "server/acqserver/live_source.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <thread>

#include "server/acqserver/journal.h"
#include "server/acqserver/rings/common_time.h"
#include "server/acqserver/rings/list_lock.h"
#include "server/pathctl/pathctl.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/clients.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

using namespace std::chrono_literals;
using pathctl::CPathctlCtrl;

constexpr auto kCyclePeriod = 10ms;
constexpr auto kObservingPeriod = 1ms;
/// How long modules rest between a stop and a start, and between being closed and opened again.
constexpr auto kRestAfterStop = 100ms;
constexpr auto kRestAfterClose = 300ms;
/// An editor may still be writing devices.cfg when its change is seen.
constexpr auto kSettingsWriteTime = 100ms;

/// Above this rate of the first module the lower decades are left alone.
constexpr double kHighestDecimatedRateHz = 2'000'001;

bool AnyStreaming(const std::vector<Channel>& channels) {
  return std::ranges::any_of(channels, [](const Channel& channel) { return IsStreaming(channel.entry.Kind); });
}

int ModuleOf(const ChannelRings& rings) {
  return rings.entry().ChanId >> 8;
}

}  // namespace

LiveSource::LiveSource(const SharedState& state, ChannelTable& table, DeviceWatcher& watcher)
    : state_(state),
      table_(table),
      watcher_(watcher),
      settings_(pathctl::ConfigPath(formats::kDevicesConfigName)),
      clock_drift_(state),
      devices_(state, clock_drift_),
      starter_(state, devices_),
      time_base_(state),
      stray_clocks_(state) {
  ReadCalibration(CPathctlCtrl::Pathctl(pathctl::kDirCorrect), state.info());
  OpenDevices();
  Resume();
}

std::chrono::milliseconds LiveSource::CyclePeriod() const {
  if (demo_) return DemoSignals::kBlockPeriod;
  return starter_.ObservesBegin() ? kObservingPeriod : kCyclePeriod;
}

void LiveSource::Serve() {
  ServerInfoS& info = state_.info();
  const bool stopped = info.StopRequest == 1;
  DeviceNews news;
  if (stopped && devices_.IsRunning()) StopDevices();
  if (!stopped && state_.ledger().stop_was_abandoned.Load() != 0) {
    // It stopped them to identify a module, whose inputs it had changed for that.
    if (!devices_.IsRunning()) devices_.PutBackInputs();
    state_.ledger().stop_was_abandoned = 0;
  }
  if (devices_.IsRunning()) news = devices_.Read();
  if (devices_.IsRunning() && demo_) demo_->Generate(table_);
  table_.Commit();
  auto codes = devices_.TimeCodes();
  if (codes) {
    codes->lead_s += ahead_s_;  // So far their channels themselves are ahead since the start.
    time_base_.FollowTimeCodes(*codes, UptimeSeconds());
  }
  constexpr int kCyclesPerLook = 100;
  if (++cycles_ % kCyclesPerLook == 0) FollowClocks(codes.has_value());
  if (starter_.AwaitsBegin()) {
    FollowTimedStart();
  } else {
    if (stopped) time_base_.StandBeforeStart(UptimeSeconds());
    clock_drift_.Look(time_base_.Now());
  }
  SilenceAbandonedOutputs();

  // Whatever concerns the modules waits for the end of a stop request.
  Duties duties = stopped ? Duties() : CollectDuties(news);
  duties.relist |= info.virtual_channels_changed == ChangeFlag::kRequested;
  if (!duties.relist) return;

  // Held to the end, so that no client can keep the modules from starting again once they are stopped.
  const auto lock = ListLock::Try(state_);
  if (!lock) return;
  info.virtual_channels_changed.Change(ChangeFlag::kRequested, ChangeFlag::kRebuilding);
  if (duties.restart) info.dac_requests_changed.Change(ChangeFlag::kRequested, ChangeFlag::kRebuilding);
  CarryOut(duties, news);
  if (news.dac_changed) NotifyClients(state_, Notice::kModify, kDacChanged);
  NotifyClients(state_, Notice::kModify, kListRebuilt);
  info.virtual_channels_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
  info.dac_requests_changed.Change(ChangeFlag::kRebuilding, ChangeFlag::kDone);
}

void LiveSource::Suspend() {
  StopDevices();
  demo_.reset();
}

void LiveSource::Resume() {
  inputs_.clear();
  state_.info().start_time = {};
  devices_.Stop();
  settings_.Reload();
  GiveSettings();
  // The source may have been set while a record was played.
  const std::optional<DeviceAddress> source = devices_.TimeSource();
  if (source && time_base_.GoesBySource()) source_watcher_.AskAtOnce(*source);
  FollowSource();
  StartDevices(false);
}

/// The restart would do it, but any client that is stopped inside its lock can put that off.
void LiveSource::SilenceAbandonedOutputs() {
  for (const HeldOutput& held : held_outputs_) {
    if (server::IsDacAbandoned(state_, held.request)) devices_.SilenceOutput(held.module, held.output);
  }
}

LiveSource::Duties LiveSource::CollectDuties(const DeviceNews& news) {
  const bool dac_requested = state_.info().dac_requests_changed == ChangeFlag::kRequested;
  const bool gps_asks = time_base_.GpsAsksForStart();
  Duties duties;
  duties.rescan = watcher_.WantsRescan() || news.lost;
  duties.reload_settings = settings_.Changed();
  duties.restart = duties.rescan || news.interrupted || dac_requested || gps_asks || !devices_.IsRunning();
  duties.relist = duties.restart || duties.reload_settings;
  return duties;
}

void LiveSource::CarryOut(Duties duties, DeviceNews& news) {
  const bool resumes = !devices_.IsRunning();
  if (duties.reload_settings) {
    std::this_thread::sleep_for(kSettingsWriteTime);
    settings_.Reload();
  }
  if (duties.reload_settings && !duties.restart) {
    // New names and sensitivities alone do not interrupt the streams.
    GiveSettings();
    news = devices_.Read();
    table_.Commit();
    duties.restart = news.interrupted;
  }
  if (!duties.restart) {
    BuildChannelTable();
    return;
  }

  StopDevices();
  if (duties.rescan) {
    settings_.ForgetLost(devices_.modules().adc);
    devices_.Close();
  }
  std::this_thread::sleep_for(duties.rescan ? kRestAfterClose : kRestAfterStop);
  // A file that was saved just before a module came is noticed only now.
  if (duties.rescan && settings_.Changed()) settings_.Reload();
  if (duties.rescan) OpenDevices();
  if (duties.rescan || duties.reload_settings) GiveSettings();
  StartDevices(resumes);
}

void LiveSource::GiveSettings() {
  devices_.CountLook();
  settings_.ApplySettings(devices_.modules().adc);
  devices_.CountLook();
}

void LiveSource::OpenDevices() {
  watcher_.BeginScan();
  devices_.Open();
  // A module may come with its streams running, as one on Bluetooth does after a cut: both must begin anew, on one
  // tick.
  devices_.Stop();
  watcher_.SetKnown(devices_.modules());
}

void LiveSource::StopDevices() {
  devices_.ReadOverdue();
  devices_.Stop();
  echo_origins_.Remember(table_);
  // A pause is longer than this, so it can give back a small lead, and with time a large one.
  constexpr double kGivenBackS = 0.05;
  const double now_s = time_base_.Now();
  const auto lead_to_keep = [&](double reached_s) { return std::max(reached_s - now_s - kGivenBackS, 0.0); };
  ahead_s_ = lead_to_keep(ReachedTime());
  told_ahead_s_.clear();
  for (const ChannelRings* rings : table_.Listed()) {
    if (rings->HasTimeCodes()) told_ahead_s_[rings->entry().ChanId] = lead_to_keep(rings->UncorrectedTime());
  }
}

double LiveSource::ReachedTime() const {
  double reached_s = 0;
  for (const ChannelRings* rings : table_.Listed()) {
    const ChannelKind kind = rings->entry().Kind;
    // An echo runs ahead of its ADC by the module's output queue, which a stop empties.
    if (IsPublished(kind) || kind == ChannelKind::kDac) continue;
    // Rounded up to whole samples, the place of a slow input after a pause may be seconds ahead.
    const double rounding_s = rings->RateHz() > kSlowestAlignedHz ? 0 : 2 / rings->RateHz();
    reached_s = std::max(reached_s, rings->UncorrectedTime() - rounding_s);
  }
  return reached_s;
}

void LiveSource::StartDevices(bool resumes) {
  held_outputs_ = AssignDacRequests(state_, devices_.modules().dac);
  SwitchOutputs(devices_.modules().dac, held_outputs_);
  devices_.Refresh();
  // A stopped DAC shows where it stopped, but writers must place their samples from the ring's start.
  for (Module& module : devices_.modules().dac) {
    if (module.info.dac_running == 0) module.info.dac_position = 0;
  }
  ReserveMemory();

  demo_.reset();
  std::optional<ListLock> lock;
  const StartPlan plan = time_base_.PlanStart(resumes, devices_.HasTimeSource(), [&] {
    lock.emplace(ListLock::Await(state_));
    table_.Clear();
  });
  if (plan.moves_time_zero) {
    state_.ledger().time_zeros.Add(1);
    lock.reset();
    told_ahead_s_.clear();
    ahead_s_ = 0;
  }
  const double reached_s = ReachedTime();
  BuildChannelTable();
  const double planned_s = GoOnAt(std::max(plan.channel_time_s + ahead_s_, reached_s));
  double start_s = planned_s;
  const double late_s = starter_.Start(table_, plan.start_ticks, [&] {
    // An output beside the inputs can take half a second to start, and a busy computer with the preparations longer.
    time_base_.BeginAtOnce();
    const bool starts_at_once = plan.start_ticks == 0 && !plan.moves_time_zero;
    if (starts_at_once) start_s = GoOnAt(std::max(time_base_.Now() + ahead_s_, planned_s));
    const std::chrono::duration<double> early(start_s - ahead_s_ - time_base_.Now());
    if (starts_at_once && early < kLongestAlignment) std::this_thread::sleep_for(early);
    echo_origins_.MoveRepeated(table_);
  });
  if (reached_s > 0) {
    JournalInformation(
        QString::asprintf("acqserver: сбор данных прерван с %.3f до %.3f с", reached_s, start_s + late_s));
  }
  echo_origins_.MoveRepeated(table_);
  FollowStrays();
}

void LiveSource::FollowTimedStart() {
  const std::optional<TimedBegin> begin = starter_.TimedModulesBegan();
  if (!begin) return time_base_.AwaitBegin(UptimeSeconds(), starter_.ExpectsBegin());
  const auto lock = ListLock::Try(state_);
  if (!lock) return;
  time_base_.NoteBegin(*begin);
  starter_.StartFollowers([this](double uptime_s) { return time_base_.ChannelTimeAt(uptime_s) + ahead_s_; });
  echo_origins_.MoveRepeated(table_);
  clock_drift_.Begin(table_, time_base_.Now());
  FollowStrays();
}

void LiveSource::FollowClocks(bool has_time_codes) {
  const bool asks = time_base_.GoesBySource() && !has_time_codes;
  source_watcher_.Watch(asks ? devices_.TimeSource() : std::nullopt);
  FollowSource();
  time_base_.ForgetSilentSource(UptimeSeconds());
  FollowStrays();
}

void LiveSource::FollowSource() {
  if (const auto news = source_watcher_.TakeNews()) time_base_.FollowSource(*news, UptimeSeconds());
}

/// Until a timed start has come, the channels stand at its time.
void LiveSource::FollowStrays() {
  if (!starter_.AwaitsBegin()) stray_clocks_.Follow(table_, time_base_.Now());
}

void LiveSource::ReserveMemory() {
  const std::vector<Channel> inputs =
      MergeInputs({}, DescribeInputs(devices_.modules().adc, settings_, state_.info(), correction_places_));
  double samples_per_s = 0;
  for (const Channel& input : inputs) samples_per_s += input.entry.Freq;
  const bool is_fast = samples_per_s >= kFastSamplesPerS;
  table_.Reserve(inputs, is_fast);
  if (!is_fast) return;
  for (const Module& module : devices_.modules().adc) module.TouchRing();
}

void LiveSource::BuildChannelTable() {
  ServerInfoS& info = state_.info();
  // A client clears the status word to be rid of channels that are gone or switched off.
  if (info.status == 0) inputs_.clear();
  const std::vector<Channel> present = DescribeInputs(devices_.modules().adc, settings_, info, correction_places_);
  if (present.size() >= kMaxChannels) table_.ReportOverflow();
  inputs_ = MergeInputs(inputs_, present);
  outputs_ = DescribeOutputs(static_cast<int>(present.size()));

  if (!AnyStreaming(inputs_) && !AnyStreaming(outputs_) && !table_.HasPublished()) {
    inputs_.clear();
    devices_.Publish();
    table_.Build(DemoSignals::SetupDemo(info));
    if (!demo_ && devices_.IsRunning()) GoOnAt(time_base_.Now());
    if (!demo_) demo_.emplace();
    return;
  }

  demo_.reset();
  std::vector<Channel> own = inputs_;
  own.insert(own.end(), outputs_.begin(), outputs_.end());
  table_.Build(own);
  clock_drift_.FollowList(table_);
  FollowStrays();
  if (devices_.IsRunning()) return;
  // The rates are in the module records, so those change last, just before the time that goes with them.
  for (ChannelRings* rings : table_.Listed()) {
    const ChannelKind kind = rings->entry().Kind;
    if (IsStreaming(kind) && kind != ChannelKind::kDac) rings->ForgetOtherRate();
  }
  devices_.Publish();
}

std::vector<Channel> LiveSource::DescribeOutputs(int first_parameter_record) {
  std::vector<Channel> outputs;
  for (const HeldOutput& held : held_outputs_) {
    const int record = first_parameter_record + static_cast<int>(outputs.size());
    if (record >= kMaxChannels) {
      table_.ReportOverflow();
      break;
    }
    Channel channel = DescribeOutput(held, devices_.modules().dac, record);
    const auto before = std::ranges::find(outputs_, channel.Key(), &Channel::Key);
    if (held.module < 0 && before != outputs_.end()) channel.entry.Freq = before->entry.Freq;
    outputs.push_back(channel);
  }
  return outputs;
}

double LiveSource::LeadOfInputsBeside(const ChannelRings& echo) const {
  for (const ChannelRings* rings : table_.Listed()) {
    const bool is_input = IsStreaming(rings->entry().Kind) && rings->entry().Kind != ChannelKind::kDac;
    if (is_input && ModuleOf(*rings) == ModuleOf(echo)) return rings->Lead();
  }
  return 0;
}

double LiveSource::SurplusLead(const ChannelRings& input) const {
  const auto told = told_ahead_s_.find(input.entry().ChanId);
  if (told == told_ahead_s_.end()) return 0;
  const bool has_echo = std::ranges::any_of(table_.Listed(), [&](const ChannelRings* rings) {
    return rings->entry().Kind == ChannelKind::kDac && ModuleOf(*rings) == ModuleOf(input);
  });
  return has_echo ? 0 : ahead_s_ - told->second;
}

double LiveSource::GoOnAt(double time_s) {
  const std::vector<Module>& modules = devices_.modules().adc;
  const bool decimates = modules.empty() || modules.front().info.adc_rate_hz <= kHighestDecimatedRateHz;
  std::set<float> rates_hz;
  for (const ChannelRings* rings : table_.Listed()) {
    if (IsStreaming(rings->entry().Kind) && rings->entry().Freq > kSlowestAlignedHz) rates_hz.insert(rings->RateHz());
  }
  time_s = CommonSampleTime(time_s, rates_hz);
  clock_drift_.Begin(table_, time_base_.Now());
  for (ChannelRings* rings : table_.Listed()) {
    if (!IsStreaming(rings->entry().Kind)) continue;
    if (rings->entry().Kind == ChannelKind::kDac) {
      rings->BeginAnewAt(time_s + LeadOfInputsBeside(*rings));
    } else {
      rings->SkipTo(time_s - SurplusLead(*rings));
    }
    rings->SetDecimating(decimates);
  }
  return time_s;
}

}  // namespace qelora::acqserver
