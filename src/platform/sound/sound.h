#pragma once

#include <QString>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>

struct _snd_pcm;

/// The computer's default sound device, in 16-bit samples. An open device belongs to one thread at a time; its calls
/// wait for the device, and return soon after a stop is requested.
namespace qelora::platform {

struct SoundFormat {
  int rate_hz = 0;   ///< Resampled when the device has no such rate; below 4000 it is refused.
  int channels = 1;  ///< Interleaved.
};

struct SoundCloser {
  void operator()(_snd_pcm* device) const;
};
using SoundHandle = std::unique_ptr<_snd_pcm, SoundCloser>;

/// The name of the output for a caption, also while another program holds it; empty when there is no output.
std::optional<QString> SoundOutputName();

/// The loudspeaker. Its end drops what has not been played.
class SoundOutput {
 public:
  /// It begins to sound, also after running dry, once `buffer_s` of samples are queued.
  static std::optional<SoundOutput> Open(SoundFormat format, double buffer_s = 0.2);

  /// Queues all the samples, waiting for room. False when the device failed or a stop was requested.
  bool Write(std::span<const std::int16_t> samples, const std::stop_token& stop = {});

  /// Plays what is queued to its end.
  void Drain();

 private:
  SoundOutput(SoundHandle device, int channels) : device_(std::move(device)), channels_(channels) {}

  SoundHandle device_;
  int channels_;
};

/// The microphone.
class SoundInput {
 public:
  static std::optional<SoundInput> Open(SoundFormat format);

  /// Fills all of `samples`. False when the device failed or a stop was requested.
  bool Read(std::span<std::int16_t> samples, const std::stop_token& stop = {});

 private:
  SoundInput(SoundHandle device, int channels) : device_(std::move(device)), channels_(channels) {}

  SoundHandle device_;
  int channels_;
};

}  // namespace qelora::platform
