#pragma once

#include <mutex>

#include "platform/window.h"
#include "server/dataport/connection.h"
#include "server/dataport/dac_buffers.h"
#include "server/dataport/dataport.h"

namespace qelora::dataport {

/// The control's insides. The control's own methods lie in one file for each topic of dataport.h.
struct CDataportCtrl::Parts {
  Parts(CDataportCtrl& control, const Options& options);

  /// Connection::Attach, and tells the user when the server cannot be started.
  int Attach(server::ConnectKind kind);
  /// Connection::Release, and lets go of the DAC buffers.
  bool Release();

  void Emit(std::int64_t notice, std::int64_t value) const;
  /// Emits the event that waits in the slot of a control with polled events.
  void EmitPending() const;

  CDataportCtrl& control;
  platform::Window window;
  Connection connection;
  DacBuffers dac_buffers;
  const bool keeps_identities;
  std::recursive_mutex connecting;  ///< Held while the connection changes; a handler of Alert may come back in.
};

}  // namespace qelora::dataport
