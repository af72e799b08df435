import { renderLatexClozes } from "#client/editor/formulas/latex_clozes.ts";
import { type LatexElement, RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { loadTypesetter, typesetterFor } from "#client/ui/formulas/typesetting.ts";
import type { DrawingItem } from "../items/drawing_item.ts";

export const isFormula = (item: RichTextItem): item is LatexElement =>
  typeof item !== "string" && item.i === RichTextElementKind.LATEX;

/** Before items with formulas become an SVG. Without it their source stands there. */
export async function loadFormulas(items: readonly DrawingItem[]): Promise<void> {
  const formulas = items.flatMap((item) => ("text" in item && item.text ? item.text.filter(isFormula) : []));
  await Promise.all(formulas.map(({ text }) => loadTypesetter(text)));
}

/** Without styles, as the browser's own markup for formulas, which needs none. Nothing for one that cannot be read. */
export function formulaToXhtml({ text, block = false }: LatexElement, hasStyles: boolean): string | undefined {
  const typeset = typesetterFor(text)?.(renderLatexClozes(text).text, block);
  if (!typeset || !("html" in typeset)) return undefined;
  return hasStyles ? typeset.html : /<math.*<\/math>/s.exec(typeset.html)?.[0];
}
