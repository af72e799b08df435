import { makeAiCallError, silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { sendFile, whyFileStays } from "#client/ai_calls/calls/sent_files.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { cleanHtml } from "#client/ui/clean_html.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { picturesOfCanvas } from "../export/canvas_pictures.ts";
import { boxOfContent, toPng } from "../export/export_canvas.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";

const PIXELS_A_UNIT = 1.5;

export interface HandwritingRequest {
  controller: DrawingCanvasController;
  document: ZibObject;
  /** Indexes; all without it. */
  pages?: readonly number[];
  signal: AbortSignal;
  /** Gets all HTML so far. */
  onMessage(html: string): void;
}

/** What stands in somebody's handwriting, as HTML of a model: clean it before it is shown. "" where nothing is written. */
export async function readHandwriting(request: HandwritingRequest): Promise<string> {
  const { controller, document, signal, onMessage } = request;
  await controller.whenLoaded;
  const boxes = boxesToRead(controller, request.pages);
  if (boxes.length === 0) return "";
  const svgs = await picturesOfCanvas(controller, boxes, { isDark: false, isForAi: true });
  const imageUrls: string[] = [];
  for (const [i, svg] of svgs.entries()) {
    const picture = await toPng(svg, boxes[i]!, false, PIXELS_A_UNIT);
    const url = await sendFile(picture, [document], { fileName: `handwriting-${crypto.randomUUID()}.png`, signal });
    // Without an answer the page would count as read, and empty.
    if (!url) throw makeAiCallError("feature-disabled", whyFileStays([document]) ?? "");
    imageUrls.push(url);
  }
  const { output } = await runAIPromptCallAsync({
    promptName: "convert_handwriting_to_html",
    promptVersion: 1,
    args: { imageUrls, languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage() },
    aiArea: "Image",
    about: [document],
    // Who has asked shows what went wrong.
    errorHandlers: silentAiErrors,
    signal,
    onMessage: (reply) => onMessage(reply.output),
  });
  return output;
}

/** Pages with something on them. A canvas without pages is one picture. */
function boxesToRead(controller: DrawingCanvasController, pages: readonly number[] | undefined): Box[] {
  const items = controller.store.getItemsArray().filter(({ type }) => type !== "document_embed");
  const written = items.map(drawnBox);
  const rects = controller.getBoundedPagesWorkspaceFrameRects();
  if (rects.length === 0) return [boxOfContent(written)].flatMap((box) => box ?? []);
  return rects.filter((rect, i) => (!pages || pages.includes(i)) && written.some((box) => doBoxesMeet(box, rect)));
}

/** What a model has written is foreign: only formatting comes through. */
export async function cleanHandwriting(html: string): Promise<string> {
  const holder = window.document.createElement("div");
  holder.append(await cleanHtml(html));
  return holder.innerHTML;
}

export async function linesOfHandwriting(html: string): Promise<string[]> {
  const holder = window.document.createElement("div");
  holder.innerHTML = (await cleanHandwriting(html)).replace(/<(br|\/p|\/li|\/h\d|\/div|\/tr)\b[^>]*>/gi, "\n$&");
  const lines = (holder.textContent ?? "").split("\n").map((line) => line.trim());
  return lines.filter(Boolean);
}
