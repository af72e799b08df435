import type { LatexElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import type { DrawItem } from "../line/needs.ts";
import "./formulas.css";
import { renderLatexClozes } from "./latex_clozes.ts";

export const drawFormula: DrawItem<LatexElement> = (host, formula) => {
  let latest = 0;
  const draw = async ({ text, block = false }: LatexElement) => {
    const turn = ++latest;
    host.classList.add("formula");
    host.classList.toggle("is-block", block);
    if (!text.trim()) {
      showSource(host, translate("Formula"));
      return;
    }
    if (!host.querySelector(".katex")) showSource(host, text);
    const { typeset } = await import("./typesetting.ts");
    const result = await typeset(renderLatexClozes(text).text, block);
    if (turn !== latest) return;
    if ("html" in result) host.innerHTML = result.html;
    else showSource(host, text, result.problem);
  };
  void draw(formula);
  return { update: (changed) => void draw(changed) };
};

function showSource(host: HTMLElement, text: string, problem = ""): void {
  const source = document.createElement("code");
  source.className = "formula-source";
  source.classList.toggle("has-problem", problem !== "");
  source.title = problem;
  source.textContent = text;
  host.replaceChildren(source);
}
