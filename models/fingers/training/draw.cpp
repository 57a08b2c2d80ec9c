// Draws worn prints, and writes down what networks have to find in them:
//
//   draw FIRST_FINGER COUNT IMPRESSIONS OUT LEAST_SCALE MOST_SCALE
//
//   OUT.img  planes of 360 x 440 grey levels
//   OUT.rdg  the same in bits: 0 for ridges as they would be in a perfect print, 1 for all else
//   OUT.min  minutiae, OUT.pts cores and deltas: rows of eight 16-bit numbers, as in Print.h
//   OUT.cls  a byte for the pattern of each finger, as KDrawnPattern has them

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>

#include "models/fingers/training/Print.h"

class PrintFiles {
 public:
  explicit PrintFiles(const std::string& path)
      : images(path + ".img"),
        ridges(path + ".rdg"),
        minutiae(path + ".min"),
        points(path + ".pts"),
        patterns(path + ".cls") {}

  void Add(Print& print, KDrawnPattern pattern) {
    for (Minutia& m : print.minutiae) m.image = count;
    for (SingularPoint& p : print.points) p.image = count;
    std::vector<KUInt8> bits(print.ridges.size() / 8);
    for (KSizeType i = 0; i < print.ridges.size(); i++)
      bits[i / 8] |= KUInt8((print.ridges[i] != 0) << (7 - i % 8));
    Write(images, print.pixels);
    Write(ridges, bits);
    Write(minutiae, print.minutiae);
    Write(points, print.points);
    patterns.put(char(pattern));
    count++;
  }

  bool Close() {
    for (std::ofstream* pFile : {&images, &ridges, &minutiae, &points, &patterns}) {
      pFile->close();
      if (!*pFile) return false;
    }
    return true;
  }

 private:
  template <class T>
  static void Write(std::ofstream& file, const std::vector<T>& values) {
    file.write(reinterpret_cast<const char*>(values.data()), std::streamsize(values.size() * sizeof(T)));
  }

  std::ofstream images, ridges, minutiae, points, patterns;
  KInt16 count = 0;
};

int main(int argc, char** argv) {
  if (argc != 7) {
    std::fprintf(stderr, "Usage: draw FIRST_FINGER COUNT IMPRESSIONS OUT LEAST_SCALE MOST_SCALE\n");
    return 2;
  }
  const KInt32 first = std::atoi(argv[1]), count = std::atoi(argv[2]), impressions = std::atoi(argv[3]);
  PrintFiles files(argv[4]);
  for (KInt32 f = first; f < first + count; f++) {
    const KDrawnFinger finger = KDrawFinger(KUInt64(f));
    for (KInt32 i = 0; i < impressions; i++) {
      Print print;
      if (PrintDraw(finger, KUInt64(i), std::atof(argv[5]), std::atof(argv[6]), &print) < 0) return 1;
      files.Add(print, finger.pattern);
    }
  }
  if (files.Close()) return 0;
  std::fprintf(stderr, "%s: could not be written\n", argv[4]);
  return 1;
}
