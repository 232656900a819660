#pragma once

#include <gmock/gmock.h>

#include "server/pathctl/suite_files.h"
#include "support/client/client.h"
#include "support/instrument/panel.h"
#include "support/link/link.h"
#include "support/network.h"
#include "support/remote/remote_window.h"
#include "support/rig.h"

namespace qelora::test {

inline const bool kHasOwnNetwork = EnterOwnNetwork();

class LinkTest : public testing::Test {
 protected:
  void SetUp() override {
    if (!kHasOwnNetwork) GTEST_SKIP() << kNoOwnNetwork;
  }

  static void StartAgain(const QString& program, const QStringList& arguments) {
    EXPECT_EQ(Process(program, arguments).WaitForExit(), 0);
  }

  /// Opens the messages of the sender in that row of `netfetch`, and waits for a text among them.
  static bool Tells(RemoteWindow& fetch, const QString& address, const QString& text, int times = 1) {
    fetch.OpenContextMenu(address);
    fetch.Press("Просмотр сообщений");
    return fetch.WaitForText("log", text, times);
  }
};

}  // namespace qelora::test
