#pragma once

#include <QString>
#include <vector>

#include "devices/devhub/model/factory.h"
#include "devices/devhub/vinto/map_view.h"

namespace qelora::devhub::vinto {

/// mbbridge's table of interfaces, as a crawl has found it.
struct Boards {
  struct Row {
    QString key;  ///< Also the group of its sensors' channels in the server's list.
    int index;
  };

  MapView map;
  std::vector<Row> rows;
  int count = 0;  ///< As mbbridge tells it, without the gateways.
};

/// Makes a node of each interface board and gateway.
class crawler {
 public:
  explicit crawler(factory& nodes) : factory_(nodes) {}

  /// For the polling thread. It finds nothing until mbbridge has run.
  Boards Gather();
  /// Marks the boards as present, and makes those that are new. Returns their count.
  int run(const Boards& boards);

 private:
  factory& factory_;
  MapView map_;  ///< The polling thread's.
};

}  // namespace qelora::devhub::vinto
