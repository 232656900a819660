#include "server/qxhost/hosted_module.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>
#include <utility>

#include "qxadc/host_journal.h"
#include "qxadc/settings.h"
#include "server/qxhost/lines_off.h"

namespace qelora::qxhost {
namespace {

using qxadc::Operation;
using qxadc::Side;
using qxadc::Status;

/// The module's mutex is not fair: who waits for it gets it only while nobody asks.
constexpr std::chrono::milliseconds kPauseBetweenTurns{1};

constexpr std::chrono::milliseconds kLookForLastAnswer{50};

/// A number that neither this host nor an earlier one has given out.
std::uint64_t NewNumber() {
  static std::atomic<std::uint64_t> last = std::chrono::steady_clock::now().time_since_epoch().count();
  return ++last;
}

bool WritesBlock(Operation operation) {
  return operation == Operation::kPutInfo || operation == Operation::kPutData ||
         operation == Operation::kWriteDigitalPort;
}

/// A plain attenuator is not among it, so that nothing holds up a shaker that is turned down.
bool MaySwitchOn(const qxadc::Request& request) {
  return WritesBlock(request.operation) &&
         (request.operation != Operation::kPutData || request.block.abilities.has_pwm);
}

/// What needs no word with the device. The attenuator is among it: a shaker can always be turned down.
bool PassesExclusiveAccess(Operation operation) {
  return operation == Operation::kPutData || operation == Operation::kGetBuffer || operation == Operation::kGetInfo ||
         operation == Operation::kDescribeSensor;
}

/// A heater must not stay on for as long as another program has exclusive access.
bool OnlySwitchesLinesOff(const qxadc::Request& request, const qxadc::DeviceInfoBlock& current) {
  return request.operation == Operation::kWriteDigitalPort &&
         (request.block.digital_output & ~current.digital_output) == 0 &&
         request.block.digital_output_enable == current.digital_output_enable;
}

}  // namespace

HostedModule::HostedModule(qxadc::Address address, int serial, std::shared_ptr<qxadc::Module> module,
                           qxadc::ModuleTable& table, int place)
    : address_(address),
      serial_(serial),
      module_(std::move(module)),
      table_(table),
      place_(place),
      instance_(NewNumber()),
      revision_(NewNumber()),
      watchdog_(table.SignOfLifeAt(place)) {}

bool HostedModule::Publish() {
  const std::scoped_lock lock(publish_mutex_);
  if (withdrawn_) return false;
  // The revision is read first: an old one with a new block only costs a retry.
  qxadc::ModuleState state{address_, serial_, module_->Link(), instance_, revision_, module_->GetData(), OwnedLines()};
  state.block.dsp_number = address_.dsp;
  state.block.exclusive = exclusive_user_ != kNobody;
  table_.Publish(place_, state);
  if (watchdog_.Trips(state.block, std::chrono::steady_clock::now())) CutOffDac(state.block);
  JournalLostBlocks();
  RepeatCommands();
  return state.block.adc_running != 0 || state.block.dac_running != 0;
}

void HostedModule::Withdraw() {
  const std::scoped_lock lock(publish_mutex_);
  withdrawn_ = true;
  table_.Withdraw(address_);
}

qxadc::Reply HostedModule::Serve(const qxadc::Request& request, UserId user) {
  if (request.operation == Operation::kReadUart) return ReadUart(request.command.length);
  std::unique_lock raw(raw_mutex_, std::defer_lock);
  if (request.operation == Operation::kSend || request.operation == Operation::kReceive) raw.lock();
  qxadc::Reply reply;
  while ((reply = ServeInTurn(request, user)).status == qxadc::kStillDue) {
    std::this_thread::sleep_for(kPauseBetweenTurns);
  }
  return reply;
}

qxadc::Reply HostedModule::ServeInTurn(const qxadc::Request& request, UserId user) {
  const std::scoped_lock lock(request_mutex_);
  // Later it would also take back what this request switches on.
  const Status status = MaySwitchOn(request) ? SwitchOffWhatOutlastedLink() : qxadc::kOk;
  if (status != qxadc::kOk) return {.status = status};
  if (request.revision != 0 && request.revision != revision_) return {.stale = 1};
  qxadc::Reply reply;
  served_user_ = user;
  if (WritesBlock(request.operation)) {
    const SwitchedOn before = ReadSwitchedOn();
    reply.status = Perform(request, user, reply);
    NoteSwitching(before, user);
    // Stored settings are nobody's drive.
    if (request.operation == Operation::kWriteDigitalPort) NoteOwners(before, user, request.leaves_nothing_on);
    revision_ = NewNumber();
  } else {
    reply.status = Perform(request, user, reply);
  }
  served_user_ = kNobody;
  Publish();
  return reply;
}

void HostedModule::Forget(UserId user) {
  std::unique_lock lock(request_mutex_, std::defer_lock);
  // Silence needs no word with the device, for which the stop may have to wait. Nor does the stop wait for a long ring.
  std::jthread silence;
  if (Starter(Side::kDac) == user) {
    silence = std::jthread([this] { SilenceDacRing(address_.type, module_->GetData(), module_->Buffer(Side::kDac)); });
  }
  ++users_to_forget_;
  // Its own last request may wait for seconds for a silent module, which could take the stop.
  while (!lock.try_lock_for(kLookForLastAnswer)) {
    // What the host itself sends is nobody's, and can be repeated.
    const UserId served = served_user_;
    if (served == user || (served == kNobody && (Starter(Side::kDac) == user || HeldBy(user).any())))
      module_->GiveUpAnswer();
  }
  --users_to_forget_;
  if (exclusive_user_ == user) SetExclusiveUser(kNobody);
  for (std::atomic<UserId>& owner : owners_) {
    if (owner == user) owner = kNobody;
  }
  const SwitchedOn left_on = HeldBy(user);
  if (const std::uint32_t lines = LinesOf(left_on)) module_->ClearLinesWithNextCommand(lines);
  for (const Side side : {Side::kDac, Side::kAdc}) {
    if (Starter(side) == user) Stop(side);
  }
  const Status status = left_on.any() ? SwitchOff(left_on) : qxadc::kOk;
  Publish();
  silence = {};  // The next user may fill the ring.
  lock.unlock();
  if (left_on.none()) return;
  qxadc::ReportError(
      QString("программа прервана, её цифровые выходы модуля №%1 %2").arg(serial_).arg(OutcomeOfSwitchingOff(status)));
}

void HostedModule::KeepSwitched(UserId user) {
  const std::scoped_lock lock(request_mutex_);
  for (std::atomic<UserId>& switcher : switchers_) {
    if (switcher == user) switcher = kNobody;
  }
  held_ = Held().to_ullong();
}

void HostedModule::SwitchAllOff() {
  const std::scoped_lock lock(request_mutex_);
  if (const SwitchedOn held = Held(); held.any()) SwitchOff(held);
}

HostedModule::SwitchedOn HostedModule::Held(const std::function<bool(UserId)>& by) const {
  SwitchedOn held = ReadSwitchedOn();  // The computer's sleep and the end of a link switch off, too.
  for (std::size_t output = 0; output < held.size(); ++output) held[output] = held[output] && by(switchers_[output]);
  return held;
}

HostedModule::SwitchedOn HostedModule::HeldBy(UserId user) const {
  return Held([=](UserId switcher) { return switcher == user; });
}

std::uint32_t HostedModule::OwnedLines() const {
  std::uint32_t lines = 0;
  for (std::size_t line = 0; line < owners_.size(); ++line) lines |= std::uint32_t{owners_[line] != kNobody} << line;
  return lines;
}

std::uint32_t HostedModule::LinesOf(const SwitchedOn& outputs) {
  return static_cast<std::uint32_t>((outputs & SwitchedOn(UINT32_MAX)).to_ulong());
}

HostedModule::SwitchedOn HostedModule::ReadSwitchedOn() const {
  const qxadc::DeviceInfoBlock block = module_->GetData();
  SwitchedOn on(block.digital_output);
  for (int channel = 0; channel < qxadc::kPwmChannels; ++channel) on[kLines + channel] = block.pwm.running[channel];
  return on;
}

void HostedModule::NoteSwitching(const SwitchedOn& before, UserId user) {
  const SwitchedOn now = ReadSwitchedOn();
  for (std::size_t output = 0; output < now.size(); ++output) {
    if (now[output] != before[output]) switchers_[output] = now[output] ? user : kNobody;
  }
  held_ = Held().to_ullong();
}

void HostedModule::NoteOwners(const SwitchedOn& before, UserId user, bool leaves_nothing_on) {
  const SwitchedOn now = ReadSwitchedOn();
  for (std::size_t line = 0; line < owners_.size(); ++line) {
    std::atomic<UserId>& owner = owners_[line];
    const bool is_raised = now[line] && !before[line];
    if (is_raised && leaves_nothing_on) owner = user;
    if (is_raised && owner != kNobody) switchers_[line] = owner.load();
    if (!now[line] && owner == user) owner = kNobody;
  }
}

Status HostedModule::SwitchOff(const SwitchedOn& outputs) {
  const SwitchedOn before = ReadSwitchedOn();
  qxadc::DeviceInfoBlock block = module_->GetData();
  const std::uint32_t lines = LinesOf(outputs);
  Status status = qxadc::kOk;
  if (lines != 0) status = module_->WriteDigitalPort(block.digital_output & ~lines, block.digital_output_enable);
  if ((outputs >> kLines).any()) {
    block = module_->GetData();
    for (int channel = 0; channel < qxadc::kPwmChannels; ++channel) {
      if (outputs[kLines + channel]) block.pwm.running[channel] = 0;
    }
    if (const Status stopped = module_->PutData(block); stopped != qxadc::kOk) status = stopped;
  }
  NoteSwitching(before, kNobody);
  revision_ = NewNumber();
  return status;
}

Status HostedModule::Perform(const qxadc::Request& request, UserId user, qxadc::Reply& reply) {
  const bool needs_link = request.operation != Operation::kReleaseExclusive;
  if (needs_link && module_->Link() != qxadc::kLinkReady) return qxadc::kNotReady;
  const bool excluded = Excludes(user);
  if (excluded && !PassesExclusiveAccess(request.operation) && !OnlySwitchesLinesOff(request, module_->GetData())) {
    return qxadc::kBusy;
  }

  switch (request.operation) {
    case Operation::kGetInfo:
      return excluded ? qxadc::kOk : module_->GetInfo();
    case Operation::kPutInfo:
      return PutInfo(request.block);
    case Operation::kPutData:
      return module_->PutData(request.block);
    case Operation::kGetBuffer: {
      const qxadc::DeviceInfoBlock block = module_->GetData();
      return (request.side == Side::kAdc ? block.adc_present : block.dac_present) ? qxadc::kOk : qxadc::kNotSupported;
    }
    case Operation::kStart:
      return Start(request.side, user, reply.start);
    case Operation::kStop:
      return Stop(request.side);
    case Operation::kSend:
      return module_->Send(request.command);
    case Operation::kReceive:
      return module_->Receive(reply.command);
    case Operation::kReadDigitalPort:
      return module_->ReadDigitalPort();
    case Operation::kWriteDigitalPort: {
      const std::uint32_t lines = qxadc::LowBits(module_->GetData().digital_lines);
      return module_->WriteDigitalPort(request.block.digital_output & lines,
                                       request.block.digital_output_enable & lines);
    }
    case Operation::kTakeExclusive:
      SetExclusiveUser(user);
      return qxadc::kOk;
    case Operation::kReleaseExclusive:
      SetExclusiveUser(kNobody);
      return qxadc::kOk;
    case Operation::kDescribeSensor: {
      const auto sensor = module_->DescribeSensor(request.input);
      if (sensor) reply.command = qxadc::MakeDescribeChannelReply(*sensor);
      return sensor ? qxadc::kOk : qxadc::kNotSupported;
    }
    case Operation::kReadEthernet:
      return module_->ReadEthernet(reply.ethernet);
    case Operation::kSaveEthernet:
      return module_->SaveEthernet(request.ethernet);
    case Operation::kReadPtp:
      return module_->ReadPtp(reply.ptp);
    case Operation::kSavePtp:
      return module_->SavePtp(request.ptp);
    case Operation::kConfigureUart:
      return module_->ConfigureUart(request.uart);
    case Operation::kStartUart:
    case Operation::kStopUart:
      return module_->BufferUart(request.operation == Operation::kStartUart);
    case Operation::kLink:  // These three never come here.
    case Operation::kReceiveFileBlocks:
    case Operation::kFarewell:
    case Operation::kReadUart:  // Served at once, without waiting for another user's request.
      break;
  }
  return qxadc::kBadArgument;
}

bool HostedModule::Excludes(UserId user) const {
  const UserId holder = exclusive_user_;
  return holder != kNobody && holder != user;
}

void HostedModule::SetExclusiveUser(UserId user) {
  exclusive_user_ = user;
  module_->SetExclusive(user != kNobody);
}

qxadc::Reply HostedModule::ReadUart(int most) {
  if (module_->Link() != qxadc::kLinkReady) return {.status = qxadc::kNotReady};
  qxadc::Reply reply;
  const std::span room(reply.command.payload);
  reply.status = module_->ReadUart(room.first(std::clamp<int>(most, 0, room.size())), reply.command.length);
  return reply;
}

Status HostedModule::PutInfo(const qxadc::DeviceInfoBlock& wanted) {
  const qxadc::DeviceInfoBlock current = module_->GetData();
  const qxadc::DeviceInfoBlock next = qxadc::WithSettings(address_.type, current, wanted);
  // A move of the change counter restarts acquisition, so settings that are in force already are not sent.
  const bool are_in_force = std::memcmp(&current, &next, sizeof next) == 0 && !module_->IsInDoubt();
  return are_in_force ? qxadc::kOk : module_->PutInfo(next);
}

Status HostedModule::Start(Side side, UserId user, qxadc::StartMoment& moment) {
  // A stream may have ended by itself, with a lost link; it then belongs to whoever starts it again.
  const qxadc::DeviceInfoBlock before = module_->GetData();
  const bool was_running = side == Side::kAdc ? before.adc_running : before.dac_running;
  if (side == Side::kDac && !was_running) {
    watchdog_.Disarm();
    ++dac_starts_;
  }
  const auto asked_at = std::chrono::steady_clock::now();
  // Before it is known how that goes: a DAC may play although the answer of an ADC that starts anew beside it is lost.
  if (!was_running) Starter(side) = user;
  const Status status = module_->Start(side);
  if (status == qxadc::kOk) {
    for (std::atomic<bool>& is_due : stops_due_) is_due = false;
  }
  if (status == qxadc::kOk && !was_running) moment = std::max(asked_at, module_->AdcToldAt());
  return status;
}

Status HostedModule::Stop(Side side) {
  // Whoever has started what does not stop is not forgotten: its end tries once more.
  const Status status = module_->Stop(side);
  if (status == qxadc::kOk) Starter(side) = kNobody;
  stops_due_[static_cast<int>(side)] = status != qxadc::kOk;
  return status;
}

Status HostedModule::SwitchOffWhatOutlastedLink() {
  if (!outputs_outlast_link_ || module_->Link() != qxadc::kLinkReady) return qxadc::kOk;
  const Status status = SwitchOff(Held());
  outputs_outlast_link_ = status != qxadc::kOk;
  return status;
}

void HostedModule::RepeatCommands() {
  constexpr std::chrono::seconds kPause{1};
  if (module_->Link() != qxadc::kLinkReady && held_ != 0) outputs_outlast_link_ = true;
  const bool is_due = module_->IsInDoubt() || stops_due_[0] || stops_due_[1] || outputs_outlast_link_;
  const auto now = std::chrono::steady_clock::now();
  if (!is_due || is_repeating_ || now < next_repetition_ || module_->Link() != qxadc::kLinkReady) return;
  if (users_to_forget_ > 0) return;  // A silent module would hold up their stops once more.
  next_repetition_ = now + kPause;
  is_repeating_ = true;
  if (!errands_) errands_.emplace();
  errands_->Add([this] {
    const std::scoped_lock lock(request_mutex_);
    Status status = qxadc::kOk;
    for (const Side side : {Side::kDac, Side::kAdc}) {
      if (status == qxadc::kOk && stops_due_[static_cast<int>(side)]) status = Stop(side);
    }
    if (status == qxadc::kOk) SwitchOffWhatOutlastedLink();
    if (status == qxadc::kOk && module_->IsInDoubt()) module_->EndDoubt();
    revision_ = NewNumber();
    is_repeating_ = false;
  });
}

void HostedModule::JournalLostBlocks() {
  constexpr std::chrono::seconds kReportPause{10};
  const std::uint64_t lost = module_->LostBlocks();
  if (lost < lost_blocks_) lost_blocks_ = 0;  // The ADC has been started anew.
  untold_blocks_ += lost - std::exchange(lost_blocks_, lost);
  const auto now = std::chrono::steady_clock::now();
  if (untold_blocks_ == 0 || now < next_report_) return;
  next_report_ = now + kReportPause;
  if (!errands_) errands_.emplace();
  errands_->Add([this, blocks = std::exchange(untold_blocks_, 0)] {
    qxadc::ReportError(QString("потеряны данные модуля №%1, блоков: %2").arg(serial_).arg(blocks));
  });
}

void HostedModule::CutOffDac(const qxadc::DeviceInfoBlock& block) {
  // The stop may have to wait for a slow command, and publishing must not.
  SilenceDacRing(address_.type, block, module_->Buffer(Side::kDac));
  if (!errands_) errands_.emplace();
  errands_->Add([this, start = dac_starts_.load()] {
    std::unique_lock lock(request_mutex_);
    const Status status = start == dac_starts_ ? Stop(Side::kDac) : qxadc::kOk;
    lock.unlock();
    const QString outcome = status == qxadc::kOk ? "остановлен" : QString("не останавливается (код %1)").arg(status);
    qxadc::ReportError(QString("сервер данных не отвечает, ЦАП модуля №%1 %2").arg(serial_).arg(outcome));
  });
}

}  // namespace qelora::qxhost
