#include "generators/randshake/main_window.h"

int main(int argc, char** argv) {
  return qelora::shaker::RunProgram(argc, argv, [] { return std::make_unique<qelora::randshake::CRandshakeDlg>(); });
}
