#pragma once

#include "devices/devhub/views/fitted_list.h"
#include "devices/devhub/vinto/config.h"

/// Lists of a smart sensor's parameters. Every row has its editors, each change goes into the parameter at once, and
/// no row can be selected. An editor's `objectName` is its parameter's name, with " X" or " Y" for a point.
namespace qelora::devhub {

class CParamsList : public FittedList {
 public:
  CParamsList();

  void AddParam(const vinto::param& param);
};

class CTable : public FittedList {
  Q_OBJECT

 public:
  CTable();

  /// A parameter that is no point adds nothing.
  void AddPoint(const vinto::param& param);

 signals:
  void PointChanged();
};

}  // namespace qelora::devhub
