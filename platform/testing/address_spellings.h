// One address in all ways in which people and programs write it: whoever reads or lists addresses takes each for it.
#pragma once

namespace testing_support {

constexpr char kPlainAddress[] = "jo.smith@xn--bcher-kva.example";

constexpr const char* kAddressSpellings[] = {
    "Jo.Smith@XN--BCHER-KVA.Example",
    "jo.smith@bücher.example",
    "jo.smith@BÜCHER.example.",
    "\"jo.smith\"@bücher.example",
    "\"jo\\.smith\"@xn--bcher-kva.example",
    "jo.smith(at home)@xn--bcher-kva.example",
    "jo.smith @ xn--bcher-kva.example",
    "<jo.smith@xn--bcher-kva.example >",
    "\"Smith, Jo\" <jo.smith@bücher.example>",
};

// Patterns that cover it, and no address of another domain.
constexpr const char* kPatternSpellings[] = {
    "*@xn--bcher-kva.example",
    "*@Bücher.example",
    "*@BÜCHER.EXAMPLE.",
    "jo*@bücher.example",
};

}  // namespace testing_support
