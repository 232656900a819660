#include "devices/devhub/model/crawler.h"

#include <QDateTime>
#include <QFileInfo>

#include "formats/devices_config.h"
#include "platform/waiting.h"
#include "server/pathctl/suite_files.h"

namespace qelora::devhub {
namespace {

constexpr std::chrono::milliseconds kServerWatchPeriod{100};
constexpr int kWatchesPerCrawl = 10;

}  // namespace

crawler::crawler(factory& nodes)
    : factory_(nodes), modules_(nodes), sensors_(nodes), thread_(std::bind_front(&crawler::Poll, this)) {}

crawler::~crawler() {
  thread_ = {};
  Clear();
}

void crawler::set_enabled(bool enabled) {
  enabled_ = enabled;
  if (!enabled) ++epoch_;
}

int crawler::run(const Findings& findings) {
  factory_.root().mark_changed(false);
  factory_.root().mark_present(false);
  const int boards = sensors_.run(findings.boards);
  const int inputs = modules_.run(findings.list, findings.boards.map);
  factory_.sweep();
  if (factory_.root().changed) emit tree_changed();
  emit crawled();
  return boards + inputs;
}

void crawler::Clear() {
  factory_.root().mark_present(false);
  factory_.sweep();
}

void crawler::Poll(const std::stop_token& stop) {
  std::vector<converter::Identity> modules;
  const QString path = pathctl::ConfigPath(formats::kDevicesConfigName);
  QDateTime saved;
  for (int watches = 1; platform::SleepUnlessStopped(kServerWatchPeriod, stop); ++watches) {
    if (control().NumFileUsed(0) == dataport::UseCode::kServerLost) emit server_lost();
    auto present = converter::ModulesInUse(control().PointAllInfo());
    const QDateTime last_saved = QFileInfo(path).lastModified();
    if (present != modules || last_saved != saved) emit modules_changed();
    modules = std::move(present);
    saved = last_saved;
    if (watches < kWatchesPerCrawl) continue;
    watches = 0;
    const int epoch = epoch_;
    if (!enabled_) continue;
    auto list = modules_.Gather();
    if (!list) continue;
    QMetaObject::invokeMethod(this, [this, epoch, findings = Findings{sensors_.Gather(), std::move(*list)}] {
      if (epoch == epoch_) run(findings);
    });
  }
}

}  // namespace qelora::devhub
