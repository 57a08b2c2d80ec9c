// Where on earth something was captured, in one or more coordinate systems.

#pragma once

#include "standards/ansinist/records/ANLayout.h"

K_ENUM(ANGeographicCoordinateSystem, "ANGCS", Unspecified = 0, Airy = 1, AustralianNational = 2,
       Bessel1841 = 3, Bessel1841Namibia = 4, Clarke1866 = 5, Clarke1880 = 6, Fischer1960 = 8,
       Fischer1968 = 9, Grs1967 = 10, Helmert1906 = 11, Hough = 12, International = 13, Krassovsky = 14,
       ModifiedAiry = 15, ModifiedEverest = 16, ModifiedFischer1960 = 17, SouthAmerican1969 = 18, Wgs60 = 19,
       Wgs66 = 20, Wgs72 = 21, Wgs84 = 22, Other = 255);

struct ANGeographicLocation {
  KBoolean hasUniversalTimeEntry = false;
  KDateTime universalTimeEntry = anNoMoment;
  KBoolean hasLatitude = false;
  KDouble latitudeDegree = 0, latitudeMinute = -1, latitudeSecond = -1;  // -1: none
  KBoolean hasLongitude = false;
  KDouble longitudeDegree = 0, longitudeMinute = -1, longitudeSecond = -1;
  KBoolean hasElevation = false;
  KDouble elevation = 0;  // in metres
  ANGeographicCoordinateSystem geodeticDatumCode = ANGeographicCoordinateSystem::Unspecified;
  KRef<KString> otherGeodeticDatumCode, utmZone;
  KInt32 utmEasting = -1, utmNorthing = -1;  // -1: none
  KRef<KString> referenceText, otherSystemId, otherSystemValue;

  bool operator==(const ANGeographicLocation&) const = default;
};
K_DECLARE_TYPE(ANGeographicLocation);

extern const ANLayout anGeographicLocation;
