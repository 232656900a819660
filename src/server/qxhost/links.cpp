#include "server/qxhost/links.h"

#include <sys/socket.h>

#include <limits>

#include "qxadc/field_text.h"
#include "qxadc/qxadc.h"
#include "server/qxhost/reports.h"

namespace qelora::qxhost {
namespace {

using drivers::link::Timeout;
using qxadc::LinkOperation;
using qxadc::LinkRequest;
namespace result = drivers::link::result;

constexpr UserId kHostItself = std::numeric_limits<UserId>::max();
constexpr LinkRequest kOwnEthernetOpen{.open_timeout_ms = 60'000, .timeout_ms = 4'000};
constexpr LinkRequest kOwnBluetoothOpen{.open_timeout_ms = 30'000, .timeout_ms = 4'000};

}  // namespace

Links::Links(Rack& rack, drivers::btlink::Radio& radio, StopProcess& stop_process, const platform::Clock& clock)
    : rack_(rack),
      radio_(radio),
      ethernet_(clock, &stop_process),
      tomu_(qxadc::kTypeOltra, radio, clock, &stop_process),
      osc_(qxadc::kTypeSorva, radio, clock, &stop_process),
      slots_(rack) {}

Links::~Links() {
  ending_.request_stop();
  slots_.Forget(kHostItself);
}

platform::FileDescriptor Links::Serve(const qxadc::Request& request, UserId user) {
  int ends[2];
  if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return {};
  const auto own_end = std::make_shared<platform::FileDescriptor>(ends[0]);
  const auto reply = std::make_shared<qxadc::LinkReply>(qxadc::LinkReply{.block = request.block});

  Completion completion = Done(qxadc::kNotSupported);
  if (request.link.operation == LinkOperation::kCountRadios) {
    completion = [this, reply] {
      reply->radios = radio_.Count();
      return result::kOk;
    };
  } else if (qxadc::HasEthernetSlots(request.address.type)) {
    completion = BeginOnEthernet(request.address, request.link, user);
  } else if (qxadc::HasBluetoothSlots(request.address.type)) {
    completion = BeginOnBluetooth(request.address, request.link, user, reply->block);
  }
  Run([=] {
    reply->result = static_cast<std::int32_t>(completion());
    qxadc::SendPacket(own_end->Get(), reply.get(), sizeof *reply);
  });
  return platform::FileDescriptor(ends[1]);
}

Completion Links::BeginOnEthernet(qxadc::Address name, const LinkRequest& link, UserId user, ModuleMaker make_module) {
  if (name.dsp < 0 || name.dsp > qxadc::kLastEthernetSlot) return Done(result::kNoSuchSlot);
  if (link.operation == LinkOperation::kClose) return slots_.Close(name, user, Timeout(link.timeout_ms));
  if (link.operation != LinkOperation::kOpen) return Done(qxadc::kNotSupported);
  const drivers::ethlink::Endpoint endpoint{qxadc::TextOf(link.address), link.port};
  const auto make_slot = [=, this](std::function<void()> on_state_change) {
    return ethernet_.MakeSlot(name.type, endpoint, Timeout(link.open_timeout_ms), Timeout(link.timeout_ms),
                              std::move(on_state_change));
  };
  return slots_.Open(name, user,
                     {.make_slot = make_slot,
                      .in_rack = name,
                      .refusal = ethernet_.Check(name.type, endpoint),
                      .address = endpoint.address,
                      .port = endpoint.port,
                      .make_module = std::move(make_module)});
}

Completion Links::BeginOnBluetooth(qxadc::Address name, const LinkRequest& link, UserId user,
                                   qxadc::DeviceInfoBlock& block) {
  const std::optional<int> number = qxadc::BluetoothSlotOf(name.dsp, BluetoothSet(name.type).SelectedNumber());
  if (!number) return Done(result::kNoSuchSlot);
  const qxadc::Address address{name.type, *number};
  const Timeout t(link.timeout_ms);
  if (link.operation == LinkOperation::kClose) return slots_.Close(address, user, t);
  if (link.operation == LinkOperation::kOpen) {
    if (link.mode == qxadc::kBthOpen) return OpenOnBluetooth(address, link, user);
    return [=, this] { return SetMode(name, link.mode); };
  }
  const auto slot = slots_.Find(address, user);
  const bool stops = link.operation == LinkOperation::kStop;
  const bool is_excluded = slots_.Excludes(address, user);
  if (!slot || (stops && is_excluded)) return Done(result::kNotReady);
  if (is_excluded) block = slot->Block();  // A question would fall among the holder's.
  if (is_excluded) return Done(result::kOk);
  return [=, &block] { return stops ? slot->Stop(t, block) : slot->GetInfo(t, block); };
}

Completion Links::OpenOnBluetooth(qxadc::Address slot, const LinkRequest& link, UserId user, ModuleMaker make_module) {
  drivers::btlink::Library& set = BluetoothSet(slot.type);
  if (const drivers::StatusWord refusal = set.Check(slot.dsp); refusal != 0) return Done(refusal);
  const auto make_slot = [=, &set](std::function<void()> on_state_change) {
    return set.MakeSlot(slot.dsp, Timeout(link.open_timeout_ms), Timeout(link.timeout_ms), std::move(on_state_change));
  };
  const std::optional<int> number = set.SelectedNumber();
  return slots_.Open(slot, user,
                     {.make_slot = make_slot,
                      .in_rack = number ? std::optional(qxadc::Address{slot.type, *number}) : std::nullopt,
                      .make_module = std::move(make_module)});
}

drivers::StatusWord Links::SetMode(qxadc::Address name, int mode) {
  drivers::btlink::Library& set = BluetoothSet(name.type);
  const drivers::StatusWord code = set.SetMode(name.dsp, mode, ending_.get_token());
  rack_.Links().SetSelectedNumber(name.type, set.SelectedNumber());
  return code;
}

void Links::OpenOwn(const Own& module, const drivers::ethlink::Endpoint& endpoint) {
  LinkRequest link = kOwnEthernetOpen;
  endpoint.address.copy(link.address, sizeof link.address);
  link.port = endpoint.port;
  RunOwn(module, BeginOnEthernet(module.address, link, kHostItself, module.make_module));
}

void Links::OpenOwn(const Own& module, drivers::btlink::DeviceAddress device) {
  SetMode(module.address, qxadc::kBthSearch);
  const std::optional<int> entry = BluetoothSet(module.address.type).EntryOf(device);
  if (!entry) return RunOwn(module, Done(drivers::btlink::kNoModule));
  SetMode(module.address, qxadc::kBthEnable);
  SetMode(module.address, qxadc::kBthSelect + *entry);
  RunOwn(module, OpenOnBluetooth({module.address.type, 0}, kOwnBluetoothOpen, kHostItself, module.make_module));
  SetMode(module.address, qxadc::kBthDisable);
}

void Links::CloseOwn(qxadc::Address address) {
  if (qxadc::HasBluetoothSlots(address.type)) address.dsp = 0;
  slots_.Close(address, kHostItself, Timeout(1))();
}

void Links::WaitForOwn(platform::Deadline deadline) {
  const std::scoped_lock lock(mutex_);
  for (const std::future<void>& job : jobs_) job.wait_until(deadline);
}

void Links::Run(std::function<void()> job) {
  const std::scoped_lock lock(mutex_);
  jobs_.remove_if(
      [](const std::future<void>& other) { return other.wait_for(Timeout(0)) == std::future_status::ready; });
  // What the job holds, such as a closed slot's rings, goes with its end and not with the future's.
  jobs_.push_back(std::async(std::launch::async, [job = std::move(job)]() mutable { std::exchange(job, {})(); }));
}

void Links::RunOwn(const Own& module, Completion open) {
  Run([this, place = module.place, open = std::move(open)] {
    const drivers::StatusWord code = open();
    if (code == 0 || ending_.stop_requested()) return;
    ReportError(QString("не удаётся связаться с модулем (%1), код 0x%2").arg(place).arg(code, 0, 16));
  });
}

}  // namespace qelora::qxhost
