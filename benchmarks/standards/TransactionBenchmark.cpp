// A transaction with texts and a fingerprint, in and out of its file.

#include <benchmark/benchmark.h>

#include <string>

#include "core/services/streams/KObjectSaving.h"
#include "standards/ansinist/records/ANTemplate.h"

// Times reading a traditional transaction file, writing it, and reading an XML one, each with few
// or many texts and a small or large picture. Tagged and MakeFile put the traditional file
// together byte by byte, while ReadXmlTransaction builds its text from literals. The files are
// made before the timed loops. A failing call ends its benchmark with an error, so that no time of
// a failure is reported.
static std::string Tagged(const std::string& type, const std::string& fields) {
  const std::string tag = type + ".001:", rest = "\x1D" + fields + "\x1C";
  // The length counts its own digits, so it is sought until it no longer changes. For record 1 of
  // MakeFile, tag and rest have 36 bytes: the tries give 36, then 38, and 38 again.
  std::string length, next;
  while ((next = std::to_string(tag.size() + length.size() + rest.size())) != length) length = next;
  return tag + length + rest;
}

// Gives an empty reference when the buffer can't be made or filled.
static KRef<KBuffer> ToBuffer(const std::string& bytes) {
  KRef<KBuffer> buffer;
  if (KBufferCreate(bytes.size(), buffer.Out()) < 0 ||
      KBufferCopyFrom(buffer, 0, bytes.data(), bytes.size()) < 0)
    return {};
  return buffer;
}
static KRef<KBuffer> MakeFile(std::size_t textCount, std::size_t pictureSize) {
  // The 18 bytes need an explicit length, as the literal begins with zeros that would end it. The
  // fifth byte, 1, is the number by which the summary in record 1 names the picture, just as 2.002
  // holds the 0 of the texts.
  std::string texts = "2.002:0", picture("\0\0\0\0\1\0\1\xFF\xFF\xFF\xFF\xFF\0\3\xE8\3\xE8\0", 18);
  // The literals are split after hex escapes because an escape takes in every hex digit that
  // follows: joined to "another", the \x1E would become \x1Ea.
  for (std::size_t i = 0; i < textCount; i++)
    texts +=
        "\x1D"
        "2." +
        std::to_string(100 + i) +
        ":name\x1F"
        "value\x1E"
        "another\x1F"
        "one";
  picture.resize(18 + pictureSize, 'x');
  // The first four bytes hold the size of the whole record, header included, highest byte first.
  // With 4000 bytes of picture it is 4018, or 00 00 0F B2.
  for (std::size_t i = 0; i < 4; i++) picture[i] = char(picture.size() >> (24 - 8 * i));
  const std::string bytes = Tagged("1",
                                   "1.002:0400\x1D"
                                   "1.003:1\x1F"
                                   "2\x1E"
                                   "2\x1F"
                                   "0\x1E"
                                   "4\x1F"
                                   "1") +
                            Tagged("2", texts) + picture;
  return ToBuffer(bytes);
}

static KResult Read(HKBuffer hFile, KRef<ANTemplate>& transaction) {
  return ANTemplateCreateFromMemory(hFile, ANValidationLevel::Minimal, ANEncodingType::Traditional, 0,
                                    nullptr, transaction.Out());
}

static void ReadTransaction(benchmark::State& state) {
  const KRef<KBuffer> file = MakeFile(std::size_t(state.range(0)), std::size_t(state.range(1)));
  for (auto _ : state) {
    KRef<ANTemplate> transaction;
    if (Read(file, transaction) < 0) return state.SkipWithError("can't be read");
  }
}
static void WriteTransaction(benchmark::State& state) {
  const KRef<KBuffer> file = MakeFile(std::size_t(state.range(0)), std::size_t(state.range(1)));
  KRef<ANTemplate> transaction;
  // Read once before the loop, so that the passes time just the saving.
  if (Read(file, transaction) < 0) return state.SkipWithError("can't be read");
  for (auto _ : state) {
    KRef<KBuffer> saved;
    if (KObjectSaveToMemoryN(transaction, 0, saved.Out()) < 0) return state.SkipWithError("can't be written");
  }
}

// The same picture, and the texts as elements of a domain.
static void ReadXmlTransaction(benchmark::State& state) {
  const std::string before =
      "<itl:NISTBiometricInformationExchangePackage xmlns:itl='http://biometrics.nist.gov/standard/2011'>"
      "<itl:PackageInformationRecord><biom:RecordCategoryCode>1</biom:RecordCategoryCode><biom:Transaction>"
      "<biom:TransactionMajorVersionValue>5</biom:TransactionMajorVersionValue>"
      "<biom:TransactionMinorVersionValue>0</"
      "biom:TransactionMinorVersionValue><biom:TransactionContentSummary>"
      "<biom:ContentFirstRecordCategoryCode>1</biom:ContentFirstRecordCategoryCode>"
      "<biom:ContentRecordQuantity>1</biom:ContentRecordQuantity><biom:ContentRecordSummary>"
      "<biom:ImageReferenceIdentification><nc:IdentificationID>0</nc:IdentificationID>"
      "</biom:ImageReferenceIdentification><biom:RecordCategoryCode>14</biom:RecordCategoryCode>"
      "</biom:ContentRecordSummary></biom:TransactionContentSummary></biom:Transaction>"
      "</itl:PackageInformationRecord><itl:PackageFingerprintImageRecord>"
      "<biom:RecordCategoryCode>14</biom:RecordCategoryCode><biom:ImageReferenceIdentification>"
      "<nc:IdentificationID>0</nc:IdentificationID></"
      "biom:ImageReferenceIdentification><itl:UserDefinedFields>";
  std::string text = before;
  // At most 700 elements are made, so the run with 800 texts holds fewer than its traditional
  // counterpart.
  for (KInt64 i = 0; i < std::min<KInt64>(state.range(0), 700); i++)
    text += "<a><b><c>name</c><c>value</c></b><b><c>another</c><c>one</c></b></a>";
  // Base64 holds 3 bytes in 4 characters. For 4000 bytes this gives 1333 * 4 = 5332 characters, a
  // multiple of 4 that needs no padding and decodes to 3999 bytes.
  text += "</itl:UserDefinedFields><biom:FingerImpressionImage><nc:BinaryBase64Object>" +
          std::string(std::size_t(state.range(1)) / 3 * 4, 'x') +
          "</nc:BinaryBase64Object></biom:FingerImpressionImage></itl:PackageFingerprintImageRecord>"
          "</itl:NISTBiometricInformationExchangePackage>";
  const KRef<KBuffer> file = ToBuffer(text);
  for (auto _ : state) {
    KRef<ANTemplate> transaction;
    if (ANTemplateCreateFromMemory(file, ANValidationLevel::Minimal, ANEncodingType::NiemXml, 0, nullptr,
                                   transaction.Out()) < 0)
      return state.SkipWithError("can't be read");
  }
}

#define K_FILES \
  ArgNames({"texts", "picture"})->ArgsProduct({{10, 800}, {4000, 2500000}})->Unit(benchmark::kMicrosecond)
BENCHMARK(ReadTransaction)->K_FILES;
BENCHMARK(WriteTransaction)->K_FILES;
BENCHMARK(ReadXmlTransaction)->K_FILES;
