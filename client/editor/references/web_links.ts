import { isFileWithinReach, nameOfStoredFile, pathOfFile } from "#client/model/files/stored_files.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal, ipcOpenPath } from "#client/runtime/window/desktop_host.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { toastInvalidUrl } from "#client/ui/popups/toast_invalid_url.ts";
import { isTextItem, textItem } from "../line/items/items.ts";
import { applyMarkToRange, refusesLink } from "../line/items/marks.ts";
import { collapse } from "../line/items/transforms.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { knowledgeBaseAt } from "../line/view/knowledge_base_at.ts";
import { followToNote, isInControl } from "./follow_reference.ts";
import { toLinkAddress, toWebAddress } from "./web_address.ts";

const { INLINE_LINK_URL } = RichTextMark;

/** An address that is pasted onto selected words becomes theirs. Another address gives way to it. */
export function linkedWords({ commands, core }: LineEditor): LineEditorPlugin {
  return {
    pasteData({ text, files }) {
      const address = /^\s*https?:/.test(text) && files.length === 0 ? toWebAddress(text) : undefined;
      const selected = commands.selectedItems;
      if (!address || !selected.some((item) => isTextItem(item) && item.text.trim())) return false;
      if (refusesLink(core)) return true;
      const isAddress = selected.every((item) => isTextItem(item) && /^https?:\S+$/.test(item.text));
      if (isAddress) commands.insertNodes([textItem(text.trim(), { [INLINE_LINK_URL]: address })]);
      else applyMarkToRange(core, INLINE_LINK_URL, address, undefined, { preventMarkingVoidItems: true });
      // The next key would take their place.
      collapse(core, "end");
      return true;
    },
  };
}

function tellWhyNotOpened({ message }: Error): void {
  toast.error(translate("The link could not be opened: {{reason}}", { reason: message }));
}

/** Such as one that an imported text links to. */
async function openFile(url: string, knowledgeBaseId: string): Promise<void> {
  await isFileWithinReach(url, knowledgeBaseId);
  const problem = await ipcOpenPath(pathOfFile(url, knowledgeBaseId));
  if (problem) throw new Error(problem);
}

const LINKS = "[data-link-url], [data-link-zib]";
const CARD_DELAY_MS = 500;

/**
 * From now on linked words lead to their page or note, wherever a text shows them, and under the pointer say where a page
 * lies. Whoever selects text in them stays.
 */
export function followLinks(): void {
  const linkAt = ({ target }: Event) => {
    const link = target instanceof Element ? target.closest<HTMLElement>(LINKS) : null;
    return link && !isInControl(link) ? link : undefined;
  };
  const follow = (event: MouseEvent) => {
    const link = linkAt(event);
    if (!link || event.button > 1 || (getSelection()?.containsNode(link, true) && !getSelection()?.isCollapsed)) return;
    const { linkUrl, linkZib } = link.dataset;
    const address = toLinkAddress(linkUrl);
    if (linkZib) void followToNote(link, () => linkZib, event);
    else if (address) ipcOpenExternal(address).catch(tellWhyNotOpened);
    else if (linkUrl && nameOfStoredFile(linkUrl)) openFile(linkUrl, knowledgeBaseAt(link)).catch(tellWhyNotOpened);
    else toastInvalidUrl();
  };
  document.addEventListener("click", follow, { capture: true });
  document.addEventListener("auxclick", follow, { capture: true });
  let timer: ReturnType<typeof setTimeout> | undefined;
  const begin = (event: PointerEvent) => {
    const link = event.buttons === 0 ? linkAt(event) : undefined;
    if (!link?.dataset.linkUrl) return;
    timer = setTimeout(async () => (await import("./link_preview_card.tsx")).showLinkPreview(link), CARD_DELAY_MS);
  };
  document.addEventListener("pointerover", () => {
    clearTimeout(timer);
    // Lines that somebody writes also move under a pointer that was left there.
    document.addEventListener("pointermove", begin, { once: true });
  });
  document.addEventListener("pointerdown", () => clearTimeout(timer));
}
