#pragma once

#include <QObject>
#include <thread>

#include "devices/devhub/converter/crawler.h"
#include "devices/devhub/model/factory.h"
#include "devices/devhub/vinto/crawler.h"

namespace qelora::devhub {

/// Keeps the tree as the server and mbbridge have it. Its thread looks at both once a second, and the tree is changed
/// on the thread that made the crawler.
class crawler : public QObject {
  Q_OBJECT

 public:
  /// All that one look has found.
  struct Findings {
    vinto::Boards boards;
    converter::ChannelList list;
  };

  explicit crawler(factory& nodes);
  /// Empties the tree, whose nodes use the crawler's control.
  ~crawler() override;

  dataport::CDataportCtrl& control() { return modules_.control(); }
  /// They outlast the nodes.
  converter::UnsavedSettings& unsaved() { return modules_.unsaved(); }

  /// While it is off the tree stays as it is, and the server is still watched.
  void set_enabled(bool enabled);

  /// Brings the tree into line. Returns the number of inputs that are on plus the number of boards.
  int run(const Findings& findings);
  /// Removes every node; the next crawl brings back what is still there.
  void Clear();

 signals:
  void tree_changed();
  /// After every crawl: an input or a gateway may have been switched by somebody else.
  void crawled();
  void server_lost();
  /// Or devices.cfg has. Within a tenth of a second, also while crawling is off.
  void modules_changed();

 private:
  void Poll(const std::stop_token& stop);

  factory& factory_;
  converter::crawler modules_;
  vinto::crawler sensors_;
  std::atomic<bool> enabled_ = true;
  /// Moves whenever crawling is switched off, since what was found before may be out of date afterwards.
  std::atomic<int> epoch_ = 0;
  std::jthread thread_;
};

}  // namespace qelora::devhub
