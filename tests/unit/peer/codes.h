#pragma once

namespace qelora::test {

/// Commands of `unit_peer`. Any other is echoed, with its code as the kind: value, characters of the text, array.
enum PeerCode { kPeerCrash = -1, kPeerHang = -2, kPeerQuit = -3, kPeerShown = -4 };

}  // namespace qelora::test
