// How well the models follow faces, tell living people and judge portraits for documents.

#pragma once

#include "models/faces/training/Heads.h"

void MeasureFollowing(const std::vector<KnownFace>& faces);  // in films
void MeasureLiveness(const std::vector<KnownFace>& faces);
void MeasureWarnings(const std::string& photo);  // of a portrait, and of the same made bad
