#include "server/acqserver/devices/device_starter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <future>
#include <span>

#include "qxadc/device_type.h"
#include "server/acqserver/journal.h"
#include "server/acqserver/rings/common_time.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;
using Clock = Run::Clock;

/// A module that fails to start after more than this has let those before it run ahead of those behind it.
constexpr std::chrono::seconds kLongestFailedStart{1};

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

/// Since its start, or so nearly that it would overtake a reader of its first samples.
bool HasFilledItsRing(const DeviceInfoBlock& block) {
  const double words_per_s = block.adc_rate_hz * block.adc_channel_count * block.adc_sample_words;
  return SampledSinceStart(block).count() * words_per_s > 0.75 * block.adc_ring_words;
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

double DeviceStarter::Start(const ChannelTable& table, std::uint64_t start_ticks,
                            const std::function<void()>& before_first_sample) {
  PrepareRuns(table, start_ticks);
  if (start_ticks == 0) return StartAtOnce(before_first_sample);
  StartAtGivenTime(before_first_sample);
  return 0;
}

void DeviceStarter::PrepareRuns(const ChannelTable& table, std::uint64_t start_ticks) {
  const bool has_source = devices_.HasTimeSource();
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
  runs_ = {.adc = std::vector<Run>(modules_.adc.size()), .dac = std::vector<Run>(modules_.dac.size())};
  for (int index = 0; index < std::ssize(modules_.dac); ++index) {
    const Module& module = modules_.dac[index];
    runs_.dac[index].channels = FrameOf(table, index, module.info.dac_channel_mask, ChannelKind::kDac);
    runs_.dac[index].follows = follows(module);
  }
  for (int index = 0; index < std::ssize(modules_.adc); ++index) {
    const Module& module = modules_.adc[index];
    Run& run = runs_.adc[index];
    // Where all inputs are off, an output beside them has begun by itself.
    run.stands = module.info.adc_running == 0 && module.info.adc_channel_count > 0;
    run.follows = follows(module);
    run.channels = InputsOf(table, index, module.info);
    if (run.follows) QxSetStartTime(module.type, module.dsp, 0, 0);
  }
}

double DeviceStarter::StartAtOnce(const std::function<void()>& before_first_sample) {
  std::vector<int> standing;
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    if (runs_.adc[index].stands) standing.push_back(index);
  }
  const bool joins_some =
      std::ranges::any_of(modules_.adc, [](const Module& module) { return module.info.adc_running; });
  // They begin one after the other, and on a busy computer what passes between two can be long.
  std::optional<StartMoment> first;
  double all_late_s = 0;
  StartRuns(false, before_first_sample, [&](const std::vector<int>& began, StartMoment told) {
    constexpr double kNoticeableS = 0.001;
    constexpr double kSlowS = 0.01;
    if (began.empty()) return;
    if (!first) {
      first = told;
      const double start_s = UptimeAt(told) - runs_.prepared_s;
      // Those that ran already have been joined as before a usual start.
      const double late_s = start_s - usual_start_s_;
      if (start_s > kSlowS || (joins_some && late_s > kNoticeableS)) all_late_s = Delay(standing, late_s);
      // That of a busy moment is none.
      if (start_s <= kSlowS) usual_start_s_ = std::min(start_s, usual_start_s_ + kNoticeableS);
    }
    const std::chrono::duration<double> late = told - *first;
    if (late.count() > kNoticeableS) Delay(began, late.count());
  });
  return all_late_s;
}

void DeviceStarter::StartAtGivenTime(const std::function<void()>& before_first_sample) {
  const bool has_source = devices_.HasTimeSource();
  std::vector<int> timed;
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    const Run& run = runs_.adc[index];
    const bool is_timed = has_source ? BeginsBySource(modules_.adc[index].info) : run.stands && !run.follows;
    if (is_timed) timed.push_back(index);
  }
  double last_told_s = 0;
  StartRuns(false, before_first_sample, [&](const std::vector<int>& began, StartMoment told) {
    if (!began.empty()) last_told_s = UptimeAt(told);
  });
  if (!devices_.IsRunning()) return;
  TimedStart& start = runs_.timed_start.emplace(last_told_s, UptimeSeconds());
  for (const int index : timed) {
    if (runs_.adc[index].stream) start.Await(modules_.adc[index], StandsAlone(index));
  }
  // Without any module it is kept for those that come.
  if (timed.empty() && !(runs_.adc.empty() && runs_.dac.empty())) start.EndAtOnce();
}

std::optional<TimedBegin> DeviceStarter::TimedModulesBegan() const {
  return runs_.timed_start ? runs_.timed_start->Result(UptimeSeconds()) : std::nullopt;
}

bool DeviceStarter::ExpectsBegin() const {
  const auto may_begin = [this](const Module& module) {
    return runs_.timed_start->Awaits(module) && (module.info.exclusive == 0 || module.info.adc_running != 0);
  };
  return runs_.timed_start->HasCome() || std::ranges::any_of(modules_.adc, may_begin);
}

void DeviceStarter::StartFollowers(const TimeByUptime& time_at) {
  const auto start = std::exchange(runs_.timed_start, std::nullopt);
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    if (start && start->Awaits(modules_.adc[index])) LeaveTimedStart(index);
  }
  if (!std::ranges::any_of(runs_.adc, &Run::follows) && !std::ranges::any_of(runs_.dac, &Run::follows)) return;
  const auto place_all = [&] {
    const double now_s = time_at(UptimeSeconds());
    const auto place = [](const Run& run, auto place_channel) {
      if (run.follows) std::ranges::for_each(run.Listed(), place_channel);
    };
    for (const Run& run : runs_.adc) place(run, [=](ChannelRings* input) { input->SkipTo(now_s); });
    // An output may have no inputs beside it.
    for (const Run& run : runs_.dac) place(run, [=](ChannelRings* echo) { echo->BeginAnewAt(now_s); });
  };
  StartRuns(true, place_all, [&](const std::vector<int>& began, StartMoment told) {
    const double began_s = time_at(UptimeAt(told));
    for (const int index : began) PlaceChannels(index, [=](const ChannelRings&) { return began_s; });
  });
  for (std::vector<Run>* runs : {&runs_.adc, &runs_.dac}) {
    for (Run& run : *runs) run.follows = false;
  }
}

bool DeviceStarter::StandsAlone(int index) const {
  const Module& module = modules_.adc[index];
  return !HasOutputInUse(module) && module.info.adc_external_start == 0;
}

void DeviceStarter::LeaveTimedStart(int index) {
  Module& module = modules_.adc[index];
  if (!StandsAlone(index)) return;
  AdcStop(module.type, module.dsp);
  QxSetStartTime(module.type, module.dsp, 0, 0);
  module.Refresh();
  runs_.adc[index].stream.reset();  // Nobody reads the module while it starts anew.
  runs_.adc[index].follows = true;
}

bool DeviceStarter::HasOutputInUse(const DeviceAddress& module) const {
  for (int index = 0; index < std::ssize(runs_.dac); ++index) {
    if (modules_.dac[index] == module && !runs_.dac[index].channels.empty()) return true;
  }
  return false;
}

void DeviceStarter::StartRuns(bool followers, const std::function<void()>& before_first_sample, const Placing& place) {
  const Modules listed = modules_;
  StartDacs(followers);
  before_first_sample();
  runs_.prepared_s = UptimeSeconds();
  JoinRunning(followers);
  bool is_delayed = false;
  for (const int index : StartOrder()) {
    const Module& module = modules_.adc[index];
    Run& run = runs_.adc[index];
    if (run.follows != followers) continue;
    const bool runs_on = module.info.adc_running != 0;
    StartMoment told{};
    if (runs_on) {
      CatchUp(index);
    } else {
      is_delayed |= StartBesideOthers(module, told);
    }
    if (told != StartMoment()) place(StartedBy(index), told);
    run.read_at = Clock::now();
    if (run.channels.empty()) continue;
    BeginReading(index, runs_on, told);
    if (!ContinueSameInputs(listed.adc[index].info, module.info)) run.outcome = Run::Outcome::kInterrupted;
    devices_.ReadOverdue();
  }

  // Starting moved the change counters, which hides a setting that somebody changed meanwhile.
  devices_.Refresh();
  const bool are_as_listed =
      std::ranges::equal(listed.adc, modules_.adc, ContinueSameInputs, &Module::info, &Module::info) &&
      std::ranges::equal(listed.dac, modules_.dac, DescribeSameChannels, &Module::info, &Module::info);
  if (!is_delayed && are_as_listed) return devices_.SetRunning();
  for (Run& run : runs_.adc) run.Retract();
  devices_.Stop();  // The next cycle starts them anew, and a module that does not answer then fails at once.
}

void DeviceStarter::StartDacs(bool followers) {
  for (int index = 0; index < std::ssize(modules_.dac); ++index) {
    const Module& module = modules_.dac[index];
    Run& run = runs_.dac[index];
    if (run.follows != followers || run.channels.empty() || module.info.dac_running != 0) continue;
    run.stream = MakeDacEcho(module, run.channels, 0);
    StartDac(module);
  }
}

void DeviceStarter::JoinRunning(bool followers) {
  HeldModules& held = devices_.held_modules();
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    const bool runs_on = modules_.adc[index].info.adc_running != 0;
    // The others are about to be told, which takes as long as it usually does.
    if (runs_.adc[index].follows == followers && runs_on) held.JoinAdc(index, runs_.prepared_s + usual_start_s_);
  }
  for (int index = 0; index < std::ssize(runs_.dac); ++index) {
    const Run& run = runs_.dac[index];
    if (run.follows == followers && !run.channels.empty() && !run.stream) held.JoinDac(index);
  }
}

void DeviceStarter::CatchUp(int index) {
  const Module& module = modules_.adc[index];
  const double since_s = UptimeSeconds() - runs_.prepared_s;
  const double words = since_s * module.info.adc_rate_hz * module.info.adc_channel_count * module.info.adc_sample_words;
  if (words < module.ring_words / 2) return;
  PlaceChannels(index, [=](const ChannelRings& rings) { return rings.UncorrectedTime() + since_s; });
  devices_.held_modules().JoinAdc(index, runs_.prepared_s + usual_start_s_ + since_s);
}

bool DeviceStarter::StartBesideOthers(const Module& module, StartMoment& told) {
  devices_.held_modules().Forget(module);
  const Clock::time_point asked_at = Clock::now();
  bool is_delayed = false;
  // Those that share its start signal have yet to be put in their place.
  if (!slow_.contains(module) || module.info.adc_external_start != 0) {
    is_delayed = StartAdc(module, told);
  } else {
    std::future<bool> answer = std::async(std::launch::async, [&] { return StartAdc(module, told); });
    while (answer.wait_for(Devices::kLongestUnread) != std::future_status::ready) devices_.ReadOverdue();
    is_delayed = answer.get();
  }
  Clock::now() - asked_at > Devices::kLongestUnread ? void(slow_.insert(module)) : void(slow_.erase(module));
  return is_delayed;
}

void DeviceStarter::BeginReading(int index, bool runs_on, StartMoment told) {
  Module& module = modules_.adc[index];
  Run& run = runs_.adc[index];
  module.Refresh();
  const bool has_begun = told != StartMoment();
  const ChannelRings* const first = run.FirstListed();
  if (first && has_begun && module.info.start_time == 0) run.late_s = UptimeAt(told) - UptimeOf(*first, state_);
  RingPlace start = run.joined_at;
  // One that has not started still shows where it stopped: its last run has been read already.
  if (!runs_on) start.word = module.info.adc_running != 0 ? 0 : module.info.adc_position;
  if (has_begun && HasFilledItsRing(module.info)) {
    start.word = GoOnFromNow(index);  // The server was held up since then.
  } else if (has_begun && module.info.adc_external_start == 0) {
    run.read_at = told;  // It may have sampled for long before it answered.
  }
  // A correction of the inputs alone would be a delay between drive and answer, and one of both a step in the drive.
  const bool follows_codes = !HasOutputInUse(module);
  run.stream = MakeAdcStream(module, run.channels, start, state_, follows_codes);
}

int DeviceStarter::GoOnFromNow(int index) {
  const DeviceInfoBlock& info = modules_.adc[index].info;
  const std::int64_t frames = std::llround(SampledSinceStart(info).count() * info.adc_rate_hz) - 1;
  runs_.adc[index].SkipBy(static_cast<double>(frames) / info.adc_rate_hz);
  return static_cast<int>(frames * info.adc_channel_count * info.adc_sample_words % info.adc_ring_words);
}

std::vector<int> DeviceStarter::StartOrder() const {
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

std::vector<int> DeviceStarter::StartedBy(int index) const {
  const auto shares_signal = [this, follows = runs_.adc[index].follows](int module) {
    const Run& run = runs_.adc[module];
    return modules_.adc[module].info.adc_external_start != 0 && run.stands && run.follows == follows;
  };
  if (!shares_signal(index)) return {index};
  std::vector<int> sharing;
  for (int module = 0; module < std::ssize(runs_.adc); ++module) {
    if (shares_signal(module)) sharing.push_back(module);
  }
  // The first module is told last.
  const int last = sharing.front() == 0 ? 0 : sharing.back();
  return index == last ? sharing : std::vector<int>();
}

void DeviceStarter::PlaceChannels(int index, const std::function<double(const ChannelRings&)>& time_of) {
  for (ChannelRings* rings : runs_.adc[index].Listed()) rings->SkipTo(time_of(*rings));
  for (int output = 0; output < std::ssize(runs_.dac); ++output) {
    if (!(modules_.dac[output] == modules_.adc[index]) || modules_.dac[output].info.dac_running != 0) continue;
    for (ChannelRings* rings : runs_.dac[output].Listed()) rings->BeginAnewAt(time_of(*rings));
  }
}

double DeviceStarter::Delay(const std::vector<int>& modules, double late_s) {
  std::set<float> rates_hz;
  for (const int index : modules) {
    const ChannelRings* const listed = runs_.adc[index].FirstListed();
    if (listed && listed->RateHz() > kSlowestAlignedHz) rates_hz.insert(listed->RateHz());
  }
  // Whole samples of all rates keep these in line: the nearest, which may be as far before as the next is behind.
  late_s = CommonSampleTime(2 * late_s - CommonSampleTime(late_s, rates_hz), rates_hz);
  for (const int index : modules) {
    PlaceChannels(index, [=](const ChannelRings& rings) { return rings.UncorrectedTime() + late_s; });
  }
  return late_s;
}

}  // namespace qelora::acqserver
