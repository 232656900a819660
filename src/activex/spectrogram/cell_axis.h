#pragma once

namespace qelora::activex {

/// The stretch of an axis that a picture shows, counted in cells: cell k reaches from k to k + 1.
struct CellWindow {
  double begin = 0;
  double end = 0;

  double Size() const { return end - begin; }
  /// Where the middle of a cell lies in the picture, from 0 to 1.
  double FractionOf(double cell) const { return (cell + 0.5 - begin) / Size(); }
  bool operator==(const CellWindow&) const = default;
};

/// Evenly spaced cells along X or time, and the part of them in view. Values are those of the cells' middles, so the
/// picture reaches half a cell beyond either end of the view.
struct CellAxis {
  int count = 1;
  double first = 0;
  double last = 0;
  /// The view as it was asked for; a span of 0 asks for everything. It is fitted to the cells only when it is read,
  /// so hosts may set all of these in any order.
  double wanted_start = 0;
  double wanted_span = 0;

  /// The distance between cells; 1 when `first` and `last` give none.
  double Step() const;
  double ValueOf(int cell) const { return first + cell * Step(); }

  double ViewStart() const;
  double ViewSpan() const;
  CellWindow Window() const;

  /// Multiplies the view's span, keeping what lies at `anchor` (0 to 1 along the view) in its place.
  void Zoom(double factor, double anchor);
  /// Moves the view by a fraction of its span.
  void Pan(double fraction);
  /// Moves the view as little as brings `cell` into it.
  void Reveal(int cell);
  void ShowAll() { wanted_start = wanted_span = 0; }

 private:
  double Extent() const;
};

}  // namespace qelora::activex
