/*
 * Mounts the outline editor on a bare page over notes held in memory, and puts `outlinePage` on
 * the window for tests to call. `show` and `showLong` build notes and hand them to `mount`, which
 * disposes of the outline before and takes over. The variable `notes` is shared with the service
 * through which lines read and write their texts, so it must change together with the mounted
 * outline.
 */
import { lineTexts } from "#client/editor/line/needs.ts";
import { flushAllTextCaches } from "#client/editor/line/zib_text_cache.ts";
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { MemoryNotes, outlineBelow } from "#client/editor/outline/notes/memory_notes.ts";
import type { LineLook } from "#client/editor/outline/notes/notes_port.ts";
import type { PlaceInOutline } from "#client/editor/outline/view/outline_view.ts";
import { ProposedEdits } from "#client/editor/outline/view/proposed_edits.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { provide } from "#libs/shared/service.ts";
import "./page.css";

let notes = new MemoryNotes();
provide(lineTexts, {
  // Both functions look up `notes` when called, so the service is provided once and follows each
  // `mount`.
  read: (id) => notes.text(id),
  write: (id, text) => notes.writeText(id, text),
  triggerExternalTextUpdateVersion() {},
});

const find = (selector: string) => document.querySelector<HTMLElement>(selector)!;

/**
 * Keeps where each outline was left, by the id of its root, so that mounting the same root again
 * can return there.
 */
const places = new Map<string, PlaceInOutline>();

const outlinePage = {
  notes,
  outline: undefined as MountedOutline | undefined,
  proposedEdits: undefined as ProposedEdits | undefined,

  /** Shows notes written as an outline; the first line is the title. */
  async show(outline: string): Promise<void> {
    await outlinePage.mount(MemoryNotes.fromOutline(outline), outline.split("\n", 1)[0].trim());
  },

  /** A document of many lines: siblings, or ten levels. */
  async showLong(count: number, levels = 1): Promise<void> {
    const long = new MemoryNotes();
    long.add("doc", undefined, ["A long document"]);
    for (let i = 0; i < count; i++) {
      const level = i % levels;
      // With ten levels, 0 hangs below the document, 1 below 0 and so on to 9; then 10 starts
      // again at the top.
      long.add(`${i}`, level === 0 ? "doc" : `${i - 1}`, [textOfLine(i)]);
    }
    await outlinePage.mount(long, "doc");
    await outlinePage.outline!.controller.grower.whenDone();
  },

  async mount(shown: MemoryNotes, rootId: string): Promise<void> {
    FocusManager.blurFocusedElement();
    const { outline } = outlinePage;
    // The place has to be read before `dispose`, while the outline is still there.
    if (outline) places.set(outline.controller.tree.rootId, outline.place);
    outline?.dispose();
    notes = outlinePage.notes = shown;
    find("#scroller").scrollTop = 0;
    outlinePage.outline = mountOutline(find("#outline"), {
      notes,
      rootId,
      scroller: find("#scroller"),
      focusId: [{ type: "hierarchyEditorTree" }],
      titleElement: find("#title"),
      place: places.get(rootId),
    });
    await outlinePage.outline.opened;
    outlinePage.proposedEdits = new ProposedEdits(outlinePage.outline.controller);
  },

  /** What a line could say instead. Without a text, nothing is proposed any more. */
  propose(row: number, text?: string): void {
    const { _id } = outlinePage.outline!.controller.nodesAsList[row];
    const proposed = { texts: [[{ text: [text ?? ""] }]], depth: 0 };
    outlinePage.proposedEdits!.setNodeIdComparisionZibInfo(new Map(text ? [[_id, proposed]] : []));
  },

  set(id: string, text: RichText | undefined, look: Partial<LineLook> = {}, value?: RichText): void {
    const change = (note: Parameters<Parameters<MemoryNotes["change"]>[1]>[0]) => {
      if (text) note.text = value ? { key: text, value } : { key: text };
      Object.assign(note.look, look);
    };
    notes.change(id, change, { text: true, look: true });
  },

  /** What is stored once everything is written. */
  async stored(): Promise<string> {
    const { controller } = outlinePage.outline!;
    // The order follows the way of a text: from the caches to the controller's writes, and from
    // there into the notes. Waiting in another order could miss a write that an earlier stage
    // hands on.
    await flushAllTextCaches();
    await controller.writes.whenIdle();
    await notes.settled();
    return outlineBelow(notes, controller.tree.rootId).trimEnd();
  },
};

const words = "the cell takes up water through small openings in its wall and gives off heat while it works".split(" ");

function textOfLine(i: number): string {
  const length = 3 + ((i * 7919) % 24);
  return `${i} ${Array.from({ length }, (_, w) => words[(i * 31 + w * 17) % words.length]).join(" ")}`;
}

declare global {
  interface Window {
    outlinePage: typeof outlinePage;
  }
}
window.outlinePage = outlinePage;
