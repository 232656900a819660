#pragma once

#include <QObject>

namespace qelora::platform {

/// Turns SIGTERM and SIGINT into a signal of the event loop, which a program treats as WM_CLOSE. Make one, on the main
/// thread, right after the application object; a request that comes before the loop runs waits for it.
class CloseRequest : public QObject {
  Q_OBJECT

 public:
  explicit CloseRequest(QObject* parent = nullptr);

 signals:
  void Requested();
};

}  // namespace qelora::platform
