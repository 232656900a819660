#pragma once

#include <QString>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace qelora::formats {

/// A chart's visible window: its `Mathlx`, `Mathdx`, `Mathly` and `Mathdy`.
struct DtuWindow {
  double x_start = 0;
  double x_span = 0;
  double y_start = 0;
  double y_span = 0;
};

/// How one column of values is drawn. Colours are 0x00BBGGRR.
struct DtuCurve {
  int index = 0;
  std::uint32_t color = 0;
  int line_width = 1;
};

/// The line of keys that says so.
QString CurveKeys(const DtuCurve& curve);

/// The keys that the chart and the analysers write. `CGlchartCtrl::DtuHeader` fills it.
struct DtuGraphHeader {
  int type_y_data = 0;
  int type_x_axis = 0;
  int type_y_axis = 0;
  DtuWindow window = {};
  std::uint32_t background = 0;
  std::vector<DtuCurve> curves = {};
};

/// The keys that the shaker controllers write.
struct DtuReportHeader {
  int osc = 0;
  int narrowspec = 0;
  int type_x_axis = 0;
  int type_y_axis = 0;
  int type_line = 1;
  std::uint32_t background = 0xFFFFFF;
  std::optional<DtuWindow> window = {};
  std::vector<DtuCurve> curves = {};
};

/// Builds a result file (docs/formats/dtu.md) line by line, in the order of the calls, and saves it in one piece.
class DtuWriter {
 public:
  /// A title, a comment, captions, or a row that the caller has formatted; the line end is added.
  void AddLine(const QString& line);

  /// The line of keys, and a line for each curve.
  void AddHeader(const DtuGraphHeader& header);
  void AddHeader(const DtuReportHeader& header);

  /// A cell of a row, in the printf `format` of one double.
  static QString Cell(double value, QStringView format);

  /// All lines so far, each ending in a line feed.
  const QString& Text() const { return text_; }

  /// Creates or replaces the file, as UTF-8 with a byte-order mark and CR LF. False when it could not be written
  /// whole; an earlier file is then untouched.
  [[nodiscard]] bool Save(const QString& path) const;

 private:
  QString text_;
};

}  // namespace qelora::formats
