import { addStyles } from "#client/ui/theme/added_styles.ts";
import { forceLightTheme } from "#client/ui/theme/dark_mode.ts";
import { type PageSetup, pageRuleOf } from "./page_setup.ts";
import "./printing.css";

export interface PrintOptions {
  setup: PageSetup;
  /** Names the job at the printer, and the file where the user saves the pages as one. */
  title: string;
}

/** Beside the page, where nobody sees it until it is printed. It is as wide as what the paper has room for. */
export function layOutForPrint(element: HTMLElement, { paperWidthMm, marginMm }: PageSetup): void {
  element.classList.add("print-sheet");
  element.style.setProperty("--sheet-width", `${paperWidthMm - 2 * marginMm}mm`);
  element.inert = true;
  element.setAttribute("aria-hidden", "true");
  document.body.append(element);
}

/**
 * Prints an element that was laid out for it, and nothing else of the window. The browser's dialog holds the window up until
 * the user has printed or given up; `print` can do something else with the pages, such as writing them to a file.
 */
export async function printElement(
  element: HTMLElement,
  { setup, title }: PrintOptions,
  print: () => void | Promise<void> = () => window.print(),
): Promise<void> {
  const rules = `${pageRuleOf(setup)}
    @media print {
      /* Where nothing is behind the page, a dark one would be black. */
      html { color-scheme: light !important; }
      html, body { height: auto !important; overflow: visible !important; background: #fff !important; }
      body > :not(.print-sheet) { display: none !important; }
    }`;
  const titleBefore = document.title;
  element.classList.toggle("has-no-highlights", setup.hideBackgroundHighlights);
  const removeRules = addStyles(rules);
  document.title = title;
  try {
    await print();
  } finally {
    document.title = titleBefore;
    removeRules();
  }
}

/** While it runs, the page is in the light theme: ink is for words. */
export async function inLightTheme<T>(run: () => Promise<T>): Promise<T> {
  forceLightTheme.set(true);
  try {
    return await run();
  } finally {
    forceLightTheme.set(false);
  }
}
