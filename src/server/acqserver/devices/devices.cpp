#include "server/acqserver/devices/devices.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <future>
#include <span>

#include "qxadc/device_type.h"
#include "qxadc/start_moment.h"
#include "server/acqserver/demo_signals.h"
#include "server/acqserver/devices/dac_requests.h"
#include "server/acqserver/devices/device_scan.h"
#include "server/acqserver/devices/source_watcher.h"
#include "server/acqserver/journal.h"
#include "server/acqserver/rings/common_time.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr double kFillLevelDecay = 0.9;
/// A module that fails to start after more than this has let those before it run ahead of those behind it.
constexpr std::chrono::seconds kLongestFailedStart{1};
/// A fast module fills its ring in half a second.
constexpr std::chrono::milliseconds kLongestUnread{100};

void PublishSide(const std::vector<Module>& modules, int look, std::span<ModuleS> records,
                 SharedWord<std::int32_t>& count) {
  for (std::size_t index = 0; index < modules.size(); ++index) {
    const Module& module = modules[index];
    ModuleS record{};
    record.Info = module.info;
    record.Type = module.type;
    record.Dsp = module.dsp;
    record.Serial = module.serial;
    module.name.copy(record.Name, sizeof record.Name - 1);
    record.ModifyCount = module.info.change_counter;
    record.Buffer = module.instance;
    record.look = look;
    records[index] = record;
  }
  count = static_cast<std::int32_t>(modules.size());
}

/// The rings of the module's channels that `mask` names, in the order of a frame. Empty when none of them is listed.
FrameChannels FrameOf(const ChannelTable& table, int module, std::uint32_t mask, ChannelKind kind) {
  FrameChannels frame(std::popcount(mask));
  bool any = false;
  for (ChannelRings* rings : table.Listed()) {
    const ChanEntryS& entry = rings->entry();
    if (entry.Kind != kind || entry.ModuleIndex != module || !HasBit(mask, entry.SubChannel)) continue;
    frame[std::popcount(mask & ((1u << entry.SubChannel) - 1))] = rings;
    any = true;
  }
  return any ? frame : FrameChannels();
}

FrameChannels InputsOf(const ChannelTable& table, int index, const DeviceInfoBlock& block) {
  return block.digital_mode != 0 ? FrameOf(table, index, (1u << kDigitalModeBits) - 1, ChannelKind::kDigitalBit)
                                 : FrameOf(table, index, block.adc_channel_mask, ChannelKind::kAdc);
}

std::span<const std::uint16_t> InputGainsOf(const DeviceInfoBlock& block) {
  return {block.gain_code, std::min<std::size_t>(block.adc_channels, std::size(block.gain_code))};
}

/// Whether a list that was built for one block is right for the other.
bool DescribeSameChannels(const DeviceInfoBlock& a, const DeviceInfoBlock& b) {
  return a.adc_channel_mask == b.adc_channel_mask && a.dac_channel_mask == b.dac_channel_mask &&
         a.adc_rate_hz == b.adc_rate_hz && a.dac_rate_hz == b.dac_rate_hz && a.digital_mode == b.digital_mode &&
         std::ranges::equal(InputGainsOf(a), InputGainsOf(b)) &&
         std::ranges::equal(a.preamplifier_code, b.preamplifier_code) &&
         // As bytes: a module's calibration may hold anything.
         std::memcmp(a.adc_channel_resolution_v, b.adc_channel_resolution_v, sizeof a.adc_channel_resolution_v) == 0 &&
         std::memcmp(a.gain, b.gain, sizeof a.gain) == 0;
}

/// A stream that was joined may have begun anew since, and the place where it was joined then means nothing.
bool ContinueSameInputs(const DeviceInfoBlock& listed, const DeviceInfoBlock& block) {
  return DescribeSameChannels(listed, block) &&
         (listed.adc_running == 0 || listed.change_counter == block.change_counter);
}

/// That is what the host's watchdog does, and the inputs up to then are sound.
bool OnlyDacHasStopped(const DeviceInfoBlock& before, const DeviceInfoBlock& block) {
  return before.dac_running != 0 && block.dac_running == 0 && block.adc_running != 0 &&
         block.change_counter == static_cast<std::uint16_t>(before.change_counter + 1);
}

/// The seconds that the ADC has lost when it has gone round its ring in the time since `before` was read, else 0. How
/// many frames it has `counted` itself tells when it has been held up and is catching up.
double LostByOverrun(const DeviceInfoBlock& before, std::chrono::duration<double> since, std::int64_t counted) {
  const double frames = std::max(since.count() * before.adc_rate_hz, static_cast<double>(counted));
  const double words = frames * before.adc_channel_count * before.adc_sample_words;
  return words >= before.adc_ring_words ? frames / before.adc_rate_hz : 0;
}

/// Since its start, or so nearly that it would overtake a reader of its first samples.
bool HasFilledItsRing(const DeviceInfoBlock& block) {
  const double words_per_s = block.adc_rate_hz * block.adc_channel_count * block.adc_sample_words;
  return SampledSinceStart(block).count() * words_per_s > 0.75 * block.adc_ring_words;
}

double UptimeAt(StartMoment moment) {
  const std::chrono::duration<double> ago = std::chrono::steady_clock::now() - moment;
  return UptimeSeconds() - ago.count();
}

/// When the block was taken, which on a busy computer can be long before the server sees it.
double TakenAt(const DeviceInfoBlock& block) {
  return UptimeAt(StartMoment(std::chrono::nanoseconds(+block.current_counter)));
}

bool HasFailed(int status) {
  // One that was unplugged or sent to sleep shows in the next read.
  return status != kOk && status != kNothingToStart && status != kBusy && status != kNotReady;
}

void JournalFailedStart(const char* converter, const Module& module, int status) {
  JournalError(QString("acqserver: %1 не запускается, typeADC %2, nDSP %3, код 0x%4")
                   .arg(converter)
                   .arg(module.type)
                   .arg(module.dsp)
                   .arg(static_cast<unsigned>(status), 0, 16));
}

/// Gives it a start time. Returns whether it keeps that: some protocols have no place for one, and the module would
/// begin at once. One that does not answer now may do so yet.
bool TakesStartTime(const DeviceAddress& module, std::uint64_t ticks) {
  DeviceInfoBlock block;
  return QxSetStartTime(module.type, module.dsp, static_cast<std::uint32_t>(ticks), ticks >> 32) != kOk ||
         QxGetDataExt(module.type, module.dsp, &block) != kOk || block.start_time == ticks;
}

/// Returns whether that held up the other modules for nothing.
bool StartAdc(const Module& module, StartMoment& told) {
  const auto begin = std::chrono::steady_clock::now();
  const int status = AdcStartAt(module.type, module.dsp, &told);
  if (!HasFailed(status)) return false;
  JournalFailedStart("АЦП", module, status);
  return std::chrono::steady_clock::now() - begin > kLongestFailedStart;
}

/// A second time after a failure: nothing else would show that the output is silent.
void StartDac(const Module& module) {
  int status = AdcStartDac(module.type, module.dsp);
  if (HasFailed(status)) status = AdcStartDac(module.type, module.dsp);
  if (HasFailed(status)) JournalFailedStart("ЦАП", module, status);
}

}  // namespace

Devices::~Devices() {
  Close();
}

void Devices::Open() {
  modules_ = OpenDevices();
  PwmTables& pwm = state_.info().pwm;
  std::fill_n(pwm.present.begin(), modules_.adc.size(), 0);
  for (auto& running : pwm.running) std::fill_n(running.begin(), modules_.adc.size(), 0);
}

void Devices::Close() {
  Stop();
  CloseDevices(modules_);
}

void Devices::Refresh() {
  for (Module& module : modules_.adc) module.Refresh();
  for (Module& module : modules_.dac) module.Refresh();
}

void Devices::CountLook() {
  ++looks_;
  for (int index = 0; index < std::ssize(modules_.adc); ++index) state_.info().Module[index].look = looks_;
}

void Devices::Publish() const {
  ServerInfoS& info = state_.info();
  PublishSide(modules_.adc, looks_, info.Module, info.adc_module_count);
  if (info.DemoMode != 0) DemoSignals::DescribeModule(info.Module[0].Info);
  PublishSide(modules_.dac, looks_, info.ModuleDac, info.dac_module_count);
}

double Devices::Start(const ChannelTable& table, std::uint64_t start_ticks,
                      const std::function<void()>& before_first_sample) {
  dac_runs_ = std::vector<Run>(modules_.dac.size());
  adc_runs_ = std::vector<Run>(modules_.adc.size());
  const bool has_source = HasTimeSource();
  const auto takes_signal = [](const Module& module) { return module.info.adc_external_start != 0; };
  const bool share_signal = std::ranges::any_of(modules_.adc, takes_signal);
  std::set<DeviceAddress> hasty;  // They cannot wait for a start time. Those that share a signal begin as one.
  for (const Module& module : modules_.adc) {
    if (!TakesStartTime(module, start_ticks) && !share_signal) hasty.insert(module);
  }
  // One that somebody holds exclusively could not be stopped, and is joined when the others have begun.
  const auto follows = [&](const Module& module) {
    const bool waits = has_source ? KeepsStartTime(module.info, modules_.adc) : !hasty.contains(module);
    return start_ticks != 0 && (!waits || module.info.adc_running != 0);
  };
  for (int index = 0; index < std::ssize(modules_.dac); ++index) {
    const Module& module = modules_.dac[index];
    dac_runs_[index].channels = FrameOf(table, index, module.info.dac_channel_mask, ChannelKind::kDac);
    dac_runs_[index].follows = follows(module);
  }
  std::vector<int> standing;
  std::vector<int> timed;
  for (int index = 0; index < std::ssize(modules_.adc); ++index) {
    const Module& module = modules_.adc[index];
    Run& run = adc_runs_[index];
    // Where all inputs are off, an output beside them has begun by itself.
    run.stands = module.info.adc_running == 0 && module.info.adc_channel_count > 0;
    if (run.stands) standing.push_back(index);
    run.follows = follows(module);
    if (has_source ? BeginsBySource(module.info) : run.stands && !run.follows) timed.push_back(index);
    run.channels = InputsOf(table, index, module.info);
    if (run.follows) QxSetStartTime(module.type, module.dsp, 0, 0);
  }
  timed_start_.reset();
  const bool joins_some =
      std::ranges::any_of(modules_.adc, [](const Module& module) { return module.info.adc_running; });
  // They begin one after the other, and on a busy computer what passes between two can be long.
  std::optional<StartMoment> first;
  double last_told_s = 0;
  double all_late_s = 0;
  StartRuns(false, before_first_sample, [&](const std::vector<int>& began, StartMoment told) {
    constexpr double kNoticeableS = 0.001;
    constexpr double kSlowS = 0.01;
    if (began.empty() && !first) return;
    if (start_ticks != 0) {
      last_told_s = UptimeAt(told);
      return;
    }
    if (!first) {
      first = told;
      const double start_s = UptimeAt(told) - prepared_s_;
      // Those that ran already have been joined as before a usual start.
      const double late_s = start_s - usual_start_s_;
      if (start_s > kSlowS || (joins_some && late_s > kNoticeableS)) all_late_s = Delay(standing, late_s);
      // That of a busy moment is none.
      if (start_s <= kSlowS) usual_start_s_ = std::min(start_s, usual_start_s_ + kNoticeableS);
    }
    const std::chrono::duration<double> late = told - *first;
    if (late.count() > kNoticeableS) Delay(began, late.count());
  });
  if (start_ticks != 0 && running_) {
    timed_start_.emplace(last_told_s, UptimeSeconds());
    for (const int index : timed) {
      if (adc_runs_[index].stream) timed_start_->Await(modules_.adc[index], StandsAlone(index));
    }
    // Without any module it is kept for those that come.
    if (timed.empty() && !(adc_runs_.empty() && dac_runs_.empty())) timed_start_->EndAtOnce();
  }
  return all_late_s;
}

void Devices::StartFollowers(const TimeByUptime& time_at) {
  const auto start = std::exchange(timed_start_, std::nullopt);
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    if (start && start->Awaits(modules_.adc[index])) LeaveTimedStart(index);
  }
  if (!std::ranges::any_of(adc_runs_, &Run::follows) && !std::ranges::any_of(dac_runs_, &Run::follows)) return;
  const auto place_all = [&] {
    const double now_s = time_at(UptimeSeconds());
    const auto place = [](const Run& run, auto place_channel) {
      for (ChannelRings* rings : run.channels) {
        if (run.follows && rings) place_channel(*rings);
      }
    };
    for (const Run& run : adc_runs_) place(run, [=](ChannelRings& input) { input.SkipTo(now_s); });
    // An output may have no inputs beside it.
    for (const Run& run : dac_runs_) place(run, [=](ChannelRings& echo) { echo.BeginAnewAt(now_s); });
  };
  StartRuns(true, place_all, [&](const std::vector<int>& began, StartMoment told) {
    const double began_s = time_at(UptimeAt(told));
    for (const int index : began) PlaceChannels(index, [=](const ChannelRings&) { return began_s; });
  });
  for (std::vector<Run>* runs : {&adc_runs_, &dac_runs_}) {
    for (Run& run : *runs) run.follows = false;
  }
}

bool Devices::StandsAlone(int index) const {
  const Module& module = modules_.adc[index];
  return !HasOutputInUse(module) && module.info.adc_external_start == 0;
}

void Devices::LeaveTimedStart(int index) {
  Module& module = modules_.adc[index];
  if (!StandsAlone(index)) return;
  AdcStop(module.type, module.dsp);
  QxSetStartTime(module.type, module.dsp, 0, 0);
  module.Refresh();
  adc_runs_[index].stream.reset();  // Nobody reads the module while it starts anew.
  adc_runs_[index].follows = true;
}

void Devices::StartRuns(bool followers, const std::function<void()>& before_first_sample, const Placing& place) {
  const Modules listed = modules_;
  for (int index = 0; index < std::ssize(modules_.dac); ++index) {
    const Module& module = modules_.dac[index];
    Run& run = dac_runs_[index];
    // A module that somebody holds exclusively could not be stopped, and is joined where it is.
    if (run.follows != followers || run.channels.empty() || module.info.dac_running != 0) continue;
    run.stream = MakeDacEcho(module, run.channels, 0);
    StartDac(module);
  }

  before_first_sample();
  prepared_s_ = UptimeSeconds();
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    if (adc_runs_[index].follows == followers && modules_.adc[index].info.adc_running != 0) FindPlace(index);
  }
  for (int index = 0; index < std::ssize(dac_runs_); ++index) {
    const Run& run = dac_runs_[index];
    if (run.follows == followers && !run.channels.empty() && !run.stream) JoinDac(index);
  }
  bool is_delayed = false;
  for (const int index : StartOrder()) {
    Module& module = modules_.adc[index];
    Run& run = adc_runs_[index];
    if (run.follows != followers) continue;
    const bool runs_on = module.info.adc_running != 0;
    if (runs_on) CatchUp(index);
    StartMoment told{};
    if (!runs_on) {
      taken_.erase(module);
      const Clock::time_point asked_at = Clock::now();
      is_delayed |= StartBesideOthers(module, told);
      Clock::now() - asked_at > kLongestUnread ? void(slow_.insert(module)) : void(slow_.erase(module));
    }
    if (told != StartMoment()) place(StartedBy(index), told);
    run.read_at = Clock::now();
    if (run.channels.empty()) continue;
    // A correction of the inputs alone would be a delay between drive and answer, and one of both a step in the drive.
    const bool follows_codes = !HasOutputInUse(module);
    module.Refresh();
    const ChannelRings* const first = run.FirstListed();
    if (first && told != StartMoment() && module.info.start_time == 0) {
      run.late_s = UptimeAt(told) - UptimeOf(*first);
    }
    RingPlace start = run.joined_at;
    // One that has not started still shows where it stopped: its last run has been read already.
    if (!runs_on) start.word = module.info.adc_running != 0 ? 0 : module.info.adc_position;
    if (told != StartMoment() && HasFilledItsRing(module.info)) {
      start.word = GoOnFromNow(index);  // The server was held up since then.
    } else if (told != StartMoment() && module.info.adc_external_start == 0) {
      run.read_at = told;  // It may have sampled for long before it answered.
    }
    run.stream = MakeAdcStream(module, run.channels, start, state_, follows_codes);
    if (!ContinueSameInputs(listed.adc[index].info, module.info)) run.outcome = Outcome::kInterrupted;
    ReadOverdue();
  }
  running_ = true;

  // Starting moved the change counters, which hides a setting that somebody changed meanwhile.
  Refresh();
  if (!is_delayed && std::ranges::equal(listed.adc, modules_.adc, ContinueSameInputs, &Module::info, &Module::info) &&
      std::ranges::equal(listed.dac, modules_.dac, DescribeSameChannels, &Module::info, &Module::info)) {
    Publish();
    sensor_watcher_.Watch(modules_.adc);
    for (int index = 0; index < std::ssize(dac_runs_); ++index) {
      if (dac_runs_[index].stream) QxKeepAliveDAC(modules_.dac[index].type, modules_.dac[index].dsp);
    }
  } else {
    for (Run& run : adc_runs_) run.Retract();
    Stop();  // The next cycle starts them anew, and a module that does not answer then fails at once.
  }
}

bool Devices::StartBesideOthers(const Module& module, StartMoment& told) {
  // Those that share its start signal have yet to be put in their place.
  if (!slow_.contains(module) || module.info.adc_external_start != 0) return StartAdc(module, told);
  std::future<bool> is_delayed = std::async(std::launch::async, [&] { return StartAdc(module, told); });
  while (is_delayed.wait_for(kLongestUnread) != std::future_status::ready) ReadOverdue();
  return is_delayed.get();
}

std::vector<int> Devices::StartOrder() const {
  // The first module comes last: the others may be waiting for its start signal.
  std::vector<int> order;
  for (int turn = 1; turn <= std::ssize(modules_.adc); ++turn) order.push_back(turn % std::ssize(modules_.adc));
  const auto is_slow = [this](int index) { return slow_.contains(modules_.adc[index]); };
  const auto takes_signal = [this](int index) { return modules_.adc[index].info.adc_external_start != 0; };
  const bool gives_signal = std::ranges::any_of(order, takes_signal);
  const auto shares_signal = [&](int index) { return takes_signal(index) || (index == 0 && gives_signal); };
  const bool is_signal_slow = std::ranges::any_of(order, [&](int i) { return shares_signal(i) && is_slow(i); });
  // Behind a slow one, no fast module goes round its ring before it is read. Those that share a signal keep their
  // order.
  std::ranges::stable_sort(order, {}, [&](int index) {
    if (shares_signal(index)) return is_signal_slow ? 1 : 2;
    return is_slow(index) ? 0 : 2;
  });
  return order;
}

bool Devices::HasTimeSource() const {
  return std::ranges::any_of(modules_.adc, BeginsBySource, &Module::info);
}

std::optional<DeviceAddress> Devices::TimeSource() const {
  const auto source = std::ranges::find_if(modules_.adc, HasSource, &Module::info);
  return source != modules_.adc.end() ? std::optional<DeviceAddress>(*source) : std::nullopt;
}

void Devices::PlaceChannels(int index, const std::function<double(const ChannelRings&)>& time_of) {
  for (ChannelRings* rings : adc_runs_[index].channels) {
    if (rings) rings->SkipTo(time_of(*rings));
  }
  for (int output = 0; output < std::ssize(dac_runs_); ++output) {
    if (!(modules_.dac[output] == modules_.adc[index]) || modules_.dac[output].info.dac_running != 0) continue;
    for (ChannelRings* rings : dac_runs_[output].channels) {
      if (rings) rings->BeginAnewAt(time_of(*rings));
    }
  }
}

double Devices::Delay(const std::vector<int>& modules, double late_s) {
  std::set<float> rates_hz;
  for (const int index : modules) {
    const ChannelRings* const listed = adc_runs_[index].FirstListed();
    if (listed && listed->RateHz() > kSlowestAlignedHz) rates_hz.insert(listed->RateHz());
  }
  // Whole samples of all rates keep these in line: the nearest, which may be as far before as the next is behind.
  late_s = CommonSampleTime(2 * late_s - CommonSampleTime(late_s, rates_hz), rates_hz);
  for (const int index : modules) {
    PlaceChannels(index, [=](const ChannelRings& rings) { return rings.UncorrectedTime() + late_s; });
  }
  return late_s;
}

std::vector<int> Devices::StartedBy(int index) const {
  const auto shares_signal = [this, follows = adc_runs_[index].follows](int module) {
    const Run& run = adc_runs_[module];
    return modules_.adc[module].info.adc_external_start != 0 && run.stands && run.follows == follows;
  };
  if (!shares_signal(index)) return {index};
  std::vector<int> sharing;
  for (int module = 0; module < std::ssize(adc_runs_); ++module) {
    if (shares_signal(module)) sharing.push_back(module);
  }
  // The first module is told last.
  const int last = sharing.front() == 0 ? 0 : sharing.back();
  return index == last ? sharing : std::vector<int>();
}

std::optional<TimeCodeNews> Devices::TimeCodes() const {
  bool is_first = true;
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    const Run& run = adc_runs_[index];
    if (!run.stream) continue;
    if (const std::optional<double> lead_s = run.stream->TimeCodeLead()) {
      return TimeCodeNews{.lead_s = *lead_s, .reached_s = run.ReachedTime() + *lead_s, .is_first = is_first};
    }
    is_first &= modules_.adc[index].info.adc_bits <= 16;
  }
  return std::nullopt;
}

void Devices::FollowTimedStart(const Module& module, const Run& run, const DeviceInfoBlock& block) {
  const double late_s = timed_start_->Follow(module, block, TakenAt(block), UptimeSeconds());
  if (late_s > 0) Delay({static_cast<int>(&run - adc_runs_.data())}, late_s);
}

std::optional<TimedBegin> Devices::TimedModulesBegan() const {
  return timed_start_ ? timed_start_->Result(UptimeSeconds()) : std::nullopt;
}

bool Devices::ExpectsBegin() const {
  const auto may_begin = [this](const Module& module) {
    return timed_start_->Awaits(module) && (module.info.exclusive == 0 || module.info.adc_running != 0);
  };
  return timed_start_->HasCome() || std::ranges::any_of(modules_.adc, may_begin);
}

void Devices::Stop() {
  sensor_watcher_.Watch({});
  if (std::exchange(running_, false)) {
    NoteTaken();
    NotePlayed();
  }
  timed_start_.reset();
  adc_runs_.clear();
  dac_runs_.clear();
  Refresh();
  for (const Module& module : modules_.dac) {
    if (module.info.dac_running != 0) AdcStopDac(module.type, module.dsp);
  }
  for (auto module = modules_.adc.rbegin(); module != modules_.adc.rend(); ++module) {
    if (module->info.adc_running != 0) AdcStop(module->type, module->dsp);
  }
}

void Devices::PutBackInputs() const {
  for (const Module& module : modules_.adc) {
    AdcEditInfo(module.type, module.dsp, [&](DeviceInfoBlock& block) {
      block.adc_channel_mask = module.info.adc_channel_mask;
      block.icp_mask = module.info.icp_mask;
      block.icp_second_mode_mask = module.info.icp_second_mode_mask;
    });
  }
}

DeviceNews Devices::Read() {
  ServerInfoS& info = state_.info();
  DeviceNews news;
  const auto note = [&](const Run& run) {
    news.lost |= run.outcome == Outcome::kLost;
    news.interrupted |= run.outcome == Outcome::kInterrupted;
  };
  cycle_fill_level_ = info.device_fill_level * kFillLevelDecay;
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    Run& run = adc_runs_[index];
    if (run.outcome == Outcome::kRead) run.outcome = ReadModule(modules_.adc[index], run, info.Module[index], true);
    note(run);
  }
  for (int index = 0; index < std::ssize(dac_runs_); ++index) {
    const Run& run = dac_runs_[index];
    if (run.outcome == Outcome::kRead) ReadDac(index);
    note(run);
    news.dac_changed |= run.outcome == Outcome::kInterrupted && run.stream;
  }
  info.device_fill_level = cycle_fill_level_;
  return news;
}

void Devices::ReadOverdue() {
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    Run& run = adc_runs_[index];
    if (!run.stream || run.outcome != Outcome::kRead || Clock::now() - run.read_at < kLongestUnread) continue;
    run.outcome = ReadModule(modules_.adc[index], run, state_.info().Module[index], true);
  }
}

double Devices::UptimeOf(const ChannelRings& rings) const {
  return rings.UncorrectedTime() + state_.ledger().time_zero_uptime_s;
}

void Devices::NoteTaken() {
  for (int index = 0; index < std::ssize(adc_runs_); ++index) {
    const Run& run = adc_runs_[index];
    const ChannelRings* const listed = run.FirstListed();
    if (!run.stream || !listed) continue;
    const Module& module = modules_.adc[index];
    const double loss = clock_drift_.LossOf(*listed);
    const double counted_s = UptimeOf(*listed) + run.late_s;
    const TakenSample next(module.info, run.stream->NextWord(),
                           counted_s + loss / (1 - loss) * (counted_s - prepared_s_), UptimeAt(run.read_at), loss);
    taken_.insert_or_assign(module, next);
  }
}

void Devices::FindPlace(int index, double later_s) {
  Module& module = modules_.adc[index];
  module.Refresh();
  const double now_s = UptimeSeconds();
  Run& run = adc_runs_[index];
  run.joined_at = {.word = module.info.adc_position};
  const ChannelRings* const listed = run.FirstListed();
  const auto known = taken_.find(module);
  if (!listed || known == taken_.end()) return;
  // The others are about to be told, which takes as long as it usually does. Their channels' time may lie ahead.
  run.late_s = run.follows ? 0 : prepared_s_ + usual_start_s_ + later_s - UptimeOf(*listed);
  const auto place = known->second.PlaceAt(UptimeOf(*listed) + run.late_s, module.info, now_s);
  if (!place) return;
  run.joined_at = *place;
  run.late_s = known->second.UptimeOf(*place, module.info) - UptimeOf(*listed);
  module.info.adc_position = place->word;
}

void Devices::CatchUp(int index) {
  const Module& module = modules_.adc[index];
  const double since_s = UptimeSeconds() - prepared_s_;
  const double words = since_s * module.info.adc_rate_hz * module.info.adc_channel_count * module.info.adc_sample_words;
  if (words < module.ring_words / 2) return;
  PlaceChannels(index, [=](const ChannelRings& rings) { return rings.UncorrectedTime() + since_s; });
  FindPlace(index, since_s);
}

int Devices::GoOnFromNow(int index) {
  const DeviceInfoBlock& info = modules_.adc[index].info;
  const std::int64_t frames = std::llround(SampledSinceStart(info).count() * info.adc_rate_hz) - 1;
  for (ChannelRings* rings : adc_runs_[index].channels) {
    if (rings) rings->SkipTo(rings->UncorrectedTime() + static_cast<double>(frames) / info.adc_rate_hz);
  }
  return static_cast<int>(frames * info.adc_channel_count * info.adc_sample_words % info.adc_ring_words);
}

void Devices::NotePlayed() {
  for (int output = 0; output < std::ssize(dac_runs_); ++output) {
    const ChannelRings* const echo = dac_runs_[output].FirstListed();
    const DeviceAddress& address = modules_.dac[output];
    const auto adc = std::ranges::find(modules_.adc, address);
    if (!echo || adc == modules_.adc.end()) continue;
    const double reached_s = adc_runs_[adc - modules_.adc.begin()].ReachedTime();
    played_[address] = {reached_s - TimeOfSample(echo->OutputStart(), echo->RateHz()), adc->info.adc_position};
  }
}

/// At the moment at which the ADC beside it is joined. Writers find the place of a time by that of the ring's start.
void Devices::JoinDac(int index) {
  const Module& module = modules_.dac[index];
  const qxadc::DeviceInfoBlock& info = module.info;
  Run& run = dac_runs_[index];
  const ChannelRings* const echo = run.FirstListed();
  if (!echo) return;
  const int frame_words = std::max(1, info.dac_channel_count * info.dac_sample_words);
  double played_s = info.dac_position / frame_words / info.dac_rate_hz;
  const DeviceAddress& address = module;
  const auto adc = std::ranges::find(modules_.adc, address);
  if (const auto known = played_.find(address);
      known != played_.end() && adc != modules_.adc.end() && adc->ring_words > 0) {
    const int words = (adc->info.adc_position - known->second.adc_position + adc->ring_words) % adc->ring_words;
    const int adc_frame_words = std::max(1, adc->info.adc_channel_count * adc->info.adc_sample_words);
    played_s = known->second.seconds + words / adc_frame_words / adc->info.adc_rate_hz;
  }
  const std::int64_t samples = std::llround(played_s * echo->RateHz());
  const std::int64_t frames = std::llround(static_cast<double>(samples) * info.dac_rate_hz / echo->RateHz());
  run.stream = MakeDacEcho(module, run.channels, static_cast<int>(frames * frame_words % module.ring_words));
  for (ChannelRings* rings : run.channels) {
    if (rings) rings->JoinOutput(samples);
  }
}

bool Devices::HasOutputInUse(const DeviceAddress& module) const {
  for (int index = 0; index < std::ssize(dac_runs_); ++index) {
    if (modules_.dac[index] == module && !dac_runs_[index].channels.empty()) return true;
  }
  return false;
}

void Devices::Run::Retract() {
  for (ChannelRings* rings : channels) {
    if (rings) rings->Retract();
  }
  stream.reset();  // It would go on behind what was taken back.
}

const ChannelRings* Devices::Run::FirstListed() const {
  const auto listed = std::ranges::find_if(channels, [](const ChannelRings* rings) { return rings != nullptr; });
  return listed != channels.end() ? *listed : nullptr;
}

double Devices::Run::ReachedTime() const {
  const ChannelRings* const listed = FirstListed();
  return listed ? listed->Time() : 0;
}

void Devices::ReadDac(int index) {
  Module& module = modules_.dac[index];
  Run& run = dac_runs_[index];
  run.outcome = ReadModule(module, run, state_.info().ModuleDac[index], false);
  if (run.outcome == Outcome::kLost) OrphanDacRequests(state_, index);
  if (!run.stream) return;
  if (run.outcome == Outcome::kRead) {
    QxKeepAliveDAC(module.type, module.dsp);
    return;
  }
  // The restart may be put off. Meanwhile a ring that nobody silences would be played over and over, and a controller
  // would take the silence at the inputs of other modules for its plant's answer.
  if (run.outcome == Outcome::kInterrupted) AdcStopDac(module.type, module.dsp);
  for (ChannelRings* rings : run.channels) {
    if (rings) rings->MoveOrigin();
  }
}

void Devices::SilenceOutput(int dac_module, int output) {
  if (dac_module < 0 || dac_module >= std::ssize(dac_runs_)) return;
  if (const auto& echo = dac_runs_[dac_module].stream) echo->Silence(output);
}

Devices::Outcome Devices::ReadModule(Module& module, Run& run, ModuleS& record, bool is_adc) {
  const Clock::time_point asked_at = Clock::now();
  DeviceInfoBlock block;
  module.lost = QxGetDataExt(module.type, module.dsp, &block) != kOk;
  if (module.lost) return Outcome::kLost;
  if (block.released != 0) return Outcome::kRead;
  if (is_adc && timed_start_) FollowTimedStart(module, run, block);
  const bool is_placed = !is_adc || !timed_start_ || !timed_start_->Awaits(module);

  // A start that was refused during somebody's exclusive access is due when that ends.
  const bool is_running = (is_adc ? block.adc_running : block.dac_running) != 0;
  const bool start_is_due = run.stream && module.info.exclusive != 0 && block.exclusive == 0 && !is_running;
  const bool is_changed = block.change_counter != module.info.change_counter ||
                          block.adc_channel_mask != module.info.adc_channel_mask || start_is_due;
  const bool is_sound = !is_changed || (is_adc && OnlyDacHasStopped(module.info, block));
  if (is_sound && run.stream && is_placed) cycle_fill_level_ = std::max(cycle_fill_level_, run.stream->Advance(block));
  // Judged after the copy, since the server may be held up in the middle of it.
  const Clock::time_point now = Clock::now();
  std::chrono::duration<double> unread = now - std::exchange(run.read_at, asked_at);
  if (is_sound) unread = std::min<decltype(unread)>(unread, SampledSinceStart(block) + (now - asked_at));
  const bool sampled_on = is_adc && run.stream && module.info.adc_running != 0 && block.adc_running != 0;
  const double lost_s =
      sampled_on ? LostByOverrun(module.info, unread, is_sound ? block.flag - module.info.flag : 0) : 0;
  if (lost_s > 0) {
    run.Retract();
    if (timed_start_) timed_start_->GiveUp(module);
    const double from_s = run.ReachedTime();
    JournalError(QString::asprintf("acqserver: потеряны данные, typeADC %d, nDSP %d, с %.3f до %.3f с", module.type,
                                   module.dsp, from_s, from_s + lost_s));
    return Outcome::kInterrupted;
  }
  if (!is_sound) return Outcome::kInterrupted;
  module.info = block;
  if (&record == &state_.info().Module[0] && state_.info().DemoMode != 0) DemoSignals::DescribeModule(block);
  record.Info = block;
  return is_changed ? Outcome::kInterrupted : Outcome::kRead;
}

}  // namespace qelora::acqserver
