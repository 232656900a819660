#include "server/acqserver/rings/published_channels.h"

#include <gmock/gmock.h>

#include "platform/text.h"

namespace qelora::acqserver {
namespace {

TEST(PublishedChannels, AreOrderedByGroupPathInstanceAndNumber) {
  const auto state = SharedState::Open();
  ServerInfoS& info = state->info();
  const struct {
    const char* path;
    int instance;
  } clients[] = {
      {"/a/netfetch.exe", 1}, {"/b/filter.exe", 2}, {"/b/filter.exe", 1}, {"/z/mbbridge.exe", 1}, {"/b/adder.exe", 3}};
  int slot = 0;
  for (const auto& [path, instance] : clients) {
    info.ClientSlot[++slot].state = SlotState::kConnected;
    platform::WriteField(info.ClientSlot[slot].program_path, QString(path));
    state->ledger().holdings[slot].window = slot;
    for (const int number : {0, 1}) {
      VirtChanS& record = info.VirtChan[slot * 10 - number];
      record.owner = slot;
      record.number = number;
      record.instance = instance;
      record.id = slot * 10 + number;
    }
  }

  std::vector<int> ids;
  for (const VirtChanS& record : OrderVirtualChannels(*state)) ids.push_back(record.id);
  EXPECT_THAT(ids, testing::ElementsAre(40, 41, 50, 51, 30, 31, 20, 21, 10, 11));
  EXPECT_EQ(std::ranges::count(info.VirtChan, 0u, &VirtChanS::owner), kMaxChannels - 10);
}

}  // namespace
}  // namespace qelora::acqserver
