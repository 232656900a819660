#include "drivers/usb/bus.h"

#include <libusb-1.0/libusb.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <thread>
#include <utility>

#include "qxadc/usb_ids.h"

namespace qelora::drivers::usb {

/// The library's state, and the thread on which transfers end. It lives as long as any device does.
class Context {
 public:
  explicit Context(libusb_context* context) : context_(context, libusb_exit) {}

  libusb_context* Get() const { return context_.get(); }

  using Notice = std::function<void(libusb_device*, bool is_arrival)>;
  /// `notice` is called from inside the library, which then forbids most calls; at once for the devices that are there.
  void Listen(Notice notice) {
    notice_ = std::move(notice);
    const auto pass_on = [](libusb_context*, libusb_device* device, libusb_hotplug_event event, void* self) {
      Context& context = *static_cast<Context*>(self);
      const std::scoped_lock lock(context.mutex_);
      if (context.notice_) context.notice_(device, event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED);
      return 0;
    };
    libusb_hotplug_register_callback(Get(), LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT,
                                     LIBUSB_HOTPLUG_ENUMERATE, qxadc::kUsbVendor, LIBUSB_HOTPLUG_MATCH_ANY,
                                     LIBUSB_HOTPLUG_MATCH_ANY, pass_on, this, nullptr);
  }

  void StopListening() {
    const std::scoped_lock lock(mutex_);
    notice_ = nullptr;
  }

 private:
  void HandleEvents(const std::stop_token& stop) const {
    const std::stop_callback interrupt(stop, [this] { libusb_interrupt_event_handler(Get()); });
    while (!stop.stop_requested()) {
      // A failure that lasts must not keep this thread, which runs in real time, from sleeping.
      if (libusb_handle_events(Get()) != LIBUSB_SUCCESS) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }

  const std::unique_ptr<libusb_context, decltype(&libusb_exit)> context_;
  std::mutex mutex_;
  Notice notice_;
  std::jthread thread_{[this](const std::stop_token& stop) { HandleEvents(stop); }};
};

namespace {

using Handle = std::unique_ptr<libusb_device_handle, decltype(&libusb_close)>;

class BusDevice : public Device {
 public:
  BusDevice(std::shared_ptr<Context> context, Handle handle, const Endpoints& endpoints)
      : context_(std::move(context)), handle_(std::move(handle)), endpoints_(endpoints) {}

  bool Submit(Pipe pipe, Transfer& transfer) override {
    const std::scoped_lock lock(mutex_);
    Flight& flight = flights_.emplace_back(Flight{this, pipe, &transfer});
    flight.self = std::prev(flights_.end());
    int error = LIBUSB_ERROR_NO_MEM;
    if (flight.raw) {
      libusb_fill_bulk_transfer(flight.raw.get(), handle_.get(), EndpointOf(pipe), transfer.bytes.data(),
                                static_cast<int>(transfer.bytes.size()), Land, &flight, 0);
      error = libusb_submit_transfer(flight.raw.get());
    }
    if (error == LIBUSB_ERROR_NO_DEVICE) is_present_ = false;
    if (error != 0) flights_.pop_back();
    return error == 0;
  }

  void Cancel(Pipe pipe) override {
    std::unique_lock lock(mutex_);
    landed_.wait(lock, [&] {
      for (Flight& flight : flights_) {
        if (flight.pipe == pipe && !std::exchange(flight.is_cancelled, true)) libusb_cancel_transfer(flight.raw.get());
      }
      return std::ranges::count(flights_, pipe, &Flight::pipe) == 0;
    });
  }

  void Reset(Pipe pipe) override { libusb_clear_halt(handle_.get(), EndpointOf(pipe)); }
  void CyclePort() override { libusb_reset_device(handle_.get()); }
  bool IsHighSpeed() const override {
    return libusb_get_device_speed(libusb_get_device(handle_.get())) >= LIBUSB_SPEED_HIGH;
  }
  bool IsPresent() const override { return is_present_; }

 private:
  struct Flight {
    BusDevice* device;
    Pipe pipe;
    Transfer* transfer;
    std::unique_ptr<libusb_transfer, decltype(&libusb_free_transfer)> raw{libusb_alloc_transfer(0),
                                                                          libusb_free_transfer};
    std::list<Flight>::iterator self{};
    bool is_cancelled = false;
  };

  std::uint8_t EndpointOf(Pipe pipe) const { return endpoints_[static_cast<int>(pipe)]; }

  static void Land(libusb_transfer* raw) {
    const Flight& flight = *static_cast<Flight*>(raw->user_data);
    BusDevice& device = *flight.device;
    if (raw->status == LIBUSB_TRANSFER_NO_DEVICE) device.is_present_ = false;
    const Outcome outcome = raw->status == LIBUSB_TRANSFER_COMPLETED   ? Outcome::kDone
                            : raw->status == LIBUSB_TRANSFER_CANCELLED ? Outcome::kCancelled
                                                                       : Outcome::kFailed;
    flight.transfer->on_end(outcome, raw->actual_length);
    const std::scoped_lock lock(device.mutex_);
    device.flights_.erase(flight.self);
    device.landed_.notify_all();
  }

  const std::shared_ptr<Context> context_;
  const Handle handle_;
  const Endpoints endpoints_;
  std::atomic<bool> is_present_ = true;
  std::mutex mutex_;
  std::condition_variable landed_;
  std::list<Flight> flights_;
};

/// All pipes must be bulk pipes, and the family's among them.
bool HasPipes(const libusb_interface_descriptor& interface, const Endpoints& wanted) {
  const std::span endpoints(interface.endpoint, interface.bNumEndpoints);
  const auto is_bulk = [](const libusb_endpoint_descriptor& endpoint) {
    return (endpoint.bmAttributes & LIBUSB_TRANSFER_TYPE_MASK) == LIBUSB_TRANSFER_TYPE_BULK;
  };
  const auto is_there = [&](std::uint8_t address) {
    return address == 0 || std::ranges::count(endpoints, address, &libusb_endpoint_descriptor::bEndpointAddress) > 0;
  };
  return std::ranges::all_of(endpoints, is_bulk) && std::ranges::all_of(wanted, is_there);
}

Port::Refusal RefusalOf(int error) {
  return error == LIBUSB_ERROR_ACCESS ? Port::Refusal::kNoAccess
         : error == LIBUSB_ERROR_BUSY ? Port::Refusal::kBusy
                                      : Port::Refusal::kOther;
}

}  // namespace

Port::Port(std::shared_ptr<Context> context, libusb_device* device)
    : context_(std::move(context)), device_(libusb_ref_device(device), libusb_unref_device) {}

std::uint16_t Port::ProductId() const {
  libusb_device_descriptor descriptor{};
  libusb_get_device_descriptor(device_.get(), &descriptor);
  return descriptor.idProduct;
}

QString Port::Place() const {
  return QString::asprintf("%03d/%03d", libusb_get_bus_number(device_.get()), libusb_get_device_address(device_.get()));
}

std::variant<std::shared_ptr<Device>, Port::Refusal> Port::Open(const Endpoints& endpoints) const {
  libusb_config_descriptor* found = nullptr;
  if (const int error = libusb_get_config_descriptor(device_.get(), 0, &found)) return RefusalOf(error);
  const std::unique_ptr<libusb_config_descriptor, decltype(&libusb_free_config_descriptor)> configuration(
      found, libusb_free_config_descriptor);
  if (configuration->bNumInterfaces == 0 || configuration->interface->num_altsetting == 0) return Refusal::kWrongPipes;
  const libusb_interface_descriptor& interface = *configuration->interface->altsetting;
  if (!HasPipes(interface, endpoints)) return Refusal::kWrongPipes;

  libusb_device_handle* opened = nullptr;
  int error = libusb_open(device_.get(), &opened);
  Handle handle(opened, libusb_close);
  int active = 0;
  if (error == 0) error = libusb_get_configuration(opened, &active);
  if (error == 0 && active != configuration->bConfigurationValue) {
    error = libusb_set_configuration(opened, configuration->bConfigurationValue);
  }
  if (error == 0) error = libusb_claim_interface(opened, interface.bInterfaceNumber);
  if (error != 0) return RefusalOf(error);
  return std::make_shared<BusDevice>(context_, std::move(handle), endpoints);
}

Bus::Bus(Listener on_arrival, Listener on_removal)
    : on_arrival_(std::move(on_arrival)), on_removal_(std::move(on_removal)) {
  libusb_context* context = nullptr;
  if (libusb_init(&context) != 0) return;
  context_ = std::make_shared<Context>(context);
  context_->Listen([this](libusb_device* device, bool is_arrival) {
    const std::scoped_lock lock(mutex_);
    events_.push_back({Port(context_, device), is_arrival});
    wakeup_.Ring();
  });
  Deliver();
}

Bus::~Bus() {
  if (context_) context_->StopListening();
}

void Bus::Deliver() {
  std::unique_lock lock(mutex_);
  const std::vector<Event> events = std::exchange(events_, {});
  lock.unlock();
  for (const auto& [port, is_arrival] : events) (is_arrival ? on_arrival_ : on_removal_)(port);
}

}  // namespace qelora::drivers::usb
