#pragma once

#include <QObject>

namespace qelora::platform {

/// Turns SIGTERM and SIGINT into a signal of the event loop, which a program treats as WM_CLOSE. Make one, on the main
/// thread, right after the application object; a request that comes before the loop runs waits for it.
///
/// The loss of the terminal is such a request too, except under `nohup`. A warning written to a pipe that nobody reads
/// any longer does not end the program.
class CloseRequest : public QObject {
  Q_OBJECT

 public:
  explicit CloseRequest(QObject* parent = nullptr);

 signals:
  void Requested();
};

}  // namespace qelora::platform
