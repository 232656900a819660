#pragma once

#include <thread>
#include <vector>

namespace qelora::qxhost {

/// Does `work` with each of the items on a thread of its own, so that one slow module holds up no other. Returns when
/// all is done.
template <typename Items, typename Work>
void ForAllAtOnce(Items&& items, Work work) {
  std::vector<std::jthread> threads;
  for (auto& item : items) threads.emplace_back([&] { work(item); });
}

}  // namespace qelora::qxhost
