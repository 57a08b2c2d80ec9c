// XML documents as trees of elements, read and written. Names keep their prefixes, texts are UTF-8, comments
// and processing instructions are passed over. Nothing outside the document is ever looked at.
//
//   KXmlDocument document;
//   K_TRY(document.Parse(pBuffer, bufferSize));
//   for (KXmlElement child = document.Root().FirstChild(); child; child = child.Next()) ...

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "core/base/KResult.h"
#include "core/base/KTypes.h"

namespace pugi {
struct xml_attribute_struct;
struct xml_node_struct;
class xml_document;
}  // namespace pugi

bool KXmlAreAlike(std::string_view a, std::string_view b);  // but for the case of their letters
bool KXmlIsName(std::u16string_view name);                  // of an element, with a prefix or without

class KXmlElement {  // a place in a document, valid as long as it; may be none
 public:
  KXmlElement() = default;
  explicit KXmlElement(pugi::xml_node_struct* n) : node(n) {}
  explicit operator bool() const { return node; }
  bool operator==(const KXmlElement&) const = default;

  const char* Name() const;
  bool IsNamed(std::string_view name) const;  // or nearly so
  std::string Text() const;                   // its own, without that of the elements inside
  KXmlElement Parent() const;
  KXmlElement FirstChild() const;
  KXmlElement Child(const char* name) const;
  KXmlElement Next() const;  // element beside it
  KXmlElement Next(const char* name) const;
  std::string Attribute(const char* name) const;
  template <class Visit>  // of the name and the value of each
  void ForAttributes(Visit visit) const {
    const char *name, *value;
    for (pugi::xml_attribute_struct* attribute = nullptr; NextAttribute(&attribute, &name, &value);)
      visit(name, value);
  }

  KXmlElement Add(const char* name);       // as the last child
  KResult SetText(std::string_view text);  // -6: it holds a control character that no document can have
  void SetAttribute(const char* name, const char* value);

 private:
  bool NextAttribute(pugi::xml_attribute_struct** pAttribute, const char** pName, const char** pValue) const;
  pugi::xml_node_struct* node = nullptr;
};

class KXmlDocument {
 public:
  KXmlDocument();
  ~KXmlDocument();
  KXmlDocument(const KXmlDocument&) = delete;
  KXmlDocument& operator=(const KXmlDocument&) = delete;

  KResult Parse(const void* pBuffer, KSizeType bufferSize);  // -29 with what is wrong and where
  KXmlElement Root() const;                                  // none in an empty document
  KXmlElement SetRoot(const char* name);
  std::string Save() const;

 private:
  std::unique_ptr<pugi::xml_document> document;
};
