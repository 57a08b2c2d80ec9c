/*
 * Wraps pugixml, so that callers handle elements and texts without seeing its types. An element is
 * a bare pointer into the tree that the document owns, and each call wraps it in a pugi handle
 * again. Null handles are harmless there, so steps and reads from no element give none or an empty
 * text. Reading goes from Parse through Root and the sibling steps, writing from SetRoot through
 * Add, SetText and SetAttribute to Save. Parse and SetRoot discard the old tree, and elements
 * taken from it must not be used afterwards.
 */
#include "standards/xml/KXml.h"

#include <algorithm>
#include <pugixml.hpp>

#include "core/base/KCharacters.h"
#include "core/base/KFormat.h"
#include "core/object/KError.h"

static KXmlElement ElementFrom(pugi::xml_node node) {  // the first one from here on
  while (node && node.type() != pugi::node_element) node = node.next_sibling();
  return KXmlElement(node.internal_object());
}

const char* KXmlElement::Name() const { return pugi::xml_node(node).name(); }
bool KXmlElement::IsNamed(std::string_view name) const { return KXmlAreAlike(Name(), name); }
bool KXmlAreAlike(std::string_view a, std::string_view b) {
  // Without the cast a byte such as 0xC3 would be negative where char is signed, and widen to
  // 0xFFC3.
  const auto lower = [](char c) { return KWCharToLower(KUInt8(c)); };
  return std::ranges::equal(a, b, {}, lower, lower);
}

// Characters beyond 16 bits are two units each.
static bool IsNameCharacter(KWChar c, bool isFirst) {
  struct Range {
    KWChar first, last;
  };
  // The range up to 0xDB7F takes in the first units of U+10000 to U+EFFFF, the one from 0xDC00 on
  // their second units.
  constexpr Range anywhere[] = {{u'A', u'Z'},     {u'_', u'_'},     {u'a', u'z'},     {0xC0, 0xD6},
                                {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},   {0x37F, 0x1FFF},
                                {0x200C, 0x200D}, {0x2070, 0x218F}, {0x2C00, 0x2FEF}, {0x3001, 0xDB7F},
                                {0xDC00, 0xDFFF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}};
  constexpr Range inside[] = {{u'-', u'.'}, {u'0', u'9'}, {0xB7, 0xB7}, {0x300, 0x36F}, {0x203F, 0x2040}};
  const auto holds = [c](const Range& range) { return c >= range.first && c <= range.last; };
  return std::ranges::any_of(anywhere, holds) || (!isFirst && std::ranges::any_of(inside, holds));
}
bool KXmlIsName(std::u16string_view name) {
  const KSizeType colon = name.find(u':');
  // Without a colon the part is the whole name and the rest is empty. With one, the rest keeps it,
  // and its tail must be a name without another colon: "a:b" passes, while "a:", ":b" and "a:b:c"
  // fail.
  const std::u16string_view part = name.substr(0, colon), rest = name.substr(part.size());
  return !part.empty() && IsNameCharacter(part[0], true) &&
         std::ranges::all_of(part, [](KWChar c) { return IsNameCharacter(c, false); }) &&
         (rest.empty() || (rest.find(u':', 1) == rest.npos && KXmlIsName(rest.substr(1))));
}

std::string KXmlElement::Text() const {
  std::string text;
  // CDATA splits a text into several nodes: "a<![CDATA[<]]>b" has three, which join to "a<b".
  for (const pugi::xml_node part : pugi::xml_node(node).children())
    if (part.type() == pugi::node_pcdata || part.type() == pugi::node_cdata) text += part.value();
  return text;
}

KXmlElement KXmlElement::Parent() const { return ElementFrom(pugi::xml_node(node).parent()); }
KXmlElement KXmlElement::FirstChild() const { return ElementFrom(pugi::xml_node(node).first_child()); }
KXmlElement KXmlElement::Child(const char* name) const {
  return ElementFrom(pugi::xml_node(node).child(name));
}
KXmlElement KXmlElement::Next() const { return ElementFrom(pugi::xml_node(node).next_sibling()); }
KXmlElement KXmlElement::Next(const char* name) const {
  return ElementFrom(pugi::xml_node(node).next_sibling(name));
}
std::string KXmlElement::Attribute(const char* name) const {
  // A missing attribute reads as an empty text, just as an empty one does.
  return pugi::xml_node(node).attribute(name).value();
}

bool KXmlElement::NextAttribute(pugi::xml_attribute_struct** pAttribute, const char** pName,
                                const char** pValue) const {  // the first one behind none
  // The caller's pointer is the cursor. Behind the last attribute it becomes null again, so a call
  // after false would start over.
  const pugi::xml_attribute attribute = *pAttribute ? pugi::xml_attribute(*pAttribute).next_attribute()
                                                    : pugi::xml_node(node).first_attribute();
  *pAttribute = attribute.internal_object();
  *pName = attribute.name();
  *pValue = attribute.value();
  return attribute;
}

// The library fails in silence, and goes on without the part.
static void RequireMemory(bool isDone) {
  if (!isDone) throw std::bad_alloc();
}
static KXmlElement AddTo(pugi::xml_node parent, const char* name) {
  pugi::xml_node child = parent.append_child();
  // A failed append gives a null node, which refuses the name, so one check covers both.
  RequireMemory(child.set_name(name));
  return KXmlElement(child.internal_object());
}

KXmlElement KXmlElement::Add(const char* name) { return AddTo(pugi::xml_node(node), name); }
KResult KXmlElement::SetText(std::string_view text) {
  // Taken as unsigned, since the bytes of UTF-8 beyond 127 would otherwise count as less than a
  // space.
  const auto isRefused = [](KUInt8 c) { return c < ' ' && c != '\t' && c != '\n' && c != '\r'; };
  if (std::ranges::any_of(text, isRefused))
    return KErrorReportW(keNotSupported, u"A text contains a character that XML doesn't have");
  pugi::xml_node element(node);
  // A carriage return is left out of the set because Save writes it as a reference, which CDATA
  // would keep as plain characters.
  if (!text.empty() && text.find_first_not_of(" \t\n") == text.npos)  // else read as indentation
    RequireMemory(element.append_child(pugi::node_cdata));
  RequireMemory(element.text().set(text.data(), text.size()));
  return 0;
}
void KXmlElement::SetAttribute(const char* name, const char* value) {
  pugi::xml_node element(node);
  pugi::xml_attribute attribute = element.attribute(name);
  if (!attribute) attribute = element.append_attribute(name);
  RequireMemory(attribute.set_name(name) && attribute.set_value(value));
}

KXmlDocument::KXmlDocument() : document(std::make_unique<pugi::xml_document>()) {}
KXmlDocument::~KXmlDocument() = default;

KResult KXmlDocument::Parse(const void* pBuffer, KSizeType bufferSize) {
  // The library copies the buffer, so it may be freed after the call.
  const pugi::xml_parse_result result = document->load_buffer(pBuffer, bufferSize);
  if (result) return 0;
  if (result.status == pugi::status_out_of_memory) return KErrorReportW(keOutOfMemory);
  KRef<KString> message;
  K_TRY(KStringFormatW(message.Out(), u"{S} at byte {L}", result.description(), KInt64(result.offset)));
  return KErrorReportN(keFormat, message);
}

KXmlElement KXmlDocument::Root() const { return KXmlElement(document->document_element().internal_object()); }

KXmlElement KXmlDocument::SetRoot(const char* name) {
  // Without this a second call would put another root beside the first.
  document->reset();
  return AddTo(*document, name);
}

std::string KXmlDocument::Save() const {
  struct Writer final : pugi::xml_writer {
    std::string text;
    void write(const void* pData, size_t size) override {
      std::string_view rest(static_cast<const char*>(pData), size);
      // "a\rb" becomes "a&#13;b". Each piece can be treated by itself, as a single character is
      // never split between two calls.
      for (KSizeType end; (end = rest.find('\r')) < rest.npos; rest.remove_prefix(end + 1))
        text.append(rest, 0, end) += "&#13;";  // a plain one is read as a line feed
      text += rest;
    }
  } writer;
  document->save(writer, "  ");
  return std::move(writer.text);
}
