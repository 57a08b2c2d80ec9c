// Parts of pictures and recordings, and the files that they stand in: what Types 20 and 21 have in common.

#pragma once

#include "core/object/KTimeSpan.h"
#include "standards/ansinist/pictures/ANOutline.h"
#include "standards/ansinist/records/ANValues.h"

struct ANSegment {
  KUInt8 segmentPosition = 0;  // 1 to 99
  KRef<KString> internalFilePointer;
  bool operator==(const ANSegment&) const = default;
};
struct ANTimeIndex {  // "01:02:03.004" each
  KTimeSpan timeIndexStart, timeIndexEnd;
  bool operator==(const ANTimeIndex&) const = default;
};
struct ANFileFormat {
  KRef<KString> fileType, decodingInstructions;
  bool operator==(const ANFileFormat&) const = default;
};
K_DECLARE_TYPE(ANSegment);
K_DECLARE_TYPE(ANTimeIndex);
K_DECLARE_TYPE(ANFileFormat);

KResult ANSegmentInit(KUInt8 segmentPosition, const KText& internalFilePointer, ANSegment* pValue);
KResult ANSegmentIsValid(const ANSegment* pValue, KBoolean* pResult);
KResult ANTimeIndexIsValid(const ANTimeIndex* pValue, KBoolean* pResult);
KResult ANFileFormatIsValid(const ANFileFormat* pValue, KBoolean* pResult);

extern const ANItem anSegmentItems[2], anTimeItems[2], anFileFormatItems[2], anDateRangeItems[1],
    anRepresentationNumberItems[1];
extern const ANGroup anSegmentPoints;
const KWChar* ANFaultOfSegmentTexts(const ANTexts& texts, const ANContext& context);
void ANMendSegment(void* pValue, const ANContext& context);
const KWChar* ANFaultOfTimeIndex(const void* pValue, const ANContext& context);

// The layouts of both types differ in the type's name only, such as u"Type-20".
#define AN_SEGMENTS_LAYOUT(type)                                                                          \
  {                                                                                                       \
    .items = anSegmentItems, .value = &KValueOperationsOf<ANSegment>,                                     \
    .frame = u"Subfield of SEG field has {S}", .faultOfTexts = ANFaultOfSegmentTexts,                     \
    .group = &anSegmentPoints,                                                                            \
    .groupFull = u"Segment in " type u" record already contains maximal allowed number of vetrices",      \
    .errorCode = keArgumentFormat, .mend = ANMendSegment,                                                 \
    .groupNotValidInVersion =                                                                             \
        u"Can not change version of "                                                                     \
        u"the " type u" record because SEG field has invalid subfield value in the specified version",    \
    .limit = ANAtMost<99>,                                                                                \
    .tooMany =                                                                                            \
        u"Segments (SEG) field contains more than maximal allowed segment subfields in " type u" record", \
    .full = type u" record already contains maximal allowed number of segments",                          \
    .notAvailable = u"SEG field is not available in the " type u" record"                                 \
  }
#define AN_TIME_INDEXES_LAYOUT(type)                                                                        \
  {                                                                                                         \
    .items = anTimeItems, .value = &KValueOperationsOf<ANTimeIndex>,                                        \
    .frame = u"Subfield of {S} ASCII-binary record", .badCount = u"TIX field has an invalid format in",     \
    .errorCode = keArgumentFormat, .faultOf = ANFaultOfTimeIndex, .limit = ANAtMost<99>,                    \
    .tooMany = u"Time index (TIX)) field contains more than maximal allowed subfields in " type u" record", \
    .full = type u" record already contains maximal allowed number of time indexes",                        \
    .notAvailable = u"TIX field is not available in the " type u" record"                                   \
  }
#define AN_FILE_FORMAT_LAYOUT(type, name)                                                           \
  {                                                                                                 \
    .items = anFileFormatItems, .value = &KValueOperationsOf<ANFileFormat>, .frame = u"{S} record", \
    .badCount = u"Source representation format (SFT) field has an invalid format in",               \
    .errorCode = keArgumentFormat, .refusal = {keArgument, u"value is invalid", u"value"},          \
    .notFound = name u" field not found in " type u" record"                                        \
  }
#define AN_DATE_RANGE_LAYOUT(type)                                                                          \
  {                                                                                                         \
    .items = anDateRangeItems, .value = &KValueOperationsOf<KRef<KString>>,                                 \
    .frame = u"Image capture date range estimate (ICDR) field has {S} in " type u" record",                 \
    .errorCode = keArgumentFormat, .refusal = {keArgumentOutOfRange, u"hValue is out of range", u"hValue"}, \
    .notValidInVersion =                                                                                    \
        u"Can not change version of "                                                                       \
        u"the " type u" record because ICDR field value is invalid in the specified version",               \
    .notAvailable =                                                                                         \
        u"Image Capture date range estimate (ICDR) field is not available in the " type u" record"          \
  }
#define AN_REPRESENTATION_NUMBER_LAYOUT(type, name)                                     \
  {                                                                                     \
    .items = anRepresentationNumberItems, .value = &KValueOperationsOf<KUInt32>,        \
    .frame = name u" field has {S} in " type u" record", .errorCode = keArgumentFormat, \
    .refusal = {keArgumentOutOfRange, u"value is out of range", u"value"},              \
    .notFound = name u" field not found in " type u" record"                            \
  }

#define K_DECLARE_AN_SEGMENTS(Owner)                                   \
  K_DECLARE_AN_COLLECTION(Owner, Segment, Segments, ANSegment);        \
  K_DECLARE_AN_CAPACITY(Owner, Segment);                               \
  K_DECLARE_AN_GROUPS(Owner, SegmentVertex, SegmentVertices, KPoint);  \
  K_DECLARE_AN_COLLECTION(Owner, TimeIndex, TimeIndexes, ANTimeIndex); \
  K_DECLARE_AN_CAPACITY(Owner, TimeIndex)
#define K_AN_SEGMENTS(Owner, segments, timeIndexes)                        \
  K_AN_COLLECTION(Owner, Segment, Segments, ANSegment, segments)           \
  K_AN_CAPACITY(Owner, Segment, segments)                                  \
  K_AN_GROUPS(Owner, SegmentVertex, SegmentVertices, KPoint, segments)     \
  K_AN_COLLECTION(Owner, TimeIndex, TimeIndexes, ANTimeIndex, timeIndexes) \
  K_AN_CAPACITY(Owner, TimeIndex, timeIndexes)
