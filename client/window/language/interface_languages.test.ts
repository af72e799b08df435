/*
 * Checks which entry of the language table a browser's tag leads to, and that "pt-PT" leads to
 * none.
 */
import { expect, test } from "vitest";
import { browserInterfaceLanguage } from "./interface_languages.ts";

test.each([
  ["pt-BR", "pt-br"],
  ["de-AT", "de"],
  ["en-GB", "en"],
  ["el", "gr"],
  ["zh-CN", "zh"],
  ["pt-PT", undefined],
])("a browser in %s can have the interface in %s", (tag, code) => {
  expect(browserInterfaceLanguage(tag)?.code).toBe(code);
});
