#include "registration/autolog/worker.h"

#include "registration/autolog/journal.h"

namespace qelora::autolog {

Worker::Worker(dataport::CDataportCtrl& port) : session_(port, Events(), stop_.get_token()) {}

Worker::~Worker() {
  stop_.request_stop();
}

void Worker::Do(Job job, Done done, AtClose at_close) {
  thread_.Add([this, job = std::move(job), done = std::move(done), at_close] {
    if (at_close == AtClose::kFinish || !stop_.stop_requested()) job(session_);
    if (done) QMetaObject::invokeMethod(this, done, Qt::QueuedConnection);
  });
}

void Worker::DoOn(const RecorderEntry& recorder, Job job, Done done, AtClose at_close) {
  const auto hold_first = [recorder, job = std::move(job)](Session& session) {
    if (session.Hold(recorder)) job(session);
  };
  Do(hold_first, std::move(done), at_close);
}

SessionEvents Worker::Events() {
  const auto report = [this](const QString& text) {
    // No window is left to tell of a configuration that fails while the program closes.
    if (stop_.stop_requested()) return JournalError(text);
    emit Failed(text);
  };
  return {{.report = report,
           .ask = [this](const QString& question) { return Ask(question); },
           .folder_changed = [this](const QString& folder) { emit FolderChanged(folder); },
           .progress = [this](const TransferProgress& progress) { emit Progressed(progress); }},
          [this](const CardListing& listing) { emit Listed(listing); }};
}

bool Worker::Ask(const QString& question) {
  constexpr std::chrono::milliseconds kLookPeriod{20};
  answer_ = Reply::kNone;
  emit Asked(question);
  while (answer_ == Reply::kNone && platform::SystemClock().SleepFor(kLookPeriod, stop_.get_token())) continue;
  return answer_ == Reply::kYes;
}

}  // namespace qelora::autolog
