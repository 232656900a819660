#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <mutex>
#include <variant>
#include <vector>

#include "drivers/usb/families.h"
#include "platform/wakeup.h"

struct libusb_device;

namespace qelora::drivers::usb {

class Context;

/// A device of the modules' vendor on the computer's USB.
class Port {
 public:
  Port(std::shared_ptr<Context> context, libusb_device* device);

  /// The same for the arrival and the removal of one plugging-in.
  const void* Identity() const { return device_.get(); }
  std::uint16_t ProductId() const;
  /// Bus and address, as `lsusb` shows them.
  QString Place() const;

  enum class Refusal { kNoAccess, kBusy, kWrongPipes, kOther };
  std::variant<std::shared_ptr<Device>, Refusal> Open(const Endpoints& endpoints) const;

 private:
  std::shared_ptr<Context> context_;
  std::shared_ptr<libusb_device> device_;
};

/// Tells of the modules that are on the USB, and of those that come and go, on the thread that made it. It is idle on a
/// computer without USB.
class Bus {
 public:
  using Listener = std::function<void(const Port&)>;

  /// Those that are there already are told before it returns.
  Bus(Listener on_arrival, Listener on_removal);
  ~Bus();

 private:
  struct Event {
    Port port;
    bool is_arrival;
  };

  void Deliver();

  const Listener on_arrival_;
  const Listener on_removal_;
  std::mutex mutex_;
  std::vector<Event> events_;
  platform::Wakeup wakeup_{[this] { Deliver(); }};
  std::shared_ptr<Context> context_;
};

}  // namespace qelora::drivers::usb
