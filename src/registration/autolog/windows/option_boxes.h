#pragma once

// The two groups of the recording parameters that a check box switches on.

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>

#include "registration/autolog/setup/recording_plan.h"
#include "registration/autolog/windows/number_edit.h"

namespace qelora::autolog {

class SwitchedBox : public QGroupBox {
 protected:
  SwitchedBox(const QString& title, const QString& switch_text, bool is_on);

  QCheckBox* const switch_;
  QFormLayout* const form_ = new QFormLayout;
};

class GeneratorBox : public SwitchedBox {
 public:
  GeneratorBox(const DacFacts& dac, const RecordingPlan& plan);

  void Store(RecordingPlan& plan) const;

 private:
  NumberEdit* AddField(const QString& label, const QString& name, double Sine::*field, const Sine& sine);

  const DacFacts dac_;
  NumberEdit* const frequency_;
  NumberEdit* const level_;
  NumberEdit* const offset_;
};

class LevelWatchBox : public SwitchedBox {
 public:
  LevelWatchBox(const RecorderSetup& setup, const RecordingPlan::LevelWatch& watch);

  RecordingPlan::LevelWatch Watch() const;

 private:
  QComboBox* const channel_ = new QComboBox;
  QComboBox* const direction_ = new QComboBox;
  NumberEdit* const level_;
  QComboBox* const bit_ = new QComboBox;
  QComboBox* const active_level_ = new QComboBox;
};

}  // namespace qelora::autolog
