#pragma once

#include <stop_token>

#include "registration/autolog/conversion/channel_header.h"
#include "registration/autolog/conversion/signal_files.h"
#include "registration/autolog/conversion/time_axis.h"
#include "registration/autolog/conversion/time_code_strings.h"

namespace qelora::autolog {

/// A data file that has been copied from the card.
struct DataFile {
  QString path;
  QString recording = {};  ///< The name that all parts of a recording share.
  int part = 0;
  bool is_continued = false;  ///< Its next part will be the next file.
  QDateTime modified = {};
  std::optional<QByteArray> calibration = {};  ///< The card's calibr.cfg.
  QString signal_folder = {};
  QString table_path = {};  ///< For the table of a file of recorded parameters.
};

struct Conversion {
  enum Outcome {
    kSignals,
    kTable,             ///< It holds all that the file does.
    kTableWithoutRows,  ///< The type's records cannot be read.
    kNoTableFolder,
    kFailed,  ///< As after a stop, no output is left.
    kStopped,
  };

  Outcome outcome;
  QString problem = {};          ///< Why it failed.
  int undescribed_channels = 0;  ///< So many of the last ones are missing from calibr.cfg.
};

/// Turns a recorder's data files into signal files, in bounded memory. The parts of a split recording get one time
/// axis. Those of 32-bit words join on whole seconds: what follows a part's last one goes to the head of the next part.
class Converter {
 public:
  explicit Converter(const RecorderValues& recorder) : recorder_(recorder) {}

  Conversion ConvertDataFile(const DataFile& file, const std::stop_token& stop = {});

  /// Call it after the last file. Samples that wait for a part that has not come go back to the end of their own.
  /// Returns why they could not be written; otherwise an empty text.
  [[nodiscard]] QString EndRecording();

 private:
  /// What a part leaves to the next one.
  struct Handover {
    QString recording;
    int next_part = 0;
    Moment next_start;
    bool is_coded = false;  ///< That start is by time codes.
    TimeCodeStrings strings = {};
    std::vector<std::vector<float>> held_back = {};  ///< By channel.
    QStringList sample_paths = {};
    QDateTime modified = {};
  };
  struct Layout;

  Conversion WriteTable(QIODevice& input, const CardFileHeader& header, const ParameterBlocks& blocks,
                        const DataFile& file) const;
  Conversion WriteSignals(QFile& input, const DataFile& file, Moment own_start, const std::stop_token& stop);
  Conversion WriteChannels(QFile& input, const DataFile& file, const Layout& layout, const std::stop_token& stop);

  const RecorderValues recorder_;
  std::optional<Handover> last_;
};

}  // namespace qelora::autolog
