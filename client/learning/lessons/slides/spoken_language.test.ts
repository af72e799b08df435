/*
 * Checks which language code comes out for an answer and the texts around it, with the interface
 * locale mocked for each row. The rows cover letters that settle it, language names in the texts,
 * the reader's own language, and no hint at all.
 */
import { afterEach, expect, test, vi } from "vitest";
import * as texts from "#client/runtime/translate.ts";
import { languageOfAnswer } from "./spoken_language.ts";

afterEach(() => void vi.restoreAllMocks());

test.each([
  ["en", "これは本です", ["Say in French"], "ja"],
  ["en", "Ні, дякую", [], "uk"],
  ["en", "Je vais bien", ["How do you say this in French?", "Spanish verbs"], "fr"],
  ["en", "Estoy bien", ["What is the English “I am well”?", "Spanish verbs"], "es"],
  ["en", "a clean table", ["polish this sentence"], undefined],
  ["de", "Je vais bien", ["Bilde den französischen Satz", "Französische Verben"], "fr"],
  ["fr", "Ich bin da", ["Dites-le en allemand."], "de"],
  ["de", "I am here", ["Sag es auf Englisch"], "en"],
])("somebody who reads %s hears “%s” after %j in %s", (locale, answer, around, language) => {
  vi.spyOn(texts, "getInterfaceLocale").mockReturnValue(locale);
  expect(languageOfAnswer(answer, around)).toBe(language);
});
