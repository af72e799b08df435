import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { HandwritingText } from "#client/records/drawing_item.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { openDocumentCanvas, storeOpenCanvases } from "../hosts/document_canvas.tsx";
import type { DrawingItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { doBoxesMeet } from "../items/points.ts";
import { linesOfHandwriting, readHandwriting } from "./read_handwriting.ts";

const { HANDWRITING_TEXT } = ZibFieldKeys;
const PAGES_AT_ONCE = 3;

type Passages = HandwritingText["passages"];

/**
 * The text of a drawing, for whoever learns from it. It is kept with the drawing: only pages on which something was written since are
 * read. What is new there comes last, so that a plan that has worked through the beginning can go on.
 */
export function readWrittenText(drawing: ZibObject): Promise<Passages> {
  return withLock(`handwritingText.${drawing._id}`, async () => {
    await storeOpenCanvases(drawing);
    const { controller, close } = openDocumentCanvas(document.createElement("div"), drawing, {
      readOnly: true,
      canChangePages: false,
    });
    try {
      await controller.whenLoaded;
      return await readNewPages(controller, drawing);
    } finally {
      close?.();
      await controller.dispose();
    }
  });
}

async function readNewPages(controller: DrawingCanvasController, drawing: ZibObject): Promise<Passages> {
  const states = statesOfPages(controller);
  const known = (drawing.refind({ reactive: false }) ?? drawing)[HANDWRITING_TEXT];
  let passages: Passages = known?.passages ?? [];
  const readPages = new Set(states.filter((state) => known?.readPages.includes(state)));
  const unread = [...states.keys()].filter((page) => !readPages.has(states[page]!));
  const { signal } = new AbortController();
  for (let first = 0; first < unread.length; first += PAGES_AT_ONCE) {
    const pages = unread.slice(first, first + PAGES_AT_ONCE);
    const read = pages.map(async (page) =>
      linesOfHandwriting(
        await readHandwriting({ controller, document: drawing, pages: [page], signal, onMessage() {} }),
      ),
    );
    for (const [i, lines] of (await Promise.all(read)).entries()) {
      passages = withNewLines(passages, pages[i]! + 1, lines);
      readPages.add(states[pages[i]!]!);
    }
    // What has been read stays, also when the next pages fail.
    const text: HandwritingText = { passages, readPages: [...readPages] };
    await writeGuarantee("keepHandwritingText", () =>
      drawing.update({ [HANDWRITING_TEXT]: text }, { dontAddToUndoRedo: true }),
    );
  }
  return passages;
}

/** Other ones when something was written or erased there. A canvas without pages is one. */
function statesOfPages(controller: DrawingCanvasController): string[] {
  const items = controller.store.getItemsArray();
  const pages = controller.getBoundedPagesWorkspaceFrameRects();
  if (pages.length === 0) return [stateOf(items)];
  return pages.map((page) => stateOf(items.filter((item) => doBoxesMeet(drawnBox(item), page))));
}

const stateOf = (items: readonly DrawingItem[]): string =>
  `${items.length} ${items.reduce((newest, { createdAt, updatedAt = createdAt }) => Math.max(newest, updatedAt), 0)}`;

/** The same line may come back with other marks. */
const lettersOf = (line: string) => line.toLowerCase().replace(/[^\p{L}\p{N}]/gu, "");

/** What was erased stays: somebody may have learnt from it. */
function withNewLines(passages: Passages, page: number, lines: readonly string[]): Passages {
  const known = new Set(passages.flatMap(({ text }) => text.split("\n").map(lettersOf)));
  const text = lines.filter((line) => !known.has(lettersOf(line))).join("\n");
  return text ? [...passages, { page, text }] : passages;
}
