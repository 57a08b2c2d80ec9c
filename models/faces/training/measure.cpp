// Tells what the models are worth, best with photos on which they weren't trained:
//
//   measure following|liveness FOLDER...    of faces, as label.cpp and eyes.py leave them
//   measure documents PHOTO...              portraits with a wall behind them

#include <cstdio>
#include <string_view>

#include "models/faces/training/Measure.h"

int main(int argc, char** argv) {
  const std::string_view what = argc > 2 ? argv[1] : "";
  const auto measure = what == "following"  ? MeasureFollowing
                       : what == "liveness" ? MeasureLiveness
                                            : nullptr;
  if (!measure && what != "documents")
    return std::fprintf(stderr,
                        "Usage: measure following|liveness FOLDER... or measure documents PHOTO...\n"),
           2;
  for (int i = 2; i < argc; i++)
    if (measure)
      measure(ReadFaces(argv[i]));
    else
      MeasureWarnings(argv[i]);
}
