// How a scanner, or ink on paper, shows what a finger leaves.

#pragma once

#include <vector>

#include "models/fingers/training/Trace.h"

using Plane = std::vector<float>;  // of all pixels, row by row

Plane MeansAround(const Plane& values, KInt32 radius);

class Sensor {
 public:
  Sensor(Chance& chance, const Contact& contact);

  double GreyAt(double x, double y, double shade) const;
  std::vector<KUInt8> Photograph(Plane grey) const;  // with all that goes wrong
  // Paints over some edges, and says where.
  std::vector<bool> CutEdges(std::vector<KUInt8>& pixels) const;

 private:
  void Spot(Plane& grey, KInt32 x, KInt32 y, KInt32 radius, double change) const;
  void AddDirt(Plane& grey) const;
  void AddDrops(Plane& grey) const;  // around the contact
  void FlattenLight(Plane& grey) const;
  void AddColumnNoise(Plane& grey) const;

  Chance& chance;
  const Contact& contact;
  bool isWhite;
  double paper, ink, lightReach, residue;
  KDrawingNoise light, dirtyPlaces, uneven, grain;
};
