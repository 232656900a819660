#pragma once

#include <QObject>
#include <QTimer>
#include <map>
#include <mutex>
#include <set>

#include "generators/randshake/spectrum_source.h"

namespace qelora::dataport {
class CDataportCtrl;
}

namespace qelora::randshake {

/// A hidden narrowspec for each channel whose spectrum is wanted. One that ends or falls silent is started again. But
/// for `Newest`, use it on the main thread.
class Analysers final : public QObject, public SpectrumSource {
 public:
  /// The port outlives them.
  explicit Analysers(const dataport::CDataportCtrl& port);
  ~Analysers() override;

  /// Analysers that are wanted as they are go on undisturbed.
  void Serve(const std::set<shaker::ChannelId>& channels, int lines);

  std::shared_ptr<const Spectrum> Newest(shaker::ChannelId channel) override;

 private:
  struct Analyser;

  void Start(Analyser& analyser);
  void Watch(Analyser& analyser);
  void FollowChannel(Analyser& analyser);
  void SetParam(Analyser& analyser, int code, double value);
  void Store(shaker::ChannelId channel, std::shared_ptr<const Spectrum> spectrum);

  const dataport::CDataportCtrl& port_;
  int lines_ = 0;
  std::mutex mutex_;
  std::map<shaker::ChannelId, std::shared_ptr<const Spectrum>> spectra_;
  /// An analyser can end and be back between two cycles of the law, which must still learn of it.
  std::set<shaker::ChannelId> untold_ends_;
  std::map<shaker::ChannelId, std::unique_ptr<Analyser>> analysers_;
  QTimer watch_;
};

}  // namespace qelora::randshake
