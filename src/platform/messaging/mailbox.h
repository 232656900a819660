#pragma once

#include <sys/un.h>

#include <QPointer>
#include <QSocketNotifier>
#include <deque>
#include <list>
#include <memory>
#include <vector>

#include "platform/file_descriptor.h"
#include "platform/window.h"

namespace qelora::platform {

/// The receiving end of a window.
class Mailbox : public QObject {
 public:
  Mailbox(const sockaddr_un& address, Window::Handler handler, QObject* parent);
  ~Mailbox() override;

  static std::vector<QPointer<Mailbox>> OfThisThread();

  bool IsListening() const { return is_listening_; }

  /// Readable when something has arrived.
  int Descriptor() const { return arrivals_.Get(); }

  /// Handles the messages whose senders wait, and leaves the posted ones to the event loop.
  void ServeSenders();

 private:
  struct Connection {
    FileDescriptor socket;
    QByteArray bytes;
  };
  struct Letter {
    Message message;
    FileDescriptor sender;  ///< Open when the sender waits for the result.
  };

  void Watch(int descriptor, int operation);
  void Collect();
  bool Read(Connection& connection);
  void Deliver(bool only_sent);
  void ScheduleDelivery();

  std::shared_ptr<Window::Handler> handler_;
  FileDescriptor listener_;
  FileDescriptor arrivals_;
  QSocketNotifier notifier_;
  bool is_listening_ = false;
  bool is_delivery_scheduled_ = false;
  std::list<Connection> connections_;
  std::deque<Letter> letters_;
};

}  // namespace qelora::platform
