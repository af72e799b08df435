/*
 * Puts a context menu on a reference inside a line and can give that reference another name in
 * that one place. The line is focused first, because the reference is looked up among the items of
 * the live editor, by the element id that its drawing carries. Renaming makes an alias on the
 * referenced note and then rewrites the stored line. The caret may have moved on by then, so the
 * reference is found again by counting those to the same note.
 */
import { openLines } from "#client/model/lines/needs.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { RichTextElementKind, type RichTextItem, type ZibElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { PaneAddRightIcon, PlusIcon, RenameIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { Env } from "#libs/shared/env.ts";
import type { LinearItem } from "../../line/items/items.ts";
import { askForText } from "../../line/text_question.tsx";
import { openReferencedNote } from "../../references/open_note.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";

type Reference = ZibElement & { elementId: string };

/** What can be done with the reference under the pointer. */
export function openReferenceMenu(event: MouseEvent, outline: HierarchyEditorTreeController): void {
  // The pointer may be over something drawn inside the reference, so the search goes up to the
  // element that stands for the whole item.
  const host =
    event.target instanceof Element &&
    event.target.closest<HTMLElement>(`[data-linear-editor-item-type="${RichTextElementKind.ZIB}"]`);
  const node = host ? outline.display?.nodeAt(host) : undefined;
  if (!host || !node) return;
  // The line is live from now on, and knows its items.
  outline.focus.focusOn(node);
  const reference = referenceIn(outline, host.dataset.linearEditorElementId);
  if (!reference) return;
  // Calling this only builds the action for a menu entry. Without an argument both flags are
  // false, so neither a new pane nor a new tab is asked for.
  const open = (where?: "pane" | "tab") => () =>
    void openReferencedNote(reference._id, { openInNewPane: where === "pane", openInNewTab: where === "tab" });
  const anchor = host.getBoundingClientRect();
  showContextMenu(event, [
    { label: translate("Open"), action: open() },
    { label: translate("Open Beside"), artwork: PaneAddRightIcon, action: open("pane") },
    ...(Env.mobile.mode.isPhone
      ? []
      : [{ label: translate("Open in New Tab"), artwork: PlusIcon, action: open("tab") }]),
    ...(outline.readOnly
      ? []
      : ([
          "divider",
          {
            label: translate("Show Another Name Here"),
            artwork: RenameIcon,
            action: () => void renameHere(outline, node.zibId, reference, anchor),
          },
        ] as const)),
  ]);
}

/** The note gets the name as an alias. Its own name brings the reference back to that. */
async function renameHere(
  outline: HierarchyEditorTreeController,
  zibId: string,
  reference: Reference,
  anchor: DOMRect,
): Promise<void> {
  const items = outline.focus.editor?.core.text ?? [];
  const place = items.findIndex(({ elementId }) => elementId === reference.elementId);
  // With references to A, B and A, and the last one meant, one A comes before it and this is 1.
  // Below, the first A lowers the count to 0, B leaves it alone, and the second A is replaced.
  const numSameBefore = items.slice(0, place).filter((item) => isSameNote(item, reference)).length;
  const label = translate("Name in this place");
  const name = await askForText({ anchor, label, before: richTextToString([reference]) });
  outline.focus.editor?.focus();
  if (name === undefined) return;
  const zibs = getZibCollection(outline.notes.knowledgeBaseId);
  const [line, zib] = await Promise.all([zibs.findOneAsync(zibId), zibs.findOneAsync(reference._id)]);
  const alias = await writeGuarantee("nameReference", async () => zib?.getOrCreateAliasWithText([name]));
  // The old alias has to go first: when no new one comes back, the reference is left without any.
  // The element id serves to find the live item and stays out of the stored text.
  const { aliasId: _, elementId: __, ...plain } = reference;
  const renamed = { ...plain, ...(alias && { aliasId: alias.aliasId }) };
  // The caret may be in another line by now.
  let isNext = numSameBefore;
  const rename = (item: RichTextItem) => (isSameNote(item, reference) && isNext-- === 0 ? renamed : item);
  if (line) await openLines().rewrite(line, ({ key, value }) => ({ key: key.map(rename), value: value?.map(rename) }));
}

/**
 * Plain text can be a bare string, hence the check for an object. Aliases are ignored, so
 * differently named references to one note count alike, before the question and in the rewrite.
 */
const isSameNote = (item: RichTextItem | LinearItem, { _id }: Reference) =>
  typeof item === "object" && item.i === RichTextElementKind.ZIB && item._id === _id;

function referenceIn({ focus }: HierarchyEditorTreeController, elementId: string | undefined): Reference | undefined {
  const isMeant = (item: LinearItem): item is Reference =>
    item.i === RichTextElementKind.ZIB && item.elementId === elementId;
  return focus.editor?.core.text.find(isMeant);
}
