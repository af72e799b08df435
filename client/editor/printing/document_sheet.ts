import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { PRINT_MODE_IMAGE_NODE_LOCATOR } from "../images/draw_image.ts";
import { mountOutline } from "../outline/mount_outline.ts";
import { getZibNotes } from "../outline/notes/zib_notes.ts";
import type { PageSetup } from "./page_setup.ts";
import { layOutForPrint } from "./print_element.ts";

/** What loads after its line, such as tables and formulas, has come when nothing has changed for so long. */
const REST_MS = 400;
/** Smaller words of a table would be hard to read on paper. */
const SMALLEST_SCALE = 0.75;
/** An image from a slow web page must not keep the rest from the paper. */
const LONGEST_WAIT_MS = 20_000;

export interface DocumentSheet {
  element: HTMLElement;
  dispose(): void;
}

/** A document with its title and all lines that its outline shows, ready to be printed. */
export async function makeDocumentSheet(zibId: string, setup: PageSetup, signal: AbortSignal): Promise<DocumentSheet> {
  const [element, view, title, lines] = Array.from({ length: 4 }, () => document.createElement("div"));
  view.className = "print-sheet-view";
  view.append(title, lines);
  element.append(view);
  layOutForPrint(element, setup);
  const outline = mountOutline(lines, {
    notes: getZibNotes(currentKnowledgeBaseId()),
    rootId: zibId,
    scroller: view,
    focusId: [{ type: "printing:sheet" }],
    titleElement: title,
    readOnly: true,
  });
  const dispose = () => {
    outline.dispose();
    element.remove();
  };
  try {
    const isReady = (async () => {
      await outline.opened;
      await outline.controller.whenRead();
      await outline.controller.sync.whenDone();
      await whenAtRest(element, signal);
      await orAfter(LONGEST_WAIT_MS, imagesOf(element));
    })();
    await Promise.race([isReady, whenAborted(signal)]);
    signal.throwIfAborted();
    fitTables(element);
    fitFormulas(element);
    return { element, dispose };
  } catch (error) {
    dispose();
    throw error;
  }
}

async function whenAtRest(element: HTMLElement, signal: AbortSignal): Promise<void> {
  let changedAt = performance.now();
  const changes = new MutationObserver(() => (changedAt = performance.now()));
  changes.observe(element, { childList: true, subtree: true, characterData: true });
  const end = changedAt + LONGEST_WAIT_MS;
  const isAwaited = () => [...element.querySelectorAll(".outline-block")].some((block) => !block.hasChildNodes());
  while ((performance.now() - changedAt < REST_MS || isAwaited()) && performance.now() < end && !signal.aborted) {
    await sleep(REST_MS / 4);
  }
  changes.disconnect();
}

async function imagesOf(element: HTMLElement): Promise<void> {
  const images = element.querySelectorAll<HTMLImageElement>(`.${PRINT_MODE_IMAGE_NODE_LOCATOR} img`);
  // One that cannot be shown says so in its place.
  await Promise.all([...images].map((image) => image.decode().catch(() => {})));
}

function whenAborted(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => signal.addEventListener("abort", () => resolve(), { once: true }));
}

/** They can't go on in another row, as words can. Call it once columns have their widths. */
function fitFormulas(element: HTMLElement): void {
  const widthOf = (formula: HTMLElement) =>
    formula.classList.contains("is-block")
      ? formula.scrollWidth
      : Math.max(0, ...[...formula.querySelectorAll<HTMLElement>(".katex-base")].map((part) => part.offsetWidth));
  const formulas = [...element.querySelectorAll<HTMLElement>(".linear-editor .formula")];
  const shares = formulas.map((formula) => formula.closest(".linear-editor")!.clientWidth / widthOf(formula));
  for (const [i, share] of shares.entries()) if (share < 1) formulas[i]!.style.fontSize = `${Math.floor(100 * share)}%`;
}

/**
 * Of a table that is wider than the paper, no column may be lost: it is printed smaller, and its columns get narrower where that is not
 * enough. It sets its own widths again once its rows have grown.
 */
function fitTables(element: HTMLElement): void {
  for (const sheet of element.querySelectorAll<HTMLElement>(".outline-table-sheet")) {
    const share = sheet.parentElement!.clientWidth / sheet.offsetWidth;
    if (share >= 1) continue;
    sheet.style.zoom = String(Math.max(share, SMALLEST_SCALE));
    const widths = sheet.style.getPropertyValue("--columns").match(/[\d.]+(?=px)/g) ?? [];
    sheet.style.setProperty("--printed-columns", widths.map((width) => `minmax(0, ${width}fr)`).join(" "));
    sheet.classList.add("is-wider-than-page");
  }
}
