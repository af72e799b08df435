import { type RichText, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { ipcUrlToTitle } from "#client/runtime/window/desktop_host.ts";
import { itemLength } from "../line/items/items.ts";
import { pointToOffset } from "../line/items/points.ts";
import { replaceTextAtPath, setSelectionOffset } from "../line/items/transforms.ts";
import type { KeptPlace } from "../line/kept_place.ts";
import type { LineEditor } from "../line/line_editor.ts";
import { replaceZibTextLater, withElements } from "../line/zib_text_cache.ts";

/** What somebody else's page, or one behind an account, says instead of its title. */
const WANTS_TO_KNOW_WHO = /\b(sign|log)[ -]?in\b/i;

/**
 * A pasted address says little: the title of its page takes its place, and leads there. That is a step of its own for undo,
 * which brings the address back.
 */
export async function showTitleOfPage(
  pasted: RichText,
  { line, zibId }: KeptPlace,
  texts: { endTyping(): void },
): Promise<void> {
  const address = pasted.length === 1 ? addressIn(pasted[0]) : undefined;
  if (!address) return;
  const title = await titleOfPage(address).catch(() => undefined);
  if (!title) return;
  while (!line.isDisposed && line.isComposing) await sleep(100);
  texts.endTyping();
  if (line.isDisposed) {
    await replaceZibTextLater(zibId, (text) =>
      withElements(text, (element) => (addressIn(element) === address ? { ...element, text: title } : element)),
    );
  } else {
    const path = line.core.text.findIndex((item) => addressIn(item) === address);
    if (path >= 0) replaceText(line, path, title);
    texts.endTyping();
  }
}

/** Nothing for a page that has none, or that tells it only to some. */
export async function titleOfPage(address: string): Promise<string | undefined> {
  const title = tidyTitle((await ipcUrlToTitle(address, "titleOfPage")) ?? "");
  return title && !WANTS_TO_KNOW_WHO.test(title) ? title : undefined;
}

/** Of words that are nothing but the address to which they lead. */
function addressIn(item: RichTextItem): string | undefined {
  if (typeof item === "string" || item.i !== "m" || !item[RichTextMark.INLINE_LINK_URL]) return undefined;
  return /^https?:\S+$/i.test(item.text) ? item.text : undefined;
}

/** The caret stays between the same letters. */
function replaceText({ core }: LineEditor, path: number, text: string): void {
  const item = core.text[path];
  const selected = core.selectionOffsets();
  const end = pointToOffset(core, { path, offset: itemLength(item) });
  const longerBy = text.length - itemLength(item);
  replaceTextAtPath(core, path, text);
  const follow = (offset: number) => (offset < end ? offset : offset + longerBy);
  if (selected) setSelectionOffset(core, follow(selected.anchor), follow(selected.focus));
}

/** The main process reads only the commonest of the signs that pages write by name or number. */
export function tidyTitle(title: string): string {
  return title
    .replace(/&(#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi, (reference) => {
      const page = document.implementation.createHTMLDocument();
      page.body.innerHTML = reference;
      return page.body.textContent;
    })
    .replace(/\s+/g, " ")
    .trim();
}
