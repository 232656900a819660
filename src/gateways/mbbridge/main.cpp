#include <QCoreApplication>

#include "gateways/mbbridge/bridge.h"

int main(int argc, char** argv) {
  const QCoreApplication application(argc, argv);
  return qelora::mbbridge::RunBridge(!QCoreApplication::arguments().join(' ').contains("-nodataport"));
}
