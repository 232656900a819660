#pragma once

#include <stop_token>

#include "registration/autolog/conversion/channel_header.h"
#include "registration/autolog/conversion/signal_files.h"

namespace qelora::autolog {

/// A data file that has been copied from the card.
struct DataFile {
  QString path;  ///< Its name is the same for all parts of a recording.
  int part = 0;
  bool is_continued = false;  ///< Its next part will be the next file.
  QDateTime modified = {};
  std::optional<QByteArray> calibration = {};  ///< The card's calibr.cfg.
  QString signal_folder = {};
};

enum class Conversion {
  kSignals,
  kTable,             ///< It lies beside the file and holds all of it.
  kTableWithoutRows,  ///< The type's records cannot be read.
  kNotARecording,
  kNoRate,
  kNoSignalFolder,
  kNoTableFolder,
  kFailed,  ///< In reading or writing. As after a stop, no output is left.
  kStopped,
};

/// Turns a recorder's data files into signal files, in bounded memory. The parts of a split recording of 32-bit words
/// get one time axis: what follows a part's last whole second goes to the head of the next one.
class Converter {
 public:
  explicit Converter(const RecorderValues& recorder) : recorder_(recorder) {}

  Conversion ConvertDataFile(const DataFile& file, const std::stop_token& stop = {});

  /// Call it after the last file. Samples that wait for a part that has not come go back to the end of their own.
  /// False when they could not be written.
  [[nodiscard]] bool EndRecording();

 private:
  /// What a part leaves to the next one.
  struct Handover {
    QString path;
    int part = 0;
    std::optional<QDateTime> moved_start = {};
    std::int64_t frames = 0;
    std::vector<std::vector<float>> held_back = {};  ///< By channel.
    QStringList sample_paths = {};
    QDateTime modified = {};
  };
  struct Layout;

  /// Whether the file follows the one converted last.
  bool Continues(const DataFile& file) const;
  Conversion WriteTable(QIODevice& input, const CardFileHeader& header, const ParameterBlocks& blocks,
                        const DataFile& file) const;
  Conversion WriteSignals(QIODevice& input, const DataFile& file, SignalStart start, const std::stop_token& stop);
  Conversion WriteNarrow(QIODevice& input, const DataFile& file, const Layout& layout, const std::stop_token& stop);
  Conversion WriteWide(QIODevice& input, const DataFile& file, const Layout& layout, const std::stop_token& stop);
  bool AddChannels(SignalFiles& files, const Layout& layout, const SignalStart& start) const;

  const RecorderValues recorder_;
  std::optional<Handover> last_;
};

}  // namespace qelora::autolog
