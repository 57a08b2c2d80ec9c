// What the driver of NEXT Biometrics' sensors answers to, and with.

#pragma once

#include <cstdint>

constexpr char nextInterfaceClass[] = "{E2B5183A-99EA-4CC3-AD6B-80CA8D715B80}";

enum NextRequest : std::uint32_t {
  nextGetInformation = 0x440004,  // a NextInformation
  nextDetectFinger = 0x442000,    // a NextDetection
  nextGetImage = 0x440014         // asked with 4 bytes, how many a NextImage takes; else the image
};

struct NextInformation {
  std::uint8_t reserved[28];
  char16_t make[256], model[256], serialNumber[256];
  std::uint8_t reserved2[16];
};
static_assert(sizeof(NextInformation) == 1580);

constexpr std::uint8_t nextDetectionQuestion[8] = {0x80, 0x38, 0, 0, 8};
struct NextDetection {
  std::uint8_t reserved[12];
  std::uint16_t value;  // a finger lies there from nextFinger on
  std::uint16_t reserved2;
};
static_assert(sizeof(NextDetection) == 16);
enum : std::uint16_t { nextFinger = 90 };

constexpr std::uint8_t nextImageQuestion[32] = {32, 0, 0, 0, 1, 0, 0x1B, 0, 1, 4, 0, 0, 0x10, 0,   0,
                                                0,  0, 0, 0, 0, 0, 0,    0, 0, 0, 0, 0, 0,    0x20};

enum : std::int32_t { nextHasNoImage = 31 };  // the system's general failure: none just now

enum { nextWidth = 180, nextHeight = 256, nextResolution = 385 };
struct NextImage {
  std::uint32_t size;  // of all this; whoever asks says how much he takes
  std::uint8_t reserved[12];
  std::uint32_t pixelCount;
  std::uint8_t columns[nextWidth][nextHeight];  // 8-bit grey, each from the bottom up
};
static_assert(sizeof(NextImage) == 20 + nextWidth * nextHeight);
