#include "server/acqserver/devices/devices.h"

#include <algorithm>
#include <span>

#include "qxadc/start_moment.h"
#include "server/acqserver/demo_signals.h"
#include "server/acqserver/devices/dac_requests.h"
#include "server/acqserver/devices/device_scan.h"
#include "server/acqserver/devices/source_watcher.h"
#include "server/acqserver/journal.h"
#include "server/shared/uptime.h"

namespace qelora::acqserver {
namespace {

using namespace qxadc;

constexpr double kFillLevelDecay = 0.9;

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

/// When the block was taken, which on a busy computer can be long before the server sees it.
double TakenAt(const DeviceInfoBlock& block) {
  return UptimeAt(StartMoment(std::chrono::nanoseconds(+block.current_counter)));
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

bool Devices::HasTimeSource() const {
  return std::ranges::any_of(modules_.adc, BeginsBySource, &Module::info);
}

std::optional<DeviceAddress> Devices::TimeSource() const {
  const auto source = std::ranges::find_if(modules_.adc, HasSource, &Module::info);
  return source != modules_.adc.end() ? std::optional<DeviceAddress>(*source) : std::nullopt;
}

std::optional<TimeCodeNews> Devices::TimeCodes() const {
  bool is_first = true;
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    const Run& run = runs_.adc[index];
    if (!run.stream) continue;
    if (const std::optional<double> lead_s = run.stream->TimeCodeLead()) {
      return TimeCodeNews{.lead_s = *lead_s, .reached_s = run.ReachedTime() + *lead_s, .is_first = is_first};
    }
    is_first &= modules_.adc[index].info.adc_bits <= 16;
  }
  return std::nullopt;
}

void Devices::SetRunning() {
  running_ = true;
  Publish();
  sensor_watcher_.Watch(modules_.adc);
  for (int index = 0; index < std::ssize(runs_.dac); ++index) {
    if (runs_.dac[index].stream) QxKeepAliveDAC(modules_.dac[index].type, modules_.dac[index].dsp);
  }
}

void Devices::Stop() {
  sensor_watcher_.Watch({});
  running_ = false;
  held_modules_.NotePlaces();
  runs_ = {};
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
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    Run& run = runs_.adc[index];
    if (run.outcome == Outcome::kRead) run.outcome = ReadModule(modules_.adc[index], run, info.Module[index], true);
    note(run);
  }
  for (int index = 0; index < std::ssize(runs_.dac); ++index) {
    const Run& run = runs_.dac[index];
    if (run.outcome == Outcome::kRead) ReadDac(index);
    note(run);
    news.dac_changed |= run.outcome == Outcome::kInterrupted && run.stream;
  }
  info.device_fill_level = cycle_fill_level_;
  return news;
}

void Devices::ReadOverdue() {
  for (int index = 0; index < std::ssize(runs_.adc); ++index) {
    Run& run = runs_.adc[index];
    if (!run.stream || run.outcome != Outcome::kRead || Clock::now() - run.read_at < kLongestUnread) continue;
    run.outcome = ReadModule(modules_.adc[index], run, state_.info().Module[index], true);
  }
}

void Devices::ReadDac(int index) {
  Module& module = modules_.dac[index];
  Run& run = runs_.dac[index];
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
  for (ChannelRings* rings : run.Listed()) rings->MoveOrigin();
}

void Devices::SilenceOutput(int dac_module, int output) {
  if (dac_module < 0 || dac_module >= std::ssize(runs_.dac)) return;
  if (const auto& echo = runs_.dac[dac_module].stream) echo->Silence(output);
}

bool Devices::FollowTimedStart(const Module& module, Run& run, const DeviceInfoBlock& block) {
  const double late_s = runs_.timed_start->Follow(module, block, TakenAt(block), UptimeSeconds());
  if (late_s > 0) run.SkipBy(late_s);
  return !runs_.timed_start->Awaits(module);
}

Run::Outcome Devices::ReadModule(Module& module, Run& run, ModuleS& record, bool is_adc) {
  const Clock::time_point asked_at = Clock::now();
  DeviceInfoBlock block;
  module.lost = QxGetDataExt(module.type, module.dsp, &block) != kOk;
  if (module.lost) return Outcome::kLost;
  if (block.released != 0) return Outcome::kRead;
  const bool is_placed = !is_adc || !runs_.timed_start || FollowTimedStart(module, run, block);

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
    if (runs_.timed_start) runs_.timed_start->GiveUp(module);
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
