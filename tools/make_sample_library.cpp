// make_sample_library ROOT: writes a library to try the engine on into a new folder. Beside it come its
// curves, in the folder zel_data_dgc_v010, and carton_press.txt, the measured chart of a press that the
// library doesn't have: it prints orange and green beside cyan, magenta, yellow and black.

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <iostream>

#include "support/charts.h"
#include "support/sample_library.h"

int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "make_sample_library ROOT\n";
    return 2;
  }
  const fs::path root = fs::absolute(arguments[1]);
  try {
    if (fs::exists(root) && !fs::is_empty(root)) throw std::runtime_error(root.string() + " is not empty");
    WriteSampleLibrary(root);
    const Press cartons("cmykog", {.gain = 0.1, .paper = 0.95});
    const fs::path chart = root.parent_path() / "carton_press.txt";
    std::ofstream file(chart.string());
    file << WriteFile(Measure(cartons, ExtendedChart("cmykog"), {.scatter = Scatter::usual}),
                      {.inks = "CMYKOG"});
    if (!file.flush()) throw std::runtime_error("Cannot write " + chart.string());
  } catch (const std::exception& failure) {
    std::cerr << failure.what() << "\n";
    return 1;
  }
}
