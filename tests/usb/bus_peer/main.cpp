// A USB for programs that run under umockdev, with emulated firmware on it. It must run under umockdev itself. It
// prints the value of UMOCKDEV_DIR for them, then takes one command a line and answers each with "0":
//   plug ADDRESS PRODUCT RIG    plugs in the first module of a rig file
//   return ADDRESS PRODUCT OLD  plugs in what was unplugged from another address, as it has gone on by itself
//   occupy ADDRESS              keeps that module from everybody who claims it from now on
//   scramble ADDRESS            damages all that the module sends from now on
//   unplug ADDRESS
// A silent module speaks after a reset of its port.

// It uses one of Qt's keywords as a name.
#pragma push_macro("signals")
#undef signals
#include <umockdev.h>
#pragma pop_macro("signals")

#include <linux/usbdevice_fs.h>
#include <sys/ioctl.h>

#include <QCoreApplication>
#include <iostream>
#include <list>
#include <map>
#include <random>

#include "platform/files.h"
#include "simulator/rig_file.h"
#include "simulator/wire/usb_device.h"

namespace qelora::test {
namespace {

using drivers::usb::Outcome;
using drivers::usb::Pipe;

using Memory = std::unique_ptr<UMockdevIoctlData, decltype(&umockdev_ioctl_data_unref)>;

/// The calling process was killed in its call.
struct CallerGone {};

/// What the pointer at `offset` points at, in the calling process.
Memory Follow(UMockdevIoctlData* from, std::size_t offset, std::size_t bytes) {
  Memory memory{umockdev_ioctl_data_resolve(from, offset, bytes, nullptr), umockdev_ioctl_data_unref};
  return memory ? std::move(memory) : throw CallerGone();
}

/// The kernel's side of one device node: requests become transfers of the firmware. Each call returns an errno.
class Node {
 public:
  explicit Node(const simulator::ModuleSpec& spec) : surroundings_(spec.surroundings), device_(spec) {}

  int Serve(unsigned long request, UMockdevIoctlData* argument) {
    const std::scoped_lock lock(call_mutex_);
    if (request == USBDEVFS_REAPURBNDELAY) return Reap(argument);
    if (is_gone_) return ENODEV;
    switch (request) {
      case USBDEVFS_GET_CAPABILITIES:
        *reinterpret_cast<std::uint32_t*>(Follow(argument, 0, sizeof(std::uint32_t))->data) =
            USBDEVFS_CAP_NO_PACKET_SIZE_LIM | USBDEVFS_CAP_REAP_AFTER_DISCONNECT;
        return 0;
      case USBDEVFS_SUBMITURB:
        return Submit(argument);
      case USBDEVFS_DISCARDURB:
        return Discard(*reinterpret_cast<gulong*>(argument->data));
      case USBDEVFS_CLAIMINTERFACE:
        return is_occupied_ ? EBUSY : 0;
      case USBDEVFS_RESET:
        surroundings_.wire_faults.is_silent = false;
        device_.SetSurroundings(surroundings_);
        return 0;
      case USBDEVFS_RELEASEINTERFACE:
      case USBDEVFS_CLEAR_HALT:
        return 0;
      default:
        return ENOTTY;
    }
  }

  /// Ends what an earlier process had under way when it was killed, and nobody reaps it.
  void Open() {
    const std::scoped_lock lock(call_mutex_);
    for (const Pipe pipe : drivers::usb::kPipes) device_.Cancel(pipe);
    ended_.clear();
    requests_.clear();
  }

  void Occupy() { is_occupied_ = true; }
  void Scramble() { is_scrambled_ = true; }

  bool IsHighSpeed() const { return device_.IsHighSpeed(); }
  void Return() { is_gone_ = false; }
  void Unplug() {
    const std::scoped_lock lock(call_mutex_);
    is_gone_ = true;
    for (const Pipe pipe : drivers::usb::kPipes) device_.Cancel(pipe);
  }

 private:
  struct Request {
    Memory urb;
    Memory buffer;
    Pipe pipe;
    drivers::usb::Transfer transfer{};
  };

  int Submit(UMockdevIoctlData* argument) {
    static const std::map<int, Pipe> kPipes{
        {0x04, Pipe::kCommandOut}, {0x88, Pipe::kCommandIn}, {0x86, Pipe::kAdc}, {0x02, Pipe::kDac}};
    Memory memory = Follow(argument, 0, sizeof(usbdevfs_urb));
    auto* const urb = reinterpret_cast<usbdevfs_urb*>(memory->data);
    if (urb->type != USBDEVFS_URB_TYPE_BULK || !kPipes.contains(urb->endpoint)) return ENOENT;
    Memory buffer = Follow(memory.get(), offsetof(usbdevfs_urb, buffer), urb->buffer_length);
    const auto request =
        requests_.insert(requests_.end(), {std::move(memory), std::move(buffer), kPipes.at(urb->endpoint)});
    request->transfer = {{request->buffer->data, static_cast<std::size_t>(urb->buffer_length)},
                         [this, request, urb](Outcome outcome, std::size_t moved) {
                           if (is_scrambled_ && urb->endpoint & 0x80) Damage(request->transfer.bytes.first(moved));
                           urb->status = outcome == Outcome::kDone ? 0 : is_gone_ ? -ESHUTDOWN : -ENOENT;
                           urb->actual_length = static_cast<int>(moved);
                           const std::scoped_lock lock(ended_mutex_);
                           ended_.push_back(request);
                           has_ended_.notify_one();
                         }};
    device_.Submit(request->pipe, request->transfer);
    return 0;
  }

  /// A few bytes, most of them near the start, where a reply has its counts and masks.
  void Damage(std::span<std::uint8_t> bytes) {
    for (int count = 0; count < 4 && !bytes.empty(); ++count, bytes = bytes.first((bytes.size() + 3) / 4)) {
      bytes[random_() % bytes.size()] = static_cast<std::uint8_t>(random_());
    }
  }

  /// Takes the pipe's other requests with it, as a driver never wants one alone to end.
  int Discard(gulong address) {
    const auto request = std::ranges::find(requests_, address, [](const Request& one) { return one.urb->client_addr; });
    if (request == requests_.end()) return EINVAL;
    device_.Cancel(request->pipe);
    return 0;
  }

  int Reap(UMockdevIoctlData* argument) {
    // The node always polls as ready, so its reader would spin without this wait.
    std::unique_lock lock(ended_mutex_);
    if (!has_ended_.wait_for(lock, std::chrono::milliseconds(1), [this] { return !ended_.empty(); })) {
      return is_gone_ ? ENODEV : EAGAIN;
    }
    umockdev_ioctl_data_set_ptr(Follow(argument, 0, sizeof(void*)).get(), 0, ended_.front()->urb.get());
    requests_.erase(ended_.front());
    ended_.pop_front();
    return 0;
  }

  std::mutex call_mutex_;
  std::atomic<bool> is_gone_ = false;
  std::atomic<bool> is_occupied_ = false;
  std::atomic<bool> is_scrambled_ = false;
  std::minstd_rand random_;  ///< Guarded by the device, which ends one transfer at a time.
  std::list<Request> requests_;
  std::mutex ended_mutex_;
  std::condition_variable has_ended_;
  std::deque<std::list<Request>::iterator> ended_;
  simulator::Surroundings surroundings_;
  simulator::UsbDevice device_;
};

gboolean HandleIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* client, Node* node) {
  int error = EFAULT;
  try {
    error = node->Serve(umockdev_ioctl_client_get_request(client), umockdev_ioctl_client_get_arg(client));
  } catch (const CallerGone&) {
  }
  umockdev_ioctl_client_complete(client, error == 0 ? 0 : -1, error);
  return true;
}

void HandleOpen(UMockdevIoctlBase*, UMockdevIoctlClient*, Node* node) {
  node->Open();
}

QByteArray SysPath(int address) {
  return "/devices/usb1/1-" + QByteArray::number(address);
}

void Plug(UMockdevTestbed* testbed, int address, int product, Node& node) {
  const QByteArray descriptors = QString::asprintf(
                                     "12010002FF000040"
                                     "3C7A%02X%02X"
                                     "000100000001"  // the device
                                     "09022E0001010080FA"
                                     "0904000004FF000000"  // its configuration and interface
                                     "07050402000200"
                                     "07058802000200"
                                     "07058602000200"
                                     "07050202000200",
                                     product & 0xFF, product >> 8)
                                     .toLatin1();
  const QByteArray name = QString::asprintf("bus/usb/001/%03d", address).toLatin1();
  UMockdevIoctlBase* const handler = umockdev_ioctl_base_new();
  g_signal_connect(handler, "handle-ioctl", G_CALLBACK(HandleIoctl), &node);
  g_signal_connect(handler, "client-connected", G_CALLBACK(HandleOpen), &node);
  const QByteArray description =
      "P: " + SysPath(address) + "\nN: " + name + '=' + descriptors + "\nE: DEVNAME=/dev/" + name +
      "\nE: SUBSYSTEM=usb\nE: DEVTYPE=usb_device\nA: busnum=1\\n\nA: devnum=" + QByteArray::number(address) +
      "\\n\nA: speed=" + (node.IsHighSpeed() ? "480" : "12") +
      "\\n\nA: bConfigurationValue=1\\n\nH: descriptors=" + descriptors + '\n';
  if (!umockdev_testbed_attach_ioctl(testbed, ("/dev/" + name).constData(), handler, nullptr) ||
      !umockdev_testbed_add_from_string(testbed, description.constData(), nullptr)) {
    qFatal("umockdev refuses the device");
  }
}

void Obey(UMockdevTestbed* testbed) {
  std::map<int, Node> nodes;
  std::string command;
  for (int address = 0; std::cin >> command >> address; std::cout << 0 << std::endl) {
    if (command == "plug") {
      int product = 0;
      std::string rig;
      std::cin >> product >> rig;
      const simulator::ModuleSpec spec = simulator::ParseRig(platform::ReadWholeFile(rig.c_str()).value()).at(0);
      Plug(testbed, address, product, nodes.try_emplace(address, spec).first->second);
    } else if (command == "return") {
      int product = 0;
      int old_address = 0;
      std::cin >> product >> old_address;
      auto node = nodes.extract(old_address);
      node.key() = address;
      node.mapped().Return();
      Plug(testbed, address, product, nodes.insert(std::move(node)).position->second);
    } else if (command == "occupy") {
      nodes.at(address).Occupy();
    } else if (command == "scramble") {
      nodes.at(address).Scramble();
    } else {
      const QByteArray path = "/sys" + SysPath(address);
      nodes.at(address).Unplug();
      umockdev_testbed_uevent(testbed, path.constData(), "remove");
      umockdev_testbed_remove_device(testbed, path.constData());
    }
  }
  std::_Exit(0);  // The testbed's thread may be inside a node.
}

}  // namespace
}  // namespace qelora::test

int main(int argc, char** argv) {
  const QCoreApplication application(argc, argv);
  UMockdevTestbed* const testbed = umockdev_testbed_new();
  std::cout << umockdev_testbed_get_root_dir(testbed) << std::endl;
  qelora::test::Obey(testbed);
}
