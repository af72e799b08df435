/*
 * Builds commands that each turn the first note of a lookup into clipboard text and then tell the
 * user what was copied. Each entry supplies a reader for the text and a message; the shared helper
 * waits for pending work, reads, writes to the clipboard and reports success or failure. Most
 * texts are a short prefix followed by the note's id, and only the plain reference adds HTML.
 */
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { noteAsHtml } from "../clipboard/copied_note.ts";
import { notices } from "../line/needs.ts";
import { linkToNote } from "../references/note_links.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";

/** Puts a note on the clipboard for what it is to become where it is pasted. */
export const copyActions: CommandActions = {
  copyReference: copy(
    (zib) => {
      const text = richTextToString(zib.key, { knowledgeBaseId: zib.owner, excludeImages: true, pinsAsSeen: true });
      return { text, html: noteAsHtml(zib._id, text) };
    },
    () => translate("Copied Reference."),
  ),
  copyReferenceWithContent: copy(
    ({ _id }) => ({ text: `[[!${_id}` }),
    () => translate("Copied Reference with content."),
  ),
  copyReferenceAsPin: copy(
    ({ _id }) => ({ text: `[[*${_id}` }),
    () => translate("Copied Reference as a Pin."),
  ),
  copyPortal: copy(
    ({ _id }) => ({ text: `((${_id}` }),
    () => translate("Copied a Portal to this bullet."),
  ),
  copyTag: copy(
    ({ _id }) => ({ text: `##${_id}` }),
    (zib) => {
      // An option is a tag whose direct parent is a slot. Without a parent the optional call gives
      // undefined, so the tag wording is used.
      const text = zib.parentZib()?.getIsSlot()
        ? "Copied option to clipboard. Press {{keys}} on any Zib to automatically add a property with this option."
        : "Copied tag to clipboard. Press {{keys}} on any bullet to add tag.";
      return translate(text, { keys: keysToText("Mod+V") });
    },
  ),
  copyDesktopLink: copy(
    ({ _id }) => ({ text: linkToNote(_id) }),
    () => translate("Copied Desktop Reference Link."),
  ),
};

function copy(
  read: (zib: ZibObject) => { text: string; html?: string },
  message: (zib: ZibObject) => string,
): CommandAction {
  return {
    async run(lookup) {
      // The note is looked up and read only after this, so the copied text reflects what has
      // settled.
      await lookup.settle();
      const [zib] = lookup.zibs;
      if (!zib) return;
      const { text, html } = read(zib);
      // Without html the spread adds nothing, so the clipboard item holds plain text alone.
      const entries = { "text/plain": text, ...(html && { "text/html": html }) };
      await navigator.clipboard.write([new ClipboardItem(entries)]).then(
        () => notices().info(message(zib)),
        () => toast.error(translate("Nothing was copied: the clipboard cannot be written to.")),
      );
    },
  };
}
