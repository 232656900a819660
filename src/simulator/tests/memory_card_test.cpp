#include "simulator/wire/memory_card.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QDir>

#include "platform/folders.h"
#include "support/home.h"

namespace qelora::simulator {
namespace {

TEST(MemoryCard, ACopyStartsAfreshAfterAKilledProgramAndLeavesNothing) {
  const QString folder = QFileInfo(test::WriteFile(test::ScratchPath("card/A.DAT"), "recording")).path();
  Hardware hardware;
  hardware.card = {.folder = folder, .megabytes = 64, .is_copy = true};
  const auto format_and_die = [&] {
    MemoryCard card(hardware);
    card.Format();
    ::_exit(0);
  };
  EXPECT_EXIT(format_and_die(), testing::ExitedWithCode(0), "");
  const QDir shared(platform::RuntimeFolder());
  {
    const MemoryCard card(hardware);
    EXPECT_EQ(test::ReadFile(card.Find("A.DAT")), "recording");
    EXPECT_EQ(shared.entryList(QDir::Dirs | QDir::NoDotAndDotDot).size(), 1);
  }
  EXPECT_TRUE(shared.isEmpty()) << shared.entryList().join(' ').toStdString();
}

}  // namespace
}  // namespace qelora::simulator
