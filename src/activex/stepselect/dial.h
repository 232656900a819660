#pragma once

namespace qelora::activex {

enum class DialNumbers {
  kNone,           ///< Eight positions all around, without numbers.
  kMarks,          ///< Numbered marks on an arc.
  kMarksAndHalves  ///< The same, with a position between each two.
};

/// The geometry of a selector. A position is counted in marks, clockwise from the first; an angle in degrees,
/// counter-clockwise from the right.
struct Dial {
  static constexpr int kUnnumberedMarks = 8;

  DialNumbers numbers = DialNumbers::kMarks;
  int marks = 11;
  bool snaps = true;

  bool IsNumbered() const { return numbers != DialNumbers::kNone; }
  int LastMark() const { return marks - 1; }

  double AngleOf(double position) const;

  /// The position that the knob takes when it is pulled towards an angle.
  double PositionToward(double degrees) const;

  /// The position after a notch of the wheel, 1 clockwise or -1 back. From an end it goes on at the other.
  double Turned(double position, int direction) const;

 private:
  double StartDegrees() const;
  double SpacingDegrees() const;
  double Detent() const { return numbers == DialNumbers::kMarksAndHalves ? 0.5 : 1; }
  double Settled(double position) const;
};

}  // namespace qelora::activex
