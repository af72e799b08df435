import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { noteAsHtml } from "../clipboard/copied_note.ts";
import { notices } from "../line/needs.ts";
import { linkToNote } from "../references/note_links.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";

/** Puts a note on the clipboard for what it is to become where it is pasted. */
export const copyActions: CommandActions = {
  copyReference: copy(
    (zib) => ({ text: zib.getKeyAsString(), html: noteAsHtml(zib._id, zib.getKeyAsString()) }),
    () => translate("Copied Reference."),
  ),
  copyPortal: copy(
    ({ _id }) => ({ text: `((${_id}` }),
    () => translate("Copied a Portal to this bullet."),
  ),
  copyTag: copy(
    ({ _id }) => ({ text: `##${_id}` }),
    () => translate("Copied tag to clipboard. Press {{keys}} on any bullet to add tag.", { keys: keysToText("Mod+V") }),
  ),
  copyDesktopLink: copy(
    ({ _id }) => ({ text: linkToNote(_id) }),
    () => translate("Copied Desktop Reference Link."),
  ),
};

function copy(read: (zib: ZibObject) => { text: string; html?: string }, message: () => string): CommandAction {
  return {
    async run(lookup) {
      await lookup.settle();
      const [zib] = lookup.zibs;
      if (!zib) return;
      const { text, html } = read(zib);
      const entries = { "text/plain": text, ...(html && { "text/html": html }) };
      await navigator.clipboard.write([new ClipboardItem(entries)]);
      notices().info(message());
    },
  };
}
