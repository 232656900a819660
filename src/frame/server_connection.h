#pragma once

#include <cstdint>
#include <optional>

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::frame {

/// What a program needs of the data server.
struct ServerUse {
  bool connect = true;
  int virtual_channels = 0;
  /// The DAC output to take, or -1 for a DAC connection that takes none yet. Virtual channels come first: with them it
  /// is ignored.
  std::optional<int> dac_channel = {};
};

/// Connects a control in the way that its use asks for, and later disconnects it in the same way.
class ServerConnection {
 public:
  explicit ServerConnection(dataport::CDataportCtrl& port) : port_(port) {}

  /// Returns the control's result. An earlier connection is given up first, without ending the server.
  int Connect(const ServerUse& use);
  void Disconnect();

  /// Whether another server runs than the one that it connected to. A program that is held up while a server is
  /// replaced meets only the next one, whose time begins anew.
  bool HasOtherServer() const;

 private:
  dataport::CDataportCtrl& port_;
  std::optional<ServerUse> use_;
  std::uint32_t server_ = 0;
};

}  // namespace qelora::frame
