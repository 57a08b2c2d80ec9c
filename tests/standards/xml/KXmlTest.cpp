/*
 * Runs KXmlDocument and KXmlElement through parsing, navigation, building and saving, comparing
 * results with literal strings. Parsing tests go through a helper that passes a view's pointer and
 * length, so the text needs no terminating null. Writing tests build a tree, save it and parse the
 * output into a second document, so both directions must agree. The last test swaps pugixml's
 * process-wide allocator and has to restore it before other tests run.
 */
#include "standards/xml/KXml.h"

#include <pugixml.hpp>

#include "tests/KTest.h"

static KResult Parse(KXmlDocument& document, std::string_view text) {
  return document.Parse(text.data(), text.size());
}

TEST(KXmlTest, ReadsElementsAndPassesOverTheRest) {
  KXmlDocument document;
  K_OK(Parse(document,
             "<?xml version='1.0'?><!-- note --><a:b x='1' y='&lt;2'> <c>on<!-- -->e</c><?do it?>"
             "<d><![CDATA[<two>]]></d><c>\xC3\xA9&amp;</c></a:b>"));
  const KXmlElement root = document.Root(), first = root.FirstChild();
  EXPECT_STREQ(root.Name(), "a:b");
  // The comment splits this text into "on" and "e"; Text() joins the pieces.
  EXPECT_EQ(first.Text(), "one");
  EXPECT_EQ(first.Next().Text(), "<two>");
  EXPECT_EQ(first.Next("c").Text(), "\xC3\xA9&");
  EXPECT_EQ(first.Next("c").Next(), KXmlElement());
  EXPECT_EQ(root.Child("d"), first.Next());
  EXPECT_EQ(first.Parent(), root);
  std::string attributes;
  root.ForAttributes([&](const char* name, const char* value) { attributes += std::string(name) + value; });
  EXPECT_EQ(attributes, "x1y<2");

  // A missing child gives an empty element on which further calls still work, so lookups can be
  // chained without checks.
  const KXmlElement none = document.Root().Child("e");
  EXPECT_FALSE(none);
  EXPECT_STREQ(none.Name(), "");
  EXPECT_EQ(none.FirstChild().Next().Text(), "");
}

TEST(KXmlTest, TellsWhatIsWrong) {
  KXmlDocument document;
  // Offsets count from zero: byte 8 is the name in the end tag, after "<a><b></".
  K_FAILS("-29 Start-end tags mismatch at byte 8", Parse(document, "<a><b></a>"));
  K_FAILS("-29 No document element found at byte 0", Parse(document, ""));
  K_OK(Parse(document, "<!DOCTYPE a [<!ENTITY f SYSTEM 'file:///etc/hostname'>]><a>&f;</a>"));
  // The declared entity stays literal text, so the file it names is not pulled in.
  EXPECT_EQ(document.Root().Text(), "&f;");
  std::string deep;  // costs no stack
  for (int i = 0; i < 1'000'000; i++) deep += "<a>";
  EXPECT_EQ(Parse(document, deep), keFormat);
}

TEST(KXmlTest, WritesWhatItReads) {
  KXmlDocument document, read;
  KXmlElement root = document.SetRoot("n:root");
  root.SetAttribute("k", "\"1\"");
  root.SetAttribute("k", "<2>");
  KXmlElement child = root.Add("child");
  K_OK(child.SetText("a < b\r\nc"));
  // The explicit length 3 keeps the embedded null in the view. Both rejected calls must leave the
  // earlier text in place, as the comparison after parsing shows.
  for (const std::string_view text : {std::string_view("a\0b", 3), std::string_view("\x1B")})
    K_FAILS("-6 A text contains a character that XML doesn't have", child.SetText(text));
  root.Add("child");
  K_OK(Parse(read, document.Save()));
  EXPECT_EQ(read.Root().Attribute("k"), "<2>");
  EXPECT_EQ(read.Root().FirstChild().Text(), "a < b\r\nc");
  EXPECT_EQ(read.Save(), document.Save());
}

TEST(KXmlTest, KeepsBlanksThatAreNoIndentation) {
  for (const char* text : {" ", "\n", "\t \n", "\r"}) {
    KXmlDocument document, read;
    K_OK(document.SetRoot("root").Add("child").SetText(text));
    K_OK(Parse(read, document.Save()));
    EXPECT_EQ(read.Root().FirstChild().Text(), text);
    EXPECT_EQ(read.Root().Text(), "");
  }
}

TEST(KXmlTest, LosesNoPartWhenMemoryIsShort) {
  KXmlDocument document;
  KXmlElement root = document.SetRoot("root");
  pugi::set_memory_management_functions([](std::size_t) -> void* { return nullptr; }, std::free);
  const std::string text(40'000, 'v');
  // One call may still succeed from memory already held, so the call repeats until that runs out.
  const auto fill = [](auto add) {  // the document brings some memory along
    for (int i = 0; i < 10'000; i++) add();
  };
  EXPECT_THROW(fill([&] { root.Add("child"); }), std::bad_alloc);
  EXPECT_THROW(fill([&] { root.SetAttribute("k", text.c_str()); }), std::bad_alloc);
  EXPECT_THROW(fill([&] { (void)root.SetText(text); }), std::bad_alloc);
  pugi::set_memory_management_functions(std::malloc, std::free);
}
