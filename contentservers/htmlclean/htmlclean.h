// The HTML scrubber: lets through only the tags and attributes that a configuration file allows. Created by ProgID,
// "Htmlclean.scrubber", or by class id.
#pragma once

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_Htmlclean = sys::Guid("{5DEE16A7-6DED-4BD0-85D3-EEC8002D4C74}");

// What Scrub and ScrubSpec return while no configuration is loaded.
constexpr HRESULT ERROR_BAD_CONFIGURATION = 1610;

struct IHtmlclean : IDispatch {
  static constexpr IID kId = sys::Guid("{68EE77B3-57C1-45A4-A206-701D0A075F1B}");
  virtual HRESULT Version(VARIANT* ver) = 0;
  // Cleans the text `dirty` into the text `clean`; or, when `clean` holds a stream, the stream `dirty` into that one,
  // or that one itself when `dirty` is empty. At the start of a stream room is left for a banner: as many blanks as it
  // has characters. `cleaned` says whether anything was removed from a stream.
  virtual HRESULT Scrub(VARIANT dirty, VARIANT* clean, VARIANT banner, VARIANT* cleaned) = 0;
  virtual HRESULT ScrubSpec(IStream* dirty, IStream* clean, BSTR banner, LONG* cleaned) = 0;
  // Loads the configuration and opens the log of the product that a registrykey.ini names.
  virtual HRESULT Config(VARIANT filepath, VARIANT registrykeyinipath) = 0;
};
