/*
 * Tests cutting and pasting with real stores, undo and selection actions, while the browser's
 * clipboard and the view are stubs. Each picture has its own store and clipboard object, but the
 * note about cut cards is shared by all of them in the module, so the order of cuts and pastes
 * decides the results.
 */
import { expect, test, vi } from "vitest";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { DCWorkspaceFrameRect } from "../items/points.ts";
import { box } from "../items/test_items.ts";
import { DrawingCanvasStore } from "../store/canvas_store.ts";
import { DrawingUndoRedoModule } from "../store/undo_redo.ts";
import { CanvasClipboard } from "./clipboard.ts";
import { SelectionActions } from "./selection_actions.ts";

/** One of the pictures of a line. */
function openPicture() {
  const store = new DrawingCanvasStore();
  const undoRedo = new DrawingUndoRedoModule(store, () => {});
  const zoomModule = { getVisibleWorkspaceRect: () => new DCWorkspaceFrameRect(0, 0, 1000, 1000) };
  const select = (ids: readonly string[]) => store.selectItems(ids);
  const shared = { store, undoRedo, zoomModule, select, removable: async (items: unknown) => items };
  const actions = new SelectionActions(shared as never);
  const saved: string[] = [];
  // Notes what the store holds at the moment of saving, so a save that ran before the paste would
  // leave this empty.
  const save = async () => void saved.push(...store.getItemsArray().map(({ type }) => type));
  const clipboard = new CanvasClipboard({
    ...shared,
    actions,
    save,
    knowledgeBaseId: "a",
    documentId: "line",
  } as never);
  const cards = () => store.getItemsArray().map(({ occlusionCard }) => occlusionCard?.cId);
  return { store, undoRedo, clipboard, cards, saved };
}

test("a cover that is cut keeps its card on another picture of its line, unless the first one has it again", async () => {
  let copied: unknown[] = [];
  vi.stubGlobal(
    "ClipboardItem",
    class {
      readonly types: string[];
      constructor(private readonly blobs: Record<string, Blob>) {
        this.types = Object.keys(blobs);
      }
      getType = async (type: string) => this.blobs[type];
    },
  );
  // One variable serves all three pictures, as the system clipboard would.
  const write = async (items: unknown[]) => void (copied = items);
  vi.stubGlobal("navigator", { clipboard: { write, read: async () => copied } });
  const [first, second, third] = [openPicture(), openPicture(), openPicture()];
  first.store.addItem(box("cover", { occlusionCard: { cId: "card" } }));
  first.undoRedo.closeStep();
  first.store.selectItems(["cover"]);
  await first.clipboard.cut();
  await second.clipboard.paste();
  await third.clipboard.paste();
  // The second picture finds the card gone from the first and takes it over. The third finds it in
  // the second, so its copy goes without.
  expect([first.cards(), second.cards(), third.cards().includes("card")]).toEqual([[], ["card"], false]);

  second.store.selectItems(second.store.getItemsArray().map(({ _id }) => _id));
  await second.clipboard.cut();
  await second.undoRedo.undo();
  // The undo gave the card back to the second picture, so the first paste strikes it from the
  // list. The second paste comes from the same store and skips that check: the list must stay
  // struck.
  for (const _ of "ab") await first.clipboard.paste();
  expect([second.cards(), first.cards().includes("card")]).toEqual([["card"], false]);
});

test("a window that closes during a paste waits until that is saved", async () => {
  // A bare array in plain text, without an origin, is also read as items.
  const copied = { types: ["text/plain"], getType: async () => new Blob([JSON.stringify([box("note")])]) };
  vi.stubGlobal("navigator", { clipboard: { read: async () => [copied] } });
  const { clipboard, saved } = openPicture();
  // Not awaited on purpose: the paste has to be registered as unwritten work before its first
  // result is there.
  void clipboard.paste();
  await unwrittenWork.write();
  expect(saved).toEqual([box("note").type]);
  expect(unwrittenWork.has()).toBe(false);
});
