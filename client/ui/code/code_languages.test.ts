/*
 * Loads the grammar of each listed language and expects its highlighter to wrap some part of one
 * mixed sample in a span.
 */
import { expect, test } from "vitest";
import { ensureCodeGrammars, highlighterFor } from "./code_grammars.ts";
import { CODE_LANGUAGES } from "./code_languages.ts";

test.each(CODE_LANGUAGES)("code in %s is coloured", async (language) => {
  await ensureCodeGrammars(language);
  const { value } = highlighterFor(language)!.highlight('\\begin{a} <b class="c">"d"</b> = 1', { language });
  expect(value).toContain("<span");
});
