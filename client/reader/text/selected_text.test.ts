/*
 * Checks that a selection grows to the whole sentence around it, or to all the sentences it
 * touches, and that full stops in abbreviations, dates and section numbers do not end one. Each
 * row gives the text before, the selection, the text after, the sentence expected and where the
 * selection starts in it.
 */
import { expect, test } from "vitest";
import { sentenceAround } from "./selected_text.ts";

test.each([
  ["The heart is an ", "art", ".", "The heart is an art.", 16],
  ["One. Two ", "three", " four. Five.", "Two three four.", 4],
  ["One. Two ", "three. Four", " five. Six.", "Two three. Four five.", 4],
  [
    "In 1928 Alexander Fleming discovered ",
    "penicillin",
    " at St Mary's. Then",
    "In 1928 Alexander Fleming discovered penicillin at St Mary's.",
    37,
  ],
  ["", "alone", "", "alone", 0],
  [
    "Yes. Dr. Smith and Mr. Brown found the ",
    "gene",
    " in 1999.",
    "Dr. Smith and Mr. Brown found the gene in 1999.",
    34,
  ],
  ["The U.S. Constitution was ", "signed", " in 1787.", "The U.S. Constitution was signed in 1787.", 26],
  ["Kinder essen z. B. ", "Äpfel", ". Und Brot.", "Kinder essen z. B. Äpfel.", 19],
  [
    "Ja. Nach § 823 Abs. 1 BGB (vgl. BGH, Urteil vom 2. Februar 2021) ",
    "haftet",
    " er. Sie",
    "Nach § 823 Abs. 1 BGB (vgl. BGH, Urteil vom 2. Februar 2021) haftet er.",
    61,
  ],
  ["Is it? No. Regulation No. 3 and Art. 6 ", "apply", ". Both do.", "Regulation No. 3 and Art. 6 apply.", 28],
  ["I am 12. I ", "like", " the Museum of Art. It is", "I like the Museum of Art.", 2],
])("the sentence around “%s|%s|%s”", (textBefore, text, textAfter, sentence, start) => {
  const found = sentenceAround({ textBefore, text, textAfter });
  expect(found).toEqual({ text: sentence, start });
  // The start counts within the trimmed sentence: in “One. Two three four. Five.” the selection
  // stands at 9 and its sentence at 5, which leaves 4.
  expect(found.text.slice(start, start + text.length)).toBe(text);
});
