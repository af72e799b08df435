import { RichTextMark } from "#client/records/rich_text.ts";
import { ipcOpenExternal } from "#client/runtime/desktop_host.ts";
import { isTextItem } from "../line/items.ts";
import type { LineEditor } from "../line/line_editor.ts";
import type { LineEditorPlugin } from "../line/line_inputs.ts";
import { applyMarkToRange } from "../line/marks.ts";
import { isInCode } from "../line/typing_shortcuts.ts";
import { openReferencedNote, placeToOpen } from "./open_note.ts";

/**
 * A click on linked words opens the page or the note that they lead to. Whoever selects text in them stays. An address that
 * is pasted onto selected words becomes theirs.
 */
export function linkedWords(line: LineEditor): LineEditorPlugin {
  const { core } = line;
  return {
    pasteData({ text }) {
      const address = /^\s*https?:/.test(text) ? toWebAddress(text) : undefined;
      if (!address || core.selection?.isCollapsed() !== false || isInCode(line)) return false;
      applyMarkToRange(core, RichTextMark.INLINE_LINK_URL, address);
      return true;
    },
    onClick(event) {
      const { target } = event;
      const element = target instanceof Element && target.closest<HTMLElement>("[data-linear-editor-element-id]");
      if (!element || (core.selection && !core.selection.isCollapsed())) return false;
      const item = core.text.find(({ elementId }) => elementId === element.dataset.linearEditorElementId);
      if (!isTextItem(item)) return false;
      const zibId = item[RichTextMark.INLINE_LINK];
      const address = toWebAddress(item[RichTextMark.INLINE_LINK_URL]);
      if (zibId) void openReferencedNote(zibId, placeToOpen(event));
      else if (address) void ipcOpenExternal(address);
      return (zibId ?? address) !== undefined;
    },
  };
}

/** What somebody typed as an address. Nothing for what is no page or mailbox: notes come from anywhere. */
export function toWebAddress(typed: string | undefined): string | undefined {
  const text = typed?.trim() ?? "";
  if (text === "" || /\s/.test(text)) return undefined;
  const hasScheme = /^[a-z][a-z\d+.-]*:(?!\d)/i.test(text);
  const isHost = /^[^/]+\.[a-z]{2,}/i.test(text);
  const isLocal = /^localhost\b/i.test(text);
  const address = hasScheme ? text : isLocal ? `http://${text}` : isHost ? `https://${text}` : "";
  const url = URL.canParse(address) ? new URL(address) : undefined;
  return url && ["http:", "https:", "mailto:"].includes(url.protocol) ? url.href : undefined;
}
