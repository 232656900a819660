#pragma once

#include <QObject>
#include <QSocketNotifier>
#include <map>
#include <thread>

#include "server/qxhost/links.h"
#include "server/qxhost/rack.h"

namespace qelora::qxhost {

/// Serves the library's connections, each on a thread of its own, so that one slow module holds up no other user.
class Service : public QObject {
  Q_OBJECT

 public:
  Service(Rack& rack, Links& links, platform::FileDescriptor listener);
  ~Service() override;

 signals:
  /// The last user has left, or the first one never came.
  void Unused();

 private:
  struct User {
    platform::FileDescriptor socket;
    std::jthread thread;
  };

  void AcceptUsers();
  void Serve(UserId user, int socket);
  void Forget(UserId user);
  /// False when the reply cannot be sent.
  bool Answer(const qxadc::Request& request, UserId user, int socket);
  void CheckUse();

  Rack& rack_;
  Links& links_;
  const platform::FileDescriptor listener_;
  QSocketNotifier notifier_;
  std::map<UserId, User> users_;
  UserId last_user_ = kNobody;
};

}  // namespace qelora::qxhost
