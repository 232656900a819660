#include "support/instrument/panel.h"

#include "support/wait.h"

namespace qelora::test {

using platform::Message;

Panel::Panel()
    : window_(frame::kPanelTitle, [this](const Message& message) {
        received_.push_back(message);
        return 1;
      }) {}

bool Panel::Attach(qint64 process) {
  return WaitFor([&] {
    for (const platform::WindowInfo& window : platform::EnumWindows()) {
      if (window.process != process || window.id == window_.Id()) continue;
      program_ = window.id;
      if (Send({frame::WM_PANEL_ATTACH, window_.Id()}) == 1) return true;
    }
    return false;
  });
}

Message Panel::RequestSettings(std::int32_t panel_word) {
  const std::size_t earlier = Received(platform::WM_COPYDATA).size();
  if (!Send({frame::WM_PANEL_GETSETTINGS, panel_word}) || !WaitForMessage(platform::WM_COPYDATA, earlier + 1))
    return {};
  return Received(platform::WM_COPYDATA).back();
}

std::optional<std::int64_t> Panel::SendSettings(const QByteArray& block) {
  return Send(platform::CopyData(window_.Id(), 0, block));
}

std::optional<std::int64_t> Panel::Send(const Message& message) {
  return platform::SendMessage(program_, message, kPatience);
}

std::vector<Message> Panel::Received(std::uint32_t id) const {
  std::vector<Message> messages;
  std::ranges::copy_if(received_, std::back_inserter(messages), [id](const Message& m) { return m.id == id; });
  return messages;
}

bool Panel::WaitForMessage(std::uint32_t id, std::size_t count) const {
  return WaitFor([&] { return Received(id).size() >= count; });
}

}  // namespace qelora::test
