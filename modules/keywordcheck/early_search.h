// Searches a mail's bodies for the words of a list before the mail's turn. Both keyword filters use it.
//
//   search_.Use(scanner, list, whole_words);                   // with the settings
//   void LookAhead(IPropertyBag* bag) { search_.Run(bag); }
//   if (const auto* const found = keywords::FoundEarly(bag, list, whole_words)) ...  // else ProcessMessage searches
#pragma once

#include <mutex>

#include "modules/framework/body_text.h"
#include "modules/framework/findings.h"
#include "outside/lexmatch/lexmatch.h"

namespace keywords {

// Null where nothing was found. The pages are searched only when the texts have no hit.
struct EarlyFinds {
  com::Ptr<LexmatchExpression> in_texts;
  com::Ptr<LexmatchExpression> in_pages;
};

// Null when nobody has searched this mail for this list, or when the mail has changed since.
const EarlyFinds* FoundEarly(IPropertyBag* bag, const com::Ptr<LexmatchExpression>& list, bool whole_words);

class EarlySearch {
 public:
  // Without a list nothing is searched.
  void Use(const com::Ptr<LexmatchScanner>& scanner, const com::Ptr<LexmatchExpression>& list, bool whole_words,
           framework::HiddenText hidden = framework::HiddenText::kBehindSeen);
  // On any thread.
  void Run(IPropertyBag* bag) const;

 private:
  struct Settings {
    com::Ptr<LexmatchScanner> scanner;
    com::Ptr<LexmatchExpression> list;
    bool whole_words = false;
    framework::HiddenText hidden = framework::HiddenText::kBehindSeen;
  };

  Settings settings() const;

  mutable std::mutex lock_;
  Settings settings_;
};

}  // namespace keywords
