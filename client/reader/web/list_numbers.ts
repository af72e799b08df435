/** How lists are numbered, by what their `type` says. */
const numbers: Readonly<Record<string, string>> = {
  a: "lower-alpha",
  A: "upper-alpha",
  i: "lower-roman",
  I: "upper-roman",
};

/** An article keeps no styles, and a law is cited by its letters. */
export function noteListNumbers(page: Document): void {
  for (const list of page.querySelectorAll("ol[style*=list-style]")) {
    const style = list.getAttribute("style")!.replace("latin", "alpha");
    const found = Object.entries(numbers).find(([, name]) => style.includes(name));
    if (found) list.setAttribute("type", found[0]);
  }
}

/** Selectors can't tell "a" from "A". */
export function showListNumbers(article: DocumentFragment): void {
  for (const list of article.querySelectorAll<HTMLElement>("ol[type]")) {
    list.style.listStyleType = numbers[list.getAttribute("type")!] ?? "";
  }
}
