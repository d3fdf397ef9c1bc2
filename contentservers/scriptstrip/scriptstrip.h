// The HTML script cleaner: breaks scripts and other active content in HTML and leaves the rest of the document alone.
// Created by ProgID, "scriptstrip.HTMLParser2", or by class id.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_HTMLParser2 = sys::Guid("{251FEE16-EB8E-491F-A5FA-6AB62C1F2828}");

enum SEC : LONG {
  LOW = 0,   // breaks elements that run code
  HIGH = 1,  // event handlers, script URLs, style expressions and page refreshes too
};

struct IHTMLParser2 : IDispatch {
  static constexpr IID kId = sys::Guid("{59256858-2F7F-4B5B-B5A4-987B019886CD}");
  // `text` is put in front of the cleaned HTML. The file stays as it is.
  virtual HRESULT CleanFile(BSTR path, SEC level, BSTR text, VARIANT_BOOL* removed) = 0;
  // Opens the log in the log folder of the product in `product_folder`.
  virtual HRESULT Initialize(BSTR product_folder) = 0;
  virtual HRESULT CleanString(BSTR html, SEC level, BSTR text, VARIANT_BOOL* removed) = 0;
  virtual HRESULT Uninitialize() = 0;
  // Of the last clean; empty when nothing was removed: the document is then good as it is.
  virtual HRESULT get_CleanedScript(BSTR* html) = 0;
};
