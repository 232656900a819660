#include "generators/common/control/law_host.h"

#include <utility>

namespace qelora::shaker {

void LawHost::SetPort(std::unique_ptr<ServerPort> port) {
  const std::lock_guard lock(mutex_);
  port_ = std::move(port);
}

void LawHost::HoldSettings(const std::vector<CHANNELINFO>& rows) {
  const std::lock_guard lock(mutex_);
  port_->HoldSettings(rows);
}

void LawHost::Start(std::unique_ptr<ControlLaw> law, int stops) {
  const std::lock_guard lock(mutex_);
  if (stops != stops_) law->Stop();
  law_ = std::make_unique<LawThread>(std::move(law), platform::ClockThroughSleep());
}

void LawHost::Post(std::function<void(ControlLaw&)> command) {
  const std::lock_guard lock(mutex_);
  if (law_) law_->Post(std::move(command));
}

void LawHost::RequestStop() {
  const std::lock_guard lock(mutex_);
  if (law_) law_->RequestStop();
}

void LawHost::Remove() {
  const std::lock_guard lock(mutex_);
  law_.reset();
}

void LawHost::StopAtOnce() {
  ++stops_;
  const std::lock_guard lock(mutex_);
  if (law_) law_->RequestStop();
  // A step of the law may take long on a busy computer, and so may the answer of the attenuator's module: neither waits
  // for the other.
  std::jthread closing;
  if (port_) {
    closing = std::jthread([this] { Output::Close(*port_); });
    Output::Wipe(*port_, platform::ClockThroughSleep());
  }
  if (law_) law_->Wait();
  // In its last step the law may have queued a block, or opened the attenuator.
  if (port_) Output(*port_, platform::ClockThroughSleep(), {});  // It begins with a silence.
}

}  // namespace qelora::shaker
