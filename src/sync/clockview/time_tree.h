#pragma once

#include <QString>
#include <span>
#include <vector>

#include "server/shared/channel_kind.h"

/// The server's channels as a tree of servers, computers and devices.
namespace qelora::clockview {

inline constexpr char kOwnComputer[] = "Мой компьютер";

struct ListedChannel {
  QString name;
  QString group;  ///< Its last three parts, between ";", name the server, the computer and the device.
  int type = 0;   ///< As `TypeAdc` gives it.
};

enum class Level { kServer, kComputer, kDevice, kChannel };

struct Node {
  Level level = Level::kServer;
  QString name;
  int channel = -1;  ///< In the server's list: a channel's own index, else that of the first channel below.
  int type = 0;      ///< That channel's.
  bool expanded = true;
  bool selected = false;
  double time_s = 0;
  server::ChannelKind kind = {};  ///< A channel's own; a device has its last channel's.
  std::vector<Node> children = {};
};

/// A line of the table. It is valid until the tree is built anew.
struct Row {
  Node* node;
  int depth;
};

class TimeTree {
 public:
  /// `channels` is the server's whole list. A node that was collapsed stays so.
  void Build(std::span<const ListedChannel> channels);

  /// The nodes that no collapsed one hides, from the top. This computer's own server is left out when it is alone.
  std::vector<Row> Rows();
  /// Selects the node with those above it, and no other. Null selects none.
  void Select(const Node* node);

 private:
  std::vector<Node> servers_;
};

/// "59.7", "01:00.2", "01:02:05.5" or "1/01:01:01.5". The tenths are cut, and a negative time reads as 0.
QString FormatElapsed(double seconds);

}  // namespace qelora::clockview
