/*
 * Checks how fields in LaTeX become pages, how formula signs are found in templates, and how
 * clozes fare in words and in formulas.
 */
import { expect, test } from "vitest";
import { prepareField, readMarkers } from "./field_text.ts";
import { formulaSignsIn } from "./note_types.ts";

test.each([
  [
    "marks, also around formulas",
    String.raw`\textbf{Let $x_{1} > 0$} be \emph{big}`,
    String.raw`<b>Let \(x_{1} > 0\)</b> be <i>big</i>`,
  ],
  ["formulas over several lines", "so<br>$$ a<br>b $$", String.raw`so<br>\[ a b \]`],
  [
    "aligned formulas",
    String.raw`\begin{align*}a&=b\\c&=d\end{align*}`,
    String.raw`\[\begin{align*}a&=b\\c&=d\end{align*}\]`,
  ],
  [
    "lists",
    String.raw`\begin{enumerate}[(a)]\item one \\ more\item[x] two\end{enumerate}`,
    "<br>one <br> more<br>x two",
  ],
  ["signs and letters", String.raw`5\% of \$3, M\"uller, \'{e}, \{a\}, \ldots`, "5% of $3, Müller, é, {a}, …"],
  [
    "pieces of formulas without their signs",
    String.raw`\alpha and \frac{1}{2}`,
    String.raw`\(\alpha\) and \(\frac{1}{2}\)`,
  ],
  ["groups and spaces", String.raw`\noindent {\bf a} {b}\vspace{2mm}`, "<b>a</b> b"],
  ["what somebody left out", "% later", "% later"],
])("of a text in LaTeX, %s are read", (_, source, page) => {
  // The signs are passed in as if they stood in the template, so the sources have no "[latex]"
  // themselves.
  expect(prepareField(source, ["[latex]", "[/latex]"]).html).toBe(page);
});

test("a field between the signs of a formula is one", () => {
  // The third field stands in a script, between signs that belong to regular expressions, so they
  // must not count for it.
  const front = String.raw`[latex]{{Text}}[/latex] \( {{Sum}} \) <script>/\(/.test("{{Word}}") || /\)/</script>`;
  const type = { id: "1", name: "Maths", isClozeModel: false, fieldNames: ["Text", "Sum", "Word"] };
  const signs = formulaSignsIn({ ...type, templateData: [{ front, back: "" }] });
  // The keys are positions in fieldNames: "Text" and "Sum" have signs, "Word" at 2 has none.
  expect([...signs.keys()]).toEqual([0, 1]);
  expect(prepareField("x^2", signs.get(1)).html).toBe(String.raw`\(x^2\)`);
});

test("braces are a cloze only where Anki has one", () => {
  const { html } = prepareField("{{ name }} {{c1::a}}");
  expect(html).not.toContain("{{");
  // Only braces with "c" and a number become a cloze; the others come back unchanged once the
  // hidden sign between them is dropped.
  expect(readMarkers([html], () => "")).toEqual(["{{ name }} ", { i: "m", text: "a", cId: "c1" }]);
  // Between dollar signs, which only the reading of the page takes for those of a formula.
  const source = "x^{{n}}={{c1::a::b}}";
  // The text of the formula still holds markers here. readMarkers writes them back as braces, hint
  // included, and lists the cloze beside the source.
  const formula = { i: "x", text: prepareField(source).html } as const;
  expect(readMarkers([formula], () => "")).toEqual([{ i: "x", text: source, latexClozes: ["c1"] }]);
});
