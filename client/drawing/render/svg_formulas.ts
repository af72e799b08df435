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

/** As the browser's own markup for formulas, which needs no style and no fonts. Nothing for one that cannot be read. */
export function formulaToXhtml({ text, block = false }: LatexElement): string | undefined {
  const typeset = typesetterFor(text)?.(renderLatexClozes(text).text, block);
  return typeset && "html" in typeset ? /<math.*<\/math>/s.exec(typeset.html)?.[0] : undefined;
}
