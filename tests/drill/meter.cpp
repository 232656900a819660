#include "meter.h"

#include <algorithm>
#include <csignal>

#include "require.h"
#include "support/instrument/panel.h"
#include "support/steady/hosted_copy.h"
#include "support/wait.h"

namespace qelora::drill {

Meter::Meter(const test::Row& row, const QString& prefix)
    : row_(row), prefix_(prefix), measured_(prefix + row.inputs.front().second) {}

bool Meter::HasSignal(test::Client& client) const {
  return std::ranges::all_of(row_.inputs, [&](const auto& input) {
    const std::optional<int> channel = client.FindChannelByName(prefix_ + input.second);
    return channel && !client.IsAway(*channel);
  });
}

void Meter::SetUp(test::Client& client) {
  test::Panel panel;
  QByteArray settings;
  {
    test::HostedCopy copy(row_, client, prefix_);
    const auto is_right = [&] {
      copy.Look();
      return copy.watch().IsRight();
    };
    Require(test::WaitFor(is_right), Program() + " on " + measured_ + ": " + copy.watch().Summary());
    Require(panel.Attach(copy.ProcessId()), Program() + " does not answer");
    settings = panel.RequestSettings().data;
  }
  Start();
  Require(panel.Attach(process_->Id()) && panel.SendSettings(settings) == 1, Program() + " refuses its settings");
  End(SIGTERM);
  TakeFaults();  // It had yet to be told what to measure.
}

void Meter::Start() {
  const test::RemoteWindow::Reach reach;
  process_ = std::make_unique<Child>(Program());
  window_.emplace(process_->Id());
  shown_.emplace();
  test::WatchWindow(*shown_, *window_, row_, measured_);
  shown_->Judge();
}

void Meter::End(int signal) {
  GoOn();
  Collect(shown_);
  window_.reset();
  drill::End(Program(), *process_, signal);
  process_.reset();
}

void Meter::CheckLives() const {
  Require(!process_ || process_->IsRunning(), Program() + " has ended unasked");
}

void Meter::StopFor(std::chrono::milliseconds duration) {
  process_->Signal(SIGSTOP);
  is_stopped_ = true;
  stopped_until_ = QDeadlineTimer(duration);
}

void Meter::GoOn() {
  if (std::exchange(is_stopped_, false)) process_->Signal(SIGCONT);
}

void Meter::ForgetServer() {
  GoOn();
  Collect(published_);
}

void Meter::UseServer(test::Client& client) {
  published_.emplace();
  test::WatchPublished(*published_, client, row_, measured_);
  published_->Judge();
}

void Meter::Look() {
  if (is_stopped_ && stopped_until_.hasExpired()) GoOn();
  if (shown_ && !is_stopped_) shown_->Look();
  if (published_) published_->Look();
}

bool Meter::IsRight() const {
  return shown_ && shown_->IsRight() && published_ && published_->IsRight();
}

void Meter::Forget() {
  for (auto* watch : {&shown_, &published_}) {
    if (*watch) (*watch)->Forget();
  }
}

QString Meter::Summary() const {
  QStringList values;
  for (const auto* watch : {&shown_, &published_}) {
    if (*watch) values << (*watch)->Summary();
  }
  return Program() + " on " + measured_ + ": " + values.join(", ");
}

QStringList Meter::TakeFaults() {
  for (auto* watch : {&shown_, &published_}) {
    if (!*watch) continue;
    faults_ << (*watch)->Faults();
    (*watch)->Judge();
  }
  return std::exchange(faults_, {});
}

/// Before it goes.
void Meter::Collect(std::optional<test::Watch>& watch) {
  if (watch) faults_ << watch->Faults();
  watch.reset();
}

}  // namespace qelora::drill
