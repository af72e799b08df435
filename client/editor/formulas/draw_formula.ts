import type { LatexElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { DrawItem } from "../line/needs.ts";
import "./formulas.css";
import { loadTypesetter, typesetterFor } from "#client/ui/formulas/typesetting.ts";
import { renderLatexClozes } from "./latex_clozes.ts";

/** At once when the library is there, so that the line has its height when it is measured. Until then as its source. */
export const drawFormula: DrawItem<LatexElement> = (host, formula) => {
  let latest = formula;
  // Who shows the note knows which are off, and says so when that changes.
  const isClozeDisabled = (id: string) => host.dataset.unasked?.split(" ").includes(id) ?? false;
  host.addEventListener("unasked", () => draw(latest));
  const draw = (shown: LatexElement) => {
    latest = shown;
    const { text, block = false, cId } = shown;
    host.classList.add("formula");
    host.classList.toggle("is-block", block);
    host.classList.toggle("mark-cloze", Boolean(cId));
    host.dataset.cloze = cId ?? "";
    const typeset = typesetterFor(text);
    const result = text.trim() ? typeset?.(renderLatexClozes(text, { isClozeDisabled }).text, block) : undefined;
    if (result && "html" in result) host.innerHTML = result.html;
    else showSource(host, text.trim() ? text : translate("Formula"), result?.problem);
    if (!typeset) void loadTypesetter(text).then(() => draw(latest));
  };
  draw(formula);
  return { update: draw };
};

function showSource(host: HTMLElement, text: string, problem = ""): void {
  const source = document.createElement("code");
  source.className = "formula-source";
  source.classList.toggle("has-problem", problem !== "");
  source.title = problem;
  source.textContent = text;
  host.replaceChildren(source);
}
