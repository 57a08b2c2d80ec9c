// Types 16, 17 and 99: pictures for tests, irises, and what a CBEFF record holds.

#include "standards/ansinist/xml/ANXmlTables.h"

namespace {

using namespace anxml;

constexpr ANXmlRow testRows[] = {
    ANXmlShared(imageRows<Image{.description = 3, .colorSpace = 13, .quality = 24}>)};
constexpr ANXmlRow type16Rows[] = {ANXmlShared(recordRows), ANXmlHolder("biom:TestImage", testRows)};

// ---- Type-17 ----

constexpr ANXmlItem orientationItems[] = {{"biom:IrisImageHorizontalOrientationCode", 0},
                                          {"biom:IrisImageScanCategoryCode", 2},
                                          {"biom:IrisImageVerticalOrientationCode", 1}};
constexpr ANXmlItems orientation{orientationItems, 3};

constexpr ANXmlItem spectrumItems[] = {{"biom:AcquisitionLightingSpectrumLowerMeasure", 0},
                                       {"biom:AcquisitionLightingSpectrumUpperMeasure", 1, nullptr, nullptr,
                                        u"AcquisitionLightingSpectrumUpperMeasure element can be only after "
                                        u"AcquisitionLightingSpectrumLowerMeasure "
                                        u"element"}};
constexpr ANXmlItems spectrum{spectrumItems, 2};
constexpr ANXmlRow spectrumRows[] = {{"biom:AcquisitionLightingSpectrumCode", 25}, {nullptr, 27, &spectrum}};

constexpr KAChar vertex[] = "biom:ImageFeatureVertex";
constexpr ANXmlItem boundaryItems[] = {{"biom:IrisBoundaryShapeCode", 0},
                                       {"biom:ImageFeatureVertexQuantity", 1}};
constexpr ANXmlItems boundary{boundaryItems, 2, 2, vertex, vertexItems};
constexpr ANXmlItem occlusionItems[] = {{"biom:IrisImageOcclusionOpacityCode", 0},
                                        {"biom:IrisImageOcclusionCategoryCode", 1},
                                        {"biom:ImageFeatureVertexQuantity", 2}};
constexpr ANXmlItems occlusion{occlusionItems, 3, 3, vertex, vertexItems};

constexpr Image irisImage{.colorSpace = 13,
                          .comment = 21,
                          .quality = 24,
                          .capture = {.horzScale = 22, .vertScale = 23, .device = 17, .makeModel = 19}};
constexpr ANXmlRow irisRows[] = {ANXmlShared(imageRows<irisImage>),
                                 {"biom:IrisEyePositionCode", 3},
                                 {"biom:IrisEyeRotationAngleText", 14},
                                 {"biom:IrisEyeRotationUncertaintyValueText", 15},
                                 {"biom:IrisImageCapture", 16, &orientation},
                                 {"biom:IrisEyeColorAttributeCode", 20},
                                 ANXmlHolder("biom:IrisImageAcquisitionLightingSpectrum", spectrumRows),
                                 {"biom:IrisDiameterPixelQuantity", 26},
                                 {"biom:IrisImageMissingReasonCode", 28},
                                 {"biom:IrisImageAcquisitionProfileCode", 31},
                                 {"biom:IrisImageStorageFormatCode", 32},
                                 {"biom:IrisImageIrisPupilBoundary", 33, &boundary},
                                 {"biom:IrisImageIrisScleraBoundary", 34, &boundary},
                                 {"biom:IrisImageIrisUpperEyelidBoundary", 35, &boundary},
                                 {"biom:IrisImageIrisLowerEyelidBoundary", 36, &boundary},
                                 {"biom:IrisImageOcclusion", 37, &occlusion},
                                 {"biom:IrisImageRangeMeasure", 40},
                                 {"biom:IrisImageGazeAngleMeasure", 41}};
constexpr ANXmlRow type17Rows[] = {ANXmlShared(recordRows), ANXmlHolder("biom:IrisImage", irisRows)};

// ---- Type-99 ----

constexpr ANXmlRow dataRows[] = {ANXmlShared(imageRows<Image{.quality = 102}>),
                                 {"biom:CBEFFFormatOwnerIdentification", 103, &identification},
                                 {"biom:CBEFFFormatCategoryIdentification", 104, &identification},
                                 {"biom:CBEFFVersionIdentification", 100, &identification},
                                 {"biom:CBEFFCategoryCode", 101}};
constexpr ANXmlRow type99Rows[] = {ANXmlShared(recordRows), ANXmlHolder("biom:CBEFFImage", dataRows)};

}  // namespace

constexpr ANXmlTable anType16Xml{type16Rows}, anType17Xml{type17Rows}, anType99Xml{type99Rows};
