#include "analysis/common/input_channel.h"

#include <gtest/gtest.h>

namespace qelora::analysis {
namespace {

TEST(TrustChangedIndex, FindsTheChannelThatIsMeant) {
  struct Choice {
    std::int32_t channel;
    std::int32_t channel_id;
  };
  constexpr std::int32_t kUnknown = frame::kUnknownChannelId;
  const frame::ChannelList channels({{.id = 5}, {.id = 6}, {.id = 7}});
  const struct {
    const char* name;
    Choice in_use;
    Choice wanted;
    int expected;
  } cases[] = {{"a new index", {0, 5}, {2, 5}, 2},
               {"a channel that has moved", {0, 6}, {0, 6}, 1},
               {"a file, since which the list has changed", {0, kUnknown}, {0, 7}, 2},
               {"a file whose channel is gone", {0, kUnknown}, {1, 9}, 1}};
  for (auto [name, in_use, wanted, expected] : cases) {
    TrustChangedIndex(wanted, in_use, channels);
    channels.Resolve(wanted.channel, wanted.channel_id);
    EXPECT_EQ(wanted.channel, expected) << name;
  }
}

}  // namespace
}  // namespace qelora::analysis
