#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace qelora::glchart {

inline constexpr int kMaxCurves = 240;
inline constexpr int kMaxSize = 500000;
inline constexpr std::int32_t kGraphBlockSize = 54032;

/// `TypeLine`.
enum class LineType : std::int32_t { kSteps, kPolyline, kPoints };

/// `TypeGrf`: where the fill of a filled curve starts.
enum class FillBase : std::int32_t { kBottom, kZero, kPreviousCurve };

/// `TypeXAxis`. The window of the last two is kept in decimal exponents.
enum class XScale : std::int32_t { kLinear, kLogarithmic, kOctave };

/// `TypeYAxis`. The window of the logarithmic scale is kept in decimal exponents.
enum class YScale : std::int32_t { kLinear, kLogarithmic, kDecibel };

/// `TypeYData`.
enum class YData : std::int32_t { kLinear, kDecibel };

/// `AltCoords`: where the X of a point comes from.
enum class XMode : std::int32_t {
  kUniform,       ///< Equal steps from `Xfirst` to `Xend`.
  kExplicit,      ///< `AltC`, shown as `ExplicitLayout` says.
  kDates,         ///< Equal steps, labelled with the dates of `AltDate`.
  kPointByPoint,  ///< `AltC`, in any order; each point is joined to the next.
};

/// `AltXMode`: the X axis of `XMode::kExplicit`.
enum class ExplicitLayout : std::int32_t {
  kLabelledPoints,   ///< Equal steps, labelled with the points' coordinates.
  kAtCoordinates,    ///< Each point at its coordinate.
  kLabelledDecades,  ///< Equal steps, labelled where the coordinates pass a power of ten.
};

/// The bits of `TypeAbs`.
inline constexpr std::int32_t kNoVerticalGrid = 0x1;
inline constexpr std::int32_t kNoHorizontalGrid = 0x4;
inline constexpr std::int32_t kNoYLabels = 0x8;
inline constexpr std::int32_t kNoXLabels = 0x10;

template <typename T>
using PerCurve = std::array<T, kMaxCurves>;

/// Zero-terminated windows-1251.
using BlockText = std::array<char, 200>;

/// The whole display state of a chart, which programs keep inside their settings (docs/formats/graph-block.md).
/// Colours are 0x00BBGGRR. A value-initialised block is all zeros, and no chart accepts it.
struct GraphBlock {
  std::int32_t BlockSize;

  // The chart's working state: ignored in a block that is handed back.
  std::int32_t PlotLeft;
  std::int32_t PlotTop;
  std::int32_t PlotBottomMargin;
  std::int32_t PlotWidth;
  std::int32_t PlotHeight;
  std::int32_t ReadoutRows;
  std::int32_t CursorX;
  std::array<std::int32_t, 5> unused_working_state;

  std::int32_t Narrowspec;
  std::int32_t Osc;
  std::int32_t FontSize;
  std::int32_t MakeUpor;
  std::int32_t Number;
  std::int32_t Ind;
  std::int32_t NumVisiblePoints;
  std::int32_t Px;
  std::int32_t PointCount;  ///< `Size` + 1.
  PerCurve<FillBase> TypeGrf;
  LineType TypeLine;
  PerCurve<std::int32_t> TypeFill;
  PerCurve<std::int32_t> Valid;
  std::int32_t TypeAbs;
  XScale TypeXAxis;
  YScale TypeYAxis;
  YData TypeYData;
  std::int32_t log;
  ExplicitLayout AltXMode;
  PerCurve<std::int32_t> LineWidth;
  std::int32_t padding;
  double Mathdx;
  double Mathdy;
  double Mathlx;
  double Mathly;
  double UporDelta;
  double UporNis;
  double UporVerh;
  double Xfirst;
  double Xend;
  double Reference;
  BlockText FormatX;
  PerCurve<BlockText> FormatY;
  BlockText Formatxy;
  BlockText TextYAxis;
  BlockText TextXAxis;
  BlockText FontName;
  PerCurve<std::uint32_t> ClrGrf;
  std::uint32_t ClrCrs;
  std::uint32_t ClrDig;
  std::uint32_t ClrFon;
  std::uint32_t ClrGrd;
  std::uint32_t ClrLeg;
  std::int32_t ShowScalePropPage;
  XMode AltCoords;
  std::int32_t reserved;
};

static_assert(sizeof(GraphBlock) == kGraphBlockSize && std::is_trivial_v<GraphBlock>);
static_assert(offsetof(GraphBlock, CursorX) == 28);
static_assert(offsetof(GraphBlock, Narrowspec) == 52);
static_assert(offsetof(GraphBlock, TypeGrf) == 88);
static_assert(offsetof(GraphBlock, TypeLine) == 1048);
static_assert(offsetof(GraphBlock, TypeAbs) == 2972);
static_assert(offsetof(GraphBlock, LineWidth) == 2996);
static_assert(offsetof(GraphBlock, Mathdx) == 3960);
static_assert(offsetof(GraphBlock, FormatX) == 4040);
static_assert(offsetof(GraphBlock, Formatxy) == 52240);
static_assert(offsetof(GraphBlock, ClrGrf) == 53040);
static_assert(offsetof(GraphBlock, ClrCrs) == 54000);
static_assert(offsetof(GraphBlock, AltCoords) == 54024);

}  // namespace qelora::glchart
