#pragma once

namespace qelora::mbbridge {

/// The whole program, from inside an application object; returns its exit code. It ends when it is closed, and with
/// the data server unless it runs without one.
int RunBridge(bool uses_server);

}  // namespace qelora::mbbridge
