/*
 * Checks filled placeholders, locales and tagged parts. Language and region are shared module
 * state, so the tests that change them set them back at their end.
 */
import { expect, test } from "vitest";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import {
  firstDayOfWeek,
  getInterfaceLocale,
  installTranslations,
  setInterfaceLanguageCode,
  translate,
} from "./translate.ts";

test("placeholders are filled in the interface language, and a missing value is seen", () => {
  const text = "{{count, number}} of {{ name }}, {{count,number}} {{missing}}";
  // The `$&` stays literal because a function supplies the replacement, and its result is not read
  // as a pattern.
  expect(translate(text, { count: 1234, name: "$& <b>" })).toBe("1,234 of $& <b>, 1,234 {{missing}}");
  installTranslations("de", { "Delete {{count, number}}": "{{count, number}} löschen" });
  setInterfaceLanguageCode("de");
  expect(translate("Delete {{count, number}}", { count: 1234 })).toBe("1.234 löschen");
  expect(translate("Not translated")).toBe("Not translated");
  setInterfaceLanguageCode("en");
});

// The region joins only a code without a hyphen: "gr" becomes "el-US", but "pt-br" stays. `Intl`
// counts Sunday as 7, and 7 % 7 gives 0.
test.each([
  ["en", undefined, "en", 1],
  ["en", "DE", "en-DE", 1],
  ["gr", "US", "el-US", 0],
  ["pt-br", "DE", "pt-br", 0],
])("in the language %s on a system of the region %s", (code, region, locale, firstDay) => {
  setInterfaceLanguageCode(code);
  launchFacts.region = region;
  expect([getInterfaceLocale(), firstDayOfWeek()]).toEqual([locale, firstDay]);
  setInterfaceLanguageCode("en");
  launchFacts.region = undefined;
});

test("tagged parts go to the caller's functions, everything else stays text", () => {
  const bold = (content: string) => ({ bold: content });
  expect(translate("Hello <bold>dear {{name}}</bold>, <i>bye</i>", { bold, name: "Ann" })).toEqual([
    "Hello ",
    { bold: "dear Ann" },
    ", <i>bye</i>",
  ]);
});
