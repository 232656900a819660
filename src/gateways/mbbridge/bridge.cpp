#include "gateways/mbbridge/bridge.h"

#include <QEventLoop>
#include <thread>

#include "drivers/boards/usb_board_bus.h"
#include "gateways/mbbridge/engine.h"
#include "gateways/mbbridge/publisher.h"
#include "platform/close_request.h"
#include "platform/named_mutex.h"
#include "platform/waiting.h"
#include "platform/window.h"
#include "server/pathctl/suite_files.h"
#include "server/shared/shared_state.h"
#include "simulator/sensors/rig_board_bus.h"

namespace qelora::mbbridge {
namespace {

constexpr std::chrono::milliseconds kPushPeriod{150};

/// The real boards and adapters, unless a rig or a dry run stands in for the world.
struct Hardware {
  Hardware() {
    if (const QString rig = qEnvironmentVariable("QELORA_RIG"); !rig.isEmpty()) {
      auto rig_bus = std::make_unique<simulator::RigBoardBus>(rig, platform::SystemClock(), &JournalError);
      addresses = [&rig_bus = *rig_bus] {
        const std::optional<in_addr> adapter = rig_bus.GatewayAdapter();
        return adapter ? std::vector{LocalAddress{adapter->s_addr}} : std::vector<LocalAddress>();
      };
      bus = std::move(rig_bus);
    } else if (!qEnvironmentVariableIsSet("QELORA_DRY_RUN")) {
      addresses = &ReadLocalAddresses;
      bus = drivers::OpenUsbBoardBus();
    }
  }

  std::unique_ptr<drivers::BoardBus> bus;
  GatewayLink::AddressSource addresses = [] { return std::vector<LocalAddress>(); };
};

class Bridge {
 public:
  explicit Bridge(bool uses_server) {
    QObject::connect(&close_request_, &platform::CloseRequest::Requested, [this] { Close(); });
    if (!uses_server) return;
    port_.emplace(nullptr,
                  dataport::Options{.host_window = window_.Id(), .starts_server = false, .keeps_identities = true});
    server_ = server::SharedState::Open();
    if (!server_) throw std::runtime_error("нет доступа к серверу данных");
  }

  /// A server that follows ours at once starts an mbbridge that may still find us here, and steps back. So once our
  /// place is free, we look whether that has happened.
  void Run() {
    while (!is_closed_ && !IsServerGone()) {
      const auto instance = platform::NamedMutex::TryLock(formats::kSensorBridgeMutex);
      if (!instance) return;
      Serve();
    }
  }

 private:
  /// In this order: a client stops being the starter only when its server is there.
  bool IsServerGone() {
    if (!port_ || platform::IsWindow(server_->ledger().starting_client)) return false;
    // The watchdog counts any data call. Playback would wait for whoever marks a channel as being read.
    port_->CurrentSample(0);
    return port_->NumFileUsed(-1) == dataport::UseCode::kServerLost;
  }

  void Close() {
    is_closed_ = true;
    loop_.quit();
  }

  void Serve() {
    const SensorMappings mappings = SensorMappings::Open();
    const QString list_path = pathctl::ConfigPath(kChannelListName);
    const Hardware hardware;
    ChannelExchange exchange;
    const Engine engine(mappings, {hardware.bus.get(), hardware.addresses}, exchange, platform::SystemClock());
    Publisher publisher(port_ ? &*port_ : nullptr, exchange, ReadChannelList(list_path));

    const platform::Wakeup server_gone([this] { loop_.quit(); });
    std::jthread data_thread([&](const std::stop_token& stop) {
      while (!IsServerGone()) {
        publisher.PushSensorData();
        if (!platform::SleepUnlessStopped(kPushPeriod, stop)) return;
      }
      server_gone.Ring();
    });
    loop_.exec();
    data_thread = {};

    if (!WriteChannelList(list_path, publisher.List())) JournalError("не удаётся сохранить " + list_path);
    publisher.Withdraw();
  }

  platform::CloseRequest close_request_;
  QEventLoop loop_;
  bool is_closed_ = false;
  platform::Window window_{"mbbridge", [this](const platform::Message& message) {
                             if (message.id == platform::WM_CLOSE) Close();
                             return 0;
                           }};
  std::optional<dataport::CDataportCtrl> port_;
  std::unique_ptr<server::SharedState> server_;
};

}  // namespace

int RunBridge(bool uses_server) {
  try {
    Bridge(uses_server).Run();
    return EXIT_SUCCESS;
  } catch (const std::runtime_error& error) {
    JournalError(error.what());
    return EXIT_FAILURE;
  }
}

}  // namespace qelora::mbbridge
