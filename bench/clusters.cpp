#include "clusters.h"

int main(int argc, char** argv) { CompareClusters(Comparison(argc, argv)); }
