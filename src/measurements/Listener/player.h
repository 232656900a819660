#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <stop_token>
#include <vector>

#include "frame/block_reader.h"
#include "measurements/Listener/audio.h"
#include "platform/sound/sound.h"

namespace qelora::listener {

/// Streams one channel to the sound output, on the reader's thread.
class Player {
 public:
  /// `on_failure` is called on the reader's thread when the output fails while it plays; the reader is then paused.
  Player(dataport::CDataportCtrl& port, frame::CThreadDataport& reader, std::function<void()> on_failure)
      : port_(port), reader_(reader), on_failure_(std::move(on_failure)) {}

  /// Opens the output anew and plays from the channel's present time. False when the output cannot be opened.
  [[nodiscard]] bool Start(int channel, const frame::ChannelInfo& info);
  /// Ends a wait for the output at once. Nothing more is played until `Start`.
  void Interrupt() { interruption_.request_stop(); }

  void SetLoudness(Loudness loudness) { loudness_ = loudness; }

 private:
  void Play(const frame::Block& block, const PlayFormat& format, float max_level);

  dataport::CDataportCtrl& port_;
  frame::CThreadDataport& reader_;
  const std::function<void()> on_failure_;
  std::atomic<Loudness> loudness_;
  std::stop_source interruption_;
  std::optional<platform::SoundOutput> output_;
  std::vector<std::int16_t> sound_;
  std::vector<std::int16_t> stretched_;
};

}  // namespace qelora::listener
